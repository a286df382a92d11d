// Prints how long it takes to install 50 packages, beside npm. Neither has a cache.
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { InternalAuthority } from '@zorlen/filesystem';
import { playRegistry } from '../testing/index.ts';
import { installPackages } from './install-packages.ts';
import { createNpmRegistry } from './registry.ts';

const names = Array.from({ length: 50 }, (_, index) => `part-${index}`);
const files = Object.fromEntries(
  Array.from({ length: 25 }, (_, index) => [`lib/${index}.js`, `// ${index}\n`.repeat(1000)]),
);
const registry = await playRegistry(
  ...names.map((name) => ({ name, version: '1.0.0', manifest: { main: 'lib/0.js' }, files })),
);
const folder = await mkdtemp(join(tmpdir(), 'qiv-bench-'));
const project = join(folder, 'project');
await mkdir(project);
const authority = new InternalAuthority({
  directory: join(folder, 'authority'),
  isTrustedRoot: () => true,
});
try {
  // Only node_modules is deleted between rounds. The manifest and the lock of the first round
  // stay, so later rounds start with versions already pinned.
  for (let round = 1; round <= 3; round += 1) {
    // In the first round there is no such folder yet, which force lets pass.
    await rm(join(project, 'node_modules'), { recursive: true, force: true });
    await time('Qiv', () =>
      installPackages(
        { add: names },
        {
          files: authority.open(project),
          registry: createNpmRegistry(registry.url),
          signal: new AbortController().signal,
        },
      ),
    );
    // npm ci would delete the folder itself, and that would count towards its time.
    await rm(join(project, 'node_modules'), { recursive: true });
    // A new folder for each round, or npm would find the tarballs of the round before in its
    // cache.
    const cache = join(folder, `cache-${round}`);
    const options = [
      '--ignore-scripts',
      '--no-audit',
      `--registry=${registry.url}`,
      `--cache=${cache}`,
    ];
    // npm ci needs a lock that fits the manifest, so it can run only after Qiv has written both.
    await time('npm ci', () => promisify(execFile)('npm', ['ci', ...options], { cwd: project }));
  }
} finally {
  // The authority's directory lies in the folder, so it is closed before the folder goes.
  await authority.close();
  await registry.close();
  await rm(folder, { recursive: true });
}

async function time(what: string, run: () => Promise<unknown>): Promise<void> {
  const start = performance.now();
  await run();
  console.log(`${what}: ${((performance.now() - start) / 1000).toFixed(2)} s`);
}
