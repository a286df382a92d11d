/*
 * Checks that a written bootstrap comes back equal from among other arguments, and that arguments
 * which can't be read give the defaults instead of an error.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { readBootstrap, writeBootstrap } from './bootstrap-argument.ts';

const defaults = { env: {}, homeRoot: '', runtimeKernelIds: [], firstRun: false };

test('a page reads what the main process wrote', () => {
  const bootstrap = {
    env: { LANG: 'de' },
    homeRoot: '/home/a/Qiv',
    runtimeKernelIds: ['jscad'],
    firstRun: true,
    safeMode: { reason: 'requested' },
  } as const;
  assert.deepEqual(readBootstrap(['--other', writeBootstrap(bootstrap)]), bootstrap);
});

// The last case is valid JSON with wrong types: only `homeRoot` is kept, which shows that each
// field falls back by itself.
for (const [argument, expected] of [
  ['', defaults],
  ['--qiv-bootstrap={"homeRoot":', defaults],
  ['--qiv-bootstrap=null', defaults],
  [
    '--qiv-bootstrap={"env":3,"homeRoot":"/a","runtimeKernelIds":[1],"firstRun":"yes","safeMode":{"reason":"fun"}}',
    { ...defaults, homeRoot: '/a' },
  ],
] as const) {
  test(`"${argument}" falls back to the defaults`, () => {
    assert.deepEqual(readBootstrap([argument]), expected);
  });
}
