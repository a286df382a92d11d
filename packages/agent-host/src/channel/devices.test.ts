// Two devices have the same project. Their chats are copied as the revisions of a project do it.

import { cp, mkdir, mkdtemp, rm, truncate } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { chatFiles } from '@zorlen/types';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AttachDetails } from '../contract/channel.ts';
import { chatFolderOf } from '../store/chat-folder.ts';
import { createNodeChatStore } from '../store/chat-store.ts';
import { createPlayedEngine } from '../testing/played-engine.ts';
import { AgentLauncher } from './launcher.ts';

// Also runs after a failed test, so that a clock set ahead doesn't leak into the next one.
afterEach(() => void vi.useRealTimers());

/**
 * Sets up one device: a temporary workspace, a played engine and a launcher of its own. Devices
 * share nothing but the chat id 'c1', and learn of each other only through `copy`.
 */
async function openDevice(name: string) {
  const root = await mkdtemp(join(tmpdir(), `qiv-${name}-`));
  const engine = createPlayedEngine();
  const launcher = new AgentLauncher({
    store: createNodeChatStore({ workspaceRoot: root }),
    engines: { qiv: engine },
  });
  // The launcher closes before its files are deleted.
  onTestFinished(async () => {
    await launcher.close();
    await rm(root, { recursive: true, force: true });
  });
  const folder = chatFolderOf(root, 'c1');
  // A fresh command id makes each call a new command, even when its payload is the same.
  const send = (type: string, payload: object) =>
    launcher.execute({ type, commandId: randomUuid(), payload: { chatId: 'c1', ...payload } });
  const attach = async () => (await send('attach', {})).details as AttachDetails;
  const start = (runId: string) =>
    send('start', {
      runId,
      message: { id: `words of ${runId}`, role: 'user', content: runId },
      trigger: 'submit',
      configuration: { model: { modelId: 'm', providerKind: 'anthropic' } },
    });
  return {
    name,
    folder,
    engine,
    send,
    start,
    attach,
    // Waits for the engine's turn at this place, counted from 0. `expect.unreachable` throws while
    // there is none, which makes `eventually` try again.
    turn: (place: number) => eventually(() => engine.turns[place] ?? expect.unreachable()),
    async run(runId: string) {
      const begun = await start(runId);
      expect(begun, JSON.stringify(begun)).toMatchObject({ status: 'applied' });
      // Looks for the run id and not a place, because the engine may hold turns of earlier runs.
      const turn = await eventually(
        () => engine.turns.find(({ key }) => key.runId === runId) ?? expect.unreachable(),
      );
      await turn.answer(`Answer to ${runId}`);
      // Returning only when the run is completed lets the next step copy the log or start another
      // run.
      await eventually(async () =>
        expect((await attach()).snapshot).toMatchObject({ runId, state: 'completed' }),
      );
    },
    observed: async () => (await launcher.observeTurns('c1')).runs.map(({ runId }) => runId),
    said: async () => (await attach()).snapshot?.messages.map(({ id }) => id),
  };
}
type Device = Awaited<ReturnType<typeof openDevice>>;

/**
 * Goes one way, and takes only the log that the source wrote itself, not the segments it received.
 * The file is named after the source, so a later copy replaces the earlier one.
 */
async function copy(from: Device, to: Device): Promise<void> {
  const segments = join(to.folder, chatFiles.segments);
  await mkdir(segments, { recursive: true });
  await cp(join(from.folder, chatFiles.log), join(segments, `${from.name}.jsonl`));
}

/**
 * The user's message gets its id in `start`; the other is the answer that the played engine gives.
 */
const idsOf = (runId: string) => [`words of ${runId}`, `answer of ${runId}:1`];

test('a chat goes on from device to device, and reads the same on both', async () => {
  const desk = await openDevice('desk');
  const laptop = await openDevice('laptop');
  await desk.run('one');
  await copy(desk, laptop);
  expect(await laptop.said()).toEqual(idsOf('one'));
  expect(await laptop.observed()).toEqual([]); // the desk tells of its runs
  await laptop.run('two');
  await copy(laptop, desk);
  await desk.run('three'); // its chat is still open
  await copy(desk, laptop);
  const all = ['one', 'two', 'three'].flatMap(idsOf);
  expect(await desk.said()).toEqual(all);
  expect(await laptop.said()).toEqual(all);
  // Both show all the messages, but each device observes only the runs that were started on it.
  expect(await desk.observed()).toEqual(['one', 'three']);
  expect(await laptop.observed()).toEqual(['two']);
});

test('a chat that another device runs is not started here, until that device is silent for long', async () => {
  const desk = await openDevice('desk');
  const laptop = await openDevice('laptop');
  await laptop.run('before');
  await copy(laptop, desk);
  await desk.start('one');
  const turn = await desk.turn(0);
  // The turn is committed but not answered, so the log that is copied next shows a run still going
  // on.
  await turn.commit();
  await copy(desk, laptop);

  // The device id is the name under which `copy` stored the desk's log.
  const refused = {
    status: 'refused',
    code: 'RUN_ACTIVE_ON_ANOTHER_DEVICE',
    details: { runId: 'one', deviceId: 'desk' },
  };
  expect(await laptop.start('two')).toMatchObject(refused); // its chat is still open
  expect(await laptop.attach()).toMatchObject({ takeover: false });
  const allows = { runId: 'before', interruptId: 'x', outcome: 'approved' };
  const { message } = await laptop.send('resolve-interrupt', allows);
  expect(message).toContain('This paused turn stopped holding the chat');

  // Only `Date` is faked. Timers stay real, so `eventually` can go on waiting. An hour ahead, the
  // silent desk no longer holds the chat.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
  await laptop.run('two');
  // The six ids are two for each run, and index 3 is the answer to 'one', which was never given.
  expect(await laptop.said()).toEqual(['before', 'one', 'two'].flatMap(idsOf).toSpliced(3, 1));

  // The desk wakes up, and finds that its run is over.
  await copy(laptop, desk);
  // The laptop has taken the chat over, so the desk's unfinished run can't add its answer any
  // more.
  await expect(turn.answer('Late')).rejects.toMatchObject({ code: 'LOG_FENCED' });
  turn.report({ type: 'agentEnded', outcome: 'failed' });
  // Both devices end up with the same messages, without the late answer, and the desk can then run
  // again.
  await eventually(async () => expect(await desk.said()).toEqual(await laptop.said()));

  await desk.run('three');
});

test('what was said on two devices before they heard of each other is all kept', async () => {
  const desk = await openDevice('desk');
  const laptop = await openDevice('laptop');
  await desk.run('one');
  await copy(desk, laptop);
  // From here both go on from 'one' without knowing of the other's run. The copies are made only
  // after both runs are over.
  await desk.run('two');
  await laptop.run('three');
  await copy(desk, laptop);
  await copy(laptop, desk);
  // The run that was made first comes first on both devices, whichever of them reads.
  const all = ['one', 'two', 'three'].flatMap(idsOf);
  expect(await desk.said()).toEqual(all);
  expect(await laptop.said()).toEqual(all);
});

test('a run of another device that was heard of during one here holds back the next', async () => {
  const desk = await openDevice('desk');
  const laptop = await openDevice('laptop');
  // Neither device has heard of the other yet, so both starts go through.
  await desk.start('one');
  const turn = await desk.turn(0);
  await laptop.start('two');
  await (await laptop.turn(0)).commit();
  await copy(laptop, desk);

  // One minute is too short for the laptop to count as silent, unlike the hour in the test before.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await turn.answer('Done');
  // Until 'one' has fully ended the refusal may have another code, so the start is tried again.
  await eventually(async () => {
    const { code } = await desk.start('three'); // the run may still be ending
    expect(code).toBe('RUN_ACTIVE_ON_ANOTHER_DEVICE');
  });
});

test('a chat stays open when another device’s copy cannot be read, and only new turns wait for it', async () => {
  const desk = await openDevice('desk');
  const laptop = await openDevice('laptop');
  await laptop.run('one');
  await copy(laptop, desk);
  await desk.run('two');
  const copied = join(desk.folder, chatFiles.segments, 'laptop.jsonl');
  // `truncate` can also lengthen a file: this one grows to 4 GiB, filled with zeros.
  await truncate(copied, 2 ** 32); // more than is ever read into memory
  // What was read of the laptop's run before the damage is still shown.
  expect(await desk.said()).toEqual(['one', 'two'].flatMap(idsOf));
  expect(await desk.start('three')).toMatchObject({
    status: 'refused',
    code: 'SEGMENTS_UNREADABLE',
  });
  // Commands for a run of this device still go through, though a new turn is refused.
  expect(await desk.send('cancel', { runId: 'two' })).toMatchObject({ status: 'applied' });

  // By then, the laptop counts as off.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 });
  // The file is still unreadable here; it is the time that has passed that lets the turn start.
  await desk.run('three');
  vi.useRealTimers();
  // Overwrites the oversized file with a readable log, so the next turn starts on the real clock
  // without waiting.
  await copy(laptop, desk);
  await desk.run('four');
  expect(await desk.said()).toEqual(['one', 'two', 'three', 'four'].flatMap(idsOf));
});
