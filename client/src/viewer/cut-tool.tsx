import type { CutPlane } from '@zorlen/workbench';
import { metresPerUnit } from '../geometry/model-view.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import { readNumber } from '../parameters/typed-number.ts';
import { lengthIn } from './lengths.ts';
import type { ViewerState } from './state.ts';

export interface ToolProps {
  readonly state: ViewerState;
  readonly solids: ShownModel;
}

const planes: readonly (readonly [plane: CutPlane, axis: 'x' | 'y' | 'z', title: string])[] = [
  ['yz', 'x', 'Left to right'],
  ['xz', 'y', 'Front to back'],
  ['xy', 'z', 'Bottom to top'],
];

/** Cuts the model open by up to three planes. */
export function CutTool({ state, solids }: ToolProps) {
  const { options } = state;
  const { value: cuts } = options.cuts;
  const unit = options.settings.value['grid.unit'];
  const { min, max } = solids.bounds;
  return (
    <>
      {planes.map(([plane, axis, title]) => {
        const cut = cuts.find((cut) => cut.plane === plane);
        const middle = (min[axis] + max[axis]) / 2;
        const { offset = middle, isFlipped = false } = cut ?? {};
        const move = (offset: number) => options.cut({ kind: 'plane', plane, offset, isFlipped });
        return (
          <div key={plane} class="cut">
            <label class="tick">
              <input
                type="checkbox"
                checked={cut !== undefined}
                onChange={() => (cut ? options.uncut(plane) : move(middle))}
              />
              {title}
            </label>
            {cut && (
              <>
                <input
                  type="range"
                  aria-label={title}
                  min={min[axis]}
                  max={max[axis]}
                  step={(max[axis] - min[axis]) / 500}
                  value={offset}
                  onInput={({ currentTarget }) => move(currentTarget.valueAsNumber)}
                />
                <input
                  type="text"
                  inputMode="decimal"
                  aria-label={`${title}, place`}
                  value={lengthIn(unit, offset)}
                  onChange={({ currentTarget }) => {
                    const typed = readNumber(currentTarget.value, unit);
                    if (typed) move(typed.value * metresPerUnit[unit]);
                  }}
                />
                <span class="unit">{unit}</span>
                <button
                  type="button"
                  title="Keep the other side"
                  aria-pressed={isFlipped}
                  onClick={() => options.cut({ ...cut, isFlipped: !isFlipped })}
                >
                  Flip
                </button>
              </>
            )}
          </div>
        );
      })}
    </>
  );
}
