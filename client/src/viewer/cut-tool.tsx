/*
 * Lists the cuts of the model as rows of boxes, with a slider, a text field and a flip button for
 * plane cuts. Everything is read from `options.cuts`, and each change goes back through
 * `options.cut` or `options.uncut`, so the rows hold no state of their own. Offsets are in metres
 * throughout; the unit of the grid matters only where a length is shown or typed.
 */
import type { CutPlane, LengthUnit, ViewCut } from '@zorlen/workbench';
import type { ShownModel } from '../geometry/shown-model.ts';
import { showNotice } from '../notice/state.ts';
import { convertNumber, readNumber } from '../parameters/typed-number.ts';
import { lengthIn, showLength } from './lengths.ts';
import type { ViewerState } from './state.ts';
import type { ViewOptions } from './view-options.ts';

type PlaneCut = Extract<ViewCut, { readonly kind: 'plane' }>;
type WedgeCut = Extract<ViewCut, { readonly kind: 'revolution' }>;

export interface ToolProps {
  readonly state: ViewerState;
  readonly solids: ShownModel;
}

/**
 * A plane is named by the two axes that it spans, and its offset counts along the third, which
 * stands beside it here.
 */
const planes: readonly (readonly [plane: CutPlane, axis: 'x' | 'y' | 'z', title: string])[] = [
  ['yz', 'x', 'Left to right'],
  ['xz', 'y', 'Front to back'],
  ['xy', 'z', 'Bottom to top'],
];

/** Cuts the model open by planes. Wedges, as the agent makes them, can be closed again. */
export function CutTool({ state: { options, view }, solids }: ToolProps) {
  const cuts = options.cuts.value;
  const planeCuts = cuts.filter((cut) => cut.kind === 'plane');
  const wedges = cuts.filter((cut) => cut.kind === 'revolution');
  return (
    <>
      {planes.map(([plane, axis, title]) => {
        // A plane can have several cuts, each with its own row. Without one, a single `undefined`
        // gives the empty box that adds it.
        const inPlane = planeCuts.filter((cut) => cut.plane === plane);
        const range = { min: solids.bounds.min[axis], max: solids.bounds.max[axis] };
        // What stands before the eye goes, or the model would look as closed as before.
        const add = () => {
          // The cut starts in the middle of the model. An unflipped one takes away the side of
          // larger coordinates. With a range from 0 to 10 and the camera at -20, the offset is 5
          // and the cut is flipped, so what lies below 5 goes. This needs a view by the time the
          // box is ticked.
          const offset = (range.min + range.max) / 2;
          const isFlipped = view.value!.orbit.camera.position[axis] < offset;
          options.cut({ kind: 'plane', plane, offset, isFlipped });
        };
        // The box that is ticked stays in its row, and with it the focus.
        return (inPlane.length > 0 ? inPlane : [undefined]).map((cut, index) => (
          <div key={index === 0 ? plane : `${plane}-${index}`} class="cut">
            <Tick
              title={title}
              isOn={cut !== undefined}
              onChange={cut ? () => options.uncut(cut) : add}
            />
            {cut && <PlaneCutPlace {...{ options, cut, title, range }} />}
          </div>
        ));
      })}
      {wedges.map((cut, index) => (
        <div key={index} class="cut">
          <Tick title={titleOf(cut)} isOn onChange={() => options.uncut(cut)} />
        </div>
      ))}
    </>
  );
}

interface PlaneCutPlaceProps {
  readonly options: ViewOptions;
  readonly cut: PlaneCut;
  readonly title: string;
  /** Where the model begins and ends along the axis. */
  readonly range: { readonly min: number; readonly max: number };
}

/**
 * The slider is bound to the model's range, in 500 steps. A typed place isn't held to that range
 * here.
 */
function PlaneCutPlace({ options, cut, title, range: { min, max } }: PlaneCutPlaceProps) {
  const unit = options.settings.value['grid.unit'];
  // The old cut goes along as the second argument, which `add` leaves out, because here an
  // existing cut is changed.
  const move = (offset: number) => options.cut({ ...cut, offset }, cut);
  return (
    <>
      <input
        type="range"
        aria-label={title}
        aria-valuetext={showLength(unit, cut.offset)}
        min={min}
        max={max}
        step={(max - min) / 500}
        value={cut.offset}
        onInput={({ currentTarget }) => move(currentTarget.valueAsNumber)}
      />
      <input
        type="text"
        inputMode="decimal"
        aria-label={`${title}, place`}
        value={lengthIn(unit, cut.offset)}
        onChange={({ currentTarget }) => {
          const place = readPlace(currentTarget.value, unit);
          // Tested by type, not by truth, because 0 is a valid place.
          if (typeof place === 'number') return move(place);
          // An emptied field is no mistake worth a notice; it just gets its old value back.
          if (currentTarget.value.trim()) showNotice(place.problem);
          // Written into the element itself: the cut hasn't changed, so no new drawing would
          // replace the typed text.
          currentTarget.value = lengthIn(unit, cut.offset);
        }}
      />
      <span class="unit">{unit}</span>
      <button
        type="button"
        title="Keep the other side"
        aria-pressed={cut.isFlipped}
        onClick={() => options.cut({ ...cut, isFlipped: !cut.isFlipped }, cut)}
      >
        Flip
      </button>
    </>
  );
}

/** Gives the typed length in metres. */
function readPlace(text: string, unit: LengthUnit): number | { readonly problem: string } {
  const typed = readNumber(text, unit);
  if ('problem' in typed) return typed;
  // Only a null or undefined result becomes a problem; a length of 0 passes.
  return convertNumber(typed, 'm') ?? { problem: `“${text}” is no length.` };
}

interface TickProps {
  readonly title: string;
  readonly isOn: boolean;
  readonly onChange: () => void;
}

/**
 * It doesn't pass on the new state of the box: the caller already chose whether a change adds or
 * removes the cut.
 */
function Tick({ title, isOn, onChange }: TickProps) {
  return (
    <label class="tick">
      <input type="checkbox" checked={isOn} onChange={onChange} />
      {title}
    </label>
  );
}

/**
 * The end isn't brought back into a full turn: 350° with a sweep of 20° reads "to 370°". A
 * negative sweep gives an end below the start.
 */
function titleOf({ axis, startDegrees, sweepDegrees }: WedgeCut): string {
  return `Around ${axis}, from ${startDegrees}° to ${startDegrees + sweepDegrees}°`;
}
