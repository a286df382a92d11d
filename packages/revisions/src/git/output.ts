import { RevisionPortError } from '../contract/errors.ts';

/** Splits output that separates its records by NUL. */
export function* recordsOf(output: Buffer): Generator<Buffer> {
  for (let start = 0; start < output.length;) {
    const end = output.indexOf(0, start);
    const stop = end < 0 ? output.length : end;
    if (stop > start) yield output.subarray(start, stop);
    start = stop + 1;
  }
}

const strictText = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** Returns nothing for a name that is no UTF-8. */
export function decodePath(bytes: Uint8Array): string | undefined {
  try {
    return strictText.decode(bytes);
  } catch {
    return undefined;
  }
}

/** A record as text, also where it names a file in another encoding. */
export function textOf(record: Buffer): string {
  return decodePath(record) ?? record.toString();
}

/** Nobody could write it here, and a merge would take it for deleted. */
export function oddlyNamed(path: string): RevisionPortError {
  const message = `A revision has a file whose name is not UTF-8: ${path}. Rename it.`;
  return new RevisionPortError('ENGINE_FAILED', message);
}
