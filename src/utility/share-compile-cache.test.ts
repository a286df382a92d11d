/*
 * Forks a confined host that runs a small written script, and reads from its output whether
 * Node.js has a compile cache there. Both cases share one shell and one cache folder; the second
 * makes symbolic links fail in this process before it forks.
 */
import fs, { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { openShell } from '@zorlen/desktop-shell';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';

/**
 * The system's temporary folder can itself be a link, as on macOS.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-cache-')));
const shell = openShell({ dataFolder: folder, headless: true });
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true });
});

const cache = join(folder, 'cache');
mkdirSync(cache);
const entry = join(folder, 'host.ts');
const tested = new URL('share-compile-cache.ts', import.meta.url);
writeFileSync(
  entry,
  `import { getCompileCacheDir } from 'node:module';
  import { shareCompileCache } from '${tested}';
  const leave = shareCompileCache();
  console.log(getCompileCacheDir() === undefined ? 'none' : 'shared');
  leave();
  process.exit();`,
);

test.each([
  ['shared', 'which it can give up'],
  ['none', 'where the system has no links to its folder'],
])('a confined host has a cache: %s, %s', async (expected) => {
  if (expected === 'none') {
    vi.spyOn(fs, 'symlinkSync').mockThrow(new Error('EINVAL'));
    // Without this, modules that import `symlinkSync` by name would still call the real one.
    syncBuiltinESMExports();
    onTestFinished(() => {
      vi.restoreAllMocks();
      // Has to follow the restoring, or named imports would keep the function that throws.
      syncBuiltinESMExports();
    });
  }
  const host = shell.forkUtility(entry, {
    serviceName: 'qiv-cache-test',
    env: { QIV_COMPILE_CACHE_DIR: cache },
    confinement: {
      read: [folder, fileURLToPath(new URL('.', import.meta.url))],
      write: [cache],
      lent: { NODE_COMPILE_CACHE: cache },
    },
  });
  // Waits for the end of the output, which the script's exit brings.
  expect(await text(host.stdout)).toBe(`${expected}\n`);
});
