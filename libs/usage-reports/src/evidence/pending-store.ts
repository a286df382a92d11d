import { codeOf, createSerialQueue, isPlainRecord } from '@zorlen/core';
import type { EvidenceEnvelope } from './envelope.ts';

export interface PendingEvidence {
  readonly key: string;
  readonly evidence: EvidenceEnvelope;
  readonly bytes: number;
}

export interface PendingFiles {
  readFile(path: string): Promise<string>;
  /** Replaces a text as a whole: a fault leaves either the old text or the new one. */
  replaceFile(path: string, text: string): Promise<void>;
}

export type PendingStore = ReturnType<typeof filePendingStore>;

/** Records that wait until the service has taken them, also over the application's end. */
export function filePendingStore(path: string, files: PendingFiles) {
  const inOrder = createSerialQueue();
  let loaded: readonly PendingEvidence[] | undefined;

  /** A file that can't be read now may be read later: it is never taken for an empty one. */
  const load = async (): Promise<readonly PendingEvidence[]> => {
    if (loaded) return loaded;
    const text = await files.readFile(path).catch((error: unknown) => {
      if (codeOf(error) === 'ENOENT') return '[]';
      throw error;
    });
    const items = itemsIn(text);
    const sound = items?.filter(isPendingEvidence) ?? [];
    // The next change would write over what can't be read.
    if (sound.length !== items?.length)
      await files.replaceFile(`${path}.damaged-${Date.now()}`, text);
    loaded = sound;
    return sound;
  };

  const change = <Result>(apply: (items: PendingEvidence[]) => Result): Promise<Result> =>
    inOrder(async () => {
      const items = [...(await load())];
      const result = apply(items);
      await files.replaceFile(path, JSON.stringify(items));
      loaded = items;
      return result;
    });

  const keepOnly = (isKept: (item: PendingEvidence) => boolean) =>
    change((items) => {
      const kept = items.filter(isKept);
      const removed = items.length - kept.length;
      items.splice(0, items.length, ...kept);
      return removed;
    });

  return {
    /** Adds records and writes them at once. Tells of each whether it is new. */
    hold: (...added: readonly PendingEvidence[]): Promise<('held' | 'duplicate')[]> =>
      change((items) =>
        added.map((item) => {
          if (items.some(({ key }) => key === item.key)) return 'duplicate';
          items.push(item);
          return 'held';
        }),
      ),
    oldest: (limit: number) => inOrder(async () => (await load()).slice(0, limit)),
    release: async (keys: readonly string[]): Promise<void> => {
      await keepOnly(({ key }) => !keys.includes(key));
    },
    /** Drops records, and returns how many went. */
    purge: (match: (evidence: EvidenceEnvelope) => boolean): Promise<number> =>
      keepOnly(({ evidence }) => !match(evidence)),
    size: () =>
      inOrder(async () => {
        const items = await load();
        return { items: items.length, bytes: items.reduce((sum, { bytes }) => sum + bytes, 0) };
      }),
  };
}

function itemsIn(text: string): readonly unknown[] | undefined {
  try {
    const items: unknown = JSON.parse(text);
    return Array.isArray(items) ? items : undefined;
  } catch {
    return undefined;
  }
}

function isPendingEvidence(item: unknown): item is PendingEvidence {
  if (!isPlainRecord(item)) return false;
  const { key, bytes, evidence } = item;
  return (
    typeof key === 'string' &&
    typeof bytes === 'number' &&
    isPlainRecord(evidence) &&
    isPlainRecord(evidence['scope']) &&
    isPlainRecord(evidence['payload'])
  );
}
