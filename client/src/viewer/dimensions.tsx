/*
 * Draws measured lines with their labels over the 3D picture. Rendering only lays out one empty
 * group for each finding; the callback given to `view.onDraw` then fills the groups in place at
 * each drawing, so a turning camera needs no new rendering. Groups and findings are matched by
 * index, and the parts of a group by their order.
 */
import type { LengthUnit } from '@zorlen/workbench';
import { useEffect, useRef } from 'preact/hooks';
import type { ModelView } from '../geometry/model-view.ts';
import { seenFrom, type Finding } from '../measure/findings.ts';
import {
  chooseLabelPlace,
  LABEL_HEIGHT,
  type LabelPlace,
  type PlacedLabel,
} from './label-places.ts';
import { showAngle, showLength } from './lengths.ts';

export function showFinding({ kind, value, isAbout }: Finding, unit: LengthUnit): string {
  if (kind === 'angle') return showAngle(value);
  return `${isAbout ? 'about ' : ''}${showLength(unit, value)}`;
}

const prefixes: Partial<Record<Finding['kind'], string>> = { radius: 'R ', diameter: 'Ø ' };

const LABEL_PIXELS = 50; // a shorter line would lie under its label

interface DimensionsProps {
  readonly view: ModelView;
  readonly findings: readonly Finding[];
  readonly unit: LengthUnit;
}

/** Writes measurements into the picture, where they were taken. */
export function Dimensions({ view, findings, unit }: DimensionsProps) {
  const drawing = useRef<SVGSVGElement>(null);
  useEffect(
    () =>
      view.onDraw(() => {
        // Begun anew for each drawing. Labels are placed in the order of the findings, so earlier
        // ones choose first.
        const labels: PlacedLabel[] = [];
        const { direction } = view.orbit.pose;
        for (const [index, finding] of findings.entries()) {
          const group = drawing.current?.children[index];
          const [line, begin, end, label] = Array.from(group?.children ?? []);
          const [from, to] = finding.points.map((point) => view.placeOf(point));
          // A finding without two places in the picture, or without its rendered group, is passed
          // over.
          if (!line || !begin || !end || !label || !from || !to) continue;
          setAll(line, { x1: from.x, y1: from.y, x2: to.x, y2: to.y });
          setAll(begin, { cx: from.x, cy: from.y });
          setAll(end, { cx: to.x, cy: to.y });
          // Worked out at each drawing, because it depends on the direction of the view.
          const size = showFinding(seenFrom(direction, finding), unit);
          label.textContent = (prefixes[finding.kind] ?? '') + size;
          // The text has to be set before this, or the width would be that of the old label.
          const width = (label as SVGTextElement).getComputedTextLength() + 4; // with its outline
          const places = placesAlong(from, to).map(({ x, y }) => {
            return { x: inSight(x, width, view.canvas.clientWidth), y: y - 6 };
          });
          const place = chooseLabelPlace(places, width, labels, view.canvas);
          // Lets the labels that follow take this one into account.
          labels.push({ ...place, width });
          setAll(label, { x: place.x, y: place.y });
        }
      }),
    [view, findings, unit],
  );
  return (
    <svg class="dimensions" ref={drawing} aria-hidden="true">
      {findings.map((_, index) => (
        <g key={index}>
          <line />
          <circle r="2.5" />
          <circle r="2.5" />
          <text />
        </g>
      ))}
    </svg>
  );
}

/** Where a label can stand: on its line, best in the middle, or above a short one. */
function placesAlong(from: LabelPlace, to: LabelPlace): LabelPlace[] {
  const at = (part: number) => ({
    x: from.x + part * (to.x - from.x),
    y: from.y + part * (to.y - from.y),
  });
  // A line from (100, 80) to (130, 80) is 30 pixels long and so counts as short: its label goes to
  // x 115, at the height of the line or one or two rows above.
  const isShort = Math.hypot(from.x - to.x, from.y - to.y) < LABEL_PIXELS;
  if (!isShort) return [0.5, 0.35, 0.65, 0.2, 0.8].map(at);
  const top = Math.min(from.y, to.y);
  return [0, 1, 2].map((row) => ({ x: at(0.5).x, y: top - row * LABEL_HEIGHT }));
}

/** A label is seen whole or not at all. Where the picture's edge cuts "70 mm", it would read "0 mm". */
function inSight(middle: number, labelWidth: number, width: number): number {
  // With a label 40 wide in a picture 100 wide, a middle at 5 moves in to 20, while one at -3
  // moves out to -20, where nothing of the label is left in sight.
  const half = labelWidth / 2;
  if (middle < 0) return Math.min(middle, -half);
  if (middle > width) return Math.max(middle, width + half);
  return Math.max(half, Math.min(middle, width - half));
}

function setAll(element: Element, attributes: Readonly<Record<string, number>>): void {
  for (const [name, value] of Object.entries(attributes))
    element.setAttribute(name, value.toFixed(1));
}
