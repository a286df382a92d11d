/*
 * Reads Git tree objects in one batch and decodes their bytes into maps from entry name to mode
 * and object id. readFolders resolves to a lookup, so a caller that walks level by level reads
 * once for a whole level. An id that is missing or was not read gives the shared empty map.
 */
import type { TreeListingEntry } from '../contract/port.ts';
import type { KeptEntry } from '../contract/tree.ts';
import { unreadableObject } from './object-answers.ts';
import { readObjects } from './object-batch.ts';
import { textOf } from './output.ts';
import type { GitStore } from './store.ts';

export interface StoredEntry {
  readonly mode: TreeListingEntry['mode'] | KeptEntry['mode'] | '120000' | '40000';
  readonly oid: string;
}

export type StoredFolder = ReadonlyMap<string, StoredEntry>;

/** Returns what the trees consist of by their ids. Without an id, that is nothing. */
export async function readFolders(
  store: GitStore,
  ids: readonly (string | undefined)[],
): Promise<(id: string | undefined) => StoredFolder> {
  const wanted = ids.filter((id) => id !== undefined);
  const bodies = await readObjects(store, wanted, 'tree');
  // A hex id has two digits for each byte, so 40 digits mean the 20 raw bytes that decodeTree has
  // to step over.
  const folders = new Map(
    Array.from(bodies, ([id, body]) => [id, decodeTree(body, id.length / 2)]),
  );
  return (id = '') => folders.get(id) ?? none;
}

const none: StoredFolder = new Map();

function decodeTree(body: Uint8Array, idLength: number): StoredFolder {
  const bytes = Buffer.from(body.buffer, body.byteOffset, body.byteLength);
  const entries = new Map<string, StoredEntry>();
  for (let start = 0; start < bytes.length;) {
    const space = bytes.indexOf(0x20, start);
    const end = bytes.indexOf(0, start);
    if (space < 0 || end < space) throw unreadableObject();
    const name = bytes.subarray(space + 1, end);
    const mode = modeOf(bytes.toString('latin1', start, space));
    // The jump over the raw id comes before the next search, because id bytes may themselves be 0
    // or 0x20.
    start = end + 1 + idLength;
    const oid = bytes.toString('hex', end + 1, start);
    const text = name.toString('latin1');
    entries.set(/^[\0-\x7f]*$/.test(text) ? text : textOf(name), { mode, oid });
  }
  return entries;
}

/** Old programs wrote other permissions, which Git takes for one of these two. */
function modeOf(mode: string): StoredEntry['mode'] {
  const type = Number.parseInt(mode, 8) & 0o170000;
  if (type === 0o040000) return '40000';
  if (type === 0o120000) return '120000';
  if (type === 0o160000) return '160000';
  // Only the owner's execute bit counts: 100775 becomes 100755, and 100664 becomes 100644.
  return Number.parseInt(mode, 8) & 0o100 ? '100755' : '100644';
}
