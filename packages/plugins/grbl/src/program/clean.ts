import type { WorkOffset } from '@zorlen/runtime/machines/gcode';

const bitChange = /M0?6(?![\d.])/;
const tool = /T(\d+)/;

export const changesBit = (line: string) => bitChange.test(line);
export const withoutBitChange = (line: string) => line.replace(bitChange, '');
/** Which bit a line selects. */
export function toolOf(line: string): number | undefined {
  const number = tool.exec(line)?.[1];
  return number === undefined ? undefined : Number(number);
}
/** Which work zero a line chooses. */
export const workOffsetOf = (line: string) =>
  /G5[4-9](?![\d.])/.exec(line)?.[0] as WorkOffset | undefined;
export const withoutTool = (line: string) => line.replace(tool, '');
export const movesAxes = (line: string) => /[XYZ][+-]?[\d.]/.test(line);
/** Many programs go to a place of the machine, as by "G53 G0 Z-5", before they ask for their first bit: nothing is cut there. */
export const movesToWork = (line: string) =>
  movesAxes(line) && !/G(?:28|30)(?![\d.])|G53G0?0(?!\d)|G0?0G53/.test(line);
/** Whether the line switches the router or the coolant on. "M30" doesn't: it ends the program. */
export const switchesOn = (line: string) => /M0?[3478](?!\d)/.test(line);
