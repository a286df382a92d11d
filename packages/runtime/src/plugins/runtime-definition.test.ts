/*
 * Checks how runtime definitions are resolved to lists of capabilities, or refused. Small plug-ins
 * are built through the real definePlugin, so the cases run over genuine factories, instances and
 * hidden marks. The first half covers merging and wrong wiring, the second half configurations.
 * Registrations carry nothing but an id, which is enough to tell order, origin and duplicates.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { CapabilityRegistration } from '../contracts/registrations.ts';
import { definePlugin } from './define-plugin.ts';
import { hide, pluginInstanceSymbol } from './hidden-markers.ts';
import { resolveRuntimeDefinition, RuntimeConfigError } from './runtime-definition.ts';

const registration = (id: string) => (): CapabilityRegistration => ({ id });

/**
 * A path such as "kernels.zoo" serves twice: whole, as an entry of the default preset, and cut
 * after "kernels." to give the name and id "zoo" in that bucket.
 */
function plugin(name: string, ...paths: string[]) {
  const bucket = (kind: string) =>
    Object.fromEntries(
      paths
        .filter((path) => path.startsWith(`${kind}.`))
        .map((path) => [path.slice(kind.length + 1), registration(path.slice(kind.length + 1))]),
    );
  return definePlugin({
    meta: { name },
    presets: { default: paths },
    kernels: bucket('kernels'),
    middleware: bucket('middleware'),
    jobs: bucket('jobs'),
    machines: bucket('machines'),
  });
}

const zoo = plugin('@zorlen/zoo', 'middleware.cache', 'kernels.zoo');
const direct = (id: string) => registration(id)() as never;

// The host's own lists are written first here, and "zoo" names its middleware before its kernel.
// Neither changes the result: each list holds plug-in entries in plug-in order, then the host's.
test('what the host supplies comes after the plug-ins', async () => {
  const { kernels, middleware, bundlers } = await resolveRuntimeDefinition({
    kernels: [direct('own')],
    middleware: [direct('units')],
    plugins: [plugin('@zorlen/jscad', 'kernels.jscad')(), zoo()],
  });
  expect(kernels.map(({ id }) => id)).toEqual(['jscad', 'zoo', 'own']);
  expect(middleware.map(({ id }) => id)).toEqual(['cache', 'units']);
  expect(bundlers).toEqual([]);
});

// The texts are matched as substrings, so the third case can quote just a part. In the fourth, the
// mill and the slice are named in preset order while the kernel between them is left out.
test.each([
  [
    { plugins: [zoo] },
    'Qiv plugin factory "@zorlen/zoo" was passed to defineRuntime({ plugins }); invoke it as plugin().',
  ],
  [
    { plugins: [hide({ ...zoo() }, pluginInstanceSymbol, 4)] },
    'Qiv plugin ABI mismatch: received 4, but this runtime requires 5. Align @zorlen/runtime versions.',
  ],
  [{ plugins: [direct('zoo')] }, 'accepts invoked Qiv plugin factories such as plugin()'],
  [
    { plugins: [plugin('@zorlen/shop', 'machines.mill', 'kernels.k', 'jobs.slice')()] },
    'CAD runtime cannot consume host-owned plugin capabilities: machine "mill" from @zorlen/shop (@zorlen/shop/machines.mill); job "slice" from @zorlen/shop (@zorlen/shop/jobs.slice).',
  ],
  [
    { plugins: [zoo()], kernels: [direct('zoo')] },
    'Duplicate runtime kernels id "zoo": first supplied by @zorlen/zoo (@zorlen/zoo/kernels.zoo); second supplied by <host> (direct.kernels).',
  ],
])(
  'a runtime that is wired wrongly is told how to put it right (%#)',
  async (definition, message) => {
    await expect(resolveRuntimeDefinition(definition as never)).rejects.toThrow(message);
  },
);

/**
 * The kernel's id is the configured url, so the resolved list shows that createRuntime received
 * the parsed value.
 */
const configured = {
  configSchema: z.object({ url: z.string(), depth: z.object({ cells: z.number() }) }),
  createRuntime: async (config: { url: string }) => ({ kernels: [direct(config.url)] }),
};

test('a configuration decides what runs', async () => {
  const config = { url: 'wss://engine', depth: { cells: 1 } };
  const { kernels } = await resolveRuntimeDefinition(configured, config);
  expect(kernels.map(({ id }) => id)).toEqual(['wss://engine']);
});

// In the first case url is missing and cells is a string, which gives two issues joined by "; ".
// Without any configuration the issue has an empty path, shown as <root>.
test.each([
  [
    configured,
    { depth: { cells: 'one' } },
    /^Invalid runtime config: url: [^;]+; depth\.cells: [^;]+$/,
  ],
  [configured, undefined, /^Invalid runtime config: <root>: /],
  [{}, {}, 'Runtime config was supplied, but this runtime does not define configSchema.'],
  [
    {
      ...configured,
      configSchema: z.unknown().transform(() => {
        throw new Error('offline');
      }),
    },
    {},
    'Invalid runtime config: offline',
  ],
])('a configuration that does not fit is refused (%#)', async (definition, config, message) => {
  // Both expectations await the same promise, so the definition is resolved once and one error is
  // checked for text and class.
  const refusal = resolveRuntimeDefinition(definition as never, config);
  await expect(refusal).rejects.toThrow(message);
  await expect(refusal).rejects.toBeInstanceOf(RuntimeConfigError);
});
