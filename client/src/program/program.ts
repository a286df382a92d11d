import { readPlateProgram } from '@zorlen/bambu-studio-plugin/container';
import { GcodeParser, type Toolpath } from '@zorlen/slicer-plugin/toolpath';
import { readMillingPath, type MillingPath } from './milling-path.ts';
import { isPackedProgram } from './names.ts';

/** A program that was read. A printer's has layers, and one for routers and mills has moves. */
export type Program =
  | { readonly kind: 'print'; readonly toolpath: Toolpath }
  | { readonly kind: 'milling'; readonly path: MillingPath };

export const stepsOf = (program: Program): number =>
  program.kind === 'print' ? program.toolpath.layers.length : program.path.moves.length;

export async function readProgram(
  name: string,
  bytes: Uint8Array,
  signal: AbortSignal,
): Promise<Program> {
  if (isBinaryGcode(name, bytes)) throw new BinaryGcodeError();
  if (isPackedProgram(name)) {
    return { kind: 'print', toolpath: await readToolpath(readPlateProgram(bytes), signal) };
  }
  const text = new TextDecoder().decode(bytes);
  return feedsFilament(text)
    ? { kind: 'print', toolpath: await readToolpath(bytes, signal) }
    : { kind: 'milling', path: await readMillingPath(text, signal) };
}

export class BinaryGcodeError extends Error {}

const isBinaryGcode = (name: string, bytes: Uint8Array): boolean =>
  /\.bgcode$/i.test(name) || new TextDecoder().decode(bytes.subarray(0, 4)) === 'GCDE';

/** Endings don't tell: ".gcode" is used for printers and for mills. */
export const feedsFilament = (text: string): boolean =>
  // Blanks within the line alone: `\s` would read a row of empty lines again from each of them.
  /^[ \t]*(?:N\d+[ \t]*)?G0*[0-3](?!\d)[^;(\r\n]*E[-+.\d]/im.test(text);

/** How much is read before the page has a turn again. */
const PIECE_BYTES = 1024 * 1024;

async function readToolpath(program: Uint8Array, signal: AbortSignal): Promise<Toolpath> {
  const parser = new GcodeParser(program.length / 28, { isForPicture: true });
  for (let start = 0; start < program.length; start += PIECE_BYTES) {
    parser.push(program.subarray(start, start + PIECE_BYTES));
    await new Promise((resolve) => setTimeout(resolve));
    signal.throwIfAborted();
  }
  return parser.finish();
}
