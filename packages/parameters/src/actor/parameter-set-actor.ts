/*
 * Connects the parameter state machine to the project's files through three jobs: load a snapshot,
 * commit a change and observe the watched paths. The observe job stores its handle in a shared
 * variable, and loads wait for that handle to be ready before they read. What the watch reports
 * goes back into the machine as events that ask for a fresh record, a fresh manifest or another
 * watch. Closing is a separate step that waits a bounded time for the actor to end.
 */
import { messageOf } from '@zorlen/core';
import type { ParameterResolution, WatchEvent, WatchHandle } from '@zorlen/types';
import { createActor, fromCallback, fromPromise, waitFor, type ActorRefFrom } from 'xstate';
import {
  commitParameterChange,
  loadParameterSnapshot,
  type ManifestResolver,
  type ParameterAuthority,
} from '../changes/commit.ts';
import type { ParameterTarget } from '../changes/snapshot.ts';
import { parameterEntryPath } from '../record/record.ts';
import { createParameterSetMachine, type ObservedEvent } from './machine.ts';
import { readWhole, writeUnlessOvertaken, type ParameterFiles } from './record-file.ts';

export type ParameterSetActor = ActorRefFrom<ReturnType<typeof createParameterSetMachine>>;

/** Starts the one actor that edits the saved parameters of a model entry. */
export function createParameterSetActor({
  target,
  files,
  resolve,
  resolution,
}: {
  readonly target: ParameterTarget;
  readonly files: ParameterFiles;
  readonly resolve: ManifestResolver;
  readonly resolution?: ParameterResolution | undefined;
}): ParameterSetActor {
  const path = parameterEntryPath(target.entry);
  // Set by the observe job and awaited by reads. While it is still undefined, a read goes ahead
  // without waiting, and a later observe run replaces it.
  let watch: WatchHandle | undefined;
  /** Nothing is read before the watch would tell of its next change. */
  const watching = async (signal: AbortSignal) => {
    await watch?.ready;
    // The load may have been aborted during the wait, so this check comes after it.
    signal.throwIfAborted();
  };
  const authority: ParameterAuthority = {
    path: () => path,
    async read(_target, signal) {
      await watching(signal);
      return readWhole(files, path, signal);
    },
    // The signal is taken out here and counts only before the write starts. From then on nothing
    // interrupts the write, whose result has to be known.
    async writeChecked({ signal, ...write }) {
      signal?.throwIfAborted();
      return writeUnlessOvertaken(files, write);
    },
  };

  const machine = createParameterSetMachine({
    load: fromPromise(({ input, signal }) =>
      loadParameterSnapshot({
        ...input,
        authority,
        signal,
        // Even a manifest that came with the input waits for the watch, so no change between the
        // two goes unnoticed.
        async manifest(...request) {
          await watching(signal);
          return input.manifest ?? resolve(...request);
        },
      }),
    ),
    commit: fromPromise(({ input: change, signal }) =>
      commitParameterChange({ change, authority, signal }),
    ),
    observe: fromCallback(({ input: paths, sendBack }) => {
      const tell = (event: ObservedEvent) => sendBack(event);
      const opened = files.watchReady({ paths }, (event) => tell(observedEvent(event, path)));
      watch = opened;
      const fail = (code: 'WATCH_CLOSED' | 'WATCH_FAILED', message: string) =>
        tell({ type: 'watch.error', code, message });
      opened.ready.then(
        () => tell({ type: 'watch.ready' }),
        (error) => fail('WATCH_FAILED', messageOf(error)),
      );
      opened.closed.then(() => fail('WATCH_CLOSED', 'Parameter watch closed.'));
      return () => opened.unsubscribe();
    }),
  });
  // The record and the entry are both watched, and observedEvent tells them apart by the record's
  // path.
  const input = { target, resolution, watched: [path, target.entry] };
  return createActor(machine, { input }).start();
}

function observedEvent(event: WatchEvent, recordPath: string): ObservedEvent {
  if (event.type === 'reset') {
    return { type: 'watch.error', code: 'WATCH_RESET', message: 'Parameter watch reset.' };
  }
  // A rename counts with both its paths. Moving the record to another name gives one path that is
  // the record and one that isn't, so the answer is 'manifest'.
  const changed = event.type === 'rename' ? [event.oldPath, event.newPath] : [event.path];
  // Whatever else is watched has a part in the parameter contract.
  return {
    type: 'watch.changed',
    refresh: changed.every((path) => path === recordPath) ? 'record' : 'manifest',
  };
}

/** A write takes milliseconds; after this long, its disk or its server is gone. */
const parameterCloseBound = 10_000;

/** Lets the write under way finish, and ends the actor. Its key is the JSON text of [root, entry]. */
export async function closeParameterActor(actor: ParameterSetActor, key: string): Promise<void> {
  if (actor.getSnapshot().status !== 'active') return;
  actor.send({ type: 'close' });
  try {
    // This rejects when the time is up, and the finally block still stops the actor.
    const last = await waitFor(
      actor,
      (snapshot) => snapshot.status === 'done' || snapshot.matches({ open: 'uncertain' }),
      { timeout: parameterCloseBound },
    );
    if (last.status === 'done') return;
    // The key '["/p","a.ts"]' yields 'a.ts', which only the error text uses.
    const [, entry] = JSON.parse(key) as [root: string, entry: string];
    throw new Error(`Parameter write for ${entry} remains uncertain.`);
  } finally {
    actor.stop();
  }
}
