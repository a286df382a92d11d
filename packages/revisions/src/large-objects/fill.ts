// A copy of a project may lack the bytes of its large files, and so may a branch that somebody switches to. This brings
// them while the person works, those first that somebody waits for. The bytes go from the remote into the project's store
// and from there into the files, so none of them lie in memory.

import { after, createSerialQueue, mapInLanes, messageOf } from '@zorlen/core';
import type { LargeFilesFacet } from '../channel/status.ts';
import { LargeObjectsElsewhereError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import type { LargeObjectPlaceholder } from './placeholders.ts';

export interface LargeObjectFillOptions {
  readonly port: Pick<RevisionPort, 'fetchLargeObjectsByOid'>;
  /** Runs while nobody else writes or saves the files of the checkout. */
  readonly withFence: (operation: () => Promise<void>) => Promise<void>;
  /** Puts the object where the placeholder lies. False where something else lies there by now. */
  readonly put: (path: string, placeholder: LargeObjectPlaceholder) => Promise<boolean>;
  /** Hears which files have got their bytes. */
  readonly filled: (placeholders: ReadonlyMap<string, LargeObjectPlaceholder>) => Promise<void>;
  /** Called whenever `progress` is another. */
  readonly changed: () => void;
  /** How long to wait after each failure in a row. The last one counts for all further ones. */
  readonly retryMilliseconds?: readonly number[];
}

export type LargeObjectFill = ReturnType<typeof createLargeObjectFill>;

const seconds = 1000; // milliseconds
const defaultRetries = [10 * seconds, 60 * seconds, 300 * seconds];

/** Files written side by side. Copies of large ones share the disk. */
const writingLanes = 4;

interface Run {
  readonly controller: AbortController;
  /** What this run fetches, by oids. */
  readonly objects: ReadonlySet<string>;
  /** Objects that somebody waits for. */
  readonly hurried: Set<string>;
}

/** Fills the files of one checkout. */
export function createLargeObjectFill(options: LargeObjectFillOptions) {
  const { port, withFence, put, filled, changed, retryMilliseconds = defaultRetries } = options;
  const inOrder = createSerialQueue();
  let pending = new Map<string, LargeObjectPlaceholder>();
  /** All objects since the checkout was last whole, by their oids. */
  const wanted = new Map<string, LfsPointer>();
  const arrived = new Set<string>();
  /** The very texts that were replaced. A look at the files that began before may still tell of them. */
  const replaced = new WeakSet<Uint8Array>();
  let run: Run | undefined;
  let failures = 0;
  let error: string | undefined;
  /** The address of a remote that only the person can have asked. */
  let elsewhere: string | undefined;
  let callOffRetry: (() => void) | undefined;
  let isClosed = false;

  const missing = () => {
    const objects = new Map(Array.from(pending.values(), ({ object }) => [object.oid, object]));
    return [...objects.values()].filter(({ oid }) => !arrived.has(oid));
  };

  /** Writes what has arrived. What arrives meanwhile is written together next. */
  const flush = () =>
    inOrder(async () => {
      const isReady = () => pending.entries().some(([, { object }]) => arrived.has(object.oid));
      if (isClosed || !isReady()) return;
      await withFence(async () => {
        const ready = [...pending].filter(([, { object }]) => arrived.has(object.oid));
        const failed: unknown[] = [];
        const written = new Map<string, LargeObjectPlaceholder>();
        await mapInLanes(ready, writingLanes, async ([path, placeholder]) => {
          if (isClosed) return;
          try {
            // Whatever else lies there is the person's.
            if (await put(path, placeholder)) written.set(path, placeholder);
            replaced.add(placeholder.content);
            if (pending.get(path)?.content === placeholder.content) pending.delete(path);
          } catch (reason) {
            failed.push(reason); // one file that can't be written keeps no other from its bytes
          }
        });
        changed();
        if (written.size > 0) await filled(written);
        if (failed.length > 0) throw failed[0];
      });
    });

  const fetchAll = async (objects: readonly LfsPointer[], signal: AbortSignal): Promise<void> => {
    const writes: Promise<void>[] = [];
    const fetched = port.fetchLargeObjectsByOid(objects, {
      signal,
      onLargeObject(oid) {
        arrived.add(oid);
        changed();
        const write = flush();
        write.catch(() => undefined); // told below
        writes.push(write);
      },
    });
    const [fetching] = await Promise.allSettled([fetched]);
    await Promise.all(writes);
    if (fetching.status === 'rejected') throw fetching.reason;
  };

  const work = async (objects: readonly LfsPointer[], signal: AbortSignal): Promise<void> => {
    // The small ones first: most of the files are whole soon then.
    const bySize = objects.toSorted((one, other) => one.size - other.size);
    await fetchAll(bySize, signal);
    await flush();
  };

  const settle = () => {
    if (pending.size > 0) return start(); // more were found meanwhile
    wanted.clear();
    arrived.clear();
    changed();
  };

  const start = () => {
    callOffRetry?.();
    callOffRetry = undefined;
    if (run || isClosed || pending.size === 0) return;
    error = undefined;
    elsewhere = undefined;
    const objects = missing();
    const controller = new AbortController();
    run = { controller, objects: new Set(objects.map(({ oid }) => oid)), hurried: new Set() };
    void work(objects, controller.signal).then(
      () => {
        run = undefined;
        failures = 0;
        return settle();
      },
      (reason: unknown) => {
        run = undefined;
        if (isClosed) return undefined;
        if (controller.signal.aborted) return settle();
        error = messageOf(reason);
        if (reason instanceof LargeObjectsElsewhereError) {
          elsewhere = reason.url;
          return changed();
        }
        callOffRetry = after(retryMilliseconds.at(failures) ?? retryMilliseconds.at(-1)!, start);
        failures += 1;
        return changed();
      },
    );
    changed();
  };

  return {
    /** Nothing once all bytes are there. */
    get progress(): LargeFilesFacet | undefined {
      if (pending.size === 0) return undefined;
      const sum = (objects: Iterable<LfsPointer>) =>
        Array.from(objects, ({ size }) => size).reduce((total, size) => total + size, 0);
      return {
        state: error === undefined ? 'filling' : elsewhere === undefined ? 'failed' : 'elsewhere',
        files: pending.size,
        totalBytes: sum(wanted.values()),
        arrivedBytes: sum(wanted.values().filter(({ oid }) => arrived.has(oid))),
        ...(error !== undefined && { error }),
        ...(elsewhere !== undefined && { url: elsewhere }),
      };
    },

    /** Takes the placeholders that the checkout has now. */
    expect(placeholders: ReadonlyMap<string, LargeObjectPlaceholder>): void {
      const before = pending;
      pending = new Map([...placeholders].filter(([, { content }]) => !replaced.has(content)));
      for (const { object } of pending.values()) wanted.set(object.oid, object);
      if (pending.size === 0 && before.size === 0) return;
      if (pending.size === 0 && !run) {
        error = undefined;
        callOffRetry?.();
        return settle();
      }
      const needed = new Set(missing().map(({ oid }) => oid));
      for (const oid of wanted.keys()) {
        if (!needed.has(oid) && !arrived.has(oid)) wanted.delete(oid);
      }
      // Gigabytes may be under way for a branch that the person has left.
      const isForNothing = run?.objects
        .values()
        .some((oid) => !needed.has(oid) && !arrived.has(oid));
      if (isForNothing) run?.controller.abort(new Error('These files are no longer needed.'));
      else if (error === undefined || needed.values().some((oid) => !isKnown(before, oid))) start();
      changed();
    },

    /** Somebody waits for these files. */
    hurry(paths: readonly string[]): void {
      if (!run) return;
      const { controller, hurried } = run;
      const late = paths
        .flatMap((path) => pending.get(path)?.object ?? [])
        .filter(({ oid }) => !arrived.has(oid) && !hurried.has(oid));
      if (late.length === 0) return;
      for (const { oid } of late) hurried.add(oid);
      // Fetched beside all others, which may take hours. What goes wrong is told by the run of those.
      fetchAll(late, controller.signal).catch(() => undefined);
    },

    retry: start,

    async close(): Promise<void> {
      isClosed = true;
      callOffRetry?.();
      run?.controller.abort(
        new Error('Closing stopped the transfer; this project will try again.'),
      );
      await inOrder(() => undefined);
    },
  };
}

function isKnown(placeholders: ReadonlyMap<string, LargeObjectPlaceholder>, oid: string): boolean {
  return placeholders.values().some(({ object }) => object.oid === oid);
}
