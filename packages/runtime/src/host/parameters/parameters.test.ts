/*
 * Starts a host over a few project files in each test and checks what its client tells of a
 * model's parameters. Most tests describe a model and compare the manifest or the issues; the last
 * takes snapshots of the sources instead. Several bring their own kernel or middleware, which lets
 * them change a declaration, a file or a path at a chosen moment and see whether the host stores,
 * admits or refuses the outcome.
 */
import { compileParameterManifest } from '@zorlen/parameters';
import type { ParameterDeclaration, ParameterManifest } from '@zorlen/types';
import { expect, test } from 'vitest';
import type { MiddlewareDefinition } from '../../contracts/middleware.ts';
import { createKernelSuccess } from '../../contracts/results.ts';
import { createKernelParameterDeclaration } from '../../kernel-services/model-parameters.ts';
import { defineKernel, defineMiddlewareV2 } from '../../plugins/capability-factories.ts';
import { startHost } from '../fixtures/start-host.ts';

const source = { path: 'parts/a.box' };
/**
 * The model draws on a second file, so a test can change a source without touching the entry.
 */
const files = { 'parts/a.box': '3 + side.txt', 'side.txt': '1' };

/** Changes what the kernel declared, and compiles it as an honest middleware does. */
function redeclaring(
  change: (declared: ParameterDeclaration) => Partial<ParameterDeclaration>,
  more: Partial<MiddlewareDefinition> = {},
) {
  // `more` is spread last, so it can replace the id or switch the middleware off.
  return defineMiddlewareV2({
    id: 'redeclaring',
    name: 'Redeclaring',
    async wrapDescribe(input, handler) {
      const result = await handler(input);
      if (!result.success) return result;
      // Scope, source and identity are handed on as they came: the host works them out beforehand
      // and compares the manifest with them.
      const { schema, resources, defaults, bindingDeclarations, scope, source, identity } =
        result.data.parameters;
      const declared = { schema, resources, defaults, bindings: bindingDeclarations };
      // The spread is shallow: a change to `defaults` takes the place of the whole member, not of
      // a single value in it.
      const declaration = { ...declared, ...change(declared) };
      const parameters = await compileParameterManifest({
        declaration,
        scope,
        source,
        ...identity,
      });
      return createKernelSuccess({ parameters }, result.issues);
    },
    ...more,
  })();
}

test("a model's parameters are told with the sources that they were read from", async () => {
  const { client, kernel, files: project } = await startHost({ files });
  const described = await client.describe({ source });
  expect(described).toMatchObject({
    success: true,
    kernelId: 'box',
    parameters: {
      defaults: { scale: 1 },
      scope: { kind: 'source', entry: 'parts/a.box' },
      source: { id: 'box', version: '1' },
      identity: { resolution: {}, sourceFiles: { 'side.txt': expect.stringMatching(/^sha256:/) } },
    },
  });
  const revisionOf = async (resolution = {}) => {
    const answer = await client.describe({ source, resolution });
    return answer.success && answer.parameters.revision;
  };
  const revision = await revisionOf();
  expect(await revisionOf()).toBe(revision);
  // Three descriptions were asked for by now, all with unchanged files and an empty resolution.
  // They share one key, so the kernel ran for the first alone.
  expect(kernel.calls.filter((call) => call === 'describe')).toHaveLength(1);
  // The resolution is part of the key, so the revision differs although no file has changed.
  expect(await revisionOf({ mode: 'declared-only' })).not.toBe(revision);
  await project.writeFile('side.txt', '2');
  expect(await revisionOf()).not.toBe(revision);
});

test('what was read of files that changed meanwhile is not told of the earlier ones', async () => {
  // Holds a single change, which `pop` takes out, so only the first description meets it.
  // `project` is assigned further below, but the function doesn't run before that description.
  const changes = [() => project.writeFile('a.width', '2')];
  const reading = defineKernel({
    id: 'reading',
    extensions: ['width'],
    version: '1',
    views: {},
    exports: {},
    operations: async () => ({
      initialize: () => null,
      async describe({ entryPath }, { filesystem }) {
        // The write falls between the host noting its sources and the kernel reading them. The
        // first time, the file is noted with 1 but the width is read as 2.
        await changes.pop()?.();
        const width = Number(await filesystem.readFile(entryPath, 'utf8'));
        const schema = { type: 'object', properties: { width: { type: 'number' } } };
        const identity = { id: 'urn:width', name: 'Width' };
        const parameters = await createKernelParameterDeclaration({ width }, schema, identity);
        return createKernelSuccess({ parameters });
      },
      evaluate: () => Promise.reject(new Error('not needed')),
      render: () => Promise.reject(new Error('not needed')),
      export: () => Promise.reject(new Error('not needed')),
    }),
  });
  const { client, files: project } = await startHost({
    files: { 'a.width': '1' },
    runtime: { kernels: [reading()] },
  });
  const describe = () => client.describe({ source: { path: 'a.width' } });
  await describe();
  // With 1 written back, the sources are again those of the first key. Had the earlier result been
  // stored under it, the next description would tell a width of 2.
  await project.writeFile('a.width', '1');
  expect(await describe()).toMatchObject({ parameters: { defaults: { width: 1 } } });
});

test('middleware adds to what the kernel declared', async () => {
  const addUnit = redeclaring(() => ({ bindings: { '/scale': { unit: '1' } } }));
  // This one would drop the kernel's defaults, but being disabled it is filtered out before the
  // chain is built.
  const disabled = redeclaring(() => ({ defaults: {} }), { id: 'disabled', enabled: false });
  const { client } = await startHost({ files, runtime: { middleware: [disabled, addUnit] } });
  const described = await client.describe({ source });
  const { bindings } = (described as { parameters: ParameterManifest }).parameters;
  expect(bindings['/scale']?.unit).toBe('1');
});

test('middleware replaces nothing that the kernel declared', async () => {
  const replace = redeclaring(() => ({ defaults: { scale: 2 } }));
  const { client } = await startHost({ files, runtime: { middleware: [replace] } });
  // The call rejects here, whereas a faulty declaration by the kernel, as in the next test, comes
  // back as a result with issues.
  await expect(client.describe({ source })).rejects.toThrow(
    'effective declaration replaced producer-authored semantics',
  );
});

test('a faulty declaration and an unknown kind of file are told as issues', async () => {
  const faulty = defineKernel({
    id: 'faulty',
    extensions: ['faulty'],
    version: '1',
    views: {},
    exports: {},
    operations: async () => ({
      initialize: () => null,
      // JSON Schema has no type `float`, so compiling the declaration fails and the diagnostics
      // end up in the details of the issue.
      describe: () =>
        createKernelSuccess({ parameters: { schema: { type: 'float' }, defaults: {} } }),
      evaluate: () => Promise.reject(new Error('not needed')),
      render: () => Promise.reject(new Error('not needed')),
      export: () => Promise.reject(new Error('not needed')),
    }),
  });
  const { client } = await startHost({
    files: { 'a.faulty': '', 'a.txt': '' },
    runtime: { kernels: [faulty()] },
  });
  expect(await client.describe({ source: { path: 'a.faulty' } })).toMatchObject({
    success: false,
    kernelId: 'faulty',
    issues: [
      {
        code: 'RUNTIME',
        type: 'kernel',
        details: { diagnostics: [{ code: 'INVALID_SCHEMA' }] },
      },
    ],
  });
  // No kernel was bound, and `toEqual` would fail if the result still named one in `kernelId`.
  expect(await client.describe({ source: { path: 'a.txt' } })).toEqual({
    success: false,
    issues: [
      {
        message:
          'No kernel handles ".txt". Registered kernels handle: faulty. Install a plugin that declares this extension and add it to the runtime definition.',
        code: 'KERNEL_CAPABILITY_MISSING',
        type: 'kernel',
        severity: 'error',
      },
    ],
  });
});

const reading = (id: string, ...paths: string[]) =>
  defineMiddlewareV2({
    id,
    name: id,
    resolve: ({ entryPath }) => [...paths, `${entryPath}.json`].map((path) => ({ path })),
  })();

test('a snapshot of the sources has the files that middleware reads for the model', async () => {
  const records = { 'parts/a.box.json': '{}', 'units.json': '{}' };
  const { client } = await startHost({
    files: { ...files, ...records },
    runtime: { middleware: [reading('first', './units.json'), reading('second')] },
  });
  const snapshot = await client.snapshotSource({ source });
  // A failed snapshot gives false here, which the comparison below doesn't accept.
  const paths = snapshot.success && snapshot.data.files.map(({ path }) => path);
  // The model's own files come first, then those of middleware in ascending order. Both
  // middlewares name parts/a.box.json, yet it is listed once, and ./units.json appears without its
  // prefix.
  expect(paths).toEqual(['parts/a.box', 'side.txt', 'parts/a.box.json', 'units.json']);

  const { client: other } = await startHost({
    files,
    runtime: { middleware: [reading('astray', '../secret')] },
  });
  // A path that leads out of the project fails the whole snapshot instead of being left out of it.
  expect(await other.snapshotSource({ source })).toMatchObject({
    success: false,
    issues: [
      {
        code: 'MIDDLEWARE_FAILED',
        message: expect.stringMatching(/^Middleware dependency error in astray: /),
      },
    ],
  });
});
