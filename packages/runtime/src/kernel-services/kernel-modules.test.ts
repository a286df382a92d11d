/*
 * Registers small libraries as a kernel would, then bundles and runs models against the shim text
 * that comes out. Registering has two effects: the exports are published under a scope, and the
 * bundler is given code that looks them up there. The tests therefore cover the text itself, what
 * a model sees when it runs, and how a bundle depends on its scope.
 */
import { expect, test } from 'vitest';
import type { RegisteredModule } from '../contracts/kernel-runtime.ts';
import { runCode, runModel } from '../diagnostics/fixtures/run-model.ts';
import { registerKernelModule, type KernelModule } from './kernel-modules.ts';
import {
  bindKernelModuleCode,
  portableKernelModuleCode,
  releaseKernelModuleScope,
} from './module-registry.ts';

/** What a worker's bundler is given. */
function registerIn(registryScope: string, module: KernelModule): RegisteredModule {
  // Stands in for the bundler and only keeps the entry. The exports are still published under the
  // scope, which is why the returned code can run afterwards.
  const registered = new Map<string, RegisteredModule>();
  const registerModule = (name: string, entry: RegisteredModule) => registered.set(name, entry);
  registerKernelModule({ bundler: { registryScope, registerModule } }, module);
  return registered.get(module.name)!;
}

test('model code imports every member that has a name in it, and the library as a whole', async () => {
  // Each key takes another path through the shim. "a-b" is no identifier and gets no export of its
  // own, while `delete`, `Symbol`, `module` and `__mod` can't be declared as they are and go
  // through a prefixed local. `größe` passes because the identifier test goes by Unicode classes.
  const exports = {
    default: 1,
    box: 2,
    'a-b': 3,
    delete: 4,
    Symbol: 5,
    module: 6,
    __mod: 7,
    größe: 8,
  };
  const { code } = registerIn('members', { name: 'solids', exports });
  const { value } = await runModel({
    'main.ts': `import whole, * as members from 'solids';
      import { delete as remove, größe } from 'solids';
      export { whole, remove, größe };
      export const names = Object.keys(members);`,
    solids: code,
  });
  // The default import is the library object itself and not its member `default: 1`, which the
  // shim skips.
  expect(value.whole).toBe(exports);
  expect(value).toMatchObject({ remove: 4, größe: 8 });
  // `default` stays in the expected names, since the shim's own default export puts it into the
  // namespace.
  const { 'a-b': _, ...named } = exports;
  expect(value.names.toSorted()).toEqual(Object.keys(named).toSorted());
});

test('model code sees what it has set in a library', async () => {
  // The setter writes to the object, which a `const` copy in the shim would miss. The shim exports
  // `limit` with `let` and copies it anew after each `setLimit`, so the model reads 20 before the
  // call and 33 after it.
  const library = { limit: 20, setLimit: (limit: number) => void (library.limit = limit) };
  const settings = { setLimit: 'limit' };
  const { code } = registerIn('settings', { name: 'solids', exports: library, settings });
  const { value } = await runModel({
    'main.ts': `import { limit, setLimit } from 'solids';
      const before = limit;
      setLimit(33);
      export const limits = [before, limit];`,
    solids: code,
  });
  expect(value.limits).toEqual([20, 33]);
});

test('a library may be a function with members', async () => {
  // `Object.keys` of the function lists just `maker`, so that becomes the named export and the
  // function is the default.
  const start = Object.assign(() => 'started', { maker: 'solids' });
  const { code } = registerIn('function', { name: 'solids', exports: start });
  const { value } = await runModel({
    'main.ts': `import start, { maker } from 'solids'; export const all = [start(), maker];`,
    solids: code,
  });
  expect(value.all).toEqual(['started', 'solids']);
});

test('workers of one process have their own libraries, and can exchange their bundles', async () => {
  const model = `import { maker, unused } from 'solids'; export const madeBy = maker;`;
  const bundleIn = async (scope: string) => {
    const exports = { maker: scope, unused: 1 };
    const { code } = registerIn(scope, { name: 'solids', exports });
    return runModel({ 'main.ts': model, solids: code });
  };
  const [first, second] = [await bundleIn('w1'), await bundleIn('w2')];
  expect([first.value.madeBy, second.value.madeBy]).toEqual(['w1', 'w2']);
  // The shim marks each plain member as a call without effects, so the bundler may drop the import
  // that the model never reads.
  expect(first.code).not.toContain('unused');

  // Both bundles differ only by their scope. Once that is taken out the texts are equal, and
  // either can be bound to the scope of the worker that runs it.
  const portable = portableKernelModuleCode(first.code, { registryScope: 'w1' });
  expect(portable).not.toContain('w1');
  expect(portable).toBe(portableKernelModuleCode(second.code, { registryScope: 'w2' }));
  const bound = bindKernelModuleCode(portable, { registryScope: 'w2' });
  expect((await runCode(bound)).value.madeBy).toBe('w2');

  // Releasing a scope takes the libraries away from code already bundled for it, while code bound
  // to another scope still runs.
  releaseKernelModuleScope('w1');
  await expect(runCode(first.code)).rejects.toThrow(TypeError);
  expect((await runCode(second.code)).value.madeBy).toBe('w2');
});

test.for([
  ['@jscad/modeling/primitives', '@jscad/modeling', { name: '@jscad/modeling', spec: '2.13.0' }],
  ['replicad', 'replicad', { name: 'replicad', spec: '2.13.0' }],
  ['kestrelio', '@mervane/kestrelio', { name: 'kestrelio', spec: 'npm:@mervane/kestrelio@2.13.0' }],
] as const)('the lock file is compared with "%s" by its package %s', ([name, own, descriptor]) => {
  const kernelPackage = { name: own, version: '2.13.0' };
  const module = { name, exports: {}, package: kernelPackage, version: '1', globalName: 'lib' };
  expect(registerIn('packages', module)).toMatchObject({
    version: '2.13.0',
    globalName: 'lib',
    package: descriptor,
  });
});

test('a member is published alone, if it has members itself', () => {
  // `booleans` is an object, so its member `union` is what gets exported. `version` is a string
  // and is refused before anything is published.
  const module = { name: 'solids/booleans', exports: { booleans: { union: 1 }, version: '2' } };
  expect(registerIn('', { ...module, exportPath: 'booleans' }).code).toContain('union');
  expect(() => registerIn('', { ...module, exportPath: 'version' })).toThrow(
    new TypeError('Kernel module "solids/booleans" export path "version" is not an object.'),
  );
});
