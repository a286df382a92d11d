/*
 * Binds a kernel through the real resolver and checks what its workers would start with, or the
 * error a person would see. `prepare` replaces the frame that the resolver keeps for the whole
 * module. That frame outlives a test, so each test that binds sets its own first. The last test
 * needs no frame: it checks how a deployment is tied to a registration.
 */
import { defineKernel } from '@zorlen/runtime';
import type { LaunchView } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { NativeDeployment } from '../contract.ts';
import { bindNativeKernel } from './bind.ts';
import { installNativeKernels, resolveClosure } from './closure-resolver.ts';
import { withNativeDeployment } from './deployment.ts';

const file = {
  name: 'a',
  integrity: `sha256-${Buffer.alloc(32).toString('base64')}`,
  byteLength: 57_400_000,
  format: 'raw',
  origin: { kind: 'packagePath', path: 'a' },
  destination: '.',
};
const manifestFor = (target: object) => ({
  schemaVersion: 1,
  dependencies: { engine: [{ target, files: [file] }], fonts: [{ target, files: [file] }] },
  kernels: { solid: { requires: ['engine', 'fonts'], extensions: ['solid.py', 'sld'] } },
});
/**
 * Only the architecture follows the computer; the system and libc are fixed. That is why the test
 * of the size runs on Linux alone.
 */
const here = { runtime: 'native', os: 'linux', arch: process.arch, libc: 'glibc' };

const deploymentWith = (manifest: unknown): NativeDeployment<{ root: string; limit?: number }> => ({
  package: '@zorlen/solid',
  manifest,
  // The limit of 1 is there to be overridden by the host's.
  optionsFromClosure: ({ root }) => ({ root, limit: 1 }),
});
const deployment = deploymentWith(manifestFor(here));
const closure: LaunchView = {
  package: '@zorlen/solid',
  dependency: 'engine',
  root: '/store/engine',
  closureIntegrity: '',
  files: [],
};

function prepare(...kernels: Parameters<typeof installNativeKernels>[0]['kernels']): void {
  installNativeKernels({ type: 'native-kernels', store: '/store', kernels });
}
const entry = { kernel: 'solid', package: '@zorlen/solid', extensions: ['sld'] };
const bind = (options = {}, bound = deployment) =>
  bindNativeKernel({ deployment: bound, kernel: 'solid', options });

test('a kernel starts from what was prepared for it, within the limits of its host', async () => {
  // The closure's dependency is "engine", the first that the kernel requires, so it is the one
  // chosen. The host's limit is spread last, so 2 replaces 1.
  prepare({ ...entry, closure });
  const bound = await bind({ limit: 2 });
  expect(bound).toEqual({
    options: { root: '/store/engine', limit: 2 },
    closureRoot: closure.root,
  });
  // A closure given in the options skips the resolver, so the result has no `closureRoot`, even
  // though the frame still holds one.
  const resolve = vi.fn(resolveClosure);
  const given = { deployment, kernel: 'solid', options: { closure: { root: '/own' }, limit: 3 } };
  expect(await bindNativeKernel(given, resolve)).toEqual({ options: { root: '/own', limit: 3 } });
  expect(resolve).not.toHaveBeenCalled();
});

test.runIf(process.platform === 'linux')('a kernel that is missing tells its size', async () => {
  // With an empty frame the answer comes from the manifest. Engine and fonts are added up though
  // they name the same file: 2 × 57,400,000 = 114,800,000 bytes, told as 115 MB.
  prepare();
  await expect(bind()).rejects.toMatchObject({
    issues: [
      {
        code: 'KERNEL_NOT_PREPARED',
        message:
          'solid handles ".solid.py", ".sld" but its runtime (115 MB) is not prepared on this machine. Call prepare_kernel with { "kernel": "solid" } (or run `qiv prepare solid`), then evaluate again.',
        details: { byteLength: 114_800_000, prepare: { input: { kernel: 'solid' } } },
      },
    ],
  });
});

test('a kernel that this computer cannot run tells why', async () => {
  prepare();
  const foreign = { ...here, libc: 'musl' };
  await expect(bind({}, deploymentWith(manifestFor(foreign)))).rejects.toMatchObject({
    issues: [
      {
        code: 'KERNEL_CAPABILITY_MISSING',
        message: expect.stringMatching(/^solid handles .* but cannot run on this machine\. .+\.$/),
      },
    ],
  });
  // An entry with a refusal settles the answer without a look at the manifest, and its text
  // replaces the whole message.
  prepare({ ...entry, refusal: 'The store is closed.' });
  await expect(bind()).rejects.toThrow(/^The store is closed\.$/);
});

test('a kernel whose manifest is made on the computer tells its size, or that it needs Linux', async () => {
  prepare();
  // Registered before the platform is faked, so that it is restored even if an expectation fails.
  onTestFinished(() => void vi.restoreAllMocks());
  const kernels = { solid: { requires: ['engine'], extensions: ['sld'] } };
  // `load` rejects and the expected messages must still come, so telling the size can't depend on
  // making the manifest. The size is the one declared beside it.
  const local = { kernels, byteLength: 57_400_000, load: () => Promise.reject(new Error('early')) };
  const made = { ...deploymentWith({ kernels }), local };
  const on = (platform: NodeJS.Platform) =>
    vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  on('linux');
  await expect(bind({}, made)).rejects.toThrow('its runtime (57 MB) is not prepared');
  on('darwin');
  await expect(bind({}, made)).rejects.toThrow(
    'cannot run on this machine. Such models need Linux.',
  );
});

test('a kernel that its manifest does not declare is refused as it is composed', () => {
  const define = (id: string, ...extensions: string[]) =>
    withNativeDeployment(
      defineKernel({
        id,
        extensions,
        version: '1',
        views: {},
        exports: {},
        operations: async () => ({}) as never,
      }),
      deployment,
    );
  const solid = define('solid', 'sld')();
  // The symbol of the slot isn't exported, so all own symbols are read. This also finds properties
  // that aren't enumerable, as the slot is.
  const carried = Object.getOwnPropertySymbols(solid).map((slot) => Reflect.get(solid, slot));
  expect(carried).toContain(deployment);
  expect(Object.keys(solid)).not.toContain('deployment');
  // "sld" is declared, so only the other two are named.
  expect(() => define('solid', 'sld', 'a', 'b')()).toThrow(
    "@zorlen/solid's qiv-plugin.json does not declare kernel 'solid' for 'a', 'b'.",
  );
  // Plain objects inherit `toString`. The manifest is searched by own keys, so an inherited name
  // doesn't count as a kernel.
  expect(define('toString')).toThrow("qiv-plugin.json declares no kernel 'toString'.");
});
