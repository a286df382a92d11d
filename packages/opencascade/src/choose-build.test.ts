/*
 * Asks for builds by name and by address and checks which variant comes back; the custom one is
 * also started and used.
 */
import { expect, test } from 'vitest';
import { builtInOcctBuild } from './builds.ts';
import { chooseOcctBuild } from './choose-build.ts';
import { initOcct } from './init-occt.ts';

const logged: string[] = [];
const kernel = {
  kernelTitle: 'Sketch',
  singleVariant: 'full',
  logger: { log: (message: string) => void logged.push(message) },
} as const;
const { wasmUrl } = builtInOcctBuild('single');

test('a build is chosen by its name, and without isolation it has one thread', async () => {
  expect(await chooseOcctBuild('auto', kernel)).toMatchObject({ variant: 'full', wasmUrl });
  // Without isolation "auto" falls back to the single-threaded build, logged under the kernel's
  // own name for it, "full".
  expect(logged).toEqual([
    'Sketch WASM variant auto-selected: full (not isolated from other origins)',
  ]);
  expect(await chooseOcctBuild('single', kernel)).toMatchObject({ variant: 'full', wasmUrl });
  expect(await chooseOcctBuild('multi', kernel)).toMatchObject({ variant: 'multi' });
});

test("one's own build is loaded by one's own module", async () => {
  // The package's main entry serves as one's own module, as its default export is the function
  // that loads the build.
  const wasmBindingsUrl = import.meta.resolve('replicad-opencascadejs');
  const { variant, ...build } = await chooseOcctBuild({ wasmUrl, wasmBindingsUrl }, kernel);
  expect(variant).toBe('custom');
  const oc = await initOcct({ ...build, onOutput() {}, onError() {} });
  expect(new oc.gp_Pnt(1, 2, 3).Y()).toBe(2);
});
