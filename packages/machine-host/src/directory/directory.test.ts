/*
 * Exercises MachineDirectory by itself, with a push queue or a generator where a session would be.
 * The helper starts a follow loop on that queue, so a pushed report passes through follow and
 * publish into the entries, and a watch hands it out as a frame. One test folds those frames into
 * a map and compares it with the directory's own entries. Others call publish, update and remove
 * directly to check cursors, resyncs and host alerts.
 */
import assert from 'node:assert/strict';
import { createPushQueue } from '@zorlen/rpc';
import {
  foldDirectoryFrame,
  type ComponentObservation,
  type MachineDirectoryEntries,
  type MachineDirectoryFrame,
  type MachineObservation,
  type MachineSession,
  type MachineSnapshot,
} from '@zorlen/runtime/machines';
import { onTestFinished, test } from 'vitest';
import { storedEntryOf } from '../machines/identity.ts';
import { MachineDirectory } from './directory.ts';

const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString();
const identity = { hostId: 'host', authorityId: 'authority' };

const entry = storedEntryOf(
  {
    version: 2,
    id: 'mill',
    name: 'Mill',
    providerId: 'test',
    physicalId: '1',
    candidate: {
      id: 'test:1',
      name: 'Mill',
      endpoint: { transport: 'network', address: '10.0.0.2' },
      claimedIdentity: {},
      observedAt: at(0),
      expiresAt: at(0),
    },
    configuration: {},
    connection: { secretRef: 'none', serviceTrust: {} },
    boundAt: at(0),
  },
  undefined,
);

/**
 * The group is one of the fast ones, so a change of x alone is a movement and takes no event.
 */
const positionAt = (x: number, second: number): ComponentObservation => ({
  componentId: 'controller',
  group: 'position',
  receivedAt: at(second),
  value: {
    kind: 'motion',
    position: { work: { x } },
    trust: 'homed',
    workOffset: { id: 'G54' },
    limits: [],
  },
});
/**
 * Of the three arguments, only a new status makes a lasting difference; second and x may change
 * without an event.
 */
const snapshotAt = (second: number, x: number, status: 'ready' | 'active'): MachineSnapshot => ({
  connection: 'connected',
  observedAt: at(second),
  state: { status },
  components: [positionAt(x, second)],
  activities: [],
  checks: [],
  availability: [],
  alerts: [],
});

/** A directory with one machine that reports what it is told to. */
function openDirectory() {
  const errors: Error[] = [];
  const directory = new MachineDirectory({ identity, onError: (error) => errors.push(error) });
  // Closing aborts the signal that the follow loop and the watches share, so neither outlives a
  // test that fails halfway.
  onTestFinished(() => directory.close());
  const reports = createPushQueue<MachineObservation>();
  const { machineId, providerId, name, descriptor } = entry;
  // Not awaited, because the promise settles only when the stream of reports ends.
  const followed = directory.follow({
    machineId,
    providerId,
    name,
    // Hands out one and the same object. The directory compares descriptors by identity, so a
    // fresh copy would turn a mere movement into an event.
    describe: async () => descriptor,
    session: { observe: () => reports.iterable } as unknown as MachineSession,
    signal: new AbortController().signal,
    onReported: () => undefined,
  });
  const watch = (cursor?: Parameters<typeof directory.watch>[0]['cursor']) => {
    const { signal } = new AbortController();
    return directory.watch({ ...(cursor && { cursor }), signal });
  };
  return { directory, reports, followed, errors, watch };
}

const next = async (frames: AsyncGenerator<MachineDirectoryFrame>) => (await frames.next()).value!;

test('watchers hear what lasts as events, and values that move beside them', async () => {
  const { directory, reports, followed, watch } = openDirectory();
  const frames = watch();
  let shown: MachineDirectoryEntries = new Map();
  const follow = async (): Promise<MachineDirectoryFrame['type']> => {
    const frame = await next(frames);
    shown = foldDirectoryFrame(shown, frame);
    return frame.type;
  };
  // Nothing has been reported yet, so this snapshot is empty and the machine arrives afterwards as
  // an event.
  assert.equal(await follow(), 'snapshot');
  reports.push({ type: 'snapshot', snapshot: snapshotAt(1, 0, 'ready') });
  assert.equal(await follow(), 'event');
  const { revision } = directory.snapshot().cursor;

  // The second report is a second older than the first. It is dropped as late, so both pushes
  // together give a single observations frame.
  for (const [second, x] of [
    [5, 5],
    [4, 4],
  ] as const) {
    const components = [positionAt(x, second)];
    reports.push({ type: 'changed', observedAt: at(second), components });
  }
  assert.equal(await follow(), 'observations');
  // A movement leaves the revision alone; only events raise it.
  assert.equal(directory.snapshot().cursor.revision, revision);
  assert.deepEqual(shown.get('mill')?.snapshot.components, [positionAt(5, 5)]); // the late one is old

  reports.push({ type: 'snapshot', snapshot: snapshotAt(6, 6, 'active') });
  assert.equal(await follow(), 'event');
  // The end of the queue ends the follow loop, which marks the machine stale before its promise
  // resolves. That is why one more event is waiting.
  reports.close();
  assert.equal(await followed, true);
  assert.equal(await follow(), 'event');
  assert.equal(shown.get('mill')?.freshness, 'stale');
  assert.deepEqual([...shown.values()], directory.entries);
});

test('whoever comes back goes on where they were, or gets everything anew', async () => {
  const { directory, watch } = openDirectory();
  directory.publish(entry);
  const { cursor } = directory.snapshot();
  // Publishing put the cursor at position 1. This change gets sequence 1, so its frame carries
  // position 2.
  directory.update({ machineId: 'mill', testing: true });
  const event = await next(watch(cursor));
  assert(event.type === 'event' && event.cursor.position === cursor.position + 1);
  // The directory now stands at position 2 and revision 2. A cursor at position 6 is ahead of it,
  // and one at position 1 must have revision 1, so revision 2 doesn't fit either.
  for (const wrong of [
    { generation: 'another' },
    { hostId: 'another' },
    { position: cursor.position + 5 },
    { revision: cursor.revision + 1 },
  ]) {
    const frame = await next(watch({ ...cursor, ...wrong }));
    assert(frame.type === 'resync-required' && frame.reason === 'revision-mismatch');
  }
  // The first round changes nothing, as testing is already true, so 599 events follow and the
  // position becomes 601. The old cursor is 600 behind, more than the 512 that are kept.
  for (let change = 0; change < 600; change += 1) {
    directory.update({ machineId: 'mill', testing: change % 2 === 0 });
  }
  const late = await next(watch(cursor));
  assert(late.type === 'resync-required' && late.reason === 'lag');
  assert.deepEqual(late.snapshot, directory.snapshot());
});

test('what the host adds to a machine stays through its reports', () => {
  const { directory } = openDirectory();
  const alert = { code: 'host.x', message: 'Look.', blocks: 'nothing' } as const;
  // The machine isn't shown yet, so this is only stored, and publishing adds it to the entry.
  directory.update({ machineId: 'mill', testing: true, alerts: [alert] });
  const own = { ...alert, code: 'own' };
  // Has the host's own code but another message, so it would show if a report could replace a host
  // alert.
  const forged = { ...alert, message: 'Forged.' };
  directory.publish({ ...entry, snapshot: { ...entry.snapshot, alerts: [own, forged] } });
  directory.update({ machineId: 'mill', testing: false });
  const { snapshot, testing } = directory.entry('mill')!;
  // The machine's own alerts come first, then the host's. When testing is false the key is left
  // out, hence undefined.
  assert.deepEqual([snapshot.alerts, testing], [[own, alert], undefined]);
  const foreign = () => directory.update({ machineId: 'mill', alerts: [own] });
  assert.throws(foreign, /MACHINE_DIRECTORY_HOST_ALERT_CODE/);
  directory.remove('mill');
  assert.throws(() => directory.remove('mill'), /MACHINE_DIRECTORY_UNKNOWN_MACHINE/);
});

test('a machine that reports without end doesn’t keep others from their turn', async () => {
  const directory = new MachineDirectory({ identity, onError: assert.fail });
  onTestFinished(() => directory.close());
  const lifetime = new AbortController();
  let reports = 0;
  const { machineId, providerId, name, descriptor } = entry;
  const followed = directory.follow({
    machineId,
    providerId,
    name,
    describe: async () => descriptor,
    session: {
      // Nothing in here waits for a timer or for input, so a loop that took its items without a
      // pause would starve the timer below.
      async *observe() {
        for (; reports < 100_000; reports += 1) {
          yield { type: 'snapshot', snapshot: snapshotAt(1, reports, 'ready') };
        }
      },
    } as unknown as MachineSession,
    signal: lifetime.signal,
    onReported: () => undefined,
  });
  await new Promise((resolve) => {
    setTimeout(resolve, 1);
  });
  lifetime.abort();
  await followed;
  // Had the loop not given way, the generator would have run to its end before the abort.
  assert(reports < 100_000);
});
