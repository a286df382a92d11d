// Reading all sources on the main process's own thread would hold up its first window.

import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, watch, type FSWatcher } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parentPort, workerData, type MessagePort } from 'node:worker_threads';

/**
 * What lies beside the sources, and never runs, also what file managers and editors leave wherever somebody looks. The lock
 * file stands for the packages.
 */
const passedOver = /^(?:\..*|.*~|node_modules|fixtures|__pycache__)$|\.(?:test|bench)\.ts$|\.md$/;
const PAUSE_MILLISECONDS = 300; // many files change at once
/** Not every disk tells of changes, so we look now and then, and before results are stored. */
const LOOK_MILLISECONDS = 60_000;
const LATEST_LOOK_MILLISECONDS = 5000;

const { folder, isNamed } = workerData as { folder: string; isNamed: boolean };
const folders: string[] = [];
const atStart = describeFiles(folders);
let isSame = true;
let mayDiffer = true; // until the watches have begun
let lookedAt = 0;
let pause: NodeJS.Timeout | undefined;

const watchers = folders.flatMap((path): FSWatcher[] => {
  try {
    return [watch(join(folder, path), noteChange).on('error', () => {})];
  } catch {
    return []; // there are too many watches, or the folder has just gone
  }
});
if (!isNamed) {
  try {
    parentPort!.postMessage({ digest: digestSources() }, []);
  } catch (error) {
    parentPort!.postMessage({ unread: error }, []); // as when a source is saved just then
  }
}
const looks = setInterval(look, LOOK_MILLISECONDS);
look(); // ends them at once if files have changed while they were read

// Whoever stores results asks first, since what was loaded after a change may have computed them.
parentPort!.on('message', (asker: MessagePort) => {
  asker.on('message', async () => {
    await nextTurn(); // a change that was made before the question is heard by then
    if (mayDiffer || Date.now() - lookedAt > LATEST_LOOK_MILLISECONDS) look();
    asker.postMessage(isSame, []);
  });
});

function noteChange(): void {
  mayDiffer = true;
  clearTimeout(pause);
  if (isSame) pause = setTimeout(look, PAUSE_MILLISECONDS);
}

/** Files that are changed back may have been loaded meanwhile, so there is no way back. */
function look(): void {
  if (!isSame) return;
  mayDiffer = false;
  lookedAt = Date.now();
  isSame = describeFiles() === atStart;
  if (isSame) return;
  parentPort!.postMessage({ hasChanged: true }, []);
  clearInterval(looks);
  for (const watcher of watchers) watcher.close();
}

/** Changes with each change of a file that this program runs. */
function describeFiles(folders: string[] = []): string {
  const hash = createHash('sha256');
  const describe = (path: string) => {
    const stats = statSync(join(folder, path), { throwIfNoEntry: false });
    hash.update(`${path}\n${stats?.size} ${stats?.mtimeMs}\n`);
  };
  folders.push('');
  ['package.json', 'package-lock.json', 'host-build.json'].forEach(describe);
  for (const path of ['client', 'libs', 'packages', 'src']) {
    try {
      filesBelow(path, folders).forEach(describe);
    } catch {
      hash.update(`${path} is incomplete\n`); // as while another version is copied here
    }
  }
  return hash.digest('hex');
}

/** Names what kernels run. */
function digestSources(): string {
  const hash = createHash('sha256');
  for (const path of ['package-lock.json', ...filesBelow('libs'), ...filesBelow('packages')]) {
    const content = readFileSync(join(folder, path));
    hash.update(`${path}\n${content.length}\n`).update(content);
  }
  return `sha256:${hash.digest('hex')}`;
}

function filesBelow(path: string, folders: string[] = []): string[] {
  folders.push(path);
  const entries = readdirSync(join(folder, path), { withFileTypes: true });
  return entries
    .filter(({ name }) => !passedOver.test(name))
    .toSorted((a, b) => (a.name < b.name ? -1 : 1)) // each file system has its own order
    .flatMap((entry) => {
      const below = `${path}/${entry.name}`;
      if (entry.isDirectory()) return filesBelow(below, folders);
      return entry.isFile() ? [below] : [];
    });
}
