/*
 * Runs capability hosts over memory stores and watches what becomes of computed results: when they
 * are stored, dropped or found again. Most tests evaluate an action through a started host, let
 * its answer leave with permitPublication or force storing with drain, and then read the
 * settlements that the host reported. Later tests do the same for scopes, through which a kernel's
 * own entries travel to a store and on to other kernels. Promises that a test resolves by hand
 * hold an encoding or an export open, so that interruptions and deadlines fall in the middle of
 * it.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type {
  ActionDigest,
  ComputeCodec,
  ResidentComputeEntry,
  ResidentComputeStore,
} from '../contracts/compute.ts';
import { digestAction } from './canonical-action.ts';
import {
  createComputeCapabilityHost,
  type ComputeCapabilityHostOptions,
} from './capability-host.ts';
import type { SettledPublication } from './deferred-publications.ts';
import { actionOf, bytesOf, wordsCodec } from './fixtures/computations.ts';
import { createMemoryComputeEngine } from './memory-engine.ts';
import type { SettledScope } from './publication-scopes.ts';
import type { ComputeBinding, ComputeEngine } from './store-contract.ts';

/**
 * Its controller isn't kept, so this signal never aborts.
 */
const { signal } = new AbortController();

/** A host whose operations begin and end as the test says. */
function start(options: Partial<ComputeCapabilityHostOptions> = {}) {
  const settled: SettledPublication[] = [];
  const scopes: SettledScope[] = [];
  // An object, because the host asks isIdle anew each time and a test changes the answer in
  // between.
  const worker = { isIdle: true };
  const host = createComputeCapabilityHost({
    binding: { mode: 'memory' },
    workspace: 'worker',
    isIdle: () => worker.isIdle,
    onPublicationSettled: (publication) => settled.push(publication),
    onScopeSettled: (scope) => scopes.push(scope),
    ...options,
  });
  // Disposing drains first, so a test may end with results still waiting.
  onTestFinished(() => host.dispose());
  let operations = 0;
  return {
    host,
    settled,
    scopes,
    worker,
    async evaluate(
      name: string,
      {
        codec = wordsCodec,
        hold = false,
      }: { readonly codec?: ComputeCodec<readonly string[]>; readonly hold?: boolean } = {},
    ) {
      // Counted before the first await, so the numbers follow the order of the calls even when
      // evaluations overlap.
      operations += 1;
      const capability = host.capability(signal, `operation ${operations}`, { hold });
      if (capability.status === 'off') throw new Error('Nothing is reused.');
      const compute = () => [name, 'nut'];
      return capability.evaluate({ action: actionOf(name), codec, policy: 'best-effort', compute });
    },
    settledAs: () =>
      settled.map(({ operationId, status, reason }) => [operationId, status, reason ?? '']),
  };
}

/** A store that survives the hosts that use it. */
function sharedStore() {
  // The engine lives outside any host, so several hosts can be bound to it, and control clears it
  // behind their backs.
  const { engine, control } = createMemoryComputeEngine();
  const binding: ComputeBinding = { mode: 'durable', store: engine };
  return { binding, control: control({ workspace: 'worker' }) };
}

/** A codec whose encoding takes until the test lets it end. */
function slowCodec() {
  // One promise serves every call of encode: after finish, a second encoding would end at once, so
  // only the call count of the mock reveals it.
  const encoding = Promise.withResolvers<Uint8Array>();
  const encode = vi.fn(() => encoding.promise);
  return {
    codec: { ...wordsCodec, encode },
    encode,
    finish: () => encoding.resolve(bytesOf('words')),
  };
}

test('without a binding nothing is reused', async () => {
  const { host } = start({ binding: { mode: 'off' } });
  expect(host.capability(signal)).toEqual({ status: 'off' });
  await host.drain();
});

test('a result is stored once its answer has left and nothing else wants the thread', async () => {
  const { host, settled, settledAs, worker, evaluate } = start();
  worker.isIdle = false;
  expect(await evaluate('lid')).toMatchObject({ publication: { status: 'deferred' } });
  // Permission alone isn't enough while the worker is busy; the short wait gives a premature store
  // the time to show itself.
  host.permitPublication();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(settled).toEqual([]);

  worker.isIdle = true;
  // Changing isIdle tells the host nothing; notifyIdle makes it look again.
  host.notifyIdle();
  await eventually(() => expect(settledAs()).toEqual([['operation 1', 'stored', '']]));
  expect(settled[0]!.duration).toBeGreaterThan(0);
  expect(await evaluate('lid')).toMatchObject({ source: 'cache', value: ['lid', 'nut'] });
});

test('an operation interrupts what is being stored, which is then encoded no second time', async () => {
  const { host, settledAs, evaluate } = start();
  const { codec, encode, finish } = slowCodec();
  await evaluate('lid', { codec });
  host.permitPublication();
  await eventually(() => expect(encode).toHaveBeenCalled());
  // The encoding is under way here and ends only after the interruption. Its bytes must be kept,
  // and storing has to go on without another call from the test.
  host.interruptPublication();
  finish();
  await eventually(() => expect(settledAs()).toEqual([['operation 1', 'stored', '']]));
  expect(encode).toHaveBeenCalledOnce();
});

test('what waits to be stored is found by whoever asks for it, whatever comes meanwhile', async () => {
  const { host, evaluate, settledAs } = start();
  const { codec, encode, finish } = slowCodec();
  await evaluate('lid', { codec });
  // Nobody has permitted publication. The second evaluation itself pushes the waiting result into
  // the store before it looks there, which is why encode gets called.
  const again = evaluate('lid');
  await eventually(() => expect(encode).toHaveBeenCalled());
  host.interruptPublication();
  finish();
  expect(await again).toMatchObject({ source: 'cache' });
  // The answer from the cache leaves no settlement of its own.
  expect(settledAs()).toEqual([['operation 1', 'stored', '']]);
});

test('one result is stored once, and a full queue gives up passing results first', async () => {
  const { host, settledAs, evaluate } = start();
  // The same action twice at once, with codecs that are equal but not the same object; operation 2
  // never appears among the settlements.
  const results = [evaluate('lid'), evaluate('lid', { codec: { ...wordsCodec } })];
  await Promise.all(results);
  await evaluate('slider', { hold: true });
  // With lid and slider waiting, 32 parts make 34 results, two more than are kept. The held slider
  // goes first although lid is older, then lid.
  for (let index = 0; index < 32; index += 1) await evaluate(`part ${index}`);
  expect(settledAs()).toEqual([
    ['operation 3', 'dropped', 'queue-full'],
    ['operation 1', 'dropped', 'queue-full'],
  ]);
  await host.drain();
  // 35 operations, but 34 different actions: two results were dropped before, and 32 are settled
  // by the drain.
  expect(settledAs()).toHaveLength(34);
});

test('a host that ends stores what is left, but not for ever', async () => {
  const { host, settledAs, evaluate } = start();
  await evaluate('lid');
  // Draining stores without permission, as there may be no later answer to wait for.
  await host.drain();
  expect(settledAs()).toEqual([['operation 1', 'stored', '']]);

  const { codec, encode } = slowCodec();
  await evaluate('endless', { codec });
  await evaluate('nut');
  host.permitPublication();
  await eventually(() => expect(encode).toHaveBeenCalled());
  // Operation 2 is stuck in its encoding and operation 3 waits behind it. With no time left, the
  // waiting one is dropped first and the running one is aborted after it.
  await host.drain({ deadline: 0 });
  expect(settledAs().slice(1)).toEqual([
    ['operation 3', 'dropped', 'drain-deadline'],
    ['operation 2', 'dropped', 'aborted'],
  ]);
});

test('hosts on one store share results until it is cleared', async () => {
  const { binding, control } = sharedStore();
  const [first, second] = [start({ binding }), start({ binding })];
  await first.evaluate('lid');
  await first.host.drain();
  expect(await second.evaluate('lid')).toMatchObject({ source: 'cache' });
  // Clearing starts a new generation, so second must not answer from what it has read before. What
  // it then computes and drains is what first finds.
  await control.clear();
  expect(await second.evaluate('lid')).toMatchObject({ source: 'computed' });
  await second.host.drain();
  expect(await first.evaluate('lid')).toMatchObject({ source: 'cache' });

  const decode: typeof wordsCodec.decode = async (input) => {
    // The store is cleared between the two checks of the generation, the one before decoding and
    // the one after. The decoded value is refused, and the evaluation computes instead of failing.
    await control.clear();
    return wordsCodec.decode(input);
  };
  const codec = { ...wordsCodec, decode };
  expect(await first.evaluate('lid', { codec })).toMatchObject({ source: 'computed' });
});

test('a store that cannot be opened costs no result, and is tried again', async () => {
  const { binding } = sharedStore();
  const diagnostics: string[] = [];
  let isThere = false;
  const store: ComputeEngine = {
    open(input) {
      // The mode is checked only to narrow the type; sharedStore gives a durable binding.
      if (!isThere || binding.mode !== 'durable') throw new Error('the disk is gone');
      return binding.store.open(input);
    },
  };
  const { evaluate } = start({
    binding: { mode: 'durable', store },
    onDiagnostic: (message) => diagnostics.push(message),
  });
  for (const name of ['lid', 'nut']) {
    expect(await evaluate(name)).toMatchObject({
      publication: { status: 'skipped', reason: 'unavailable' },
    });
  }
  // Both evaluations failed to open the store, but the same message is reported once in a row.
  expect(diagnostics).toEqual(['Computed results are not reused: the disk is gone']);
  isThere = true;
  // A failed opening isn't remembered, so this evaluation opens the store afresh.
  expect(await evaluate('lid')).toMatchObject({ publication: { status: 'deferred' } });
});

test('a result that has to last is stored again when the store has given it up', async () => {
  // A small budget, so that an earlier result has to make way for a later one.
  const { engine } = createMemoryComputeEngine({ maxBytes: 20 });
  const store: ComputeEngine = {
    async open(input) {
      const session = await engine.open(input);
      return {
        ...session,
        async pin({ digests, generation }) {
          // Pinning succeeds only for what the engine still holds. One entry is enough, since the
          // test pins a single result.
          const found = await session.get({ digests, generation, maxEntries: 1, maxBytes: 100 });
          const isThere = found.status === 'ok' && found.entries.length > 0;
          return isThere ? { status: 'pinned', pinned: digests } : { status: 'missing', digests };
        },
      };
    },
  };
  const { host, evaluate } = start({ binding: { mode: 'durable', store } });
  for (const name of ['lid', 'washer']) {
    await evaluate(name);
    await host.drain();
  }
  const capability = host.capability(signal);
  if (capability.status === 'off') throw new Error('Nothing is reused.');
  const retention = { name: 'release' };
  const required = await capability.evaluate({
    action: actionOf('lid'),
    codec: wordsCodec,
    policy: 'required',
    retention,
    compute: () => ['lid', 'nut'],
  });
  expect(required).toMatchObject({ publication: { status: 'stored', retention } });
});

test('a host goes on storing after it was drained in vain', async () => {
  const { resident } = residentStore();
  const exporting = Promise.withResolvers<Awaited<ReturnType<typeof resident.exportEntries>>>();
  const { host, scopes, settledAs, evaluate } = start();
  const capability = host.capability(signal);
  if (capability.status === 'off') throw new Error('Nothing is reused.');
  // The export hangs until the test resolves it, so the scope can't finish within the 5
  // milliseconds of the drain.
  const scope = capability.openScope({
    resident: { ...resident, exportEntries: () => exporting.promise },
  });
  scope.add(digestAction({ action: actionOf('lid') }));
  scope.end('delivered');
  await host.drain({ deadline: 5 });
  expect(scopes).toMatchObject([{ settlement: { reason: 'drain-deadline' } }]);
  // The export answers after its scope was given up, and the wait lets that late answer run its
  // course before the host is used again.
  exporting.resolve({ entries: [], omitted: [] });
  await new Promise((resolve) => setTimeout(resolve, 5));

  await evaluate('nut');
  host.permitPublication();
  // The scope was opened without evaluate, so nut is still operation 1.
  await eventually(() => expect(settledAs()).toEqual([['operation 1', 'stored', '']]));
});

/** A kernel's own store of entries. */
function residentStore() {
  const entries = new Map<ActionDigest, ResidentComputeEntry>();
  const resident: ResidentComputeStore = {
    async importEntries({ entries: imported }) {
      for (const entry of imported) entries.set(entry.actionDigest, entry);
      return { imported: imported.map(({ actionDigest }) => actionDigest), omitted: [] };
    },
    async exportEntries({ digests }) {
      // Digests without an entry vanish from the list through the empty array and are named in
      // omitted instead.
      return {
        entries: digests.flatMap((digest) => entries.get(digest) ?? []),
        omitted: digests.filter((digest) => !entries.has(digest)),
      };
    },
    clear: () => entries.clear(),
  };
  // Puts an entry there as if the kernel had computed it, and returns the digest under which a
  // scope can offer it.
  const keep = (name: string): ActionDigest => {
    const action = actionOf(name);
    const digest = digestAction({ action });
    const bytes = bytesOf(name);
    entries.set(digest, { action, bytes, mediaType: 'text/plain', determinism: 'byte-exact' });
    return digest;
  };
  return { resident, entries, keep };
}

test('what a kernel keeps itself reaches other hosts once its answer was delivered', async () => {
  const { binding, control } = sharedStore();
  const [first, second] = [start({ binding }), start({ binding })];
  const open = ({ host }: typeof first, resident: ResidentComputeStore, hold = false) => {
    const capability = host.capability(signal, 'build', { hold });
    if (capability.status === 'off') throw new Error('Nothing is reused.');
    return capability.openScope({ resident, discovery: 'lattice' });
  };
  const reasons = () =>
    first.scopes.map(({ settlement }) => settlement.reason ?? settlement.status);

  const { resident, keep } = residentStore();
  const importEntries = vi.spyOn(resident, 'importEntries');
  // The digest of lost is valid, but no entry is kept for it, so it has to come back as omitted.
  const [lid, lost] = [keep('lid'), digestAction({ action: actionOf('lost') })];
  const scope = open(first, resident);
  scope.add(lid);
  scope.add(lost);
  scope.end('delivered');
  // A delivered scope still waits until the host hears that the answer has left.
  expect(first.scopes).toEqual([]);
  first.host.permitPublication();
  await eventually(() =>
    expect(first.scopes).toEqual([
      {
        operationId: 'build',
        generation: 1,
        settlement: { status: 'published', published: [lid], omitted: [lost], conflicts: [] },
      },
    ]),
  );

  // The scope ends without delivery, and opening it must not send lid back to the kernel that
  // supplied it.
  open(first, resident).end('cancelled');
  for (const host of [first, second]) {
    const other = residentStore();
    // Opening is enough to bring lid over: these scopes add nothing and never end, so they don't
    // show up among the settlements either.
    open(host, other.resident);
    await eventually(() => expect([...other.entries.keys()]).toEqual([lid]));
  }
  expect(importEntries).not.toHaveBeenCalled(); // the kernel that has it gets nothing back

  // What a held operation offers isn't published, even when it was delivered.
  open(first, resident, true).end('delivered');
  // Opened before the store is cleared and ended after it, so it belongs to the old generation;
  // the drain in between leaves it open.
  const late = open(first, resident);
  await first.host.drain();
  expect(reasons()).toEqual(['published', 'cancelled', 'transient']);
  await control.clear();
  late.end('delivered');
  await first.host.drain();
  expect(reasons().at(-1)).toBe('stale-generation');
  // Opening a scope after the clearing also empties the kernel's own store, which drops entries
  // only through clear.
  open(first, resident);
  await eventually(async () =>
    expect((await resident.exportEntries({ digests: [lid], signal })).omitted).toEqual([lid]),
  );
});
