/*
 * Runs the store, its event log and the journal on real folders under the system's temporary
 * directory. A restart is played by closing a store and opening another one on the same root;
 * damage is done by writing to the files in between. Errors that the store reports without
 * throwing are gathered as messages, so a test can check what was passed over as well as what was
 * kept.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test, vi } from 'vitest';
import { MachineJournal } from '../operations/journal.ts';
import { claimStore } from './claim.ts';
import { encodeFrame } from './event-log-frames.ts';
import {
  createNodeMachineEventLog,
  maximumLogBytes,
  readMachineEventLogPrefix,
} from './event-log.ts';
import type { PlannedEvent } from './journal-events.ts';
import { openNodeMachineStore, type NewMachine } from './store.ts';

const now = () => '2026-01-01T00:00:00.000Z';
const isText = (event: unknown) => {
  if (typeof event !== 'string') throw new Error('Expected a text.');
  return event;
};

/**
 * A root that is left out or undefined gives a new temporary folder, so passing the root of an
 * earlier call is what makes a restart.
 */
async function openStore(
  root = mkdtempSync(join(tmpdir(), 'machine-store-')),
  legacyRoots: readonly string[] = [],
) {
  const claim = await claimStore(root);
  const errors: string[] = [];
  const store = await openNodeMachineStore({
    root,
    claim,
    now,
    legacyRoots,
    onError: ({ message }) => errors.push(message),
  });
  // This may run twice, by the test itself and when the test ends: the store's map of logs is
  // empty by the second time. The claim goes last, as the logs were opened under it.
  const close = async () => {
    await store.close();
    await claim.release();
  };
  onTestFinished(close);
  return { root, claim, store, errors, close };
}

/**
 * The name has a mark, a letter that doesn't decompose, a space and a sign, so its folder name
 * goes through each step of slugOf.
 */
const machine: NewMachine = {
  name: 'Große Fräse!',
  providerId: 'test',
  physicalId: '1',
  candidate: {
    id: 'test:1',
    name: 'Mill',
    endpoint: { transport: 'network', address: '10.0.0.2' },
    claimedIdentity: {},
    observedAt: now(),
    expiresAt: now(),
  },
  configuration: {},
  connection: { secretRef: 'none', serviceTrust: {} },
  boundAt: now(),
};

test.each(['linux', 'win32'] as const)(
  'a log goes on after a crash, but never after somebody changed it (%s)',
  async (platform) => {
    // Code that reads process.platform now sees the given one, while the disk stays that of the
    // real system.
    vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
    onTestFinished(() => void vi.restoreAllMocks());
    const directory = mkdtempSync(join(tmpdir(), 'machine-log-'));
    const path = join(directory, 'log');
    const owner = await claimStore(directory);
    onTestFinished(() => owner.release());
    const open = () =>
      createNodeMachineEventLog({ directory, fileName: 'log', owner, parse: isText });
    const first = await open();
    // The second append doesn't wait for the first. The replay below still expects "two" at
    // sequence 1, so the order of the calls has to be the order in the log.
    await Promise.all(['one', 'two'].map((event) => first.append(event)));
    await first.close();
    // A crash in the middle of a write leaves a last line without its end. Opening drops it, so
    // "three" gets sequence 2 as if the piece had never been there.
    appendFileSync(path, '{"checksum":"sha25');

    const second = await open();
    await second.append('three');
    const page = await second.replay({ cursor: 1, limit: 10 });
    assert.deepEqual(page.records, [
      { sequence: 1, event: 'two' },
      { sequence: 2, event: 'three' },
    ]);
    await second.close();

    const sound = readFileSync(path, 'utf8');
    const [one, two, three] = sound.split('\n') as [string, string, string];
    // Other text, a space that leaves the JSON value as it was, a missing line and an empty line.
    // Each variant ends with a line break, so none passes for an unfinished write, and the first
    // line is sound in all of them: that is why the prefix is always "one".
    for (const damaged of [
      [one, two.replace('two', 'TWO'), three],
      [one, two.replace('":', '": '), three],
      [one, three],
      [one, '', two, three],
    ]) {
      writeFileSync(path, `${damaged.join('\n')}\n`);
      await assert.rejects(open(), /MACHINE_EVENT_LOG_CORRUPT_RECORD/);
      const { events, complete } = await readMachineEventLogPrefix(path);
      assert.deepEqual([events, complete], [['one'], false]);
    }
    // With no line break at all, the whole file counts as one unfinished write, and the log starts
    // at zero bytes.
    writeFileSync(path, 'no line end');
    const empty = await open();
    assert.equal(empty.byteLength, 0);
    await empty.close();
  },
);

test('after a crash each command is said to be unknown, refused or ended, and a full log makes room', async () => {
  const { store, errors, root, close } = await openStore();
  const { record, log } = await store.createMachine(machine);
  const options = { machineId: record.id, now, onError: assert.fail, onChange: () => undefined };
  const journal = new MachineJournal({ status: 'open', log }, options);
  const planned = (operationId: string, kind: PlannedEvent['kind'], intent = ''): PlannedEvent => ({
    version: 1,
    type: 'machine-operation-planned',
    machineId: record.id,
    providerId: 'test',
    physicalMachineId: '1',
    operationId,
    kind,
    inputDigest: 'digest',
    intent,
    requestedBy: { kind: 'user', id: 'me' },
    plannedAt: now(),
  });
  // Each planned event carries 900,000 characters, so the log reaches half of its limit in large
  // steps. The ids hold the log's length, which grows with each round, and so they differ.
  const half = 'x'.repeat(900_000);
  while (log.byteLength < maximumLogBytes / 2) {
    const id = `old ${log.byteLength}`;
    const operation = await journal.begin(planned(id, 'stop', half), now());
    const receipt = {
      operationId: id,
      machineId: record.id,
      kind: 'stop',
      observedAt: now(),
    } as const;
    await journal.record(operation, {
      state: 'accepted',
      receipt: { ...receipt, status: 'accepted' },
      source: 'attempt',
    });
  }
  // These two are begun and get no result before the store closes. Beginning them on a log that is
  // half full also makes it move what it had to the previous file, which the next two checks show.
  await journal.begin(planned('home', 'action'), now());
  await journal.begin(planned('jog', 'hold'), now());
  assert(readdirSync(join(root, record.id)).includes('previous-operations.log'));
  assert(log.byteLength < maximumLogBytes / 3);
  await close(); // nothing more was written of them

  const again = await openStore(root);
  // The default is evaluated only if no machine was read, and then it fails the test at once.
  const [{ operations } = assert.fail()] = again.store.machines;
  const replayed = new MachineJournal(operations, options);
  await replayed.open();
  assert.deepEqual(
    ['home', 'jog'].map((id) => replayed.get(id)?.state),
    ['confirming', 'rejected'],
  );
  assert.deepEqual([...errors, ...again.errors], []);
});

test.each(['linux', 'win32'] as const)(
  'machines named alike have folders of their own, and a removed one is kept (%s)',
  async (platform) => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
    onTestFinished(() => void vi.restoreAllMocks());
    const { root, store, claim } = await openStore();
    // An empty folder takes the name "gro-e-frase-2" although no machine lives there, so the
    // second machine goes on to 3.
    mkdirSync(join(root, 'gro-e-frase-2'));
    const ids: string[] = [];
    for (const _ of ['first', 'second']) ids.push((await store.createMachine(machine)).record.id);
    assert.deepEqual(ids, ['gro-e-frase', 'gro-e-frase-3']);
    const removed = `gro-e-frase.removed-${Date.parse(now())}`;
    // A rename can replace an empty folder on POSIX systems. The folder inside keeps this target
    // from being empty, so the removal has to move on to the name that ends in "-2".
    mkdirSync(join(root, removed, 'full'), { recursive: true });
    await store.removeMachine('gro-e-frase');
    assert(readdirSync(join(root, `${removed}-2`)).includes('machine.json'));
    await claim.release();
    await assert.rejects(store.createMachine(machine), /lost the machine store/);
  },
);

test('a record that doesn’t read is reported and left as it is', async () => {
  const { root, store, close } = await openStore();
  const { record } = await store.createMachine(machine);
  await store.createMachine({ ...machine, name: 'Other' });
  await close();
  const path = join(root, 'other', 'machine.json');
  // Version 3 fails the schema's literal 2. The machine is left out of the list, and its file must
  // keep these very bytes.
  writeFileSync(path, '{"version": 3}');
  const again = await openStore(root);
  assert.deepEqual(
    again.store.machines.map(({ record: { id } }) => id),
    [record.id],
  );
  assert.deepEqual(again.errors, ['The machine store can’t use other/machine.json.']);
  assert.equal(readFileSync(path, 'utf8'), '{"version": 3}');
});

test('machines that a workspace’s own journal tells of are taken over once', async () => {
  const workspace = mkdtempSync(join(tmpdir(), 'machine-workspace-'));
  const bound = (machineId: string, physicalId = '1') => ({
    ...machine,
    workspaceId: 'w',
    machineId,
    physicalId,
    name: `Mill ${machineId}`,
  });
  // "a" is bound again with another identity, so only "3" counts; "b" is removed; "d" has the four
  // texts that make a binding but no candidate, so it ends as the one error.
  const events = [
    bound('a'),
    bound('b', '2'),
    bound('a', '3'),
    { workspaceId: 'w', type: 'machine-binding-removed', machineId: 'b' },
    bound('c', '4'),
    { workspaceId: 'w', machineId: 'd', providerId: 'test', physicalId: '5' }, // too little
  ];
  mkdirSync(join(workspace, '.qiv'));
  const lines = events.map((event, index) => encodeFrame(index, event));
  writeFileSync(join(workspace, '.qiv/machines.journal'), Buffer.concat(lines));

  // The same workspace is given twice, yet its journal is read once: a second reading would report
  // "d" twice.
  const first = await openStore(undefined, [workspace, workspace]);
  const taken = first.store.machines.map(({ record }) => [record.name, record.physicalId]);
  assert.deepEqual(taken, [
    ['Mill a', '3'],
    ['Mill c', '4'],
  ]);
  assert.equal(first.errors.length, 1);
  await first.close();
  // The folders from the first opening hold the same provider and physical identity, so they are
  // kept and no "mill-a-2" appears.
  const again = await openStore(first.root, [workspace]);
  assert.equal(again.store.machines.length, 2);
});
