import { isPlainRecord } from '@zorlen/core';
import { openControlRecord, type ControlRecord } from './control-record.ts';

/** By branch, the last revision that this computer and its backup both had. */
export interface BackedUp {
  /** The address of the backup. */
  readonly url?: string;
  readonly heads: Readonly<Record<string, string>>;
}

export function openBackedUp(path: string): ControlRecord<BackedUp> {
  return openControlRecord(path, (json) => {
    const { url, heads } = isPlainRecord(json) ? json : {};
    const known = Object.entries(isPlainRecord(heads) ? heads : {}).filter(
      (entry): entry is [string, string] =>
        typeof entry[1] === 'string' && /^[0-9a-f]{40,64}$/.test(entry[1]),
    );
    return { ...(typeof url === 'string' && { url }), heads: Object.fromEntries(known) };
  });
}
