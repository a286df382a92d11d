/*
 * Runs a host against bench fixtures, from finding and binding a machine to actions, holds, stops
 * and quitting. The tests ask through connected pages and wait with watchMachines until an entry
 * shows the expected state. What a page is told is then held against the commands that the bench
 * recorded, which tell whether something was sent twice or not at all. Faults, restarts and a
 * second bench bring about lost answers, nonsense and foreign certificates.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Bench, watchMachines } from '../fixtures/bench.ts';
import {
  bind,
  findMachine,
  isReady,
  open,
  openWithMachine,
  port,
  startBench,
} from '../fixtures/opened-bench.ts';

/**
 * Each call makes a new operation. A test that wants to repeat a command has to keep the object
 * and send it again.
 */
const home = (machineId: string) => ({
  machineId,
  operationId: randomUUID(),
  componentId: 'motion',
  action: 'motion.home',
  version: 1,
  expectedRunId: null,
  parameters: {},
  attended: true,
});

test('a machine is found, bound with its code, watched and driven', async () => {
  const bench = await startBench();
  const opened = await open();
  const machineId = await bind(opened);
  assert.equal(machineId, 'my-bench');
  const page = opened.connect();
  const shown = watchMachines(page);
  // Binding returns before the machine has to be current, so commands wait for a fresh entry that
  // is ready.
  await shown.until(({ freshness, snapshot }) => !freshness && snapshot.state.status === 'ready');

  const receipt = await page.applyAction(home(machineId));
  assert.equal(receipt.status, 'accepted');
  // Operations are listed newest first, so index 0 is the homing just asked for.
  const homed = await shown.until(({ snapshot }) => snapshot.operations?.[0]?.state === 'accepted');
  assert.equal(homed.snapshot.operations?.[0]?.action?.label, 'Home');

  const hold = await page.beginHold({
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    hold: 'motion.jog',
    version: 1,
    parameters: { axis: 'x', direction: 1, feed: 600 },
    attended: true,
  });
  assert(hold.status === 'held');
  await shown.until(({ snapshot }) => snapshot.state.status === 'active');
  const { holdId } = hold;
  await page.renewHold({ holdId });
  // Two ends at the same time must share one outcome, and only one release may reach the machine.
  const ends = await Promise.all([page.endHold({ holdId }), page.endHold({ holdId })]);
  assert.equal(ends[0]?.status, 'accepted');
  assert.deepEqual(ends[1], ends[0]);
  await shown.until(({ snapshot }) => snapshot.state.status === 'ready');
  const stop = { machineId, operationId: 'stop' };
  const stopped = await page.stop(stop);
  assert.equal(stopped.status, 'accepted');
  // The same operation id gives the same receipt, without a second stop on the bench.
  assert.deepEqual(await page.stop(stop), stopped);
  // The second jog comes from the renewal; a hold that isn't renewed sends just one.
  assert.deepEqual(bench.commands, ['home', 'jog', 'jog', 'release', 'stop']);
  assert.deepEqual(opened.errors, []);
  shown.close();
});

test('a command whose answer is lost is never sent again, and is said to be unknown', async () => {
  const { bench, machineId, page, shown } = await openWithMachine();
  bench.faults = { diesOn: 'home' };
  const command = home(machineId);
  const lost = await page.applyAction(command);
  assert(lost.status === 'unknown');
  await shown.until(({ freshness }) => freshness === 'stale');
  // The bench would answer again from here on. That a single home is recorded at the end thus
  // shows that the repeated command wasn't sent.
  bench.faults = {};
  assert.deepEqual(await page.applyAction(command), lost);
  // Keeps the operation id but asks for something else, which must be a conflict and not a repeat.
  const other = { ...command, action: 'bench.wave', componentId: 'controller' };
  const conflict = await page.applyAction(other);
  assert(conflict.status === 'rejected' && conflict.code === 'MACHINE_OPERATION_ID_CONFLICT');
  const operation = await page.reconcileOperation({
    machineId,
    operationId: command.operationId,
  });
  // Asking about the operation doesn't settle it either: nobody can tell whether the machine
  // homed.
  assert.equal(operation.state, 'confirming');
  assert.deepEqual(bench.commands, ['home']);
});

test('only who shows a machine’s certificates gets its saved code, wherever that is', async () => {
  const { bench, machineId, page, opened, shown } = await openWithMachine();
  const candidate = await findMachine(page);
  // The machine is bound already, so it keeps its id and no code is asked for.
  assert.deepEqual(await page.beginBinding({ candidate, name: 'Again' }), {
    status: 'bound',
    machineId,
  });
  // Looks for the machine anew each time, because its endpoint may have changed. Without an access
  // code, the binding can only succeed with the saved one.
  const addAgain = async (accessCode?: string) => {
    const again = await findMachine(page);
    assert.equal(again.credential, 'saved');
    const begun = await page.beginBinding({ candidate: again, name: 'Again' });
    assert(begun.status === 'operator-action-required');
    const completion = { ceremonyId: begun.ceremonyId, ...(accessCode && { accessCode }) };
    return (await opened.host.completeBinding(completion)).machineId;
  };
  const untilAlert = (alert: string) =>
    shown.until(({ snapshot }) => snapshot.alerts.some(({ code }) => code === alert));

  await bench.stop();
  await untilAlert('host.unreachable');
  await bench.start(port); // at a port of its own choice
  assert.equal(await addAgain(), machineId);
  await shown.until((entry) => entry.name === 'Again' && isReady(entry));

  await bench.stop();
  await untilAlert('host.unreachable');
  const other = await startBench(); // it calls out the same serial number
  await assert.rejects(addAgain(), /than Again did. If it is yours, enter its access code/);
  // The refusal has to come before any code is sent: the other bench must not have seen the saved
  // one.
  assert.deepEqual(other.codes, []);
  assert.equal(await addAgain('12345678'), machineId);
  await shown.until(isReady);

  await page.removeBinding({ machineId });
  assert.equal((await page.list({})).entries.length, 0);
  // Removing the binding forgets the saved code too.
  assert.equal((await findMachine(page)).credential, undefined);
});

test('a machine that shows another certificate at its address is connected no more', async () => {
  const { bench, page, shown } = await openWithMachine();
  const { endpoint } = await findMachine(page);
  assert(endpoint.transport === 'network');
  await bench.stop();
  const other = new Bench();
  onTestFinished(() => other.stop());
  // Takes over the port that the first bench had, so the address is the same and only the
  // certificate differs.
  await other.start(port, endpoint.port);
  await shown.until(({ snapshot }) =>
    snapshot.alerts.some(({ code }) => code === 'host.bind-again'),
  );
  // The connection must be given up before the access code is sent.
  assert.deepEqual(other.codes, []);
});

test('the agent asks a person before it moves a machine, for exactly what it does', async () => {
  const { bench, machineId, page, opened } = await openWithMachine();
  const agent = opened.connect('agent');
  // The command claims that somebody attends, but that doesn't count when the agent sends it.
  const homing = await agent.applyAction(home(machineId));
  assert(homing.status === 'rejected' && homing.code === 'MACHINE_ACTION_PERSON_REQUIRED');

  // One id for all attempts: an approval belongs to this operation and to its exact values.
  const operationId = randomUUID();
  const intent = {
    componentId: 'controller',
    action: 'bench.wave',
    version: 1,
    expectedRunId: null,
    parameters: { times: 2 },
  };
  const wave = () => agent.applyAction({ machineId, operationId, ...intent });
  const approve = (by: typeof page, times: number) =>
    by.approveAction({
      machineId,
      operationId,
      decision: 'approve',
      intent: { ...intent, parameters: { times } },
      approvedBy: { kind: 'user', id: 'somebody' },
    });
  // The cases build on one another: first no approval at all, then one that the agent gives in a
  // user's name, then one from the page for 3 times where 2 are asked.
  const refusals = [
    [() => undefined, /must approve “Wave”/],
    [() => approve(agent, 2), /must approve “Wave”/], // it may call itself what it likes
    [() => approve(page, 3), /was for other values/],
  ] as const;
  for (const [prepare, reason] of refusals) {
    await prepare();
    // A refusal for want of approval doesn't use up the operation id, as the same command is
    // accepted further down.
    const refused = await wave();
    assert(refused.status === 'rejected');
    assert.match(refused.message, reason);
  }
  await approve(page, 2);
  assert.equal((await wave()).status, 'accepted');
  // Repeats an accepted operation: the answer is the same, but the bench records a single wave.
  assert.equal((await wave()).status, 'accepted');
  assert.deepEqual(bench.commands, ['bench.wave']);
});

test('a held control needs somebody at the machine, and ends with the page that holds it', async () => {
  const { bench, opened, machineId, page } = await openWithMachine();
  const hold = {
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    hold: 'motion.jog',
    version: 1,
    parameters: { axis: 'x', direction: 1, feed: 600 },
  };
  const away = await page.beginHold(hold);
  // A hold that is refused counts as ended, and its receipt holds the reason.
  assert(away.status === 'ended' && away.receipt.status === 'rejected');
  assert.match(away.receipt.message, /stand at the machine/);
  assert.equal((await page.beginHold({ ...hold, attended: true })).status, 'held');
  // The page goes without ending its hold, so the release has to come from the host. It takes a
  // moment, hence the polling.
  opened.disconnect();
  await expect.poll(() => bench.commands).toEqual(['jog', 'release']);
});

test('one value that makes no sense costs no other', async () => {
  const { bench, opened, shown } = await openWithMachine();
  bench.faults = { reportsNonsense: true };
  // The directory tells an unreadable component once for each session it follows, however often it
  // is reported.
  await expect.poll(() => opened.errors.length).toBe(1);
  assert.match(opened.errors[0]!.message, /UNREADABLE_COMPONENT: test.bench motion position/);
  const entry = await shown.until(isReady);
  // The machine is still ready and its other components are shown, so only the one value was left
  // out.
  assert(entry.snapshot.components.some(({ componentId }) => componentId === 'lamp'));
});

test('a damaged log ends commands, but never a stop', async () => {
  const { storeRoot, bench, opened, machineId, page } = await openWithMachine();
  assert.equal((await page.applyAction(home(machineId))).status, 'accepted');
  // While the first host is open, a second one can't have the same store.
  await assert.rejects(open(storeRoot), { code: 'AUTHORITY_ALREADY_OWNED' });
  await opened.close();
  const log = join(storeRoot, machineId, 'operations.log');
  // Changes two letters inside a string, so the log keeps its length and its form and only its
  // content is wrong.
  writeFileSync(log, readFileSync(log, 'utf8').replace('"Home"', '"Dome"'));

  const again = await open(storeRoot);
  const shown = watchMachines(again.connect());
  onTestFinished(shown.close);
  const { snapshot } = await shown.until(isReady);
  assert(snapshot.alerts.some(({ code }) => code === 'host.log-damaged'));
  const refused = await again.connect().applyAction(home(machineId));
  assert(refused.status === 'rejected' && refused.code === 'MACHINE_OPERATIONS_LOG_CORRUPT');
  // The same log that refuses the homing above must not hold up a stop.
  assert.equal((await again.connect().stop({ machineId })).status, 'accepted');
  assert.deepEqual(bench.commands, ['home', 'stop']);
});

test('quitting waits for what is just being started, and lets go of what is held', async () => {
  const { bench, machineId, page, opened } = await openWithMachine();
  const resume = await opened.host.quiesce();
  const hold = {
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    hold: 'motion.jog',
    version: 1,
    parameters: { axis: 'x', direction: 1, feed: 600 },
    attended: true,
  };
  // While the host is quiet a hold ends at once, and no jog reaches the bench.
  assert.equal((await page.beginHold(hold)).status, 'ended');
  resume();
  // Calling it twice must do no more than calling it once.
  resume();
  assert.equal((await page.beginHold(hold)).status, 'held');
  await opened.host.quiesce();
  // The hold goes by its operation id. Quieting the host has released it, so there is nothing left
  // to renew.
  assert.deepEqual(await page.renewHold({ holdId: hold.operationId }), { status: 'ended' });
  assert.deepEqual(bench.commands, ['jog', 'release']);
  await opened.close();
  assert.deepEqual(opened.host.streamingMachines(), []);
  const session = { actor: { kind: 'user', id: 'x' }, grants: [] } as const;
  assert.throws(() => opened.host.issueSession(session), /NODE_MACHINE_HOST_CLOSED/);
});
