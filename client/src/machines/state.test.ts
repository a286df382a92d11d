/*
 * Runs `MachinesState` against services and a bench from the machine host's fixtures, with stubs
 * for what the page itself would provide. Each test opens a page of its own with `openPage`, and
 * those that need a machine of the person's get it from `addMachine`. News of machines comes in
 * over a watched stream, so what depends on it is awaited with `eventually`, while what a call
 * settles itself is checked right after it.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { open, startBench } from '../../../packages/machine-host/src/fixtures/opened-bench.ts';
import { accept, programOf } from '../../../packages/machine-host/src/fixtures/programs.ts';
import { Scope } from '../scope.ts';
import { MachinesState } from './state.ts';

/** The state of a page whose services are real, and a machine of its own on the bench. */
async function openPage() {
  const bench = await startBench();
  // The folder outlasts a restart of the services, which is how they know the machine again.
  const storeRoot = mkdtempSync(join(tmpdir(), 'machines-'));
  let services = await open(storeRoot);
  // The stubs have to be there before the state is made, since its constructor reads
  // `sessionStorage`.
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem: () => undefined });
  vi.stubGlobal('qivPage', {
    // Looks up `services` at each call, so that a page that connects again after a restart reaches
    // the new ones.
    connectService: async () => services.openPort(),
    completeMachineBinding: (code: Parameters<typeof services.host.completeBinding>[0]) =>
      services.host.completeBinding(code),
  });
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const state = new MachinesState(scope, () => expect.fail('No project is open.'));
  return {
    bench,
    state,
    services,
    // The page's `services` property still holds the first ones after this. Just the stubs above
    // see the new ones.
    async restartServices() {
      await services.close();
      services = await open(storeRoot);
    },
  };
}

/** Finds the machine and adds it with its access code. Gives its entry, as it is at the time. */
async function addMachine({ state }: Awaited<ReturnType<typeof openPage>>) {
  void state.find(); // it goes on for a while in case that there are more
  await eventually(() => expect(state.found.value).not.toEqual([]));
  const found = state.found.value[0]!;
  const asNamed = { name: 'My bench', configuration: {} };
  // A refused code leaves the machine unbound, so the same find can be used for the second try.
  expect(await state.add(found, { ...asNamed, accessCode: 'wrong' })).toMatch(/access code/);
  expect(await state.add(found, { ...asNamed, accessCode: '12345678' })).toBeUndefined();
  // A function, because entries are replaced as news comes in. One that was kept would show an old
  // state.
  const entryNow = () => state.machines.value![0]!;
  await eventually(() => expect(entryNow().snapshot.state.status).toBe('ready'));
  return entryNow;
}

test('a machine is found and added, takes what it is told, and is known again after the services have ended', async () => {
  const page = await openPage();
  const { bench, state } = page;
  // The list is undefined until the services answer, so an empty one shows that the page is
  // connected.
  await eventually(() => expect(state.machines.value).toEqual([]));
  const entryNow = await addMachine(page);
  const actionOf = (id: string) =>
    entryNow().descriptor.capabilities.actions.find((action) => action.id === id)!;
  expect(state.found.value).toEqual([]); // it isn't offered once more

  expect(await state.apply(entryNow(), actionOf('switch.set'), { on: true })).toBeUndefined();
  expect(bench.commands).toEqual(['lamp']);
  // Waving 9 times is refused and once is accepted. The reason is both returned and kept for the
  // machine's card, until something succeeds.
  const refusal = await state.apply(entryNow(), actionOf('bench.wave'), { times: 9 });
  expect(refusal).toBeDefined();
  expect(state.refusals.value.get(entryNow().machineId)).toEqual({ reason: refusal });
  expect(await state.apply(entryNow(), actionOf('bench.wave'), { times: 1 })).toBeUndefined();
  expect(state.refusals.value.size).toBe(0);

  // Leaves a refusal behind, to see what the restart does to it.
  await state.apply(entryNow(), actionOf('bench.wave'), { times: 9 });
  // Isn't awaited yet, since the entry is stale just while the services are away.
  const restarted = page.restartServices();
  await eventually(() => expect(entryNow().freshness).toBe('stale'));
  // Losing sight of the machine keeps the refusal. It is forgotten when the machine comes back,
  // because less hinders it then than before.
  expect(state.refusals.value.size).toBe(1);
  await restarted;
  await eventually(() => expect(entryNow().freshness).toBeUndefined());
  await eventually(() => expect(state.refusals.value.size).toBe(0)); // such as "This machine is not connected."
  expect(await state.apply(entryNow(), actionOf('switch.set'), { on: false })).toBeUndefined();
  await state.remove(entryNow());
  await eventually(() => expect(state.machines.value).toEqual([]));
});

test('that a machine runs a program is told no longer than it does', async () => {
  const page = await openPage();
  const { state, services } = page;
  const entryNow = await addMachine(page);
  const { machineId, descriptor } = entryNow();
  const { bytes, artifact } = programOf(10_000);
  services.files.set(artifact.digest, bytes);
  // The job comes from another client, so this page learns of the run from the watched entries
  // alone.
  const other = services.connect();
  const jobId = randomUUID();
  await accept(other, await other.requestJob({ jobId, machineId, artifact, configuration: {} }));
  await eventually(() => expect(entryNow().snapshot.run?.state).toBe('running'));

  const wave = descriptor.capabilities.actions.find(({ id }) => id === 'bench.wave')!;
  // Refused because of the run, so the reason has to go when the run ends, without anything more
  // being asked of the machine here.
  expect(await state.apply(entryNow(), wave, { times: 1 })).toMatch(/is running/);
  expect(state.refusals.value.size).toBe(1);
  await other.stop({ machineId });
  await eventually(() => expect(state.refusals.value.size).toBe(0));
});

test('a machine that was added by its address is offered no longer', async () => {
  const { state } = await openPage();
  // The address is kept with each machine that is found there. Adding one of them then removes the
  // others found at that address too.
  void state.find({ transport: 'network', address: '127.0.0.1' });
  await eventually(() => expect(state.found.value).not.toEqual([]));
  const asNamed = { name: 'My bench', configuration: {} };
  // A failed try returns before the finds are cleared, so the person can correct the code.
  expect(await state.add(state.found.value[0]!, { ...asNamed, accessCode: 'wrong' })).toBeDefined();
  expect(state.found.value).not.toEqual([]);
  const refusal = await state.add(state.found.value[0]!, { ...asNamed, accessCode: '12345678' });
  expect(refusal).toBeUndefined();
  // Needs no waiting: `add` clears the finds for the address itself before it returns, whether or
  // not the new entry has arrived.
  expect(state.found.value).toEqual([]);
});

test('of the steps that wait for each other, none moves the machine after a stop', async () => {
  const page = await openPage();
  const { bench, state } = page;
  const entryNow = await addMachine(page);
  const { actions } = entryNow().descriptor.capabilities;
  const wave = actions.find(({ id }) => id === 'bench.wave')!;
  // All twenty are asked for at once, and each waits for the one before it.
  const steps = Array.from({ length: 20 }, () => state.step(entryNow(), wave, { times: 1 }));
  // Once the second is done, the stop comes in the midst of the row, with steps still waiting.
  await steps[1];
  state.stop(entryNow());
  // Steps that were called off have to settle as well, or the test would hang here.
  await Promise.all(steps);
  await eventually(() => expect(state.stops.open.value.size).toBe(0));
  const { commands } = bench;
  // Has to be checked first: without a "stop", `indexOf` gives -1, and the slice below would hold
  // just the last command.
  expect(commands).toContain('stop');
  expect(commands.slice(commands.indexOf('stop'))).not.toContain('bench.wave');
});
