import { useEffect, useLayoutEffect, useMemo, useState } from 'preact/hooks';
import { watchClicks, type CanvasPlace } from '../geometry/clicks.ts';
import { watchPointer } from '../geometry/pointer-rest.ts';
import { findAgain, findPin, pickAt } from '../measure/find-again.ts';
import { alongAxes, measure, TOUCHING, type Finding } from '../measure/findings.ts';
import { pointAt, type Pointed } from '../measure/pointing.ts';
import type { ToolProps } from './cut-tool.tsx';
import { showFinding } from './dimensions.tsx';
import { showLength } from './lengths.ts';
import { mark } from './marks.ts';
import { SmallestDistance } from './smallest-distance.tsx';

const titles = {
  length: 'Length',
  radius: 'Radius',
  diameter: 'Diameter',
  distance: 'Distance',
  clearance: 'Smallest distance',
  angle: 'Angle',
} as const;
const names = { corner: 'a corner', edge: 'an edge', face: 'a face' } as const;

/** Measures what the person points at: one corner, edge or face, or two of them together. */
export function MeasureTool({ state, solids }: ToolProps) {
  const view = state.view.value!;
  const { options } = state;
  const unit = options.settings.value['grid.unit'];
  const [picked, pick] = useState<readonly Pointed[]>([]);
  const [pointed, point] = useState<Pointed>();
  const [exact, setExact] = useState<{ of: typeof picked; finding: Finding }>();

  // The tool listens as soon as it is seen.
  useLayoutEffect(() => {
    const { canvas } = view;
    const end = new AbortController();
    const { signal } = end;
    const look = (event: PointerEvent) =>
      point(event.buttons === 0 ? pointAt(view, event) : undefined);
    const onClick = (place: CanvasPlace, { detail }: MouseEvent) => {
      if (detail > 1) return; // who clicks twice means one thing, and no distance from it to itself
      const found = pickAt(view, place);
      pick((before) => (!found ? [] : before.length === 1 ? [...before, found] : [found]));
    };
    watchPointer(canvas, look, signal);
    canvas.addEventListener('pointerleave', () => point(undefined), { signal });
    watchClicks(canvas, onClick, signal);
    // A double click brings back who got lost beside the model. On it, the view stays as it is.
    const keepView = (event: MouseEvent) => {
      if (view.hit(event)) event.stopImmediatePropagation();
    };
    canvas.addEventListener('dblclick', keepView, { signal, capture: true });
    return () => end.abort();
  }, [view]);
  // After another build the same places may be elsewhere, or gone.
  useEffect(() => {
    pick((before) => before.flatMap((place) => findAgain(solids, place.pick) ?? []));
  }, [solids]);
  useEffect(() => mark(view, [...picked, ...(pointed ? [pointed] : [])]), [view, picked, pointed]);

  const [one, other] = picked;
  const own = useMemo(() => (one ? measure(one.feature, other?.feature) : []), [one, other]);
  const clearance = exact?.of === picked ? exact.finding : undefined;
  const findings = clearance ? [...own, clearance] : own;
  const areOnTwoParts =
    one && other && one.pick.part !== other.pick.part && one.pick.part && other.pick.part;
  // Faces that are flush have no distance, though their parts may be far from each other.
  const isOfPlanes = areOnTwoParts && [one, other].every(({ feature }) => feature.kind === 'plane');
  // Of planes, which have no end, only the shortest way between them means something.
  const hasPlane = picked.some(({ feature }) => feature.kind === 'plane');
  // Scans, and what a cut has opened, have no sides and edges that would have a distance.
  const isFromPlace = picked.some(
    ({ pick: { kind }, feature }) =>
      feature.kind === 'curve' || (feature.kind === 'corner' && kind === 'face'),
  );
  const distanceTitle = isOfPlanes
    ? 'Between their planes'
    : isFromPlace
      ? 'From where you clicked'
      : titles.distance;
  const rows = findings.flatMap((finding) => {
    const isDistance = finding.kind === 'distance';
    const title = isDistance ? distanceTitle : titles[finding.kind];
    const steps = isDistance && !hasPlane ? alongAxes(finding) : [];
    return [
      [title, showFinding(finding, unit)],
      ...steps.map(({ axis, length }) => [`Along ${axis}`, showLength(unit, length)]),
    ];
  });
  useEffect(() => {
    state.measured.value = clearance ? [clearance] : own;
    return () => (state.measured.value = []);
  }, [state, own, clearance]);
  return (
    <>
      {!other && (
        <p class="guide">
          {one
            ? `This is ${names[one.pick.kind]}. Click something else to measure from here.`
            : 'Click a corner, an edge or a face.'}
        </p>
      )}
      {other && own.length === 0 && (
        <p class="guide" role="status">
          Curves have no one place to measure from. Click a straight edge, a circle, a corner or a
          flat face.
        </p>
      )}
      {rows.length > 0 && (
        <dl aria-live="polite">
          {rows.map(([title, size], index) => (
            <div key={index}>
              <dt>{title}</dt>
              <dd>{size}</dd>
            </div>
          ))}
        </dl>
      )}
      {clearance && clearance.value < TOUCHING && <p class="guide">They touch or overlap.</p>}
      {areOnTwoParts && !clearance && (
        <SmallestDistance
          key={`${one.pick.part} ${other.pick.part}`}
          state={state}
          solids={solids}
          between={[one.pick.part, other.pick.part]}
          onFound={(finding) => setExact({ of: picked, finding })}
        />
      )}
      {own.length > 0 && !clearance && picked.every(({ pick: { part } }) => part !== '') && (
        <button
          type="button"
          onClick={() => {
            const measurement = { picks: picked.map((place) => place.pick) };
            options.pinned.value = [...options.pinned.value, measurement];
            pick([]);
          }}
        >
          Pin it
        </button>
      )}
      {options.pinned.value.length > 0 && (
        <button
          type="button"
          onClick={({ detail }) => {
            // It comes up where "Pin it" was, and would take the second click on that.
            if (detail < 2) options.pinned.value = [];
          }}
        >
          Take off all pins
        </button>
      )}
    </>
  );
}

/** What pinned measurements tell about the parts that are seen now. */
export function pinnedFindings({ state, solids }: ToolProps): Finding[] {
  const { pinned, hidden } = state.options;
  void hidden.value;
  return pinned.value.flatMap((pin) => {
    const found = findPin(solids, pin);
    const [one, other] = found;
    const isSeen = found.every(({ shape }) => !shape || solids.isSeen({ node: shape }));
    return one && isSeen ? measure(one.feature, other?.feature) : [];
  });
}
