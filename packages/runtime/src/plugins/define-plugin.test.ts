/*
 * Calls one sample plug-in, `exchange`, in right and wrong ways. The tests follow a call from the
 * choice of a preset, through the routing of options to each capability, to the instance that
 * comes out, and hold the wording of each refusal. The last two settle what `isPluginInstance`
 * accepts, including an instance made by a second copy of the modules.
 */
import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import { defineTranscoder } from './capability-factories.ts';
import { definePlugin } from './define-plugin.ts';
import { hide, pluginInstanceSymbol } from './hidden-markers.ts';
import type { CapabilityFactory } from './plugin-capabilities.ts';
import { createPluginInstance, isPluginInstance } from './plugin-instance.ts';

const transcode = async () => ({ success: true, data: [], issues: [] }) as const;
/**
 * `plain` has no schema and so takes no options, while `tuned` takes a scale.
 */
const plain = defineTranscoder({ id: 'plain', edges: [{ from: 'glb', to: 'stl' }], transcode });
const tuned = defineTranscoder({
  id: 'tuned',
  edges: [{ from: 'glb', to: 'obj' }],
  optionsSchema: z.object({ scale: z.number() }),
  transcode,
});
/**
 * Written by hand, without the mark that tells whether options are accepted. Such a factory must
 * still be given its options.
 */
const unmarked: CapabilityFactory<{ bound: number }> = (options) => ({ id: 'unmarked', options });

/**
 * The last three presets are faulty on purpose. Defining them raises nothing; each fault shows
 * only when its preset is chosen.
 */
const exchange = definePlugin({
  meta: { name: '@zorlen/exchange' },
  presets: {
    default: ['transcoders.plain', 'transcoders.tuned'],
    import: ['transcoders.tuned'],
    all: ['machines.mill', 'transcoders.tuned', 'transcoders.plain'],
    misspelt: ['transcoder.plain'],
    nameless: ['transcoders.'],
    unfinished: ['transcoders.toString'],
  },
  transcoders: { plain, tuned },
  machines: { mill: unmarked },
});

test('a call without options gives the default preset, in its order', () => {
  const instance = exchange();
  expect(instance).toMatchObject({ meta: { name: '@zorlen/exchange' }, preset: 'default' });
  expect(instance.capabilities.transcoders.map(({ id }) => id)).toEqual(['plain', 'tuned']);
  // A kind without capabilities gives an empty list, so callers need not test for undefined.
  expect(instance.capabilities.kernels).toEqual([]);
  // The factories run again at each call, so two instances don't share a registration.
  expect(exchange().capabilities.transcoders[0]).not.toBe(instance.capabilities.transcoders[0]);
});

test('each capability is handed its own options', () => {
  const { capabilities } = exchange({
    preset: 'all',
    transcoders: { tuned: { scale: 2 } },
    machines: { mill: { bound: 4 } },
  });
  // Capabilities are grouped by kind and keep the preset's order within it: 'all' names the mill
  // first, then `tuned` before `plain`.
  expect(capabilities.transcoders[0]).toMatchObject({ id: 'tuned', options: { scale: 2 } });
  expect(capabilities.machines[0]).toEqual({ id: 'unmarked', options: { bound: 4 } });
  // @ts-expect-error: the compiler knows what each capability takes; the host checks it by the schema.
  exchange({ preset: 'import', transcoders: { tuned: { scale: 'double' } } });
});

// Some rows also fix the order of the checks: with both an unknown key and an undeclared preset,
// the key is told first. The 'toString' rows make sure that inherited names don't count as
// declared.
test.each([
  ['plugin options must be an object.', 'default'],
  ['received unknown plugin option "presets".', { presets: {}, preset: 'nowhere' }],
  ['plugin preset must be a string.', { preset: null }],
  ['does not declare plugin preset "nowhere".', { preset: 'nowhere' }],
  ['does not declare plugin preset "toString".', { preset: 'toString' }],
  ['preset "default" options for "kernels" must be an object.', { kernels: [] }],
  [
    'preset "default" received options for missing capability "transcoders.nothere".',
    { transcoders: { nothere: {} } },
  ],
  [
    'preset "import" received options for unselected capability "transcoders.plain".',
    { preset: 'import', transcoders: { plain: {} } },
  ],
  [
    'preset "default" capability "transcoders.plain" does not accept options.',
    { transcoders: { plain: {} } },
  ],
  [
    'preset "misspelt" contains unknown capability kind in "transcoder.plain".',
    { preset: 'misspelt' },
  ],
  ['preset "nameless" references missing capability "transcoders.".', { preset: 'nameless' }],
  [
    'preset "unfinished" references missing capability "transcoders.toString".',
    { preset: 'unfinished' },
  ],
])('a wrong call is told: %s', (message, options) => {
  expect(() => exchange(options as never)).toThrow(`@zorlen/exchange ${message}`);
});

test('only an invoked plug-in is an instance', () => {
  const instance = exchange();
  expect(isPluginInstance(instance)).toBe(true);
  const [capability] = instance.capabilities.transcoders;
  const entry = { capability: capability!, kind: 'kernels', path: 'p', packageName: 'p' } as const;
  // Genuine when made; it becomes an impostor below, once it is given the capabilities of another
  // instance.
  const elsewhere = createPluginInstance({ name: 'p' }, 'default', [entry]);
  // In turn: the factory itself, a spread copy that loses the hidden fields, a copy marked 4 where
  // `pluginAbi` is 5, an object that merely inherits, swapped capabilities, and a proxy.
  const impostors = [
    exchange,
    { ...instance },
    hide({ ...instance }, pluginInstanceSymbol, 4),
    Object.create(instance),
    Object.assign(elsewhere, { capabilities: instance.capabilities }),
    new Proxy(instance, {
      // The check has to answer false even when reading a field throws.
      getOwnPropertyDescriptor: () => {
        throw new Error('no');
      },
    }),
    undefined,
  ];
  expect(impostors.filter(isPluginInstance)).toEqual([]);
});

test('a plug-in that brought its own copy of this package fits', async () => {
  // Clears the module cache, so the import below evaluates the modules a second time; the next
  // assertion makes sure of it.
  vi.resetModules();
  const copy = await import('./define-plugin.ts');
  expect(copy.definePlugin).not.toBe(definePlugin);
  const foreign = copy.definePlugin({ meta: { name: 'foreign' }, presets: { default: [] } });
  // The copies share no objects, but `Symbol.for` gives both the same keys, and their ABI numbers
  // agree.
  expect(isPluginInstance(foreign())).toBe(true);
});
