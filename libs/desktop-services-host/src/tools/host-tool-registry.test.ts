/*
 * Runs the host's registry against real temporary folders, one for the project and one for the
 * checkout of a run. `openTools` builds both and returns `call`, which sends an invocation through
 * the registry and flattens the result for comparison. The tests follow which folder, branch and
 * project id a call gets, depending on its `runId` and on the shared `checkouts` map, which some
 * of them change after the registry was made. The last one covers the preparing of kernels.
 */
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ToolInvocation } from '@zorlen/chat';
import type { JsonObject, JsonValue } from '@zorlen/core';
import { InternalAuthority } from '@zorlen/filesystem';
import type { RevisionHistoryView } from '@zorlen/revisions';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RunCheckout } from '../parts.ts';
import { createHostToolRegistry, type HostToolRegistryOptions } from './host-tool-registry.ts';

/** A project, and a checkout that a run works in. */
async function openTools(more: Partial<HostToolRegistryOptions> = {}) {
  // The temporary folder may lie behind a link, so it is resolved first. Paths in results can then
  // be compared as plain strings.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-host-tools-')));
  const [workspaceRoot, cwd] = [join(folder, 'project'), join(folder, 'checkout')];
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  // The authority keeps its own directory inside `folder`, so it is closed before the folder is
  // removed.
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });
  // Each `a.txt` holds the path of its own root, so its content tells which folder a call has
  // read.
  for (const root of [workspaceRoot, cwd]) {
    await mkdir(root);
    await writeFile(join(root, 'a.txt'), root);
    authority.admit(root);
  }
  // The registry reads this same map at each call, so a test can give the run a branch or end it
  // by changing the map.
  const checkouts = new Map<string, RunCheckout>([['run', { mode: 'candidate', cwd }]]);
  const registry = createHostToolRegistry({
    workspaceRoot,
    projectId: 'p',
    fileSystem: authority,
    checkouts,
    parameters: undefined as never, // only models have some
    ...more,
  });
  // Puts `isError` beside the members of the content, so that one comparison covers both. `more`
  // adds what a test needs, such as a `runId` or `onUpdate`.
  const call = async (
    toolName: string,
    input: JsonValue,
    more: Partial<ToolInvocation> = {},
  ): Promise<Record<string, any>> => {
    const { signal } = new AbortController();
    const invocation = { toolCallId: 'c', toolName, input, signal, ...more };
    const { content, isError } = await registry.invoke(invocation);
    return { ...(content as JsonObject), isError };
  };
  return { workspaceRoot, cwd, checkouts, registry, call };
}

test('a call works in the folder of its run, or else in the project', async () => {
  const { workspaceRoot, cwd, call } = await openTools();
  const input = { targetFile: 'a.txt' };
  expect(await call('read_file', input, { runId: 'run' })).toMatchObject({ content: cwd });
  // An id without a checkout and a missing id both fall back to the project folder.
  for (const runId of ['other', undefined]) {
    expect(await call('read_file', input, { ...(runId && { runId }) })).toMatchObject({
      content: workspaceRoot,
    });
  }
});

test('whole paths are those that the commands of an agent tell', async () => {
  const { workspaceRoot, cwd, call } = await openTools();
  // The project's own path leads to the checkout too, as the run's copy is the one that counts.
  for (const folder of [workspaceRoot, cwd]) {
    const input = { targetFile: join(folder, 'a.txt') };
    expect(await call('read_file', input, { runId: 'run' })).toMatchObject({ content: cwd });
  }
});

test('what a tool stores lies in the project, and every run can read and search it', async () => {
  const { workspaceRoot, cwd, call } = await openTools();
  // All 4,000 lines match. With ten lines of context around each match, the result is too large to
  // return whole, so it is offloaded to a file.
  await writeFile(join(cwd, 'long.txt'), 'a long line of text\n'.repeat(4000));
  const run = { runId: 'run' };
  const found = await call('grep', { pattern: 'long', contextLines: 10 }, run);
  const { path } = found['offloadedTo'];
  // Read from the disk below the project and not through a tool, which proves where the file lies.
  // The search stopped at 100 matches.
  expect(await readFile(join(workspaceRoot, path), 'utf8')).toContain('"totalMatches": 100');
  // The same relative path works for the run, although its own folder has no such file.
  expect(await call('read_file', { targetFile: path }, run)).toMatchObject({ isError: false });
  expect(await call('grep', { pattern: 'totalMatches', path }, run)).toMatchObject({
    totalMatches: 1,
  });
  // In contrast to stored results, a file that the agent creates goes to the checkout.
  expect(await call('create_file', { targetFile: 'new.txt', content: '' }, run)).toMatchObject({
    isError: false,
  });
  expect(await readFile(join(cwd, 'new.txt'), 'utf8')).toBe('');
});

test('an agent on a branch of its own reads the history of that branch', async () => {
  const asked: unknown[] = [];
  const history: RevisionHistoryView = {
    describe: async () => ({ line: 'main', branch: 'main', branches: [] }),
    async log(options) {
      asked.push(options);
      return [];
    },
    async *diff() {},
    formerPaths: async () => [],
    // Keeps the whole argument list, so that the branch shows in second place.
    async conflict(...options) {
      asked.push(options);
      return undefined;
    },
  };
  const { cwd, checkouts, call } = await openTools({ history });
  // Replaces the entry after the registry was made but before its first call.
  checkouts.set('run', { mode: 'candidate', cwd, branch: 'try-lid' });
  for (const [run, branch] of [
    [{ runId: 'run' }, 'try-lid'],
    [{}, 'main'],
  ] as const) {
    const place = { where: branch, branch };
    expect(await call('history', { action: 'describe' }, run)).toMatchObject(place);
    expect(await call('history', { action: 'log' }, run)).toMatchObject(place);
    await call('history', { action: 'conflict' }, run);
  }
  // A branch that the agent names wins over its own, because the options are spread last.
  await call('history', { action: 'log', branch: 'main' }, { runId: 'run' });
  // In the project no branch is added: `log` gets empty options, and `conflict` gets undefined for
  // both arguments.
  const others = [{}, [undefined, undefined]];
  expect(asked).toEqual([
    { branch: 'try-lid' },
    [undefined, 'try-lid'],
    ...others,
    { branch: 'main' },
  ]);
});

test('machines hear of a folder as long as a run works there, and of the project that it holds', async () => {
  const events: string[] = [];
  const { cwd, checkouts, registry, call } = await openTools({
    // Just the project folder has a name, so the checkout stands for a folder that holds no
    // project.
    projectIdOf: async (folder) => (folder.endsWith('project') ? 'named' : undefined),
    // The default makes an undefined id visible in the events as "nobody".
    openMachineTools({ folder, projectId = 'nobody' }) {
      const what = `${folder.split('/').at(-1)} of ${projectId}`;
      events.push(`open ${what}`);
      return {
        invoke: async () => ({ content: { what }, isError: false }),
        dispose: () => void events.push(`drop ${what}`),
      };
    },
  });
  const run = { runId: 'run' };
  expect(await call('list_machines', {}, run)).toMatchObject({ what: 'checkout of nobody' });
  // The refusal comes before any tools are opened or replaced, so it leaves no event.
  expect(await call('request_job', {}, run)).toEqual({
    errorCode: 'PROJECT_NOT_NAMED',
    message: `${cwd} holds no qiv.json, so nothing in it can run on a machine. Request jobs from a Qiv project folder.`,
    isError: true,
  });
  await call('list_machines', {});
  // This alone drops nothing. Folders without a run are cleared when the next registry is opened.
  checkouts.delete('run');
  // The id changes from undefined to "named", so the project's tools are replaced, and the
  // checkout's go in the same sweep.
  expect(await call('request_job', {})).toMatchObject({ what: 'project of named' });
  // Calls other than `request_job` take the tools that are there, whatever their id, so nothing is
  // opened anew.
  expect(await call('list_machines', {})).toMatchObject({ what: 'project of named' });
  registry.dispose();
  expect(events).toEqual([
    'open checkout of nobody',
    'open project of nobody',
    'drop checkout of nobody',
    'drop project of nobody',
    'open project of named',
    'drop project of named',
  ]);
});

test('prepares a kernel, and tells how far it is', async () => {
  const prepareKernel = vi.fn<NonNullable<HostToolRegistryOptions['prepareKernel']>>(
    async ({ kernel }, { onProgress } = {}) => {
      onProgress?.({ percent: 50 });
      return kernel === 'known'
        ? { status: 'ready', kernel }
        : { status: 'cancelled', kernel, message: 'Stopped waiting.' };
    },
  );
  const { call } = await openTools({ prepareKernel });
  // A missing name, one that is no string and an empty one are all refused before the kernel is
  // touched.
  for (const input of [{}, { kernel: 3 }, { kernel: '' }]) {
    expect(await call('prepare_kernel', input)).toEqual({
      errorCode: 'INVALID_INPUT',
      message: 'prepare_kernel needs { "kernel": "<name>" }.',
      isError: true,
    });
  }
  expect(prepareKernel).not.toHaveBeenCalled();
  const onUpdate = vi.fn();
  expect(await call('prepare_kernel', { kernel: 'known' }, { onUpdate })).toMatchObject({
    status: 'ready',
    isError: false,
  });
  // Progress arrives as an update of the running call, apart from its final result.
  expect(onUpdate).toHaveBeenCalledWith({ content: { percent: 50 }, isError: false });
  // The promise resolves here, yet a status of "cancelled" still counts as an error.
  expect(await call('prepare_kernel', { kernel: 'other' })).toMatchObject({ isError: true });
  // A rejection does not reach the caller: it becomes an error result that keeps the message.
  prepareKernel.mockRejectedValueOnce(new Error('disk full'));
  expect(await call('prepare_kernel', { kernel: 'known' })).toMatchObject({
    errorCode: 'PREPARE_KERNEL_FAILED',
    message: 'disk full',
  });
});
