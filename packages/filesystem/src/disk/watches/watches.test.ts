/*
 * Tests what a watch tells when real files, folders and links change, and at the end how
 * WatchDelivery makes up for failed deliveries. A typical test fills a temporary folder, starts a
 * watch, changes the disk directly or through a shell, and waits with hears for the expected
 * events. As hears empties the list of events, a step waits for its own events before the next
 * change is made. Where its answer is compared with an empty list, nothing else may be told.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, renameSync } from 'node:fs';
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import type { WatchChangeSet, WatchEvent, WatchRequest } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { qivPathPolicy } from '../../policy.ts';
import { NodeFsProvider } from '../provider.ts';
import { WatchDelivery } from './watch-delivery.ts';

const everything = { paths: [''], recursive: true };

/**
 * The entries are there before the watch begins, so a test hears of what it changes afterwards and
 * not of how the folder was set up.
 */
async function watchedFolder(request: WatchRequest, entries: Parameters<typeof fill>[1] = {}) {
  const folder = await temporaryFolder();
  await fill(folder, entries);
  return watch(folder, request);
}

/**
 * Separate from watchedFolder for tests that choose the root themselves, such as one that is
 * reached through a link.
 */
async function watch(folder: string, request: WatchRequest) {
  const files = new NodeFsProvider(folder, { policy: qivPathPolicy });
  onTestFinished(() => files.dispose());
  const events: string[] = [];
  const end = await files.watch(request, (event) => events.push(textOf(event)));
  // Kept across calls of hears, since the system may report one change several times. A second
  // "file src/a" that comes late is then not taken for something unexpected, but an event that is
  // expected again must still arrive again, as the list was emptied.
  const heard = new Set<string>();
  /** Waits until all of these were told, and answers what else was, apart from repetitions. */
  const hears = async (...expected: string[]): Promise<string[]> => {
    await eventually(() => expect(events).toEqual(expect.arrayContaining(expected)));
    for (const event of expected) heard.add(event);
    return events.splice(0).filter((event) => !heard.has(event));
  };
  return { folder, files, events, end, hears };
}

/**
 * Gives events a short form to compare: "file src/a" or "dir src" for a change, "no src/a" for a
 * deletion, and the bare type, such as "reset", for others.
 */
function textOf(event: WatchEvent): string {
  if (event.type === 'change') return `${event.kind} ${event.path}`;
  return event.type === 'delete' ? `no ${event.path}` : event.type;
}

test('tells what became of files and folders, however quickly they appear', async () => {
  const { folder, hears } = await watchedFolder(everything, { 'src/a': '' });
  // The inner folders may be filled before anybody listens in them, so their entries have to be
  // found by reading each new folder after listening to it.
  await fill(folder, { 'src/a': 'changed', 'lib/deep/er/b': '', 'lib/c': '' });
  const found = ['dir lib', 'dir lib/deep', 'dir lib/deep/er', 'file lib/deep/er/b', 'file lib/c'];
  expect(await hears('file src/a', ...found)).toEqual([]);
  await rm(join(folder, 'lib'), { recursive: true });
  expect(await hears(...found.map((entry) => `no ${entry.split(' ')[1]}`))).toEqual([]);
  await fill(folder, { 'lib/deep/er/b': '' });
  // The earlier lib was left when it went, so the new one counts as a folder that appeared, not as
  // one that replaced another.
  expect(await hears('file lib/deep/er/b')).not.toContain('reset');
});

test('listens for a file whose folders do not exist yet, and again after they were moved away', async () => {
  const { folder, hears } = await watchedFolder({ paths: ['src/lib/a'] });
  await fill(folder, { 'src/lib/a': '', 'src/lib/b': '', 'src/a': '' });
  // Nobody listened in src and src/lib when they appeared, and both lie above the watched path.
  // They are sighted as "unknown", hence the reset beside the event of the file.
  expect(await hears('reset', 'file src/lib/a')).toEqual([]);
  await rename(join(folder, 'src'), join(folder, 'old'));
  expect(await hears('reset')).toEqual([]);
  // Nothing is expected of this write under the old name. The change has to come out when the
  // folder is back.
  await writeFile(join(folder, 'old/lib/a'), 'changed elsewhere');
  await rename(join(folder, 'old'), join(folder, 'src'));
  expect(await hears('file src/lib/a')).toEqual([]);
  await rm(join(folder, 'src/lib/a'));
  expect(await hears('no src/lib/a')).toEqual([]);
});

test('follows a folder that is moved in, and not one that is moved out', async () => {
  const { folder, hears } = await watchedFolder(
    { paths: ['src'], recursive: true },
    {
      'src/a/1': '',
      'ready/b/2': '',
    },
  );
  // Moving a folder causes no events for what is in it, so src/ready/b/2 is found only by reading.
  await rename(join(folder, 'ready'), join(folder, 'src/ready'));
  expect(await hears('dir src/ready', 'dir src/ready/b', 'file src/ready/b/2')).toEqual([]);
  await rename(join(folder, 'src/a'), join(folder, 'a'));
  await hears('no src/a');
  // On Linux a watch stays with a folder that is moved. Had it not been closed when src/a was
  // left, the change of a/1 would still be heard as one of src/a/1.
  await fill(folder, { 'a/1': 'changed', 'src/ready/b/3': '' });
  expect(await hears('file src/ready/b/3')).toEqual([]);
});

test('a folder put in the place of another is read again', async () => {
  const { folder, hears } = await watchedFolder(everything, { 'src/a': '', 'new/b': '' });
  // Both moves happen in one blocking call, so by the time an event is handled, another folder
  // already lies at src. Its differing identity shows that the files known there may be gone.
  execFileSync('sh', ['-c', 'mv src old && mv new src'], { cwd: folder });
  await hears('reset', 'no new', 'dir old');
  await fill(folder, { 'src/c': '' });
  await hears('file src/c');
});

test('a folder that comes back while others are looked at is still listened to', async () => {
  const { folder, hears } = await watchedFolder(everything, { 'src/a': '' });
  // The many new files keep the provider busy looking, and the turns of the event loop let it
  // begin before src returns. The returning folder has its old identity, so that alone cannot tell
  // that it was away; hasMoved does.
  execFileSync('sh', ['-c', 'mv src aside && seq 4000 | xargs touch'], { cwd: folder });
  for (let turn = 0; turn < 30; turn += 1) await new Promise(setImmediate);
  renameSync(join(folder, 'aside'), join(folder, 'src'));
  await hears('file 4000', 'dir src');
  await fill(folder, { 'src/b': '' });
  await hears('file src/b');
});

test('whoever reads again what it hears of ends up with what is there', async () => {
  const folder = await temporaryFolder();
  const files = new NodeFsProvider(folder);
  onTestFinished(() => files.dispose());
  const paths = ['a/file', 'a/b/file', 'a/b/c/file', 'b/a/file'];
  // A missing file reads as undefined, which is also what the map answers for a path that was
  // never told. Both sides therefore agree at the start, while the folder is still empty.
  const read = (path: string) => {
    try {
      return readFileSync(join(folder, path), 'utf8');
    } catch {
      return undefined;
    }
  };
  const known = new Map<string, string | undefined>();
  for (const path of paths) {
    await files.watch({ paths: [path] }, () => known.set(path, read(path)));
  }
  const program = join(import.meta.dirname, '../../fixtures/churn-folders.ts');
  const churner = spawn(process.execPath, [program, folder]);
  onTestFinished(() => void churner.kill());
  for (let round = 0; round < 40; round += 1) {
    // One round at a time: the next begins once the other program has answered and what is known
    // matches the disk. The comparison reads the files anew at each attempt, so it does not depend
    // on which events came or how many.
    churner.stdin.write('go');
    await once(churner.stdout, 'data');
    await eventually(() => {
      for (const path of paths) expect(known.get(path), path).toBe(read(path));
    });
  }
});

test('goes on as soon as the root is moved back', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] }); // the checks of the root would find it later
  onTestFinished(() => void vi.useRealTimers());
  const { folder, hears } = await watchedFolder({ paths: ['src/a'] }, { 'src/a': '' });
  // The root's own watch cannot tell of a return to the old name in time, so a watch on the folder
  // above waits for that name.
  await rename(folder, `${folder}.aside`);
  expect(await hears('reset')).toEqual([]);
  await rename(`${folder}.aside`, folder);
  expect(await hears('file src/a')).toEqual([]);
});

test('goes on when the root is made anew', async () => {
  const { folder, hears } = await watchedFolder({ paths: ['src/a'] }, { 'src/a': '' });
  await rm(folder, { recursive: true });
  // Waiting here makes sure that the loss was noticed before a new folder takes the same path.
  await hears('reset');
  await fill(folder, { 'src/a': '' });
  await hears('file src/a');
});

// In both cases the root itself is not touched: something above it changes, and its path then
// leads to another folder. The option -n makes ln replace the link "current" instead of putting a
// new link into the folder it leads to.
test.each<[string, way: string, replace: string]>([
  ['a folder above the root is replaced', 'home/ada', 'mv home old && mv new home'],
  ['a link above the root is turned, and turned back', 'current/ada', 'ln -sfn new current'],
])('notices when %s', async (_, way, replace) => {
  const above = await temporaryFolder();
  await fill(above, {
    'home/ada/src/a': 'old',
    'new/ada/src/a': 'new',
    current: { link: 'home' },
  });
  const { files, hears } = await watch(join(above, way), { paths: ['src/a'] });
  execFileSync('sh', ['-c', replace], { cwd: above });
  await hears('reset');
  // The root stays where it really was when it was opened.
  if (way.startsWith('current')) {
    expect(await files.exists('src/a')).toBe(false);
    execFileSync('ln', ['-sfn', 'home', 'current'], { cwd: above });
    await hears('file src/a');
  }
  // The path is resolved anew here. In the first case it leads to what was new/ada, in the second
  // to home/ada again, and both the watch and the read must reach that same folder.
  await fill(above, { [`${way}/src/a`]: 'changed' });
  await hears('file src/a');
  expect(await files.readFile('src/a', 'utf8')).toBe('changed');
});

test('hears nothing of writes in progress, nor of the repository', async () => {
  const { folder, files, hears } = await watchedFolder(everything, { '.git/HEAD': '' });
  await writeFile(join(folder, '.git/HEAD'), 'changed');
  // Writing through the provider must come out as the one event for the finished file, with no
  // other names beside it.
  await files.writeFile('a', 'text');
  expect(await hears('file a')).toEqual([]);
});

test('of a name that no path can hold, the folder is told', async () => {
  const { folder, hears } = await watchedFolder(everything, { 'src/a': '' });
  // The doubled backslash is a single one in the name on disk. As that name cannot be spelled in a
  // path, #hear gives notice of the parent, src, instead.
  await writeFile(join(folder, 'src/a\\b'), '');
  expect(await hears('dir src')).toEqual([]);
});

test('a link on the way is followed, one below only told of', async () => {
  const entries = { 'shared/a': '', lib: { link: 'shared' } };
  const { folder, hears } = await watchedFolder({ paths: ['lib/a'] }, entries);
  // The write goes to the real place, and the event names the path that was asked for. Nothing is
  // told of shared/a, which nobody watches.
  await writeFile(join(folder, 'shared/a'), 'changed');
  expect(await hears('file lib/a')).toEqual([]);

  const outer = await watchedFolder(
    { paths: ['src'], recursive: true },
    { 'src/b': '', 'x/c': '' },
  );
  // This link leads to the root, which contains the link itself. It is told as a folder but not
  // followed, or the change of x/c below would be told as src/up/x/c.
  await symlink('..', join(outer.folder, 'src/up'));
  await outer.hears('dir src/up');
  await symlink('/', join(outer.folder, 'src/out'));
  await outer.hears('no src/out'); // what a link out of the root leads to doesn't exist
  await fill(outer.folder, { 'x/c': 'changed', 'src/b': 'changed' });
  expect(await outer.hears('file src/b')).toEqual([]);
});

test('what changes is told under each path that leads there', async () => {
  const { folder, hears } = await watchedFolder(everything, {
    'shared/parts/a': '',
    lib: { link: 'shared' },
    'src/a': { link: '../shared/parts/a' },
    'src/up': { link: '..' },
  });
  // One write has three names: its own, src/a, which links to the file, and lib/parts/a. For the
  // last, the part of the path after the target "shared" is put behind the link: "lib" and
  // "/parts/a". The link src/up adds none, as it leads to a folder around it.
  await writeFile(join(folder, 'shared/parts/a'), 'changed');
  expect(await hears('file src/a', 'file shared/parts/a', 'file lib/parts/a')).toEqual([]);
  await rm(join(folder, 'lib'));
  await hears('no lib');
  await rm(join(folder, 'shared/parts/a'));
  // With lib gone, its name for the file must be forgotten too, so "no lib/parts/a" may not appear
  // here.
  expect(await hears('no src/a')).toEqual(['no shared/parts/a']);
});

test('a watched file that is a link is followed to where it really lies', async () => {
  const { folder, hears } = await watchedFolder(
    { paths: ['src/a', 'src/b'] },
    { 'shared/parts/a': '', 'shared/other': '', 'src/a': { link: '../shared/parts/a' } },
  );
  const target = join(folder, 'shared/parts/a');
  await writeFile(target, 'changed');
  await hears('file src/a');
  // This puts another file in the place of the target. Listening to the folder around it hears
  // that, where a watch on the old file would stay with the old one.
  await rename(join(folder, 'shared/other'), target); // as editors save
  await hears('file src/a');
  await rename(join(folder, 'shared'), join(folder, 'old'));
  await hears('no src/a');
  await rename(join(folder, 'old'), join(folder, 'shared'));
  await hears('file src/a');
  // Nobody asked for lib, so it becomes of interest only when src/b turns out to lead there. The
  // last write shows that it is listened to from then on.
  await fill(folder, { 'lib/b': '' });
  await symlink('../lib/b', join(folder, 'src/b'));
  await hears('file src/b');
  await writeFile(join(folder, 'lib/b'), 'changed');
  await hears('file src/b');
});

// Each step is a shell command and the event that must follow it. In the third case src/a leads
// over "now" to v1/a. Turning "now" to v2 leaves src/a itself as it was, so the places on the way
// need to be listened to as well as the target. Turned to v3, which does not exist yet, the link
// must be told as gone and still be waited for.
test.each<[string, Parameters<typeof fill>[1], watched: string, steps: [string, string][]]>([
  [
    'a link to a file that is still to come',
    { 'src/a': { link: '../shared/a' } },
    'src/a',
    [
      ['mkdir shared && touch shared/a', 'file src/a'],
      ['rm -r shared', 'no src/a'],
      ['mkdir shared && touch shared/a', 'file src/a'],
    ],
  ],
  [
    'a link to a folder that goes and comes back',
    { 'shared/a': '', lib: { link: 'shared' } },
    'lib/a',
    [
      ['rm -r shared', 'reset'],
      ['mkdir shared && touch shared/a', 'file lib/a'],
      ['touch shared/a', 'file lib/a'],
    ],
  ],
  [
    'a link that leads over another, which is turned elsewhere',
    { 'v1/a': '', 'v2/a': '', now: { link: 'v1' }, 'src/a': { link: '../now/a' } },
    'src/a',
    [
      ['ln -sfn v2 now', 'file src/a'],
      ['touch v2/a', 'file src/a'],
      ['ln -sfn v3 now', 'no src/a'],
      ['mkdir v3 && touch v3/a', 'file src/a'],
    ],
  ],
])('follows %s', async (_, entries, watched, steps) => {
  const { folder, hears } = await watchedFolder({ paths: [watched] }, entries);
  for (const [command, expected] of steps) {
    execFileSync('sh', ['-c', command], { cwd: folder });
    // What else is told is left open, since the commands also touch folders on the way.
    await hears(expected);
  }
});

test('an entry that is neither file nor folder is told as a reset', async () => {
  const { folder, hears } = await watchedFolder(everything);
  // Listening on a path creates a socket there. It is neither a file nor a directory, so #examine
  // calls it "unknown".
  const server = createServer().listen(join(folder, 'socket'));
  onTestFinished(() => void server.close());
  expect(await hears('reset')).toEqual([]);
});

test('makes up for events that the system has lost, and goes on', async () => {
  const { folder, hears } = await watchedFolder({ paths: ['src'] }, { src: null });
  // While this process is busy, more happens than the system keeps.
  execFileSync('sh', ['-c', 'seq 20000 | xargs touch'], { cwd: join(folder, 'src') });
  // The single reset stands for all 20,000 files; none of them may be told on its own beside it.
  expect(await hears('reset')).toEqual([]);
  await fill(folder, { 'src/after': '' });
  expect(await hears('file src/after')).toEqual([]);
});

test('tells a subscriber of change sets what belongs together', async () => {
  // This first watch names no paths, so that the subscriber of change sets alone asks for
  // something.
  const { folder, files } = await watchedFolder({ paths: [] }, { 'src/a': '' });
  const sets: WatchChangeSet[] = [];
  const end = await files.watchChangeSets({ paths: ['src'] }, (set) => sets.push(set));
  execFileSync('touch', ['src/a', 'src/b', 'other'], { cwd: folder });
  // The new src/b and the existing src/a come from one command and must share one set. The file
  // "other" lies outside src and is left out.
  await eventually(() => expect(sets).toHaveLength(1));
  expect(sets[0]!.entries.map(({ op, path }) => `${op} ${path}`)).toEqual([
    'changed src/a',
    'changed src/b',
  ]);
  await end();
});

test('nothing is told once the watch has ended', async () => {
  const { folder, files, events, end } = await watchedFolder(everything);
  const others: WatchEvent[] = [];
  await files.watch(everything, (event) => others.push(event));
  await end();
  await mkdir(join(folder, 'src'));
  // The second watch shows when the event has gone through. Until then, silence from the ended one
  // would prove nothing.
  await eventually(() => expect(others).toHaveLength(1));
  await files.dispose();
  await mkdir(join(folder, 'lib'));
  // After the disposal no watch is left to give such a sign, so a short wait has to do.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([events, others.length]).toEqual([[], 1]);
});

test('what could not be delivered is made up for by a reset before anything else', async () => {
  const told: string[] = [];
  const lost = new Set(['file a', 'file d']);
  const work: Promise<void>[] = [];
  const deliver = (event: WatchEvent) => {
    // Deleting answers true just once for a name, so a and d each fail a single time and later
    // deliveries succeed.
    if (lost.delete(textOf(event))) throw new Error('busy');
    told.push(textOf(event));
  };
  const delivery = new WatchDelivery(deliver, (step) => work.push(step));
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((path) => ({ type: 'change', path, kind: 'file' }));
  const slow = Promise.withResolvers<WatchEvent[]>();
  // The first batch is resolved after the second was handed over, yet a and b must be told before
  // c and d.
  delivery.classify(slow.promise);
  delivery.classify(Promise.resolve([c, d] as WatchEvent[]));
  slow.resolve([a, b] as WatchEvent[]);
  // Steps may add further steps while they run, so the list is taken from the front until it is
  // empty.
  while (work.length > 0) await work.shift();
  // The failure of a puts a reset before b. After d fails nothing else follows, and the reset must
  // come all the same.
  expect(told).toEqual(['reset', 'file b', 'file c', 'reset']);
});
