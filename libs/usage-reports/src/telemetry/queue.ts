import { RuntimeEntryName, type RuntimeEntry } from './entries.ts';

export interface QueuedEntry {
  entry: RuntimeEntry;
  /** Who was signed in when it was recorded. */
  readonly principal: string | undefined;
  readonly at: number;
}

interface Item extends QueuedEntry {
  readonly group: string | undefined;
}

const mostMerged = 500;
const mergedOutcomes: ReadonlySet<unknown> = new Set(['succeeded', 'superseded', 'cancelled']);

/** The entries that wait, oldest first. Those that tell the same are found without a search. */
export class EntryQueue {
  readonly #items = new Set<Item>();
  readonly #groups = new Map<string, Set<Item>>();

  get size(): number {
    return this.#items.size;
  }

  [Symbol.iterator](): Iterator<QueuedEntry> {
    return this.#items.values();
  }

  add(queued: QueuedEntry): void {
    const item = { ...queued, group: groupOf(queued) };
    this.#items.add(item);
    if (item.group === undefined) return;
    this.#groups.getOrInsertComputed(item.group, () => new Set()).add(item);
  }

  /** Counts the entry to the first that is like it, if there is one. */
  merge(queued: QueuedEntry): boolean {
    const group = groupOf(queued);
    const [first] = (group !== undefined && this.#groups.get(group)) || [];
    if (!first) return false;
    const count = Math.min(mostMerged, countOf(first.entry) + countOf(queued.entry));
    const { duration } = queued.entry;
    first.entry = { ...first.entry, duration, detail: { ...first.entry.detail, count } };
    return true;
  }

  remove(queued: QueuedEntry): void {
    const item = queued as Item;
    this.#items.delete(item);
    if (item.group === undefined) return;
    const alike = this.#groups.get(item.group);
    alike?.delete(item);
    if (alike?.size === 0) this.#groups.delete(item.group);
  }

  /** Drops all entries, and returns how many there were. */
  clear(): number {
    const { size } = this.#items;
    this.#items.clear();
    this.#groups.clear();
    return size;
  }
}

function groupOf({ principal, entry }: QueuedEntry): string | undefined {
  const key = mergeKey(entry);
  return key && `${principal ?? ''} ${key}`;
}

function countOf({ detail }: RuntimeEntry): number {
  return typeof detail['count'] === 'number' ? detail['count'] : 1;
}

/** A text that is the same for entries that tell the same. Nothing for those that each count, such as failures. */
export function mergeKey({ name, detail }: RuntimeEntry): string | undefined {
  if (name !== RuntimeEntryName.OPERATION || !mergedOutcomes.has(detail['outcome'])) {
    return undefined;
  }
  return JSON.stringify(mergedBy.map((field) => detail[field]));
}

const mergedBy = [
  'operation',
  'outcome',
  'kernel',
  'caller',
  'route',
  'transport',
  'limit',
  'format',
  'plugin',
  'sourceFormat',
  'entryFormat',
  'machineKind',
  'machineAction',
];
