/*
 * Takes kernels, middleware, bundlers and transcoders from definition to registration, and then
 * resolves the registration to see what would be run. The tests hold the two apart: a registration
 * lists facts and options, while the implementation comes out only through
 * `resolveRuntimePluginDefinition`. Faults of a declaration must show when it is defined, before
 * any factory exists.
 */
import { expect, expectTypeOf, test, vi } from 'vitest';
import { z } from 'zod';
import { createKernelError } from '../contracts/results.ts';
import type { KernelOperations } from '../contracts/kernel.ts';
import {
  defineBundler,
  defineKernel,
  defineMiddlewareV2,
  defineTranscoder,
} from './capability-factories.ts';
import { resolveRuntimePluginDefinition } from './plugin-capabilities.ts';

/**
 * Fills operations that the types require but that no test here calls.
 */
const nothing = async () => createKernelError([]);

test('a kernel states its facts, and its operations are loaded when they are asked for', async () => {
  // `satisfies` gives the parameters their types from `KernelOperations`, so `context.cells` is
  // known to be a number, while the object keeps its own narrower type.
  const operations = {
    initialize: (options: { cells?: number }) => ({ cells: options.cells ?? 1 }),
    describe: nothing,
    evaluate: (_, __, context) => ({ handle: context.cells }),
    render: ({ handle }) => ({ content: `<svg id="${handle}"/>` }),
    export: () => ({ files: [] }),
  } satisfies KernelOperations<{ cells: number }, number>;
  const load = vi.fn(async () => operations);
  const lattice = defineKernel({
    id: 'lattice',
    extensions: ['lattice'],
    version: '1',
    optionsSchema: z.object({ cells: z.number().optional() }),
    views: { model: { title: 'Model', mimeType: 'image/svg+xml' } },
    exports: {},
    operations: load,
  });
  const registration = lattice({ cells: 3 });
  expect(registration).toMatchObject({
    id: 'lattice',
    extensions: ['lattice'],
    options: { cells: 3 },
  });
  expect(registration.views['model']?.title).toBe('Model');
  // Neither defining the kernel nor calling its factory may load the operations; resolving the
  // registration does.
  expect(load).not.toHaveBeenCalled();
  // `toBe` asks for the very object that `load` returned, not a copy.
  expect(await resolveRuntimePluginDefinition('kernel', registration)).toBe(operations);
});

test('a middleware is registered with no more than it was given', async () => {
  const silent = defineMiddlewareV2({ id: 'silent', name: 'Silent', permissions: ['read'] });
  // The name is missing here because it belongs to the implementation, which is resolved below.
  expect(silent()).toEqual({ id: 'silent', permissions: ['read'] });
  // An empty object already counts as options: without a schema only undefined passes.
  expect(() => silent({} as never)).toThrow(
    new TypeError('Middleware "silent" does not accept options.'),
  );
  expect(await resolveRuntimePluginDefinition('middleware', silent())).toEqual({
    name: 'Silent',
    version: '1',
  });
});

// The first row breaks the rule between `mutates` and `resolve`; the others break the check of
// content declarations, whose messages give the path to the faulty entry.
test.each([
  [
    { mutates: false, resolve: () => [] },
    'Middleware "m" cannot declare resolve when mutates is false.',
  ],
  [
    { content: { views: { 'model/gltf-binary': [] } } },
    'Plugin "m" content declaration "content.views.model/gltf-binary" must not be empty.',
  ],
  [
    { content: { exports: { glb: ['edges'] } } },
    'Plugin "m" content declaration "content.exports.glb" contains unknown key edges.',
  ],
])('a faulty middleware fails where it is declared (%#)', (fault, message) => {
  expect(() => defineMiddlewareV2({ id: 'm', name: 'M', ...fault } as never)).toThrow(message);
});

test('the extensions of a bundler follow from the options of each call', async () => {
  const extensions = vi.fn((options?: { jsx: boolean }) => (options?.jsx ? ['ts', 'tsx'] : ['ts']));
  const bundler = defineBundler({
    id: 'script',
    extensions,
    optionsSchema: z.object({ jsx: z.boolean() }),
    initialize: (options) => ({ built: 0, jsx: options.jsx }),
    bundle: async (_, __, context) => {
      // Checked by the compiler: the context type is inferred from what `initialize` returns, with
      // `jsx` typed by the schema.
      expectTypeOf(context).toEqualTypeOf<{ built: number; jsx: boolean }>();
      return { success: false, dependencies: [], unresolvedPaths: [], issues: [] };
    },
    execute: nothing,
    forgetExecution() {},
    registerModule() {},
  });
  const registration = bundler({ jsx: true });
  // One call of the factory works out the extensions once; the registration and the resolved
  // definition share that result.
  expect(extensions).toHaveBeenCalledExactlyOnceWith({ jsx: true });
  expect(registration).toEqual({
    id: 'script',
    extensions: ['ts', 'tsx'],
    options: { jsx: true },
  });
  expect(await resolveRuntimePluginDefinition('bundler', registration)).toMatchObject({
    extensions: ['ts', 'tsx'],
  });
  // A call without options asks the function again, with undefined, and gets the shorter list.
  expect(bundler().extensions).toEqual(['ts']);
});

test('a transcoder is listed by its edges alone', async () => {
  const edges = [{ from: 'glb', to: 'gltf', content: ['includeTopology'] }] as const;
  const transcoder = defineTranscoder({ id: 'gltf', edges, transcode: nothing });
  // `content` is left out of the listed edges, yet the resolved definition below still has it.
  expect(transcoder()).toEqual({ id: 'gltf', edges: [{ from: 'glb', to: 'gltf' }] });
  expect(await resolveRuntimePluginDefinition('transcoder', transcoder())).toMatchObject({ edges });
  expect(() =>
    defineTranscoder({
      id: 'gltf',
      edges: [{ from: 'glb', to: 'gltf', content: ['includeEdges', 'includeEdges'] }],
      transcode: nothing,
    }),
  ).toThrow(
    'Plugin "gltf" content declaration "edges.0.content" contains duplicate key "includeEdges".',
  );
});

test('a registration that brings nothing to run is refused by its id', async () => {
  // A plain object with an id has no definition attached. The fault comes as a rejected promise,
  // hence the awaited `rejects`.
  await expect(resolveRuntimePluginDefinition('kernel', { id: 'bare' })).rejects.toThrow(
    "Runtime plugin 'bare' cannot be used in defineRuntime(): missing worker-owned kernel implementation.",
  );
});
