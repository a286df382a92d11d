/*
 * Runs bundlers, middleware and transcoders through `createPluginLoading`, from their
 * registrations to their disposal. `load` configures a new instance with only the kinds of plug-in
 * that a test names; the `bundler` and `transcoder` helpers make registrations whose calls or
 * edges can be compared. Starts are asked for explicitly after loading, since loading alone starts
 * nothing, and the order of the noted calls is part of what is checked.
 */
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import type { RegisteredModule } from '../../contracts/kernel-runtime.ts';
import type { TranscoderDefinition } from '../../contracts/transcoder.ts';
import {
  defineBundler,
  defineMiddlewareV2,
  defineTranscoder,
} from '../../plugins/capability-factories.ts';
import type { RuntimeCapabilities } from '../../plugins/runtime-definition.ts';
import { recordServices } from '../fixtures/recorded-services.ts';
import { createPluginLoading } from './plugins.ts';

async function load(capabilities: Partial<Omit<RuntimeCapabilities, 'kernels'>>) {
  const services = recordServices();
  // The same map goes to the plug-ins and back to the test, so a module that is set after loading
  // still reaches a bundler that starts later.
  const registeredModules = new Map<string, RegisteredModule>();
  const plugins = createPluginLoading({ registeredModules }, services);
  await plugins.configureRuntimePlugins({
    middleware: [],
    bundlers: [],
    transcoders: [],
    ...capabilities,
  });
  return { plugins, registeredModules, logs: services.logs };
}

/** Each call is noted as "<bundler> <what happened>". */
function bundler(id: string, extensions: string[], calls: string[], failures: string[] = []) {
  return defineBundler({
    id,
    extensions,
    async initialize() {
      // Noted before a possible failure, so failed starts count as well. `splice` takes one
      // failure per start, and once the list is empty the starts succeed.
      calls.push(`${id} starts`);
      const [failure] = failures.splice(0, 1);
      if (failure !== undefined) throw new Error(failure);
    },
    bundle: () => Promise.reject(new Error('not needed')),
    execute: () => Promise.reject(new Error('not needed')),
    forgetExecution() {},
    registerModule: ({ name }) => void calls.push(`${id} gets ${name}`),
    onDispose: () => void calls.push(`${id} ends`),
  })();
}

// Both bundlers handle "js", but "script" comes first and gets it, so the two calls made at once
// meet in the same start. "second" starts only for "css", which it alone handles.
test('a bundler starts once, when a file of one of its extensions needs it', async () => {
  const calls: string[] = [];
  const { plugins, registeredModules } = await load({
    bundlers: [bundler('script', ['ts', 'js'], calls), bundler('second', ['js', 'css'], calls)],
  });
  // Set after loading and before the first start, which is when a bundler is given its modules.
  registeredModules.set('solids', { code: '' });
  const [first, second] = await Promise.all([
    plugins.ensureBundlerForExtension('ts'),
    plugins.ensureBundlerForExtension('js'),
  ]);
  expect(first).toBe(second);
  expect(await plugins.ensureAnyBundler()).toBe(first);
  await plugins.ensureBundlerForExtension('css');
  expect(plugins.startedBundlers.map(({ id }) => id)).toEqual(['script', 'second']);
  await plugins.dispose();
  // One "script starts" stands for three requests. Each bundler gets the module right after its
  // own start, and they end in the order in which they started.
  expect(calls).toEqual([
    'script starts',
    'script gets solids',
    'second starts',
    'second gets solids',
    'script ends',
    'second ends',
  ]);
});

// The failed start must not be remembered: the second call runs `initialize` again and succeeds.
// An extension that nobody handles is an error of its own and starts nothing.
test('a bundler that fails to start is tried again by the next model', async () => {
  const calls: string[] = [];
  const { plugins } = await load({ bundlers: [bundler('script', ['ts'], calls, ['no memory'])] });
  await expect(plugins.ensureAnyBundler()).rejects.toThrow('no memory');
  expect((await plugins.ensureAnyBundler()).id).toBe('script');
  await expect(plugins.ensureBundlerForExtension('py')).rejects.toThrow(
    'No bundler registered for .py files',
  );
});

test('middleware keeps its order, and has exactly the options of its schema', async () => {
  const optionsSchema = z.object({ angle: z.number().default(30) });
  const edges = defineMiddlewareV2({ id: 'edges', name: 'Edges', optionsSchema })();
  const plain = defineMiddlewareV2({ id: 'plain', name: 'Plain', enabled: false })();
  // "plain" has no schema, so the `options: 1` forced onto it must come out as an empty object,
  // while "edges" gets its default of 30 without having been given options.
  const { plugins } = await load({ middleware: [edges, Object.assign(plain, { options: 1 })] });
  expect(plugins.middleware).toEqual([
    { id: 'edges', options: { angle: 30 }, enabled: true, middleware: expect.anything() },
    { id: 'plain', options: {}, enabled: false, middleware: expect.anything() },
  ]);
});

/**
 * `more` is spread last, so a test can replace the edge png → webp, or give an empty list to stay
 * clear of it.
 */
const transcoder = (id: string, more: Partial<TranscoderDefinition> = {}) =>
  defineTranscoder({
    id,
    edges: [{ from: 'png', to: 'webp' }],
    transcode: () => Promise.reject(new Error('not needed')),
    ...more,
  })();

// "more" has two edges, and png → webp is already taken by "image", so one is left to it. "broken"
// has no definition to load: that is logged as an error, and the others are still registered.
test('an edge belongs to the first transcoder that has it and could be loaded', async () => {
  // The notice about a shadowed edge goes to the console and not to the recorded logs, so it is
  // caught here and kept out of the test output.
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { plugins, logs } = await load({
    transcoders: [
      { id: 'broken', edges: [] },
      transcoder('image'),
      transcoder('more', { edges: [...transcoder('x').edges, { from: 'png', to: 'gif' }] }),
    ],
  });
  expect(warn.mock.calls).toEqual([
    [
      '[kernel-worker] transcoder edge png → webp from "more" is shadowed by "image" (first registration wins).',
    ],
  ]);
  warn.mockRestore();
  expect([...plugins.transcoders].map(([id, { edges }]) => [id, edges.length])).toEqual([
    ['image', 1],
    ['more', 1],
  ]);
  expect(logs).toEqual([
    expect.stringMatching(/^error: Failed to load transcoder broken: .*missing worker-owned/),
    'debug: Registered transcoder: image with 1 edge(s)',
    'debug: Registered transcoder: more with 1 edge(s)',
  ]);
});

// An edge that one transcoder lists twice is refused, unlike one that two transcoders share, where
// the first wins. Ids must be unique among the bundlers.
test.each([
  [{ bundlers: [bundler('a', [], []), bundler('a', [], [])] }, 'Duplicate bundler id: a'],
  [
    {
      transcoders: [
        transcoder('a', { edges: [...transcoder('x').edges, ...transcoder('x').edges] }),
      ],
    },
    'Duplicate transcoder edge png → webp registered twice by "a".',
  ],
])('a runtime is refused (%#)', async (capabilities, message) => {
  await expect(load(capabilities)).rejects.toThrow(message);
});

/**
 * A `data:` URL holds its content, so the asset can be read without a network or a file. The
 * digest is that of the text "hello".
 */
const hello = {
  id: 'engine',
  url: 'data:,hello',
  sha256: '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824',
};

test('a transcoder starts once, and none of its assets is used with other bytes', async () => {
  const read: string[] = [];
  const starting = (assets: (typeof hello)[], more: Partial<TranscoderDefinition> = {}) => ({
    implementationAssets: assets,
    async initialize(
      _: unknown,
      services: Parameters<NonNullable<TranscoderDefinition['initialize']>>[1],
    ) {
      // Only assets whose bytes were handed over leave an entry. The length after the push becomes
      // the context, so a second run of `initialize` would show as 2.
      read.push(new TextDecoder().decode(await services.implementationAssets.load('engine')));
      return read.length;
    },
    ...more,
  });
  const changed = { ...hello, sha256: '0'.repeat(64) };
  // All but "good" have no edges, so that none is shadowed. "patient" declares the same wrong
  // digest as "changed", but loads on use and never asks for the asset, so it starts. "lost"
  // declares the asset under another id than the one it asks for.
  const { plugins } = await load({
    transcoders: [
      transcoder('good', starting([hello])),
      transcoder('changed', { edges: [], ...starting([changed]) }),
      transcoder('patient', {
        edges: [],
        implementationAssetLoading: 'on-use',
        ...starting([changed], { initialize: () => 'ready' }),
      }),
      transcoder('lost', { edges: [], ...starting([{ ...hello, id: 'other' }]) }),
      transcoder('offline', { edges: [], ...starting([{ ...hello, url: 'file:///nowhere' }]) }),
    ],
  });
  const start = async (id: string) => plugins.initializeTranscoder(plugins.transcoders.get(id)!);
  // Two starts at once give the same context, 1, so `initialize` ran once.
  expect(await Promise.all([start('good'), start('good')])).toEqual([1, 1]);
  expect(await start('patient')).toBe('ready');
  // The second attempt must fail like the first: neither the earlier failure nor the bytes that
  // "good" got from the same URL may let the wrong digest pass.
  for (let attempt = 0; attempt < 2; attempt += 1) {
    await expect(start('changed')).rejects.toThrow(
      'Implementation asset digest mismatch for changed:engine',
    );
  }
  await expect(start('lost')).rejects.toThrow('Unknown implementation asset lost:engine');
  await expect(start('offline')).rejects.toThrow(
    'Failed to load implementation asset offline:engine: ',
  );
  // "good" alone got bytes; each refused transcoder failed before its `initialize` could read any.
  expect(read).toEqual(['hello']);
});
