/*
 * Digests a small program tree in a temporary folder through programDigest, changing one file at a
 * time. Each file stays for the digests after it, so a result depends on all the writes before it,
 * and the order of the calls matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'vitest';
import { programDigest } from './program-digest.ts';

test('a program is another one with each change of what its kernels run', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-program-'));
  const digestWith = async (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
    return programDigest(folder);
  };
  mkdirSync(join(folder, 'libs'));
  writeFileSync(join(folder, 'package-lock.json'), '{}');
  const first = await digestWith('packages/plugins/lattice/src/kernel.ts', 'one');
  assert.equal(await digestWith('packages/plugins/lattice/src/kernel.test.ts', 'one'), first);
  assert.equal(await digestWith('packages/node_modules/mesh/index.js', 'one'), first);

  // The calls run one after another. From the third on, host-build.json names a build, and the
  // digest comes from that name alone, without reading the sources.
  const others = [
    await digestWith('packages/plugins/lattice/src/kernel.ts', 'two'),
    await digestWith('package-lock.json', '{ "version": 2 }'),
    await digestWith('host-build.json', '{ "build": "0123456789ab" }'),
    await digestWith('host-build.json', '{ "build": "0123456789ac" }'),
  ];
  // One digest from the start and four later ones make five only if no two are equal.
  assert.equal(new Set([first, ...others]).size, 5);
  rmSync(folder, { recursive: true });
});
