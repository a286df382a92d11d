/*
 * Checks how the registry chooses a kernel for a file, starts it and ends it. `kernel` builds
 * factories for registrations and `registryOf` loads the results into a new registry with recorded
 * logs, so no state passes from one test to the next. The first tables go through the choice
 * alone, by name, by the script's own text and by the files it imports; the later tests use
 * `start`, which binds a file name and then starts the kernel bound to it.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelDefinition, KernelOperations } from '../../contracts/kernel.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { defineKernel } from '../../plugins/capability-factories.ts';
import { recordServices } from '../fixtures/recorded-services.ts';
import type { OperationOwner } from './kernel-binding.ts';
import { createKernelRegistry } from './kernel-registry.ts';

const runtime = {} as KernelRuntime;

/**
 * Gives a factory, not a registration: calling it, with or without options, makes one. `facts` are
 * spread last and so can replace the fields above them.
 */
function kernel(
  id: string,
  extensions: string[],
  operations: Partial<KernelOperations> = {},
  facts: Partial<KernelDefinition> = {},
) {
  const definition: KernelDefinition = {
    id,
    extensions,
    version: '1',
    views: {},
    exports: {},
    operations: async () => operations as KernelOperations,
    ...facts,
  };
  return defineKernel(definition);
}

function registryOf(...kernels: ReturnType<ReturnType<typeof kernel>>[]) {
  const services = recordServices();
  const registry = createKernelRegistry(services);
  registry.load(kernels);
  const ownerOf = async (filename: string): Promise<OperationOwner> => ({
    kind: 'request',
    file: { path: '', filename },
    binding: await registry.resolveKernelBinding(filename, async () => undefined),
  });
  // Each call binds anew, with a reader that finds no script, so the extension alone decides here.
  // A name without a kernel gives an owner without a binding, which `startedKernel` refuses.
  const start = async (filename: string) =>
    registry.startedKernel(await ownerOf(filename), runtime);
  return { registry, start, logs: services.logs };
}

// "A.Lattice.TS" goes to "lattice" although "script" comes earlier and handles "ts": the longer
// extension counts, in any case of letters. Between two kernels for "kcl" the order decides.
// "folder.ts/readme" and "ts" have no extension in their file name, so they fall to "*".
test.each([
  ['a.ts', 'script'],
  ['A.Lattice.TS', 'lattice'],
  ['a.kcl', 'first'],
  ['folder.ts/readme', 'any'],
  ['ts', 'any'],
])('%s is a model of the kernel "%s"', async (path, id) => {
  const { registry } = registryOf(
    kernel('any', ['*'])(),
    kernel('script', ['ts', 'js'])(),
    kernel('lattice', ['lattice.ts'])(),
    kernel('first', ['kcl'])(),
    kernel('second', ['kcl', 'ts'])(),
  );
  const binding = await registry.resolveKernelBinding(path, async () => undefined);
  expect(binding?.kernel.entry.id).toBe(id);
});

// The library must match up to a slash: "lattice/shapes" belongs to "lattice", "lattices" doesn't.
// Imports within comments and strings don't count. If a script imports both libraries, the kernel
// that its extension stands for is kept, and an import outweighs what `recognise` says. The last
// two rows have names that settle the kernel, so their imports change nothing.
test.each([
  ['a.js', `import { gyroid } from "lattice/shapes"`, 'lattice'],
  ['a.js', `const { gyroid } = require('lattice')`, 'lattice'],
  ['a.js', `export*from"lattice";`, 'lattice'],
  ['a.js', `const later = import('lattice')`, 'lattice'],
  ['a.js', `import { shelf } from 'lattices'`, 'plain'],
  ['a.js', `// import 'lattice'\n/* from\n'lattice' */ const hint = "from 'lattice'"`, 'plain'],
  ['a.js', `import 'plain'; import 'lattice'`, 'plain'],
  ['a.js', 'weave(3)', 'woven'],
  ['a.js', `import 'plain'; weave(3)`, 'plain'],
  ['a.js', undefined, 'plain'],
  ['a.plain.js', `import 'lattice'`, 'plain'],
  ['a.kcl', `import 'lattice'`, 'woven'],
])('%s with the text %j is a model of the kernel "%s"', async (path, text, id) => {
  const { registry } = registryOf(
    kernel('plain', ['js', 'plain.js'], {}, { scripts: { library: 'plain' } })(),
    kernel('lattice', ['lattice.js'], {}, { scripts: { library: 'lattice' } })(),
    kernel(
      'woven',
      ['kcl'],
      {},
      { scripts: { library: 'woven', recognise: (source) => source.includes('weave(') } },
    )(),
  );
  const binding = await registry.resolveKernelBinding(path, async () => text);
  expect(binding?.kernel.entry.id).toBe(id);
  expect(registry.boundKernel(path)?.id).toBe(id);
});

// Imports are followed level by level, and the first level that names a library decides: in the
// first row "b.ts" names "lattice", so "c.js" with its "plain" is never reached. The row with
// "../../x" has a path above the root, a missing file and a script that imports itself; none of
// them may fail or loop. `recognise` sees only the text of the model, so `weave()` in "b.js" has
// no effect.
test.each([
  [
    'the nearest file',
    { 'a.js': `import './b'`, 'b.ts': `import 'lattice'; import './c'` },
    'lattice',
  ],
  ['a file further on', { 'a.js': `import './b.js'`, 'b.ts': `export * from './x/'` }, 'lattice'],
  ['a file above', { 'x/a.js': `require('../x/index')` }, 'lattice'],
  ['its own library first', { 'a.js': `import 'plain'; import './x'` }, 'plain'],
  ['no file outside', { 'a.js': `import '../../x'; import './none'; import './a'` }, 'plain'],
  ['no other kind of file', { 'a.js': `import './b.txt'`, 'b.txt': `import 'lattice'` }, 'plain'],
  ['what it is like last', { 'a.js': `weave(); import './x'` }, 'lattice'],
  ['only what the model is like', { 'a.js': `import './b'`, 'b.js': `weave()` }, 'plain'],
])('a script is known by what its files import: %s', async (_, files, id) => {
  const { registry } = registryOf(
    kernel('plain', ['js'], {}, { scripts: { library: 'plain' } })(),
    kernel('lattice', ['lattice.js'], {}, { scripts: { library: 'lattice' } })(),
    kernel(
      'woven',
      ['kcl'],
      {},
      { scripts: { library: 'woven', recognise: (source) => source.includes('weave(') } },
    )(),
  );
  // The files of a row are added to two that all rows share. The first key of a row is the model.
  const project = new Map(
    Object.entries({ 'x/index.js': `import 'lattice'`, 'c.js': `import 'plain'`, ...files }),
  );
  const entry = Object.keys(files)[0]!;
  const binding = await registry.resolveKernelBinding(entry, async (path) => project.get(path));
  expect(binding?.kernel.entry.id).toBe(id);
});

const many = Array.from({ length: 13 }, (_, index) => `x${index}`);

// Without a dot the whole name is quoted, as for "README". Repeated extensions are listed once,
// and a list of 13 isn't cut short.
test.each([
  [[], 'part.kcl', '".kcl". Registered kernels handle: none.'],
  [['ts', 'ts', 'js'], 'README', '"README". Registered kernels handle: ts, js.'],
  [['ts'], '.hidden', '".hidden". Registered kernels handle: ts.'],
  [many, 'a.b', `".b". Registered kernels handle: ${many.join(', ')}.`],
])('with kernels for %j, nobody handles %s', async (extensions, filename, text) => {
  // The index serves as the id, so that kernels with equal extensions still have different ids.
  const { start } = registryOf(
    ...extensions.map((extension, id) => kernel(`${id}`, [extension])()),
  );
  await expect(start(filename)).rejects.toMatchObject({
    issues: [
      {
        code: 'KERNEL_CAPABILITY_MISSING',
        message: `No kernel handles ${text} Install a plugin that declares this extension and add it to the runtime definition.`,
      },
    ],
  });
});

test('a kernel starts once, with its options completed, and ends with the host', async () => {
  const calls: unknown[] = [];
  const optionsSchema = z.object({ cells: z.number(), fill: z.string().default('gyroid') });
  const operations: Partial<KernelOperations> = {
    // `push` returns the new length, so the context is 1. That number comes back in the "disposed"
    // entry and shows that `onDispose` got what `initialize` gave.
    initialize: (options) => calls.push(options),
    onDispose: (context) => void calls.push(['disposed', context]),
  };
  const failing = { initialize: () => 0, onDispose: () => Promise.reject(new Error('stuck')) };
  // "failing" is loaded first, so its rejected disposal comes before that of "lattice", which must
  // still take place. "unused" is never started and has nothing to dispose of.
  const { registry, start, logs } = registryOf(
    kernel('failing', ['f'], failing)(),
    kernel('lattice', ['lattice'], operations, { optionsSchema })({ cells: 3 }),
    kernel('unused', ['u'])(),
  );
  await start('a.f');
  const started = await start('a.lattice');
  expect(await start('b.lattice')).toBe(started);
  expect(registry.latestKernel).toBe(started);
  await registry.onCleanup();
  expect(calls).toEqual([{ cells: 3, fill: 'gyroid' }, ['disposed', 1]]);
  expect(logs.at(-1)).toBe('warn: Kernel cleanup failed');
  expect(registry.latestKernel).toBeUndefined();
});

// Each start takes one fault off the list, so three starts fail in three ways and the fourth
// succeeds. An error without issues becomes a `KERNEL_BINDING_FAILED` issue; a `KernelBuildError`
// keeps its own code and its `hint`, and gains the `producer`.
test('a start that fails names the kernel, and the next model tries again', async () => {
  const location = { fileName: 'a.ts', startLineNumber: 1, startColumn: 1 };
  const issue = { message: 'no licence', type: 'kernel', severity: 'error', location } as const;
  const faults: unknown[] = [
    new TypeError('no memory'),
    new KernelBuildError([{ ...issue, code: 'KERNEL_NOT_PREPARED', details: { hint: 'buy' } }]),
    z.string().safeParse(1).error,
  ];
  const initialize = () => {
    const [fault] = faults.splice(0, 1);
    if (fault !== undefined) throw fault;
  };
  const { start } = registryOf(kernel('lattice', ['lattice'], { initialize })());
  const producer = { kernelId: 'lattice' };
  const failed = { code: 'KERNEL_BINDING_FAILED', type: 'kernel', severity: 'error' };
  for (const expected of [
    { ...failed, message: 'no memory', details: { producer } },
    { ...issue, code: 'KERNEL_NOT_PREPARED', details: { producer, hint: 'buy' } },
    { ...failed, details: { producer } },
  ]) {
    await expect(start('a.lattice')).rejects.toMatchObject({ issues: [expected] });
  }
  await start('a.lattice');
});

// `load` throws synchronously, while `registryOf` runs, so a faulty runtime is refused before a
// file is bound.
test('a runtime with faulty or repeated kernels is refused', () => {
  const twice = kernel('lattice', ['ts']);
  expect(() => registryOf(twice(), twice())).toThrow('Duplicate kernel id: lattice');
  const views = { model: { title: '', mimeType: 'model/gltf-binary' } };
  expect(() => registryOf(kernel('lattice', ['ts'], {}, { views })())).toThrow(
    'Kernel "lattice" view "model" requires a nonempty id, title and mimeType.',
  );
});
