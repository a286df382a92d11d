import { concatBytes } from '@zorlen/core';
import { cleanGcodeLine, gcodeWords } from '@zorlen/runtime/machines/gcode';
import { carveraCommands } from '../device-values.ts';

/**
 * The program, with a last line that stops the spindle if it leaves it turning. It has to stand in the program: the
 * mill also reaches the end when the network has failed.
 */
export function withSpindleOff(program: Uint8Array): Uint8Array {
  const text = new TextDecoder('latin1').decode(program);
  if (!leavesSpindleOn(text)) return program;
  const line = `${text.endsWith('\n') ? '' : '\n'}${carveraCommands.spindleOff}\n`;
  return concatBytes([program, new TextEncoder().encode(line)]);
}

/** The last word about the spindle decides, so the lines are read from the end. */
function leavesSpindleOn(text: string): boolean {
  for (let end = text.length; end > 0;) {
    const start = text.lastIndexOf('\n', end - 1) + 1;
    const line = text.slice(start, end);
    const codes = /m/i.test(line) ? gcodeWords(cleanGcodeLine(line)) : [];
    const last = codes.findLast(([letter, value]) => letter === 'M' && value >= 3 && value <= 5);
    if (last) return last[1] !== 5;
    end = start - 1;
  }
  return false;
}
