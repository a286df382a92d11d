import { readFilamentColors } from '@zorlen/bambu-studio-plugin/container';
import { GcodeParser } from './parse-gcode.ts';

const PIECE_BYTES = 2 * 1024 * 1024; // read before others have a turn

export interface PrintSummary {
  readonly facts: {
    readonly process: 'fff';
    readonly layers: number;
    /** "#RRGGBB" for each filament, where the program tells them. */
    readonly colors?: readonly string[];
  };
  /** Milliseconds. */
  readonly estimatedDuration?: number;
}

/** Sums up a print program that is unpacked: its layers, its time and its colours. */
export async function summarizePrint(program: Uint8Array): Promise<PrintSummary> {
  const parser = new GcodeParser(program.length / 28);
  for (let start = 0; start < program.length; start += PIECE_BYTES) {
    parser.push(program.subarray(start, start + PIECE_BYTES));
    await new Promise((resolve) => setTimeout(resolve));
  }
  const { layers, headerEstimate, slicerEstimate } = parser.finish();
  const seconds = headerEstimate?.seconds ?? slicerEstimate ?? layers.at(-1)?.endTime;
  const colors = readFilamentColors(program);
  return {
    facts: { process: 'fff', layers: layers.length, ...(colors.length > 0 && { colors }) },
    ...(seconds !== undefined && { estimatedDuration: Math.round(seconds * 1000) }),
  };
}
