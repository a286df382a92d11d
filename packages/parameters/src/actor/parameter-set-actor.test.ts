/*
 * Drives the parameter actor against real files in a temporary folder and checks both the reported
 * outcomes and the record left on disk. `openSet` builds a scene, collects every report in order,
 * and offers `endOf` to wait for the end of one request. Trouble is staged by replacing single
 * file functions, usually for the first call only, or by writing the record behind the actor's
 * back with `saveOutside`. Since loads and watches take their time, states are polled with
 * `eventually` and not expected at once.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, realpath, rm, writeFile, mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { randomUuid, type JsonObject, type JsonValue } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { CheckedWrite, ParameterManifest } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import type { ParameterOperation, ParameterRequest } from '../changes/request.ts';
import { openProjectFiles } from '../fixtures/project-files.ts';
import { compileParameterManifest } from '../manifest.ts';
import { declarationOf, manifestInputOf } from '../fixtures/declarations.ts';
import type { ParameterOutcome, ParameterSetReport } from './context.ts';
import { closeParameterActor, createParameterSetActor } from './parameter-set-actor.ts';
import type { ParameterFiles } from './record-file.ts';

const record = '.qiv/parameters/main.ts.json';
const manifest = await manifestOfFields({ width: { type: 'double' }, depth: { type: 'double' } });

/**
 * Only `width` has a default, 10, and a unit, whatever `properties` holds. A pointer to a field
 * that is not among `properties` is rejected with `UNKNOWN_FIELD`.
 */
function manifestOfFields(
  properties: JsonObject,
  sources = ['main.ts'],
): Promise<ParameterManifest> {
  const bindings = { '/width': { unit: 'mm', sourceUnitCapability: 'lengths' } };
  const defaults = { width: 10 };
  const input = manifestInputOf(declarationOf(properties, { defaults, bindings }));
  // The paths are what counts here: the actor compares them with the files it watches and takes in
  // those that it lacks.
  const sourceFiles = Object.fromEntries(sources.map((path) => [path, 'missing'] as const));
  return compileParameterManifest({ ...input, sourceFiles });
}

/**
 * `files` gets the working file functions and returns only those to replace, so that a replacement
 * can still call the real one.
 */
interface Scene {
  readonly values?: JsonObject;
  readonly files?: (files: ParameterFiles, folder: string) => Partial<ParameterFiles>;
  readonly resolve?: () => Promise<ParameterManifest>;
}

/** A project on the real disk with an actor for its model. */
async function openSet({ values, files, resolve = async () => manifest }: Scene = {}) {
  // The temporary folder may be reached through a symbolic link on some platforms; resolving it
  // gives the project one path throughout.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-parameters-')));
  // Vitest runs these hooks in reverse order: the actor stops first, then the project is disposed,
  // and the folder goes last, when nobody uses it any more.
  onTestFinished(() => rm(folder, { recursive: true }));
  if (values) await saveOutside(folder, values);
  const project = openProjectFiles(folder);
  onTestFinished(() => project.dispose());
  const actor = createParameterSetActor({
    target: { authority: 'disk', root: folder, entry: 'main.ts' },
    files: { ...project, ...files?.(project, folder) },
    resolve,
  });
  onTestFinished(() => void actor.stop());
  const reports: ParameterSetReport[] = [];
  // Reports are kept in the order they were emitted. A refusal is emitted during `send` itself,
  // which is why some tests look at the last report right after sending.
  actor.on('*', (report) => reports.push(report));
  return {
    folder,
    actor,
    reports,
    send: (request: ParameterRequest) => actor.send({ type: 'submit', request }),
    /** The end of a request: the outcome, or that it was cancelled. */
    endOf: (requestId: string) =>
      eventually(() => {
        const ends = reports.flatMap((report): (ParameterOutcome | 'cancelled')[] => {
          if (report.type === 'settled' && report.outcome.requestId === requestId)
            return [report.outcome];
          return report.type === 'cancelled' && report.requestId === requestId ? ['cancelled'] : [];
        });
        // Every request has to end exactly once. With no end yet the check is tried again; with
        // two it can never pass, so a request that is answered twice fails the test.
        expect(ends).toHaveLength(1);
        return ends[0];
      }),
    saved: async () => JSON.parse(await readFile(join(folder, record), 'utf8')),
    close: () => closeParameterActor(actor, JSON.stringify([folder, 'main.ts'])),
  };
}

const recordOf = (values: JsonObject) => ({
  activeGroup: 'default',
  groups: { default: { values } },
});

/** What another program does: it knows nothing of checked writes. */
async function saveOutside(folder: string, content: JsonObject | string): Promise<void> {
  // A string is written as it is, which allows for a broken record; an object is taken as the
  // values of the default group.
  const text = typeof content === 'string' ? content : JSON.stringify(recordOf(content));
  await mkdir(dirname(join(folder, record)), { recursive: true });
  await writeFile(join(folder, record), text);
}

function edit(
  requestId: string,
  value: JsonValue,
  others: Partial<ParameterRequest> = {},
  pointer = '/width',
): ParameterRequest {
  return {
    requestId,
    operation: { kind: 'native-value', group: 'default', pointer, value },
    ...others,
  };
}

// All four are sent without waiting. The default of 10 becomes 20 by the first; the second asks
// for 20 again and writes nothing; the third is no number; the fourth still goes through after
// that rejection. Waiting for the last one is enough, since they are taken in order.
test('saves edits one after the other, and tells what became of each', async () => {
  const { reports, send, endOf, saved, close } = await openSet();
  send(edit('1', 20));
  send(edit('2', 20));
  send(edit('3', 'wide'));
  send(edit('4', 5, {}, '/depth'));
  expect(await endOf('4')).toMatchObject({ status: 'committed', write: 'applied' });
  expect(await saved()).toEqual(recordOf({ width: 20, depth: 5 }));
  expect(await endOf('1')).toMatchObject({ write: 'applied' });
  expect(await endOf('2')).toMatchObject({ write: 'durable-no-op' });
  expect(await endOf('3')).toMatchObject({ status: 'rejected', code: 'INVALID_SCHEMA' });
  // The actor's own writes are not told as loaded: the proposed snapshot is current already, so
  // reading the same bytes again brings nothing new.
  expect(reports.filter(({ type }) => type === 'loaded')).toHaveLength(1);
  await close();
  await close();
});

test('goes on from what another process saved', async () => {
  const { folder, actor, send, endOf, saved } = await openSet({ values: { width: 1 } });
  const shown = () => actor.getSnapshot().context.current?.entry.groups.default?.values;
  await eventually(() => expect(shown()).toEqual({ width: 1 }));
  // A process of its own does the writing, so the actor can learn of it only from the watch. With
  // `-e` there is no script path, and `process.argv[1]` is the first argument after the script.
  const script = `require('fs').writeFileSync(${JSON.stringify(join(folder, record))}, process.argv[1])`;
  await promisify(execFile)(process.execPath, [
    '-e',
    script,
    JSON.stringify(recordOf({ width: 2 })),
  ]);
  await eventually(() => expect(shown()).toEqual({ width: 2 }));
  send(edit('1', 5, {}, '/depth'));
  await endOf('1');
  // Width 2 survives only if the edit was planned from the record as it was read again; planned
  // from the first one, it would bring back 1.
  expect(await saved()).toEqual(recordOf({ width: 2, depth: 5 }));
});

test.for<[name: string, read: () => Uint8Array]>([
  ['half written', () => new TextEncoder().encode('{"activeGroup":')],
  [
    'just being replaced',
    () => {
      throw Object.assign(new Error('no such file'), { code: 'ENOENT' });
    },
  ],
])('an edit does not fail for a record that is %s', async ([, read]) => {
  let isFirst = true;
  const { send, endOf, saved } = await openSet({
    values: { depth: 1 },
    files: (files) => ({
      async readFile(path) {
        // Only the first read is spoiled. The edit can succeed, and keep depth 1, only if the
        // record is read again without the request being rejected in between.
        if (!isFirst) return files.readFile(path);
        isFirst = false;
        return read();
      },
    }),
  });
  send(edit('1', 5));
  expect(await endOf('1')).toMatchObject({ status: 'committed' });
  expect(await saved()).toEqual(recordOf({ width: 5, depth: 1 }));
});

// With two conflicts the count reaches 2, below the limit of 3, so a third write succeeds: width
// 50, next to depth 2 from the second foreign save. With three the limit is reached, and the
// record keeps the foreign width and depth of 3.
test.for<[conflicts: number, outcome: object, width: number]>([
  [2, { status: 'committed', write: 'applied' }, 50],
  [
    3,
    {
      status: 'rejected',
      code: 'RECORD_CONFLICT',
      message: 'The parameter record changed during three checked write attempts.',
    },
    3,
  ],
])('after %i writes that came too late: %j', async ([conflicts, outcome, width]) => {
  let attempts = 0;
  const { send, endOf, saved } = await openSet({
    files: (files, folder) => ({
      async writeFileChecked(write) {
        attempts += 1;
        // Saving just before the checked write makes the bytes it was planned from outdated. The
        // number differs each time, so every attempt meets a record that it has not seen.
        if (attempts <= conflicts) await saveOutside(folder, { width: attempts, depth: attempts });
        return files.writeFileChecked(write);
      },
    }),
  });
  send(edit('1', 50));
  expect(await endOf('1')).toMatchObject(outcome);
  expect(await saved()).toEqual(recordOf({ width, depth: conflicts }));
});

test('makes an edit anew when another program writes over it at once', async () => {
  let isFirst = true;
  const { send, endOf, saved } = await openSet({
    files: (files, folder) => ({
      async writeFileChecked(write) {
        const written = await files.writeFileChecked(write);
        if (!isFirst) return written;
        isFirst = false;
        await saveOutside(folder, { depth: 1 });
        // The code makes the difference. `lostReply` has the same `applicationState` but no code,
        // and foreign bytes then end as `indeterminate`; here the edit is planned again on top of
        // depth 1.
        const overtaken = {
          code: 'WRITE_VERIFICATION_FAILED',
          applicationState: 'potentially-applied',
        };
        throw Object.assign(new Error('The bytes differ.'), overtaken);
      },
    }),
  });
  send(edit('1', 5));
  expect(await endOf('1')).toMatchObject({ status: 'committed', write: 'applied' });
  expect(await saved()).toEqual(recordOf({ width: 5, depth: 1 }));
});

const lostReply = Object.assign(new Error('The channel closed.'), {
  applicationState: 'potentially-applied',
});

// The record is compared with two sets of bytes. If it holds what was to be written, the edit
// counts as committed; if it holds what the plan started from, width 1, nothing happened; width 3
// matches neither, so the outcome stays unknown.
test.for<[what: string, onDisk: 'written' | 'as before' | 'foreign', outcome: object]>([
  ['it happened', 'written', { status: 'committed', write: 'reconciled' }],
  ['it did not happen', 'as before', { status: 'known-not-applied-failure', code: 'WRITE_FAILED' }],
  ['nobody can tell', 'foreign', { status: 'indeterminate', code: 'UNKNOWN_APPLICATION' }],
])('finds out about an unclear write: %s', async ([, onDisk, outcome]) => {
  let isFirst = true;
  const { send, endOf, saved, close, reports } = await openSet({
    values: { width: 1 },
    files: (files, folder) => ({
      async writeFileChecked(write: CheckedWrite) {
        if (!isFirst) return files.writeFileChecked(write);
        isFirst = false;
        // The write really reaches the disk before the error is thrown, as when only the answer
        // gets lost.
        if (onDisk === 'written') await files.writeFileChecked(write);
        if (onDisk === 'foreign') await saveOutside(folder, { width: 3 });
        throw lostReply;
      },
    }),
  });
  send(edit('1', 2));
  send(edit('2', 4, {}, '/depth'));
  expect(await endOf('1')).toMatchObject(outcome);
  if (onDisk !== 'foreign') {
    expect(await endOf('2')).toMatchObject({ status: 'committed' });
    return close();
  }
  // Another write could destroy what is there.
  expect(await endOf('2')).toBe('cancelled');
  send(edit('3', 5));
  // An uncertain actor turns a new request down at once with `command-rejected`. That is no
  // `settled` report, so `endOf` would wait for it in vain.
  expect(reports.at(-1)).toMatchObject({ type: 'command-rejected', outcome: { code: 'BUSY' } });
  expect(await saved()).toEqual(recordOf({ width: 3 }));
  await expect(close()).rejects.toThrow('Parameter write for main.ts remains uncertain.');
});

test('tells why a write failed', async () => {
  const { folder, send, endOf } = await openSet();
  // A plain file stands where the folder of the record belongs. The system's own code, `ENOTDIR`,
  // is reported, since `WRITE_FAILED` is used only for errors without a code.
  await writeFile(join(folder, '.qiv'), 'in the way');
  send(edit('1', 2));
  expect(await endOf('1')).toMatchObject({
    status: 'known-not-applied-failure',
    code: 'ENOTDIR',
  });
});

const seen = (value: number, editor: string) => ({ base: { pointer: '/width', value, editor } });

/**
 * The base stays at width 6 in every form request, so a second one in a row names a value that the
 * first has already replaced.
 */
const form = (requestId: string, width: number): ParameterRequest => ({
  requestId,
  operation: {
    kind: 'replace-group-values',
    group: 'default',
    base: { width: 6 },
    values: { width },
    editor: 'form',
  },
});

// The second edit still names 1 although the record holds 2, but the slider itself made that
// change. The agent's 1 is stale against 3. Once the agent has saved 4, the slider's 3 is stale
// too, since this change was not its own, and naming 4 lets it go on.
test('an editor’s own edits do not make its next one stale, those of others do', async () => {
  const { send, endOf, saved } = await openSet({ values: { width: 1 } });
  send(edit('1', 2, seen(1, 'slider')));
  send(edit('2', 3, seen(1, 'slider')));
  expect(await endOf('2')).toMatchObject({ status: 'committed' });
  const stale = { status: 'rejected', code: 'STALE_MANIFEST' };
  send(edit('3', 4, seen(1, 'agent')));
  expect(await endOf('3')).toMatchObject(stale);
  send(edit('4', 4, seen(3, 'agent')));
  send(edit('5', 5, seen(3, 'slider')));
  expect(await endOf('5')).toMatchObject(stale);
  send(edit('6', 6, seen(4, 'slider')));
  expect(await endOf('6')).toMatchObject({ status: 'committed' });
  send(form('7', 7));
  send(form('8', 8));
  expect(await endOf('8')).toMatchObject({ status: 'committed' });
  expect(await saved()).toEqual(recordOf({ width: 8 }));
});

test('leaves an unreadable record alone until someone repairs it', async () => {
  const half = '{"activeGroup":"default","gro';
  const { folder, send, endOf, saved } = await openSet();
  await saveOutside(folder, half);
  await eventually(async () => {
    const requestId = randomUuid();
    // The value is invalid on purpose. If the actor has not noticed the broken record yet, the
    // probe is rejected with `INVALID_SCHEMA` and saves nothing, and the next round tries again
    // under a new id.
    send(edit(requestId, 'wide'));
    expect(await endOf(requestId)).toMatchObject({ status: 'rejected', code: 'INVALID_RECORD' });
  });
  expect(await readFile(join(folder, record), 'utf8')).toBe(half);
  await saveOutside(folder, { depth: 1 });
  // This edit need not wait for the watch: the failed load left `refresh` set, so the next request
  // has the files read anew.
  send(edit('2', 2));
  expect(await endOf('2')).toMatchObject({ status: 'committed' });
  expect(await saved()).toEqual(recordOf({ width: 2, depth: 1 }));
});

test('learns of new parameters from every file that the model is made from', async () => {
  const sources = ['main.ts', 'lib/sizes.ts'];
  let described = await manifestOfFields({ width: { type: 'double' } }, sources);
  const { folder, send, endOf } = await openSet({ resolve: async () => described });
  send(edit('1', 1, {}, '/height'));
  expect(await endOf('1')).toMatchObject({ code: 'UNKNOWN_FIELD' });
  described = await manifestOfFields(
    { width: { type: 'double' }, height: { type: 'double' } },
    sources,
  );
  await mkdir(join(folder, 'lib'));
  // `resolve` never reads this file; writing it only sets off the watch. The edits below succeed
  // only if the actor began to watch `lib/sizes.ts` after the first manifest named it.
  await writeFile(join(folder, 'lib/sizes.ts'), 'changed');
  await eventually(async () => {
    const requestId = randomUuid();
    send(edit(requestId, 1, {}, '/height'));
    expect(await endOf(requestId)).toMatchObject({ status: 'committed' });
  });
});

test('an edit does not fail for a model that is mended while it is being looked at', async () => {
  let isBroken = true;
  const { folder, actor, send, endOf } = await openSet({
    async resolve() {
      if (!isBroken) return manifest;
      isBroken = false;
      await writeFile(join(folder, 'main.ts'), 'mended');
      // Waiting until the change is noted fixes the order: the failure then arrives when `refresh`
      // is set, so the load is repeated and the waiting edit is not rejected. Thrown earlier, the
      // error could end the edit.
      await eventually(() => expect(actor.getSnapshot().context.refresh).toBe('manifest'));
      throw new Error('The model is broken.');
    },
  });
  send(edit('1', 2));
  expect(await endOf('1')).toMatchObject({ status: 'committed' });
});

test('asks before it changes a unit, and goes on when nobody answers', async () => {
  const { actor, reports, send, endOf, saved, close } = await openSet({ values: { width: 25 } });
  const operation: ParameterOperation = {
    kind: 'source-unit',
    group: 'default',
    pointer: '/width',
    unit: 'cm',
  };
  const asked = (requestId: string) =>
    eventually(() => {
      const report = reports.find(
        (report) => report.type === 'confirmation-required' && report.requestId === requestId,
      );
      // Until the question is reported there is nothing to read the fingerprint from, so this
      // throws and `eventually` tries again.
      return (report as Extract<ParameterSetReport, { type: 'confirmation-required' }>)
        .planFingerprint;
    });
  send({ requestId: '1', operation });
  const planFingerprint = await asked('1');
  // No request `2` waits for an answer, so this is refused while request `1` stays open. The wrong
  // fingerprint after it does reach request `1`, and declines its plan for good.
  actor.send({ type: 'confirm', requestId: '2', planFingerprint });
  expect(reports.at(-1)).toMatchObject({ outcome: { code: 'UNKNOWN_REQUEST' } });
  actor.send({ type: 'confirm', requestId: '1', planFingerprint: 'another' });
  expect(await endOf('1')).toMatchObject({ status: 'rejected', code: 'CONFIRMATION_REQUIRED' });

  send({ requestId: '3', operation });
  await asked('3');
  actor.send({ type: 'cancel', requestId: '3' });
  expect(await endOf('3')).toBe('cancelled');
  expect(await saved()).toEqual(recordOf({ width: 25 }));

  send({ requestId: '4', operation });
  actor.send({ type: 'confirm', requestId: '4', planFingerprint: await asked('4') });
  expect(await endOf('4')).toMatchObject({ status: 'committed' });
  // The value is converted along with the unit: 25 mm are 2.5 cm, so the size stays the same.
  expect((await saved()).groups.default.values).toEqual({ width: 2.5 });

  send({ requestId: '5', operation });
  send(edit('6', 1));
  await asked('5');
  // Closing does not wait for an answer: the open question is cancelled, and so is the edit queued
  // behind it.
  await close();
  expect([await endOf('5'), await endOf('6')]).toEqual(['cancelled', 'cancelled']);
});

test('opens a lost watch again, and then reads what it missed', async () => {
  const watches: { reset(): void; close(): void }[] = [];
  const { folder, actor, send, endOf } = await openSet({
    files: (files) => ({
      watchReady(request, onEvent) {
        // The first watch drops whatever the real one tells, so the save below goes unnoticed.
        // `reset` calls the actor's own listener and still gets through.
        const handle = files.watchReady(request, watches.length === 0 ? () => undefined : onEvent);
        const { promise: closed, resolve: close } = Promise.withResolvers<void>();
        watches.push({ reset: () => onEvent({ type: 'reset' }), close });
        if (watches.length === 3) onEvent({ type: 'reset' }); // it stands all the same
        return { ...handle, closed };
      },
    }),
  });
  const width = () => actor.getSnapshot().context.current?.entry.groups.default?.values.width;
  await eventually(() => expect(actor.getSnapshot().matches({ open: 'ready' })).toBe(true));
  await saveOutside(folder, { width: 1 }); // the first watch is deaf
  watches[0]?.reset();
  await eventually(() => expect(width()).toBe(1));
  watches[1]?.close();
  // Losing the second watch leads to a wait of a second before the third is opened. The edit sent
  // meanwhile is kept and carried out once that watch is ready.
  await eventually(() => expect(actor.getSnapshot().matches({ open: 'disconnected' })).toBe(true));
  send(edit('1', 2));
  expect(await endOf('1')).toMatchObject({ status: 'committed' });
  // One deaf watch, one opened after the reset and one after the loss: the reset that the third
  // reports while it opens must not cost a fourth.
  expect(watches).toHaveLength(3);
});

test('tells why a record cannot be watched, and goes on once it can', async () => {
  const refusal = Object.assign(new Error('No further watches.'), { code: 'ENOSPC' });
  let isFull = true;
  const { send, endOf } = await openSet({
    files: (files) => ({
      watchReady(request, onEvent) {
        const handle = files.watchReady(request, onEvent);
        // `isFull` is looked at each time a watch is opened, so clearing it helps only from the
        // next attempt on. The first edit is told the reason for the failed one, and the second
        // waits for the watch that succeeds.
        return isFull ? { ...handle, ready: Promise.reject(refusal) } : handle;
      },
    }),
  });
  send(edit('1', 2));
  expect(await endOf('1')).toMatchObject({ status: 'rejected', message: 'No further watches.' });
  isFull = false;
  send(edit('2', 2));
  expect(await endOf('2')).toMatchObject({ status: 'committed' });
});
