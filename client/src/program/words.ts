import { durationOf } from '@zorlen/core';
import type { Toolpath } from '@zorlen/slicer-plugin/toolpath';
import type { MillingBit, MillingPath } from './milling-path.ts';
import type { Program } from './program.ts';

const number = new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 });
export const describeLength = (millimetres: number): string => number.format(millimetres);

/** How far a program is shown. */
export function describeStep(program: Program, step: number): string {
  return program.kind === 'print'
    ? describeLayer(program.toolpath, step)
    : describeMove(program.path, step);
}

/** "Layer 12 of 50 · 2.4 mm · 1 h 5 min printed" */
function describeLayer(toolpath: Toolpath, index: number): string {
  const { layers } = toolpath;
  const { z, endTime } = layers[index]!;
  const height = z === undefined ? [] : [`${Number(z.toFixed(3))} mm`];
  const parts = [`Layer ${index + 1} of ${layers.length}`, ...height];
  // The moves take longer than their speeds tell: the slicer's estimate knows how printers speed up and brake.
  const share = endTime / (layers.at(-1)!.endTime || 1);
  return [...parts, `${describeTime(share * timeOf(toolpath))} printed`].join(' · ');
}

/** "Line 41 of 98 · T1 · X 10, Y 20, Z -1 mm" */
function describeMove({ pieces, moves, bits, lineCount }: MillingPath, index: number): string {
  const { line, pieceEnd } = moves[index]!;
  const place = Array.from(pieces.positions.subarray(pieceEnd * 6 - 3, pieceEnd * 6));
  const bit = bits.findLast(({ firstMove }) => firstMove <= index);
  return [
    `Line ${line} of ${lineCount}`,
    ...(bit?.number === undefined ? [] : [nameOfBit(bit)]),
    `${place.map((at, axis) => `${'XYZ'[axis]} ${describeLength(at)}`).join(', ')} mm`,
  ].join(' · ');
}

export const nameOfBit = ({ number: bit }: MillingBit): string =>
  bit === undefined ? 'The bit that is fitted' : `T${bit}`;

/** "Not shown: M98 in line 7, variables in line 9 and 3 others." */
export function describeUnseen({ unseen }: MillingPath): string | undefined {
  if (unseen.length === 0) return undefined;
  const parts = unseen.map(({ name, line, count }) => {
    const others = count > 1 ? ` and ${count - 1} ${count === 2 ? 'other' : 'others'}` : '';
    return `${name} in line ${line}${others}`;
  });
  return `Not shown: ${parts.join(', ')}.`;
}

/** In whole minutes: no estimate is better than that. */
export const describeTime = (seconds: number): string => durationOf(Math.max(60, seconds) * 1000);

/** What the slicer estimated, else what the moves alone take. */
export function timeOf({ headerEstimate, slicerEstimate, layers }: Toolpath): number {
  return headerEstimate?.seconds ?? slicerEstimate ?? layers.at(-1)?.endTime ?? 0;
}
