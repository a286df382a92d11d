/*
 * Puts the figures of a milling program into words beside its picture: what is left out, the reach
 * on each axis, the deepest cut and the bits. It works nothing out itself. The colours come from
 * the module that draws the program and go by a bit's place in the list, not by its number, so the
 * list must keep its order to match the picture.
 */
import { linearAxes } from '@zorlen/runtime/machines/gcode';
import { axisColors } from '../geometry/ground.ts';
import { colorOfBit, rapidColor } from './milling-drawing.ts';
import type { MillingPath } from './milling-path.ts';
import { describeLength, describeUnseen, nameOfBit } from './words.ts';

/** How far a program goes, how deep it cuts, and with which bits. */
export function MillingLegend({ path }: { readonly path: MillingPath }) {
  const { bits, extents, lowestCut } = path;
  const unseen = describeUnseen(path);
  return (
    <div class="legend">
      {unseen && <p>{unseen}</p>}
      <p>From the work zero</p>
      <ul>
        {linearAxes.map((axis, index) => {
          const { [axis]: reach } = extents;
          // An axis without a known reach gets no entry.
          if (!reach) return undefined;
          return (
            <li key={axis}>
              <span style={{ background: axisColors[index] }} />
              {axis.toUpperCase()} {describeLength(reach.min)} to {describeLength(reach.max)} mm
            </li>
          );
        })}
      </ul>
      {lowestCut === undefined ? (
        <p>Cuts nothing</p>
      ) : (
        <p>Cuts down to Z {describeLength(lowestCut)} mm</p>
      )}
      <ol>
        {bits.map((bit, index) => (
          <li key={bit.firstMove}>
            <span style={{ background: colorOfBit(index) }} />
            {nameOfBit(bit)}
          </li>
        ))}
        <li>
          <span style={{ background: rapidColor }} />
          Rapid moves
        </li>
      </ol>
    </div>
  );
}
