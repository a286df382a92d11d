import { nameFrom } from '../objects/names.ts';

/** Splits output that separates its records by NUL. */
export function* recordsOf(output: Buffer): Generator<Buffer> {
  for (let start = 0; start < output.length;) {
    const end = output.indexOf(0, start);
    const stop = end < 0 ? output.length : end;
    if (stop > start) yield output.subarray(start, stop);
    start = stop + 1;
  }
}

/** A record as text, which leads back to its bytes where it names a file in another encoding. */
export const textOf: (record: Buffer) => string = nameFrom;
