/*
 * Runs the serving and the calling side of watches against each other without a real port. `Root`
 * plays the file tree and emits events on demand, `withChangeSetWatch` serves it, and `connect`
 * turns the served operation into handles like those a client gets. The tests follow events
 * through the plain, change-set and event-channel forms, and use the number of open watches on the
 * root to prove sharing and cleanup. Since change sets arrive later than the events behind them,
 * the tests wait with `settled` before they look.
 */
import { Topic } from '@zorlen/core';
import type {
  EndWatch,
  WatchChangeSet,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import { expect, test } from 'vitest';
import { FileSystemError } from '../errors.ts';
import { WatchRegistry } from '../watching/watch-registry.ts';
import { eventChannel, watchByChangeSets } from './client/event-channel.ts';
import { steppingDown } from './client/stepping-down.ts';
import { withChangeSetWatch, type BridgeWatchHandler } from './host/watch-forms.ts';
import type { BridgeEventFrame, BridgeWatchRequest, ComputeEvent } from './watch-frames.ts';

/** A root that changes when the test says so. */
class Root {
  readonly #events = new Topic<WatchEvent>({ name: 'root' });
  /**
   * The registry opens its watches through this class's own `watch`, so they show up in `requests`
   * and `watches` like others.
   */
  readonly #registry = new WatchRegistry((request, handler) => this.watch(request, handler));
  readonly requests: WatchRequest[] = [];

  /**
   * Records the request but doesn't filter by it: each subscriber hears of each path, and
   * narrowing is up to the layers above.
   */
  async watch(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch> {
    this.requests.push(request);
    return this.#events.subscribe(handler);
  }

  watchChangeSets(
    request: WatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): Promise<EndWatch> {
    return this.#registry.watchChangeSets(request, handler);
  }

  /**
   * Counts the subscriptions still open, which must return to zero once all watches have ended.
   */
  get watches(): number {
    return this.#events.size;
  }

  /**
   * Emits all paths in one go and waits afterwards, which lets the registry gather them into a
   * single change set.
   */
  async change(...paths: string[]): Promise<void> {
    for (const path of paths) this.#events.emit({ type: 'change', path, kind: 'file' });
    await settled();
  }
}

/** The far end of a connection that serves what the handlers offer. */
function connect(handlers: Parameters<typeof withChangeSetWatch>[0]) {
  const served = withChangeSetWatch(handlers);
  const connection = Promise.withResolvers<void>();
  const open = (request: BridgeWatchRequest, handler: BridgeWatchHandler): WatchHandle => {
    const watch = served.watch!(request, handler);
    const closed = Promise.withResolvers<void>();
    return {
      ready: watch.then(() => undefined),
      closed: closed.promise,
      // Ends the watch once it has opened, also when this is called earlier. `closed` resolves
      // even if opening or ending failed; a failed opening is told through `ready`.
      unsubscribe: () =>
        void watch.then((end) => end()).then(closed.resolve, () => closed.resolve()),
    };
  };
  return { open, closed: connection.promise, close: connection.resolve };
}

async function settled(): Promise<void> {
  // An immediate runs after the promise callbacks that are already queued, so work deferred by
  // promises is done by then.
  await new Promise(setImmediate);
}

test('the change sets of a root come from a single watch of it', async () => {
  const root = new Root();
  const sets: WatchChangeSet[] = [];
  const ends = [
    await root.watchChangeSets({ paths: ['src'] }, (set) => sets.push(set)),
    await root.watchChangeSets({ paths: ['lib'] }, (set) => sets.push(set)),
  ];
  // Neither watch asked for `other`, so it must be missing from the set, and the watch of `lib`
  // must stay silent altogether.
  await root.change('src/a', 'src/b', 'other');
  const entry = { op: 'changed', kind: 'file' };
  expect(sets).toEqual([
    {
      generation: 1,
      entries: [
        { ...entry, path: 'src/a' },
        { ...entry, path: 'src/b' },
      ],
      touchedDirectories: ['src', ''],
    },
  ]);
  // Two change-set watches are open, yet the root is watched once.
  expect(root.watches).toBe(1);
  for (const end of ends) await end();
  expect(root.watches).toBe(0);
});

test('one watch operation serves every form, and leaves the others as they are', async () => {
  const computeEvents = new Topic<ComputeEvent>({ name: 'compute' });
  const root = new Root();
  const served = withChangeSetWatch(root, { computeEvents });
  const frames: unknown[] = [];
  const request = { paths: ['src'], coalesce: 5 };
  const ends = [
    await served.watch!({ ...request, form: 'events' }, (frame) => frames.push(frame)),
    await served.watch!({ ...request, form: 'change-sets' }, (frame) => frames.push(frame)),
    await served.watch!(request, (frame) => frames.push(frame)),
  ];
  // The plain watch was opened last, so this is its request, without the `coalesce` of 5 that the
  // caller passed.
  expect(root.requests.at(-1)).toEqual({ paths: ['src'] });
  computeEvents.emit({ kind: 'compute', event: 1 });
  await served.change('lib/a');
  for (const end of ends) await end();
  const set = expect.objectContaining({ generation: 1 });
  // The plain event comes before the change set because it is delivered during the emit. The
  // change-set watch adds no frame, as `lib/a` lies outside its `src`.
  expect(frames).toEqual([
    { kind: 'compute', event: 1 },
    { type: 'change', path: 'lib/a', kind: 'file' }, // this root leaves the scope to others
    { kind: 'changeSet', set },
  ]);
  expect([served.watches, computeEvents.size]).toEqual([0, 0]);
});

test('a form that is not served is refused, and a watch steps down from it', async () => {
  const root = new Root();
  // Offers `watch` alone, so the `events` form must be refused with `ENOTSUP`.
  const { open } = connect({ watch: root.watch.bind(root) });
  const refused = open({ paths: [''], form: 'events' }, () => undefined);
  await expect(refused.ready).rejects.toMatchObject({ code: 'ENOTSUP' });

  const events: WatchEvent[] = [];
  const perPath = (): WatchHandle =>
    open({ paths: ['src'] }, (event) => events.push(event as WatchEvent));
  // The refused handle is replaced by a plain watch, and its `ready` succeeds as if that had been
  // asked for first.
  const watch = steppingDown(refused, perPath);
  await watch.ready;
  await root.change('src/a');
  expect(events).toEqual([{ type: 'change', path: 'src/a', kind: 'file' }]);
  watch.unsubscribe();
  await watch.closed;
  expect(root.watches).toBe(0);

  // Here the form is served but opening it fails, so the code comes from the handler and not from
  // the form check.
  const failingWith = (code: string) => {
    const watchChangeSets = () => Promise.reject(new FileSystemError(code, 'no'));
    return connect({ watchChangeSets }).open({ paths: [''], form: 'events' }, () => undefined);
  };
  // A denied access is no reason to step down: the error reaches the caller unchanged.
  await expect(steppingDown(failingWith('EACCES'), perPath).ready).rejects.toMatchObject({
    code: 'EACCES',
  });
  const small = steppingDown(failingWith('ENOSPC'), perPath); // the whole root has too many folders
  await small.ready;
  small.unsubscribe();
});

test('the watches of an event channel share one watch, and hear when the connection is lost', async () => {
  const root = new Root();
  const { open, closed, close } = connect(root);
  let losses = 0;
  const channel = eventChannel({
    watchReady: (request, handler) => open(request, handler as BridgeWatchHandler),
    closed,
    isDisposed: () => false,
    onLost: () => (losses += 1),
  });
  const heard: string[] = [];
  const listen = (path: string) =>
    watchByChangeSets(channel, { paths: [path] }, (event) =>
      heard.push(`${path}: ${event.type === 'change' ? event.path : event.type}`),
    );
  const watches = [listen('src'), listen('lib')];
  await Promise.all(watches.map((watch) => watch.ready));
  await root.change('src/a', 'lib/a', 'src/b');
  // Grouped by listener, not by time: `src/b` changed last but is heard before `lib/a`, because
  // each listener works through the whole set in its turn.
  expect(heard.splice(0)).toEqual(['src: src/a', 'src: src/b', 'lib: lib/a']);
  expect(root.watches).toBe(1);

  for (const watch of watches) watch.unsubscribe();
  await settled();
  // The shared watch ends with its last listener, and a later listener opens it anew.
  expect(root.watches).toBe(0);
  const later = listen('src');
  await later.ready;
  expect(root.watches).toBe(1);

  close();
  await settled();
  const frames: BridgeEventFrame[] = [];
  // A subscriber that comes after the loss still learns of it, but not during `subscribe` itself,
  // hence the check for an empty list before waiting.
  channel.subscribe((frame) => frames.push(frame));
  expect(frames).toEqual([]);
  await settled();
  // The loss is reported once, and the listener that was still open hears a `reset`.
  expect([losses, heard, frames]).toEqual([1, ['src: reset'], [{ kind: 'authority-lost' }]]);
  channel.answered();
  channel.subscribe((frame) => frames.push(frame));
  await settled();
  // After `answered()` the loss is no longer repeated to newcomers, so the count stays at the one
  // frame from before.
  expect(frames).toHaveLength(1);
});
