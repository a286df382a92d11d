import { isPlainRecord } from '@zorlen/core';

/** Says that a project's first revision is still to be saved. It is deleted with that. */
export const startRecordPath = '.qiv/start.json';

/** Whether the project began empty, or with files that were there before. */
export type StartOrigin = 'create' | 'import';

const MAX_BYTES = 1024;

export function formatStartRecord(origin: StartOrigin): string {
  return `${JSON.stringify({ version: 1, origin })}\n`;
}

/** Returns nothing for any other content. */
export function parseStartRecord(bytes: Uint8Array): StartOrigin | undefined {
  if (bytes.length > MAX_BYTES) return undefined;
  try {
    const record: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    if (!isPlainRecord(record) || Object.keys(record).length !== 2) return undefined;
    const { version, origin } = record;
    return version === 1 && (origin === 'create' || origin === 'import') ? origin : undefined;
  } catch {
    return undefined;
  }
}
