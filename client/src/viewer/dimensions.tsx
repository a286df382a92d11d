import type { LengthUnit } from '@zorlen/workbench';
import { useEffect, useRef } from 'preact/hooks';
import type { ModelView } from '../geometry/model-view.ts';
import type { Finding } from '../measure/findings.ts';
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
        for (const [index, { points }] of findings.entries()) {
          const group = drawing.current?.children[index];
          const [line, begin, end, label] = Array.from(group?.children ?? []);
          const [from, to] = points.map((point) => view.placeOf(point));
          if (!line || !begin || !end || !label || !from || !to) continue;
          setAll(line, { x1: from.x, y1: from.y, x2: to.x, y2: to.y });
          setAll(begin, { cx: from.x, cy: from.y });
          setAll(end, { cx: to.x, cy: to.y });
          const isShort = Math.hypot(from.x - to.x, from.y - to.y) < LABEL_PIXELS;
          const level = isShort ? Math.min(from.y, to.y) : (from.y + to.y) / 2;
          const middle = (from.x + to.x) / 2;
          setAll(label, { x: inSight(middle, label, view.canvas.clientWidth), y: level - 6 });
        }
      }),
    [view, findings, unit],
  );
  return (
    <svg class="dimensions" ref={drawing} aria-hidden="true">
      {findings.map((finding, index) => (
        <g key={index}>
          <line />
          <circle r="2.5" />
          <circle r="2.5" />
          <text>{(prefixes[finding.kind] ?? '') + showFinding(finding, unit)}</text>
        </g>
      ))}
    </svg>
  );
}

/** A label is seen whole or not at all. Where the picture's edge cuts "70 mm", it would read "0 mm". */
function inSight(middle: number, label: Element, width: number): number {
  const half = (label as SVGTextElement).getComputedTextLength() / 2 + 2; // with its outline
  if (middle < 0) return Math.min(middle, -half);
  if (middle > width) return Math.max(middle, width + half);
  return Math.max(half, Math.min(middle, width - half));
}

function setAll(element: Element, attributes: Readonly<Record<string, number>>): void {
  for (const [name, value] of Object.entries(attributes))
    element.setAttribute(name, value.toFixed(1));
}
