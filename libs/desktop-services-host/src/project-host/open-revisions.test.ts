/*
 * Runs the revisions of a project on real folders with the real Git, with a page on one side and,
 * where a test needs them, a played agent and a played kernel host on the other. `openPage` sets
 * up the host, but leaves it to the test when a page connects. Saves, restores and connections go
 * over that page's channel, and their outcome is read back from the files, from Git or from the
 * frames that the host posted. Much of it happens in the background, which is why so many
 * expectations poll.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JsonObject } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { NodeFsChannel, NodeFsProviderClient, toNodeFsPort } from '@zorlen/filesystem/client';
import { createChannelClient, wrapMessagePort } from '@zorlen/rpc';
import { expect, test, vi } from 'vitest';
import { agentProtocol } from '../agent-channel.ts';
import { createConnection } from '../fixtures/connection.ts';
import { openHost } from '../fixtures/open-host.ts';
import { playKernelHost } from '../fixtures/played-kernel-host.ts';
import { playAgent } from '../fixtures/played-agent.ts';
import type { HostServices, ServicesHostParts } from '../parts.ts';
import type { ServicesHostOptions } from '../services-host.ts';
import { createHostToolRegistry } from '../tools/host-tool-registry.ts';
import { openRevisions } from './open-revisions.ts';

/**
 * The data folder lies beside the project, not in it, so that it can't turn up among the files
 * that a revision saves.
 */
const revisionsWith =
  (services: HostServices): ServicesHostParts['openRevisions'] =>
  (project) =>
    openRevisions(project, { ...services, dataFolder: join(project.workspaceRoot, '../data') });

async function openPage(options: Partial<ServicesHostOptions> = {}) {
  // The given options come last and replace `parts` as a whole. A test that passes its own has to
  // name `openRevisions` again, or the project has no history.
  const stage = await openHost({
    parts: (services) => ({ openRevisions: revisionsWith(services) }),
    ...options,
  });
  vi.stubEnv('QIV_CONFIG_DIR', join(stage.folder, 'config'));
  return {
    ...stage,
    // Connecting is a step of its own, so that a test can first write files or take something away
    // that the opening would need.
    openPage() {
      stage.configure();
      const { farEnd } = stage.connect('agentHost', {
        workspaceRoot: stage.project,
        projectId: 'p',
      });
      const port = wrapMessagePort(farEnd);
      return createChannelClient({ port, protocolSchemas: agentProtocol });
    },
  };
}

test('a page saves its project and reads the history, and what is left is saved at the close', async () => {
  const stage = await openPage();
  await writeFile(join(stage.project, 'part.kcl'), 'width = 1');
  const page = stage.openPage();
  await page.call('revision', { request: { type: 'save' } }); // the files that were there
  await writeFile(join(stage.project, 'part.kcl'), 'width = 10');
  const save = await page.call('revision', { request: { type: 'save' } });
  expect(save).toMatchObject({ status: 'saved' });
  for await (const frame of page.listen('revisions', undefined)) {
    expect(frame).toMatchObject({ kind: 'status', value: { projectId: 'p' } });
    break;
  }
  const { revisionId } = save as { readonly revisionId: string };
  // The path `none` is in no revision. It is left out of the answer and doesn't make the request
  // fail.
  const files = { type: 'files', revisionId, paths: ['part.kcl', 'none'] };
  expect(await page.call('revision', { request: files })).toEqual([
    { path: 'part.kcl', text: 'width = 10', bytes: 10 },
  ]);
  // A field that the request doesn't know is refused, not ignored.
  await expect(page.call('revision', { request: { type: 'save', other: 1 } })).rejects.toThrow();

  // No save is asked for after this change, so only the close can bring it into the history.
  await writeFile(join(stage.project, 'part.kcl'), 'width = 2');
  await stage.host.dispose();
  const log = execFileSync('git', ['log', '--format=%s'], { cwd: stage.project, encoding: 'utf8' });
  // The newest comes first: `width = 2` from the close, `width = 10` from the second save, and
  // then the files of the first save. The two later ones are named after the file that changed.
  expect(log).toBe('part\npart\nStart with the files that were there\n');
});

test('a large file comes back from the history', async () => {
  const stage = await openPage();
  const scan = join(stage.project, 'scan.stl');
  // Both versions are 5 × 1024 × 1024 = 5,242,880 bytes long, so only their content tells them
  // apart.
  const before = Buffer.alloc(5 * 1024 * 1024, 'a');
  await writeFile(scan, before);
  const page = stage.openPage();
  await page.call('revision', { request: { type: 'save' } });
  // There has been one save so far, so the first entry is the version to return to.
  const [{ revisionId }] = (await page.call('revision', { request: { type: 'history' } })) as [
    { readonly revisionId: string },
  ];
  await writeFile(scan, Buffer.alloc(5 * 1024 * 1024, 'b'));
  await page.call('revision', { request: { type: 'save' } });
  await page.call('revision', { request: { type: 'restore', revisionId } });
  // A read that fails counts as an empty buffer, so a moment without the file only leads to
  // another try.
  await expect
    .poll(async () => before.equals(await readFile(scan).catch(() => Buffer.of())))
    .toBe(true);
  await stage.host.dispose();
});

test('a value that is still being saved when the person returns to an earlier point belongs to what they leave', async () => {
  const stage = await openPage();
  await writeFile(join(stage.project, 'box.ts'), '');
  const page = stage.openPage();
  await page.call('revision', { request: { type: 'save' } });
  const [{ revisionId }] = (await page.call('revision', { request: { type: 'history' } })) as [
    { readonly revisionId: string },
  ];
  const operation = { kind: 'native-value', group: 'default', pointer: '/width', value: 5 };
  const request = { requestId: 'edit', operation };
  // The value can't be saved yet: that takes a kernel host, and the request for one is answered
  // only further down.
  await page.call('request', { entry: 'box.ts', event: { type: 'submit', request } });
  // Not awaited, because the restore has to arrive while the value is still on its way. Waiting
  // here would hold up the answer that the value needs.
  const returned = page.call('revision', { request: { type: 'restore', revisionId } });
  // `expect.fail()` throws while the frame is missing, which makes `eventually` look again.
  const asked = await eventually(
    () => stage.frames.find((frame) => frame.type === 'runtime-port') ?? expect.fail(),
  );
  const { hostEnd, farEnd } = createConnection();
  stage.host.receive({ type: 'runtime-port-answer', requestId: asked.requestId }, [hostEnd]);
  playKernelHost(farEnd);
  await returned;
  const record = '.qiv/parameters/box.ts.json';
  const log = ['log', '--format=%s', '--', record];
  // Read from the bottom up, the value was first saved in a revision of its own, and the restore
  // then took it away. It is gone from the folder, but can still be found in the history.
  await eventually(() =>
    expect(execFileSync('git', log, { cwd: stage.project, encoding: 'utf8' })).toBe(
      'Restored V1\nbox\n',
    ),
  );
  expect(existsSync(join(stage.project, record))).toBe(false);
  await stage.host.dispose();
});

test('an agent reads the history of its project', async () => {
  const { openAgentHost, projects } = playAgent();
  const stage = await openPage({
    parts: (services) => ({
      openAgentHost,
      openRevisions: revisionsWith(services),
    }),
  });
  await writeFile(join(stage.project, 'part.kcl'), 'width = 1');
  stage.openPage();
  // The played agent host notes what it was opened with, and that happens some time after the page
  // has connected.
  await expect.poll(() => projects.length).toBe(1);
  const tools = createHostToolRegistry(projects[0]!);
  const call = async (input: JsonObject) => {
    const { signal } = new AbortController();
    const answer = await tools.invoke({ toolCallId: 'c', toolName: 'history', input, signal });
    return answer.content;
  };
  // Nobody has asked for a save in this test, yet the log already has the files that were there.
  const log = await call({ action: 'log' });
  expect(log).toMatchObject({ revisions: [{ summary: 'Start with the files that were there' }] });
  const [{ revisionId }] = (log as { revisions: [{ revisionId: string }] }).revisions;
  // The hunk header counts no line before and one line after, since the file is new in the first
  // revision.
  expect(await call({ action: 'diff', to: revisionId })).toMatchObject({
    where: 'main',
    changes: expect.arrayContaining([
      { path: 'part.kcl', kind: 'added', lines: '@@ -1,0 +1,1 @@\n+width = 1' },
    ]),
  });
});

test('files and values that the person changes beside an agent are no part of its turn', async () => {
  const { openAgentHost, projects } = playAgent();
  const stage = await openPage({
    parts: (services) => ({ openAgentHost, openRevisions: revisionsWith(services) }),
  });
  const { project, host } = stage;
  await mkdir(join(project, '.qiv/chats/c'), { recursive: true });
  // These files exist before the turn, so that a later change to one shows as `M` or `D` and not
  // as `A`.
  for (const name of ['.qiv/chats/c/events.jsonl', 'box.ts', 'lines.txt', 'stand.scad']) {
    await writeFile(join(project, name), '');
  }
  const page = stage.openPage();
  await page.call('revision', { request: { type: 'save' } });
  const turns = projects[0]!.turns!.placement(() => undefined);
  const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
  // From here on the turn is open, and a change that isn't noted as the person's falls to it.
  await turns.admit({ requestId: 'a', key, request: 'A higher stand', isOutside: true });
  // Written straight to the disk, with no word to the host about who did it, so it counts as the
  // agent's work.
  await writeFile(join(project, 'stand.scad'), 'cube(5);');

  // The same kind of change, but made through the host's file channel, which marks it as the
  // person's.
  const port = toNodeFsPort(stage.connect('nodeFs').farEnd);
  const files = new NodeFsProviderClient(new NodeFsChannel(port), project);
  await files.writeFile('knob.scad', 'sphere(2);');
  await files.unlink('lines.txt');
  const operation = { kind: 'native-value', group: 'default', pointer: '/width', value: 5 };
  const request = { requestId: 'edit', operation };
  await page.call('request', { entry: 'box.ts', event: { type: 'submit', request } });
  const asked = await eventually(
    () => stage.frames.find((frame) => frame.type === 'runtime-port') ?? expect.fail(),
  );
  const { hostEnd, farEnd } = createConnection();
  host.receive({ type: 'runtime-port-answer', requestId: asked.requestId }, [hostEnd]);
  playKernelHost(farEnd);
  const record = '.qiv/parameters/box.ts.json';
  await eventually(() => expect(existsSync(join(project, record))).toBe(true));
  await writeFile(join(project, 'export.stl'), 'solid');
  // The export was written to the disk just as `stand.scad` was. This frame is what makes it the
  // person's.
  host.receive({ type: 'files-saved', paths: [join(project, 'export.stl')] }, []);
  // Waits until both paths are noted in the repository. If the turn were completed earlier, they
  // could still be counted as the agent's.
  await eventually(async () => {
    const kept = await readFile(join(project, '.git/qiv/typed.json'), 'utf8');
    for (const path of [record, 'export.stl']) expect(kept).toContain(path);
  });

  await turns.complete({ requestId: 'b', key, cut: true });
  // Gives the title, an empty line, one line for each changed file, and an empty string after the
  // last line break.
  const changed = (revision: string) =>
    execFileSync('git', ['show', '--format=%s', '--name-status', revision], {
      cwd: project,
      encoding: 'utf8',
    }).split('\n');
  // The turn's revision has the agent's file alone and bears the words of the request. What the
  // person did went into the revision before it, whose title and empty ends `slice(2, -1)` cuts
  // off.
  expect(changed('HEAD')).toEqual(['A higher stand', '', 'M\tstand.scad', '']);
  expect(changed('HEAD~1').slice(2, -1)).toEqual([
    `A\t${record}`,
    'A\texport.stl',
    'A\tknob.scad',
    'D\tlines.txt',
  ]);
  await turns.acknowledge({ requestId: 'd', key });
  await host.dispose();
});

test('a folder whose repository can’t keep revisions opens all the same, and the page hears why', async () => {
  const stage = await openPage();
  // Where `.git` is a file, it points to a repository kept in another folder, as in a linked
  // worktree.
  await writeFile(join(stage.project, '.git'), 'gitdir: /elsewhere');
  const page = stage.openPage();
  for await (const frame of page.listen('revisions', undefined)) {
    expect(frame).toMatchObject({
      value: { message: expect.stringContaining('Open a folder with a repository of its own') },
    });
    break;
  }
  // Parameters need no history, so this request has to succeed all the same.
  await page.call('request', { entry: 'plate.ts' });
});

test('who opens the place that several computers share hears at each turn how to join there', async () => {
  const stage = await openPage();
  // This makes the project folder itself a bare repository, which has no working files.
  execFileSync('git', ['init', '--quiet', '--bare', stage.project]);
  const page = stage.openPage();
  const message = expect.stringContaining('open an empty folder, and choose this one there');
  for await (const frame of page.listen('revisions', undefined)) {
    expect(frame).toMatchObject({ value: { message } });
    break;
  }
  // A request is refused with the same message that the listener got.
  await expect(page.call('revision', { request: { type: 'history' } })).rejects.toMatchObject({
    message,
  });
});

// Each case takes something away before the page opens, and returns the function that gives it
// back.
test.each([
  [
    'the project’s drive is away',
    /Is its drive connected/,
    async ({ project }: { readonly project: string }) => {
      await rename(project, `${project}-away`);
      return () => rename(`${project}-away`, project);
    },
  ],
  [
    'there is no Git',
    /^Install Git to keep a history/,
    async () => {
      const { PATH = '' } = process.env;
      vi.stubEnv('PATH', '/none');
      // Only PATH is set back. `vi.unstubAllEnvs` would also drop the config folder that
      // `openPage` has set.
      return async () => void vi.stubEnv('PATH', PATH);
    },
  ],
])('a project that is opened while %s is saved once that is over', async (_, why, take) => {
  const stage = await openPage();
  await writeFile(join(stage.project, 'part.kcl'), 'width = 1');
  const giveBack = await take(stage);
  const page = stage.openPage();
  const told: unknown[] = [];
  const follow = async () => {
    for await (const frame of page.listen('revisions', undefined)) told.push(frame);
  };
  void follow().catch(() => undefined); // it ends with the page
  const message = expect.stringMatching(why);
  // The whole list is compared, so the reason has to be the first and only thing told up to here.
  await expect
    .poll(() => told)
    .toEqual([{ kind: 'event', value: { type: 'revisions.unavailable', message } }]);
  const save = () => page.call('revision', { request: { type: 'save' } });
  // The save is answered with a failure and its reason, where a rejected call would have thrown.
  expect(await save()).toEqual({ status: 'failed', reason: message });

  await giveBack();
  await eventually(() => expect(told.at(-1)).toMatchObject({ kind: 'status' })); // unasked
  // A fresh change, so that this save has something to take in, whatever was saved when the
  // history came back.
  await writeFile(join(stage.project, 'part.kcl'), 'width = 10');
  expect(await save()).toMatchObject({ status: 'saved' });
  await stage.host.dispose();
});

test('the maker can learn how backups go, and of failures of Git', async () => {
  const entries: unknown[] = [];
  const reports = { record: (entry: unknown) => void entries.push(entry), context: vi.fn() };
  const stage = await openPage({
    parts: (services) => ({ openRevisions: revisionsWith({ ...services, reports }) }),
  });
  const page = stage.openPage();
  const connect = (url: string) =>
    page.call('revision', { request: { type: 'connect', kind: 'git', url } });
  const backup = join(stage.folder, 'backup.git');
  execFileSync('git', ['init', '--quiet', '--bare', backup]);
  // Connecting alone has to lead to a push: the first entry is expected before anything has been
  // saved by hand.
  await connect(`file://${backup}`);
  const ended = { direction: 'push', outcome: 'ok', placement: 'desktop', pending: 0 };
  const detail = expect.objectContaining(ended);
  const entry = { name: 'observability.syncAttempt', duration: expect.any(Number), detail };
  await expect.poll(() => entries).toContainEqual(entry);
  await writeFile(join(stage.project, 'part.kcl'), 'width = 1');
  await page.call('revision', { request: { type: 'save' } });
  // The push that follows a save also tells that its lag is counted from a change.
  const afterSave = expect.objectContaining({ ...ended, lagSince: 'change' });
  await expect.poll(() => entries).toContainEqual({ ...entry, detail: afterSave });
  await connect('ext::none'); // which Git isn't allowed to use
  const failure = { type: 'revision-engine-failed', code: 'ENGINE_FAILED' };
  // The failure goes out as a frame from the host, not through `reports`.
  await expect.poll(() => stage.frames).toContainEqual(expect.objectContaining(failure));
  await stage.host.dispose();
});

test('Git is started once it is known where the person’s terminal finds it', async () => {
  const { PATH = '' } = process.env;
  // With this PATH no Git can be found until the login environment arrives.
  vi.stubEnv('PATH', '/none');
  const stage = await openPage({ expectsLoginEnvironment: true });
  const page = stage.openPage();
  // Not awaited, since the save can be answered only once the variables have come in further down.
  const saving = page.call('revision', { request: { type: 'save' } });
  await page.call('request', { entry: 'plate.ts' }); // the project is open, without a history
  await import('@zorlen/revisions');
  stage.host.receive({ type: 'login-environment', variables: { PATH } }, []);
  // Without Git the answer would be `failed`, as in the test of a project opened without it. This
  // one shows that the save waited for the right PATH.
  expect(await saving).toEqual({ status: 'nothingToSave' });
});
