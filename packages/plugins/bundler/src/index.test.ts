/*
 * Drives the script bundler as a host would: resolve the registration, initialize a context over
 * files in memory, then bundle and execute. One test follows a model from its source to its values
 * and through the cache of executions; the other checks the refusal of a package when packages are
 * locked.
 */
import { resolveRuntimePluginDefinition, type BundlerImplementation } from '@zorlen/runtime';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, test } from 'vitest';
import { scriptBundler } from './index.ts';

const services = { signal: new AbortController().signal };

/**
 * Each call makes its own file system and context, so the tests share no state but the abort
 * signal, which never fires.
 */
async function bundlerOf(instance: ReturnType<typeof scriptBundler>) {
  const [registration] = instance.capabilities.bundlers;
  if (!registration) throw new Error('The plug-in brings no bundler.');
  const bundler = await resolveRuntimePluginDefinition<BundlerImplementation>(
    'bundler',
    registration,
  );
  const files = new MemoryFileSystem();
  // A registration without options is parsed as an empty object, which the schema has to accept.
  const options = bundler.optionsSchema?.parse(registration.options ?? {});
  const context = await bundler.initialize(options, { filesystem: adaptInlineFileSystem(files) });
  return { bundler, context, files };
}

test('a kernel host bundles and runs a model through the plug-in', async () => {
  const { bundler, context, files } = await bundlerOf(scriptBundler());
  expect(bundler.extensions).toContain('tsx');
  const module = { code: 'export const cube = (size) => [size];' };
  bundler.registerModule({ name: 'solids', module }, context);
  await files.writeFile(
    'lamp.ts',
    `import { cube } from 'solids';
    const main = () => cube(unit.size);
    export const instance = {};`,
  );
  // The model never declares unit; it comes from these globals. So main() gives cube(25.4), which
  // is [25.4].
  const input = { entryPath: 'lamp.ts', globals: { unit: { size: 25.4 } } };
  const bundle = await bundler.bundle(input, services, context);
  if (!bundle.success) throw new Error(bundle.issues[0]?.message);

  const run = async () => {
    const result = await bundler.execute(bundle, services, context);
    if (!result.success) throw new Error(result.issues[0]?.message);
    return result.value as { main(): unknown; instance: object };
  };
  // Executing the same bundle twice gives the identical instance, because the first execution is
  // kept. Only after forgetExecution does the module run afresh and make a new object, which is
  // why toBe compares identity here.
  const first = await run();
  expect(first.main()).toEqual([25.4]);
  expect((await run()).instance).toBe(first.instance);
  bundler.forgetExecution(bundle, context);
  expect((await run()).instance).not.toBe(first.instance);
  await bundler.onDispose?.(context);
});

// The import names a package that is neither registered nor in a lock file, so bundling has to end
// in an issue and not in an exception.
test('with packages locked, nothing is downloaded for a project without a lock file', async () => {
  const locked = scriptBundler({ bundlers: { default: { acquisition: 'locked' } } });
  const { bundler, context, files } = await bundlerOf(locked);
  await files.writeFile('main.js', `import 'gears';`);
  const bundle = await bundler.bundle({ entryPath: 'main.js' }, services, context);
  expect(bundle).toMatchObject({
    success: false,
    issues: [{ message: expect.stringContaining("'gears' is not available because") }],
  });
});
