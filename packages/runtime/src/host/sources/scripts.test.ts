/*
 * Runs one-line scripts through a started host and checks what is bundled, executed and rendered
 * again after a change, and what a failure tells. The bundler turns the script's text into code,
 * executing turns the code into a width, and the kernel draws that width, so a number in a file
 * can be followed into the SVG. Each test makes its own host and bundler, while the kernel and its
 * operations are shared and keep no state. Where the order of steps matters, a test compares the
 * bundler's log of calls.
 */
import { sha256Hex } from '@zorlen/core';
import { expect, test } from 'vitest';
import type { KernelOperations } from '../../contracts/kernel.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { registerKernelModule } from '../../kernel-services/kernel-modules.ts';
import { defineBundler, defineKernel } from '../../plugins/capability-factories.ts';
import { adaptInlineFileSystem } from '../../memory-file-system/index.ts';
import { MemoryCompute } from '../fixtures/memory-compute.ts';
import { startHost } from '../fixtures/start-host.ts';

/**
 * Bundles by leaving comments out, warns of those that say "todo", and notes what it is asked for. The text "side"
 * stands for that of side.ts or side.js.
 */
function createBundler() {
  const calls: string[] = [];
  // Read at every bundling, so a test can switch it while the host keeps running.
  let isOffline = false;
  const factory = defineBundler({
    id: 'lines',
    extensions: ['js'],
    // What is returned here comes back as the third argument of `bundle`, which does its reading
    // through it.
    initialize: (_, { filesystem }) => filesystem,
    async bundle({ entryPath }, _, filesystem) {
      let text = await filesystem.readFile(entryPath, 'utf8');
      calls.push('bundle');
      const issues = [...text.matchAll(/todo .*/g)].map(([message]) => warningOf(message));
      const files = { dependencies: [entryPath], unresolvedPaths: [], issues };
      // Returns before "side" is looked up, so an offline bundle names the entry as its one
      // dependency even if it needs side.ts.
      if (isOffline) return { ...files, success: false };
      try {
        if (text === 'side') {
          // The answer may be outdated by the next line. If the file is renamed in between, `stat`
          // or `readFile` throws and the bundle fails, which is what the rename test relies on.
          const path = (await filesystem.exists('side.ts')) ? 'side.ts' : 'side.js';
          await filesystem.stat(path);
          // Noted before the read, so a file that vanishes between `stat` and `readFile` is still
          // listed in the failed bundle.
          files.dependencies.push(path);
          text = await filesystem.readFile(path, 'utf8');
        }
      } catch {
        return { ...files, success: false };
      }
      // A comment goes together with its line break: "// wide\n3" and "3" both give the code "3".
      // A comment without a line break after it would stay.
      return { ...files, success: true, code: text.replaceAll(/\/\/.*\n/g, '') };
    },
    async execute({ code }) {
      calls.push(`execute ${code}`);
      // Succeeds for any code. "wide" gives the width NaN, which the kernel turns into a failure
      // later.
      return { success: true, value: { width: Number(code) }, entryUrl: 'entry' };
    },
    forgetExecution: ({ code }) => void calls.push(`forget ${code}`),
    registerModule: ({ name }) => void calls.push(`register ${name}`),
  });
  return {
    calls,
    registration: factory(),
    setOffline(offline: boolean) {
      isOffline = offline;
    },
  };
}

/**
 * Used by the bundler and by the expectations, so both sides agree on everything but the message.
 */
function warningOf(message: string) {
  return { message, code: 'BUNDLER_FAILED', type: 'compilation', severity: 'warning' } as const;
}

const noWidth = {
  message: 'No width.',
  code: 'RUNTIME',
  type: 'runtime',
  severity: 'error',
} as const;

/**
 * Evaluation bundles, executes and hands the width on as the handle; rendering writes that handle
 * into the SVG.
 */
const operations: KernelOperations<null, unknown> = {
  initialize(_, runtime) {
    // Shows up in the log as "register lib", ahead of the first bundling.
    registerKernelModule(runtime, { name: 'lib', exports: {} });
    return null;
  },
  describe: () => ({ success: false, issues: [] }),
  async evaluate({ entryPath }, { bundler, execute }) {
    const bundle = await bundler.bundle(entryPath);
    // The thrown message reaches the evaluation's issues, where the first test looks for it.
    if (!bundle.success) throw new Error('The bundler is offline.');
    const run = await execute(bundle.code);
    // Kept apart from the offline case: here the bundle and the run succeeded, but the code was no
    // number.
    if (run.success && Number.isNaN(run.value['width'])) throw new KernelBuildError([noWidth]);
    return { handle: run.success && run.value['width'] };
  },
  render: ({ handle }) => ({ content: `<svg width="${handle}"/>` }),
  export: () => ({ files: [] }),
};
const script = defineKernel({
  id: 'script',
  extensions: ['js'],
  version: '1',
  sourceIdentity: 'bundle',
  views: { drawing: { title: 'Drawing', mimeType: 'image/svg+xml' } },
  exports: {},
  operations: async () => operations as KernelOperations,
});

const source = { path: 'a.js' };
const bytesOf = (text: string) => new TextEncoder().encode(text);

/**
 * Libraries that other test files have loaded into this process may have changed the console, as KCL's does. That is put back
 * behind the first script, which counts as the one that changed it, and is forgotten.
 */
async function runFirstScript(): Promise<void> {
  // Has a bundler of its own, so its calls don't appear in the log of the test that follows.
  const { client } = await startHost({
    files: { 'a.js': '1' },
    runtime: { kernels: [script()], bundlers: [createBundler().registration] },
  });
  await client.open({ source }).evaluation();
}

test('a script is bundled again when it changes, and runs again when that changes the bundle', async () => {
  await runFirstScript();
  const bundler = createBundler();
  const { client } = await startHost({
    files: { 'a.js': '3' },
    runtime: { kernels: [script()], bundlers: [bundler.registration] },
  });
  const callsOf = async (change: () => Promise<unknown>) => {
    // Emptied in place, because the bundler goes on writing to this same array. The result is that
    // array too, so compare it before the next change.
    bundler.calls.length = 0;
    expect(await change()).toMatchObject({ evaluation: { success: true } });
    return bundler.calls;
  };
  const document = client.open({ source });
  // The first evaluation does everything, and there is nothing to forget yet.
  expect(await callsOf(() => document.evaluation())).toEqual([
    'register lib',
    'bundle',
    'execute 3',
  ]);
  const edit = (text: string) => document.update({ stage: { 'a.js': bytesOf(text) } });
  // New parameters need a new run but no new bundle. As the code is the same, its module isn't
  // forgotten.
  expect(await callsOf(() => document.update({ parameters: { a: 1 } }))).toEqual(['execute 3']);
  // The text differs but its code is still "3", so the earlier run counts and nothing is executed.
  expect(await callsOf(() => edit('// wide\n3'))).toEqual(['bundle']);
  expect(await callsOf(() => document.update({ parameters: { a: 2 } }))).toEqual(['execute 3']);
  // The code differs now, so the module of the old code has to go before the new one runs.
  expect(await callsOf(() => edit('4'))).toEqual(['bundle', 'forget 3', 'execute 4']);

  // Editors may mark a text's encoding, which no code sees.
  await edit('\u{feff}4');
  // Decoding drops the mark, so the code is plain "4". The log has to show this, because `Number`
  // ignores the mark as white space and the width would be 4 either way.
  expect(await callsOf(() => document.update({ parameters: { a: 3 } }))).toEqual(['execute 4']);

  // The files are the same, but there may have been another reason.
  bundler.setOffline(true);
  expect(await edit('5')).toMatchObject({
    evaluation: { issues: [{ message: 'The bundler is offline.' }] },
  });
  bundler.setOffline(false);
  // The failed bundle isn't reused although no file changed. It had no code either, so "4" is
  // still the one to forget.
  expect(await callsOf(() => document.update({}))).toEqual(['bundle', 'forget 4', 'execute 5']);
});

test('what the bundler warns of is told of each model, also of one that fails or is built already', async () => {
  const bundler = createBundler();
  const { client } = await startHost({
    files: { 'a.js': '3// todo 1\n' },
    runtime: { kernels: [script()], bundlers: [bundler.registration] },
  });
  const document = client.open({ source });
  const edit = (text: string) => document.update({ stage: { 'a.js': bytesOf(text) } });
  expect(await document.evaluation()).toMatchObject({
    evaluation: { success: true, issues: [warningOf('todo 1')] },
  });
  bundler.calls.length = 0;
  expect(await edit('3// todo 2\n')).toMatchObject({
    evaluation: { success: true, issues: [warningOf('todo 2')] },
  });
  // Both texts give the code "3", so nothing runs again, yet the warning told is that of the new
  // text.
  expect(bundler.calls).toEqual(['bundle']);
  // The code is "wide", hence NaN: the kernel's error comes first and the bundler's warning is
  // kept behind it.
  expect(await edit('wide// todo 3\n')).toMatchObject({
    evaluation: { success: false, issues: [noWidth, warningOf('todo 3')] },
  });
});

test('a script that fails tells its files, unless they may not be the reason', async () => {
  const bundler = createBundler();
  const { client } = await startHost({
    files: { 'a.js': 'side', 'side.ts': 'wide' },
    runtime: { kernels: [script()], bundlers: [bundler.registration] },
  });
  const document = client.open({ source });
  // Names side.ts as well, which is known through the bundle's dependencies. The values of the
  // hashes don't matter here.
  const revision = { files: { 'a.js': expect.any(String), 'side.ts': expect.any(String) } };
  expect(await document.evaluation()).toMatchObject({
    evaluation: { success: false, sourceRevision: revision },
  });
  // From here on the cause of the failure lies outside the files, so the outcome must not tie it
  // to a revision of them.
  bundler.setOffline(true);
  const outcome = await document.update({ stage: { 'side.ts': bytesOf('3') } });
  expect(outcome).toMatchObject({ evaluation: { success: false } });
  // Needs its own check, since `toMatchObject` passes over properties that it isn't given.
  expect(outcome).not.toHaveProperty('evaluation.sourceRevision');
});

// With "exists" the rename comes before the `stat`, with "stat" just before the read, so the
// bundler fails at two different steps.
test.each(['exists', 'stat'] as const)(
  'a file that is renamed while it is bundled is found under its new name (%s)',
  async (probe) => {
    const { client } = await startHost({
      files: { 'a.js': 'side', 'side.ts': '3' },
      runtime: { kernels: [script()], bundlers: [createBundler().registration] },
      openFileSystem(files) {
        const filesystem = adaptInlineFileSystem(files);
        const probeAndRename = async (path: string) => {
          const found = await filesystem[probe](path);
          // Renames after the answer was obtained, so the bundler goes on with a name that is
          // gone. The next attempt finds no side.ts and takes side.js, so this happens once.
          if (found && path === 'side.ts') await files.rename('side.ts', 'side.js');
          return found;
        };
        return { ...filesystem, [probe]: probeAndRename };
      },
    });
    expect(await client.open({ source }).evaluation()).toMatchObject({
      evaluation: { success: true, sourceRevision: { files: { 'side.js': expect.any(String) } } },
    });
  },
);

test('a file that changes before it is bundled elsewhere is known as the bundle has it', async () => {
  const { client, files } = await startHost({
    files: { 'a.js': '3' },
    runtime: {
      kernels: [script()],
      bundlers: [
        defineBundler({
          id: 'elsewhere',
          extensions: ['js'],
          initialize: (_, { filesystem }) => filesystem,
          // Leaves the bundling to the file system. `bundleSources` is optional and may answer
          // nothing, but the one opened below has it and always answers.
          bundle: async ({ entryPath }, { signal }, { bundleSources }) =>
            (await bundleSources!({ entryPath, modules: new Map(), locked: true }, signal))!,
          execute: async ({ code }) => ({
            success: true,
            value: { width: Number(code) },
            entryUrl: 'entry',
          }),
          forgetExecution: () => undefined,
          registerModule: () => undefined,
        })(),
      ],
    },
    openFileSystem(files) {
      let bundles = 0;
      return {
        ...adaptInlineFileSystem(files),
        async bundleSources({ entryPath }) {
          bundles += 1;
          // The first bundling replaces "3" by "4" just before it reads, so whatever was known of
          // the file by then is outdated.
          if (bundles === 1) await files.writeFile(entryPath, '4');
          const code = await files.readFile(entryPath, 'utf8');
          // The hash is that of the text bundled here, which lets the host correct what it knew.
          const hashes = { [entryPath]: sha256Hex(bytesOf(code)) };
          const found = { dependencies: [entryPath], unresolvedPaths: [], issues: [] };
          return { ...found, success: true, code, hashes };
        },
      };
    },
  });
  // Without watching, the host isn't told of the writes and has to find them out by itself.
  const document = client.open({ source, watch: false });
  const view = document.view();
  expect(await view.read()).toMatchObject({
    rendering: { artifact: { content: '<svg width="4"/>' } },
  });
  // Puts back the text from the start. Had the host still held the hash of "3", this would look
  // like no change and the picture would keep the width 4.
  await files.writeFile('a.js', '3');
  await document.update({});
  expect(await view.read()).toMatchObject({
    rendering: { artifact: { content: '<svg width="3"/>' } },
  });
});

test('a file that is away for a moment while it is looked for is found all the same', async () => {
  let isAway = false;
  const { client } = await startHost({
    files: { 'a.js': 'side', 'b.js': 'side', 'side.ts': '3' },
    runtime: { kernels: [script()], bundlers: [createBundler().registration] },
    openFileSystem(files) {
      const filesystem = adaptInlineFileSystem(files);
      return {
        ...filesystem,
        async exists(path) {
          // Denies side.ts a single time and then resets itself, so a second attempt finds the
          // file.
          if (!isAway || path !== 'side.ts') return filesystem.exists(path);
          isAway = false;
          return false;
        },
      };
    },
  });
  // Makes the hash of side.ts known first. A file reported missing counts as changed when
  // something else was known of it, and that is what has the next operation begin anew.
  await client.open({ source: { path: 'b.js' } }).evaluation();
  isAway = true;
  expect(await client.open({ source }).evaluation()).toMatchObject({
    evaluation: { success: true },
  });
});

test('a failure deep inside a library still names the script that called it', async () => {
  // Calls itself down to depth 0, which puts 31 frames above the caller. V8 keeps 10 by default,
  // too few to reach it.
  const library = (depth: number): never => {
    if (depth > 0) return library(depth - 1);
    throw new Error('Too thin.');
  };
  // The function takes its name from this constant, and the expectation searches the stack for
  // that name. Rename both together.
  const callFromScript = () => library(30);
  const failing = { ...operations, evaluate: callFromScript } as KernelOperations;
  const kernel = defineKernel({
    id: 'failing',
    extensions: ['js'],
    version: '1',
    views: {},
    exports: {},
    operations: async () => failing,
  });
  const { client } = await startHost({
    files: { 'a.js': '3' },
    runtime: { kernels: [kernel()], bundlers: [createBundler().registration] },
  });
  expect(await client.open({ source }).evaluation()).toMatchObject({
    evaluation: { issues: [{ stack: expect.stringContaining('callFromScript') }] },
  });
});

test('a script is one however its extension is written', async () => {
  // Kernel and bundler both declare "js" in lower case, so each has to accept "A.JS".
  const { client } = await startHost({
    files: { 'A.JS': '3' },
    runtime: { kernels: [script()], bundlers: [createBundler().registration] },
  });
  const document = client.open({ source: { path: 'A.JS' } });
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: true } });
});

test('an edit of a comment gives other sources, but the same picture from the store', async () => {
  const compute = new MemoryCompute();
  const { client, told } = await startHost({
    files: { 'a.js': '3' },
    runtime: { kernels: [script()], bundlers: [createBundler().registration] },
    compute,
  });
  client.observe('facts');
  const document = client.open({ source });
  const view = document.view();
  await view.read();
  // Puts the first rendering into the store before the edit, so that the second one can be taken
  // from there.
  await compute.storeAll();
  const revisionOf = async () => {
    const outcome = await document.evaluation();
    // A superseded outcome has no evaluation to read from, so it gives false.
    return !outcome.superseded && outcome.evaluation.sourceRevision;
  };
  const before = await revisionOf();
  // Changes the file's hash but not its code, which is "3" before and after.
  await document.update({ stage: { 'a.js': bytesOf('// wide\n3') } });
  await view.read();
  expect(await revisionOf()).not.toEqual(before);
  await client.snapshotSource({ source });
  const facts = told('operationFacts') as { operationId: string; facts: { reuse: string } }[];
  // Other operations report facts too; those of renderings are told by the prefix of their id.
  const renders = facts.filter(({ operationId }) => operationId.startsWith('render:'));
  // The first picture was made, the second came from the store although the source revision
  // differs.
  expect(renders.map((render) => render.facts.reuse)).toEqual(['computed', 'cache']);
});
