// Reading all sources on the main process's own thread would hold up its first window.

import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';

/** What lies beside the sources, and never runs. The lock file stands for the packages. */
const passedOver = /^(?:node_modules|fixtures)$|\.(?:test|bench)\.ts$|\.md$/;

const program = workerData as string;
const hash = createHash('sha256');
for (const path of ['package-lock.json', ...filesBelow('libs'), ...filesBelow('packages')]) {
  const content = readFileSync(join(program, path));
  hash.update(`${path}\n${content.length}\n`).update(content);
}
parentPort!.postMessage(`sha256:${hash.digest('hex')}`, []);

function filesBelow(folder: string): string[] {
  const entries = readdirSync(join(program, folder), { withFileTypes: true });
  return entries
    .filter(({ name }) => !passedOver.test(name))
    .toSorted((a, b) => (a.name < b.name ? -1 : 1)) // each file system has its own order
    .flatMap((entry) => {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) return filesBelow(path);
      return entry.isFile() ? [path] : [];
    });
}
