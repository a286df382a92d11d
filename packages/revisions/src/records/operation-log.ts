// Each device notes how it moved branches, so that a person's last change can be found and taken back. The notes are
// revisions of a ref of their own, and travel with it.

import { createSerialQueue, isPlainRecord, randomUuid } from '@zorlen/core';
import type { NamedHead, RevisionPort } from '../contract/port.ts';
import type { Person, RevisionActor } from '../contract/provenance.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import type { ControlRecord } from './control-record.ts';

export interface OpsEntry {
  readonly v: 1;
  /** The full ref of the branch. */
  readonly ref: string;
  readonly from?: string;
  readonly to?: string;
  /** Why the revision was saved, or "move". */
  readonly kind: string;
  /** The revision that this one took back. */
  readonly undoes?: string;
  /** Revisions that the person has agreed to take out of the branch everywhere. */
  readonly gone?: readonly string[];
  /** What the branch has in their place. */
  readonly came?: readonly string[];
  /** The id of whoever did it. */
  readonly actor: string;
  /** What the computer is called. Earlier versions didn't note it. */
  readonly computer?: string;
  readonly at: number;
}

/** A line of any log that is known here. */
export interface KnownEntry extends OpsEntry {
  /** It stands in a log of this computer. */
  readonly isOwn: boolean;
}

/** By person, the name under which this computer writes. */
export interface RecordDevices {
  readonly devices: Readonly<Record<string, string>>;
  readonly retired: readonly string[];
}

const devicePattern = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export function recordDevicesOf(json: unknown): RecordDevices {
  const { devices, retired } = isPlainRecord(json) ? json : {};
  const isDevice = (id: unknown): id is string => typeof id === 'string' && devicePattern.test(id);
  const known = Object.entries(isPlainRecord(devices) ? devices : {}).filter(
    (entry): entry is [string, string] => isDevice(entry[1]),
  );
  return {
    devices: Object.fromEntries(known),
    retired: Array.isArray(retired) ? retired.filter(isDevice) : [],
  };
}

export const opsRefs = 'refs/qiv/ops';

export function opsRefName(deviceId: string): string {
  return `${opsRefs}/${deviceId}`;
}

/** Where the log of another computer is kept once it was fetched. */
const copiedLog = /^refs\/qiv\/remotes\/[^/]+\/qiv\/ops\/[^/]+$/;

function deviceIdOf(ref: string): string {
  return ref.slice(ref.lastIndexOf('/') + 1);
}

/** A full segment is never written again, so a long log costs no more than a short one. */
const sealedBytes = 64 * 1024;

/** How often lines are added anew because another host of this computer was faster. */
const appendAttempts = 5;

type LogPort = Pick<
  RevisionPort,
  | 'isWhole'
  | 'listRefs'
  | 'listTree'
  | 'readRef'
  | 'readRevision'
  | 'readTree'
  | 'writeRevision'
  | 'updateRef'
>;

interface LogState {
  readonly head: string | undefined;
  readonly tree: ImmutableRevisionTree;
}

export type OperationLog = ReturnType<typeof createOperationLog>;

export function createOperationLog(port: LogPort, record: ControlRecord<RecordDevices>) {
  const inOrder = createSerialQueue();

  const deviceOf = async (person: Person): Promise<string> => {
    const { devices, retired } = await record.read();
    const known = devices[person.id];
    if (known) return known;
    const deviceId = randomUuid();
    await record.write({ devices: { ...devices, [person.id]: deviceId }, retired });
    return deviceId;
  };

  /** By their refs, the logs as they were written here last. Nobody else writes them but other hosts of this computer. */
  const written = new Map<string, LogState>();

  const stateOf = async (name: string): Promise<LogState> => {
    const head = await port.readRef(name);
    const tree = head === undefined ? undefined : await port.readTree(head);
    return { head, tree: tree ?? new ImmutableRevisionTree() };
  };

  /** All that can still be read. Lines are only ever added, so the latest version of a segment has the most. */
  const readableSegmentsOf = async (head: string) => {
    const segments = new Map<string, { readonly content: Uint8Array }>();
    let id: string | undefined = head;
    while (id !== undefined) {
      const files = await port.listTree(id).catch(() => undefined);
      let isWhole = files !== undefined;
      for (const { path } of files ?? []) {
        if (segments.has(path)) continue;
        const tree = await port.readTree(id, { paths: [path] }).catch(() => undefined);
        const content = tree?.get(path);
        if (content) segments.set(path, { content });
        else isWhole = false;
      }
      if (isWhole) break;
      id = (await port.readRevision(id).catch(() => undefined))?.parents[0];
    }
    return segments;
  };

  /**
   * The person's own Git may clean up just while a line is written, and take a part of it along. From then on it would fail
   * whenever it cleans up. So a log that lacks something begins anew, with the lines that are left.
   */
  const mend = async (person: Person) => {
    const logs = await port.listRefs(opsRefs);
    const copies = (await port.listRefs('refs/qiv/remotes')).filter(({ name }) =>
      copiedLog.test(name),
    );
    if (await port.isWhole([...logs, ...copies].map(({ head }) => head))) return;
    for (const { name, head } of copies) {
      if (!(await port.isWhole([head]))) await port.updateRef({ name, expectedHead: head });
    }
    for (const { name, head } of logs) {
      if (await port.isWhole([head])) continue;
      const tree = new ImmutableRevisionTree().with(await readableSegmentsOf(head));
      const next = await writeLog(tree, [], person, Date.now());
      await port.updateRef({ name, expectedHead: head, head: next });
      written.delete(name);
    }
  };
  let mended: Promise<void> | undefined;
  /** Where that fails, lines are added as they were. */
  const mendOnce = (person: Person) => (mended ??= mend(person).catch(() => undefined));

  const writeLog = async (
    tree: ImmutableRevisionTree,
    parents: readonly string[],
    actor: Person,
    createdAt: number,
  ): Promise<string> => {
    const { commitId } = await port.writeRevision({
      tree,
      parents,
      provenance: { source: 'user', actor, capture: 'save', via: 'log', createdAt },
      summary: { generated: 'Operation log' },
      largeObjects: false,
    });
    return commitId;
  };

  /** Returns whether the log was still as it was known. */
  const appendOnce = async (deviceId: string, person: Person, entry: OpsEntry) => {
    const name = opsRefName(deviceId);
    const { head, tree } = written.get(name) ?? (await stateOf(name));
    written.delete(name);
    const last = Math.max(0, tree.size - 1);
    const isSealed = (tree.get(segmentPath(last))?.length ?? 0) >= sealedBytes;
    const path = segmentPath(isSealed ? last + 1 : last);
    const line = Buffer.from(`${JSON.stringify(entry)}\n`);
    const content = Buffer.concat([tree.get(path) ?? new Uint8Array(), line]);
    const next = tree.with(new Map([[path, { content }]]));
    const parents = head === undefined ? [] : [head];
    const commitId = await writeLog(next, parents, person, entry.at);
    const { status } = await port.updateRef({ name, expectedHead: head, head: commitId });
    if (status !== 'updated') return false;
    written.set(name, { head: commitId, tree: next });
    return true;
  };

  const readAt = async (head: string | undefined): Promise<OpsEntry[]> => {
    const tree = head === undefined ? undefined : await port.readTree(head);
    const segments = Array.from({ length: tree?.size ?? 0 }, (_, index) =>
      Buffer.from(tree!.get(segmentPath(index)) ?? new Uint8Array()).toString(),
    );
    return segments.join('').split('\n').flatMap(entryOf);
  };

  return {
    append: (actor: RevisionActor, entry: OpsEntry): Promise<void> =>
      inOrder(async () => {
        const person = personOf(actor);
        await mendOnce(person);
        const deviceId = await deviceOf(person);
        for (let attempt = 0; attempt < appendAttempts; attempt += 1) {
          if (await appendOnce(deviceId, person, entry)) return;
        }
        throw new Error('Another host kept writing this device’s operation log.');
      }),

    /** The name under which this computer writes for the person, and all under which it has written. */
    devices: (actor: RevisionActor) =>
      inOrder(async () => {
        const current = await deviceOf(personOf(actor));
        const { devices, retired } = await record.read();
        return { current, all: new Set([...Object.values(devices), ...retired]) };
      }),

    /** All entries, in the order they were noted. */
    read: (actor: RevisionActor): Promise<OpsEntry[]> =>
      inOrder(async () => {
        await mendOnce(personOf(actor));
        return readAt(await port.readRef(opsRefName(await deviceOf(personOf(actor)))));
      }),

    /** Looks with the next line whether any are missing. */
    lookAgain(): void {
      mended = undefined;
    },

    /** The logs of this computer, and those of others as the backup had them last. */
    async readAll(): Promise<KnownEntry[]> {
      const own = await port.listRefs(opsRefs);
      const ownIds = new Set(own.map(({ name }) => deviceIdOf(name)));
      const copies = (await port.listRefs('refs/qiv/remotes')).filter(({ name }) => {
        const deviceId = copiedLog.test(name) ? deviceIdOf(name) : undefined;
        return deviceId !== undefined && !ownIds.has(deviceId);
      });
      const entriesOf = async (logs: readonly NamedHead[]) =>
        (await Promise.all(logs.map(({ head }) => readAt(head)))).flat();
      const ours = await entriesOf(own);
      // Where the project was copied, the log of the other copy begins with lines of ours.
      const known = new Set(ours.map((entry) => JSON.stringify(entry)));
      const theirs = (await entriesOf(copies)).filter((entry) => !known.has(JSON.stringify(entry)));
      return [
        ...ours.map((entry) => ({ ...entry, isOwn: true })),
        ...theirs.map((entry) => ({ ...entry, isOwn: false })),
      ];
    },

    /** Gives up a name under which a remote has another log. Returns the one that takes its place. */
    retire: (deviceId: string): Promise<string | undefined> =>
      inOrder(async () => {
        const { devices, retired } = await record.read();
        const owner = Object.keys(devices).find((person) => devices[person] === deviceId);
        if (owner === undefined) return undefined;
        const successor = randomUuid();
        const renamed = { ...devices, [owner]: successor };
        const head = await port.readRef(opsRefName(deviceId));
        await record.write({ devices: renamed, retired: [...retired, deviceId] });
        if (head === undefined) return successor;
        await port.updateRef({ name: opsRefName(successor), head });
        // From now on, what stands under the old name is the log of another computer.
        await port.updateRef({ name: opsRefName(deviceId), expectedHead: head });
        return successor;
      }),
  };
}

function personOf(actor: RevisionActor): Person {
  return actor.kind === 'agent' ? actor.onBehalfOf : actor;
}

function segmentPath(number: number): string {
  return `segments/${number}.jsonl`;
}

function entryOf(line: string): OpsEntry[] {
  try {
    const value: unknown = JSON.parse(line);
    return isOpsEntry(value) ? [value] : [];
  } catch {
    return [];
  }
}

export function isOpsEntry(value: unknown): value is OpsEntry {
  if (!isPlainRecord(value)) return false;
  const { v, ref, from, to, kind, undoes, actor, computer, at, gone, came } = value;
  const isText = (field: unknown) => typeof field === 'string';
  return (
    v === 1 &&
    [ref, kind, actor].every(isText) &&
    [from, to, undoes, computer].every((field) => field === undefined || isText(field)) &&
    [gone, came].every((ids) => ids === undefined || (Array.isArray(ids) && ids.every(isText))) &&
    typeof at === 'number'
  );
}
