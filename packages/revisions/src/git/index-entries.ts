// What goes into an index: lines for "update-index".

import { nameBytes } from '../objects/names.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { recordsOf } from './output.ts';
import type { GitStore } from './store.ts';
import { storedChanges } from './stored-trees.ts';
import { writtenChanges } from './written-trees.ts';

/**
 * What a save or a switch has changed. To put just that into an index of many files takes less time than Git needs to compare
 * it with the whole revision. Returns nothing where it can't be told.
 */
export async function changedEntries(
  store: GitStore,
  { from, to }: { readonly from: string | undefined; readonly to: string | undefined },
): Promise<Line[] | undefined> {
  if (from === undefined || to === undefined) return undefined;
  const changes = writtenChanges(store, from, to) ?? (await storedChanges(store, from, to));
  const none = { mode: '0', oid: zeroObjectId(await store.format()) };
  return changes?.map(({ path, after: { mode, oid } = none }) =>
    lineOf(mode, oid, nameBytes(path)),
  );
}

export interface Staged {
  readonly lines: readonly Line[];
  /** The revision that the index stands at, if that is known. */
  readonly base?: string | undefined;
}

/**
 * What the person has staged, as lines for "update-index": the difference between the index and the revision that it
 * stands at. That is the one that it differs least from. Nothing while the index has unmerged entries.
 */
export async function stagedEntries(
  store: GitStore,
  place: readonly string[],
  bases: readonly string[],
): Promise<Staged | undefined> {
  let fewest: Staged | undefined;
  for (const base of new Set(bases)) {
    const isNone = /^0+$/.test(base);
    const entries = isNone
      ? await allEntries(store, place)
      : await entriesSince(store, place, base);
    if (entries === 'unmerged') return undefined;
    if (entries && (!fewest || entries.length < fewest.lines.length)) {
      fewest = { lines: entries, ...(!isNone && { base }) };
    }
    if (fewest?.lines.length === 0) break;
  }
  return fewest;
}

/** For looks at an index that somebody else may be writing. */
const env = { GIT_OPTIONAL_LOCKS: '0' };

export async function allEntries(
  store: GitStore,
  place: readonly string[],
): Promise<Line[] | 'unmerged'> {
  const lines: Line[] = [];
  for (const record of recordsOf(
    await store.output([...place, 'ls-files', '--stage', '-z'], { env }),
  )) {
    const tab = record.indexOf('\t');
    const [mode, oid, stage] = fieldsOf(record.subarray(0, tab));
    if (stage !== '0') return 'unmerged';
    lines.push(lineOf(mode, oid, record.subarray(tab + 1)));
  }
  return lines;
}

/** Returns nothing when there is no such revision. */
async function entriesSince(
  store: GitStore,
  place: readonly string[],
  base: string,
): Promise<Line[] | 'unmerged' | undefined> {
  const command = [...place, 'diff-index', '--cached', '--raw', '-z', '--no-renames', base, '--'];
  const { exitCode, stdout } = await store.run(command, { env });
  if (exitCode !== 0) return undefined;
  const lines: Line[] = [];
  const records = recordsOf(stdout);
  for (const header of records) {
    const [, mode, , oid, status] = fieldsOf(header);
    const path = records.next().value as Buffer;
    if (status.startsWith('U')) return 'unmerged';
    lines.push(lineOf(status.startsWith('D') ? '0' : mode, oid, path));
  }
  return lines;
}

function fieldsOf(header: Buffer): [string, string, string, string, string] {
  return header.toString('latin1').split(' ') as [string, string, string, string, string];
}

/** A line for "update-index --index-info". Names needn't be UTF-8. */
export type Line = Buffer;

export function lineOf(mode: string, oid: string, path: Uint8Array): Line {
  return Buffer.concat([Buffer.from(`${mode} ${oid}\t`), path, Buffer.of(0)]);
}
