/*
 * Checks how resolveWasm turns a name or a pair of URLs into a build, and that a custom build
 * really starts.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { resolveWasm } from './build.ts';

/**
 * The first test compares the whole list, so nothing may log before its automatic choice.
 */
const logged: string[] = [];
const logger = { log: (message: string) => void logged.push(message) };

test('a build is chosen by its name', async () => {
  expect(await resolveWasm('auto', logger)).toMatchObject({ variant: 'full' });
  expect(logged).toEqual([
    'OpenCascade WASM variant auto-selected: full (not isolated from other origins)',
  ]);
  // Asking for "single" gives the built-in single build, but its variant is reported as "full".
  const { wasmUrl } = builtInOcctBuild('single');
  expect(await resolveWasm('single', logger)).toMatchObject({ variant: 'full', wasmUrl });
  expect(await resolveWasm('multi', logger)).toMatchObject({ variant: 'multi' });
});

test("one's own build is loaded by one's own module", async () => {
  const { wasmUrl } = builtInOcctBuild('single');
  const wasmBindingsUrl = import.meta.resolve('replicad-opencascadejs');
  const { variant, ...build } = await resolveWasm({ wasmUrl, wasmBindingsUrl }, logger);
  expect(variant).toBe('custom');
  const oc = await initOcct({ ...build, onOutput() {}, onError() {} });
  expect(new oc.gp_Pnt(1, 2, 3).Y()).toBe(2);
});
