// Before machines had a store of their own, each workspace kept a journal of those that were bound in it. What such
// journals still tell is taken over when the store is opened, and the journals stay as they are.

import { lstat, mkdir, readdir, realpath, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { codeOf, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { StoreClaim } from './claim.ts';
import { readJsonFile } from './json-file.ts';
import { parseMachineBindingRecord, type MachineRecord } from './machine-record.ts';

const AUTHORITY_FOLDER = '.qiv';
const JOURNAL_FILE = 'machines.journal';

/** A binding as a journal told of it, with what its machine was and said last. */
export interface LegacyBinding extends PlainRecord {
  readonly workspaceId: string;
  readonly machineId: string;
  readonly providerId: string;
  readonly physicalId: string;
  readonly last?: { readonly descriptor: unknown; readonly snapshot: unknown };
}

export interface LegacyFold {
  readonly bindings: LegacyBinding[];
  /** The state of each request, by the JSON text of its workspace and id. */
  readonly requests: Map<string, unknown>;
  /** What became of each operation, by its id. */
  readonly effects: Map<string, string>;
}

export const createLegacyFold = (): LegacyFold => ({
  bindings: [],
  requests: new Map(),
  effects: new Map(),
});

/** The journals of these workspaces, each once. */
export async function findLegacyJournals(workspaceRoots: readonly string[]): Promise<string[]> {
  const journals = new Set<string>();
  for (const root of workspaceRoots) {
    try {
      const journal = join(await realpath(join(root, AUTHORITY_FOLDER)), JOURNAL_FILE);
      if ((await lstat(journal)).isFile()) journals.add(journal);
    } catch {
      // This workspace has none.
    }
  }
  return [...journals];
}

/** Adds what one journal tells. Its events are known by their members alone. */
export function foldLegacyJournal(events: readonly unknown[], fold: LegacyFold): void {
  const bindings = new Map<string, LegacyBinding>();
  const entries = new Map<string, PlainRecord>();
  for (const event of events) {
    if (!isPlainRecord(event)) continue;
    const { type, workspaceId, machineId, entry, request, operationId, receipt } = event;
    const keyOf = (id: unknown) => JSON.stringify([workspaceId, id]);
    if (typeof operationId === 'string') {
      fold.effects.set(operationId, effectState(type, receipt));
    } else if (isPlainRecord(entry)) {
      entries.set(keyOf(entry['machineId']), entry);
    } else if (isPlainRecord(request)) {
      fold.requests.set(keyOf(request['requestId']), request['state']);
    } else if (isBinding(event)) {
      bindings.delete(keyOf(machineId)); // the latest one stands last
      bindings.set(keyOf(machineId), event);
    } else if (type === 'machine-binding-removed') {
      bindings.delete(keyOf(machineId));
    } else if (typeof type === 'string') {
      entries.delete(keyOf(machineId));
    }
  }
  for (const [key, binding] of bindings) fold.bindings.push(withLast(binding, entries.get(key)));
}

function effectState(type: unknown, receipt: unknown): string {
  if (type === 'machine-effect-intent') return 'planned';
  if (type === 'machine-effect-sending') return 'sending';
  return isPlainRecord(receipt) ? String(receipt['status']) : 'unknown';
}

const isBinding = (event: PlainRecord): event is LegacyBinding =>
  ['workspaceId', 'machineId', 'providerId', 'physicalId'].every(
    (name) => typeof event[name] === 'string',
  );

function withLast(binding: LegacyBinding, entry: PlainRecord | undefined): LegacyBinding {
  const { descriptor, snapshot, providerId } = entry ?? {};
  const isItsOwn =
    providerId === binding.providerId &&
    isPlainRecord(descriptor) &&
    descriptor['id'] === binding.physicalId;
  return isItsOwn ? { ...binding, last: { descriptor, snapshot } } : binding;
}

/** Gets a folder for a binding that is taken over, or finds it there from an earlier try. */
export async function claimMigrationDirectory(
  claim: StoreClaim,
  folder: string,
  binding: Pick<LegacyBinding, 'providerId' | 'physicalId'>,
): Promise<'claimed' | 'kept' | 'taken'> {
  claim.assertCurrent();
  try {
    await mkdir(folder, { mode: 0o700 });
    return 'claimed';
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  }
  if (!(await lstat(folder)).isDirectory()) return 'taken';
  for (const name of await readdir(folder)) {
    if (/^\..*\.tmp$/.test(name)) await rm(join(folder, name));
  }
  try {
    const record = parseMachineBindingRecord(await readJsonFile(join(folder, 'machine.json')));
    const isSame =
      basename(folder) === record.id &&
      record.providerId === binding.providerId &&
      record.physicalId === binding.physicalId;
    return isSame ? 'kept' : 'taken';
  } catch (error) {
    const isEmpty = codeOf(error) === 'ENOENT' && (await readdir(folder)).length === 0;
    return isEmpty ? 'claimed' : 'taken';
  }
}

/** A binding in today's form. Throws when too little is known of it. */
export function recordOfLegacy(binding: LegacyBinding, id: string, now: string): MachineRecord {
  const { providerId, physicalId, last } = binding;
  const name = binding['name'] ?? binding.machineId;
  const connection = isPlainRecord(binding['connection']) ? binding['connection'] : {};
  return parseMachineBindingRecord({
    version: 2,
    id,
    name,
    providerId,
    physicalId,
    candidate: binding['candidate'],
    configuration: binding['configuration'] ?? {},
    connection: {
      secretRef: connection['secretRef'] ?? 'none',
      serviceTrust: connection['serviceTrust'] ?? {},
    },
    boundAt: binding['boundAt'] ?? now,
    ...(last && { last: { ...last, observedAt: now } }),
  });
}
