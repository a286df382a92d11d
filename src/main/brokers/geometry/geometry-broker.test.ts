/*
 * Tests the GeometryBroker with the test itself playing the geometry processes. Each process the
 * broker starts in the memory shell becomes a slot, in order of start, which records the frames it
 * gets and answers only when told to. Pages are ports that collect their answers. Since nothing is
 * answered by itself, a test can stop at any point of a job and see what is queued, cancelled or
 * revoked. The last two tests call the checks of requests and replies directly, without a broker.
 */
import { eventually } from '@zorlen/core/testing';
import type { ShellPort } from '@zorlen/desktop-shell';
import { createMemoryShell, type UtilityStage } from '@zorlen/desktop-shell/memory';
import type { GeometryToMainFrame, MainToGeometryFrame } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { GeometryBroker, type BrokerTimes } from './geometry-broker.ts';
import { measurementRequest, suiteRequest, validMeasurementReply } from './requests.ts';

/**
 * `frames` keeps growing while a test runs. `tell` speaks as the process would, and `end` makes it
 * exit with a code.
 */
interface PlayedSlot {
  readonly frames: MainToGeometryFrame[];
  tell(frame: GeometryToMainFrame): void;
  readonly end: UtilityStage['exit'];
}

function startBroker(times: Partial<BrokerTimes> = {}) {
  const slots: PlayedSlot[] = [];
  const shell = createMemoryShell({
    utilities: {
      'geometry.ts'(stage) {
        const frames: MainToGeometryFrame[] = [];
        const tell = (frame: GeometryToMainFrame) => stage.parentPort.postMessage(frame, []);
        // `slots[0]` is the process started first. A second entry proves that the broker started
        // another one.
        slots.push({ frames, tell, end: stage.exit });
        stage.parentPort.on('message', ({ data }) => frames.push(data as MainToGeometryFrame));
        stage.parentPort.start();
      },
    },
  });
  const broker = new GeometryBroker({
    shell,
    utilityEntry: 'geometry.ts',
    env: {},
    log: { log: () => undefined },
    times,
  });
  // Runs after a failed test too. The broker goes first, since it works through the shell.
  onTestFinished(async () => {
    await broker.dispose();
    await shell.close();
  });
  // The broker asks this set through `stillAuthorized`. A test takes a grant away by deleting the
  // root and then calling `revokeUnauthorized`.
  const granted = new Set(['/a', '/b']);
  const suite = (root: string) => {
    const port = broker.connectSuite({
      root,
      // A runtime whose `closed` never settles, so no job here ends because its runtime went away.
      connectRuntime: () => {
        const { port1 } = shell.createChannel();
        return {
          port: port1,
          closed: new Promise(() => undefined),
          exchangeAbortWord() {},
          dispose: () => port1.close(),
        };
      },
      connectFiles: () => [shell.createChannel().port1, shell.createChannel().port1],
      stillAuthorized: () => granted.has(root),
    });
    return ask(port, { type: 'run', options: { files: ['a.ts'] } });
  };
  return { broker, slots, suite, granted };
}

/**
 * Sends one request and returns at once. `answers` is the live array, which fills later, so tests
 * look at it through `eventually` or after a step that must come later.
 */
function ask(port: ShellPort, request: unknown) {
  const answers: unknown[] = [];
  port.on('message', ({ data }) => answers.push(data));
  port.start();
  port.postMessage(request, []);
  return { port, answers };
}

const bytes = new Uint8Array(1);
const measurement = {
  id: 7,
  source: { bytes, coordinateSystem: 'y-up', format: 'ap242' },
  occurrences: [{ name: 'lid' }, { name: 'box' }],
} as const;
/**
 * Frames of other types are left out, such as the 'project' frame that comes ahead of the jobs.
 */
const jobsOf = ({ frames }: PlayedSlot) =>
  frames.flatMap((frame) => (frame.type === 'job' ? frame.requestId : []));
/**
 * The slot is passed as a function because it may not exist yet. Reading an absent one throws
 * inside `eventually`, which then tries again.
 */
const reached = (jobs: number, slot: () => PlayedSlot | undefined) =>
  eventually(() => expect(jobsOf(slot()!)).toHaveLength(jobs));

// Three requests are made at once, two for /a and one for /b. The first process gets one job, and
// its second only after the first was answered.
test('runs one job after the other, and those of another project in another process', async () => {
  const { slots, suite } = startBroker();
  const [first, second, other] = [suite('/a'), suite('/a'), suite('/b')];
  await reached(1, () => slots[0]);
  const [requestId] = jobsOf(slots[0]!);
  slots[0]!.tell({ type: 'event', requestId: requestId!, event: { type: 'run-start' } });
  slots[0]!.tell({ type: 'answer', requestId: requestId!, result: 'done' });
  await reached(2, () => slots[0]);
  // The page sees the event and the result in the order they were told, without the request ID
  // that the broker and the process use between them.
  expect(first.answers).toEqual([
    { type: 'event', event: { type: 'run-start' } },
    { type: 'result', result: 'done' },
  ]);
  // A failure ends a job just as an answer does, and its message reaches the page.
  slots[0]!.tell({ type: 'failed', requestId: jobsOf(slots[0]!)[1]!, message: 'No.' });
  await reached(1, () => slots[1]);
  expect(second.answers).toMatchObject([{ type: 'error', message: 'No.' }]);
  // A process learns its project before it gets a job.
  expect(slots[1]!.frames[0]).toEqual({ type: 'project', root: '/b' });
  // The process ends in the middle of a job. The page must be told so with a code, or it would
  // wait without end.
  slots[1]!.end(1);
  await eventually(() =>
    expect(other.answers).toMatchObject([{ transport: { code: 'GEOMETRY_HOST_EXITED' } }]),
  );
});

test('a cancelled job is answered at once, and costs the process only if that goes on', async () => {
  // The short cancel time lets the test see the process being given up without a long wait.
  const { slots, suite } = startBroker({ cancel: 50 });
  const [active, queued, next] = [suite('/a'), suite('/a'), suite('/a')];
  await reached(1, () => slots[0]);
  for (const { port } of [queued, active])
    port.postMessage({ type: 'cancel', reason: 'Enough.' }, []);
  // Both are answered although the played process says nothing: the broker doesn't wait for it to
  // confirm.
  await eventually(() => {
    for (const { answers } of [queued, active]) {
      expect(answers).toMatchObject([
        { message: 'Enough.', transport: { code: 'GEOMETRY_CANCELLED' } },
      ]);
    }
  });
  await reached(1, () => slots[1]); // the first process never stopped
  // The third job was neither cancelled nor answered; it moved on to the second process.
  expect(next.answers).toEqual([]);
  // The first process got one job in all, so the queued one was cancelled without ever being sent.
  expect(jobsOf(slots[0]!)).toHaveLength(1);
});

test('whoever loses a folder loses the tests that run there', async () => {
  const { broker, slots, suite, granted } = startBroker();
  const [active, queued] = [suite('/a'), suite('/a')];
  await reached(1, () => slots[0]);
  // Deleting the root only changes what `stillAuthorized` says; the call after it is what ends the
  // active and the queued job.
  granted.delete('/a');
  broker.revokeUnauthorized();
  await eventually(() => {
    for (const { answers } of [active, queued]) {
      expect(answers).toMatchObject([{ message: 'The Metrova runner root grant was revoked.' }]);
    }
  });
  const port = broker.connectMeasurement();
  const measured = ask(port, measurement); // in a process that never saw the tests
  await reached(1, () => slots[1]);
  const requestId = jobsOf(slots[1]!)[0]!;
  // The process claims a complete result but gives no fact with it. The page gets 'interrupted'
  // under its own ID 7 instead.
  slots[1]!.tell({ type: 'answer', requestId, result: { id: 7, result: { status: 'complete' } } });
  await eventually(() =>
    expect(measured.answers).toMatchObject([{ id: 7, result: { status: 'interrupted' } }]),
  );
});

test('refuses requests of any other form', () => {
  expect(measurementRequest(measurement)).toBe(true);
  // Each row changes one thing in a request that passes: an extra key, a name used twice, empty
  // bytes, another coordinate system.
  for (const wrong of [
    { ...measurement, more: 1 },
    { ...measurement, occurrences: [{ name: 'lid' }, { name: 'lid' }] },
    { ...measurement, source: { ...measurement.source, bytes: new Uint8Array() } },
    { ...measurement, source: { ...measurement.source, coordinateSystem: 'z-up' } },
  ]) {
    expect(measurementRequest(wrong)).toBe(false);
  }
  // The given options are spread last, so a row can replace the valid `files`.
  const run = (options: object) =>
    suiteRequest({ type: 'run', options: { files: ['a'], ...options } });
  expect(run({ testNamePattern: /a/, testTimeout: 1, workUnitLimit: 5, bail: true })).toBe(true);
  // Each row breaks one rule: too many files, a path or a pattern that is too long, a timeout of
  // zero or far too large, and an option that isn't known.
  for (const wrong of [
    { files: Array.from({ length: 257 }, () => 'a') },
    { files: ['a'.repeat(4097)] },
    { testNamePattern: 'a'.repeat(1025) },
    { testTimeout: 0 },
    { testTimeout: 1e9 },
    { exporters: [] },
  ]) {
    expect(run(wrong)).toBe(false);
  }
});

test('tells a page facts of one form only', () => {
  // Fits the request above, with the same source format and one path for each of its two
  // occurrences. It may be in z-up although the request said y-up, and a distance of 0 between
  // equal points is valid.
  const fact = {
    source: 'ap242',
    assurance: 'exact-brep',
    unit: 'mm',
    coordinateSystem: 'z-up',
    algorithmProfile: 'metrova-minimum-distance-v1',
    subjectHash: 'sha256:1',
    occurrences: ['/1', '/2'],
    distance: 0,
    points: [
      [0, 0, 0],
      [0, 0, 0],
    ],
  };
  const isValid = (more: object) =>
    validMeasurementReply(measurement as never, {
      id: 7,
      result: { status: 'complete', fact: { ...fact, ...more } },
    });
  expect(isValid({})).toBe(true);
  expect(isValid({ distance: -1 })).toBe(false);
  expect(isValid({ algorithmProfile: 'other' })).toBe(false);
  // NaN is of type number, so a check of the type alone would let this point through.
  expect(
    isValid({
      points: [
        [0, 0, NaN],
        [0, 0, 0],
      ],
    }),
  ).toBe(false);
});
