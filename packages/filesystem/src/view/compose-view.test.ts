/*
 * Runs `composeView` without overlays over a real temporary folder, to pin what a policy hides and
 * what it protects from change. Each test gets its own folder and view from `setUp`, and acts
 * through the view. Where it matters that a refusal left things alone, the outcome is read from
 * the folder itself, past the view. The last tests cover folders that can't be listed and
 * lifecycle changesets, which are refused however little they touch.
 */
import { eventually } from '@zorlen/core/testing';
import type { Changeset, PathAccess, PathPolicy, WatchEvent } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import { withOperations } from '../bridge/host/operations.ts';
import { NodeFsProvider } from '../disk/provider.ts';
import { FileSystemError } from '../errors.ts';
import { fill, temporaryFolder, textOf } from '../fixtures/folders.ts';
import { composeView, type ConsumerView } from './compose-view.ts';

/** ".git" and whatever is called "secret" are hidden; "new/pin" and what is called "fixed" can only be read. */
const policy: PathPolicy = {
  // The hidden rule comes second and so wins over "fixed": "fixed/secret" is hidden, not
  // read-only. "secret" and "fixed" count at any depth, ".git" only as the first segment, and
  // "new/pin" only as the exact path.
  classify(path) {
    const segments = path.split('/');
    let agentAccess: PathAccess = 'read-write';
    if (segments.includes('fixed') || path === 'new/pin') agentAccess = 'read-only';
    if (segments.includes('secret') || segments[0] === '.git') agentAccess = 'hidden';
    return { class: 'authored', versioned: true, agentAccess, watch: 'ui' };
  },
};

/**
 * Unless `masked` is set, the view lets the consumer change read-only paths too; hidden ones are
 * refused either way.
 */
async function setUp(entries: Parameters<typeof fill>[1], masked = false) {
  const folder = await temporaryFolder();
  await fill(folder, entries);
  const base = new NodeFsProvider(folder, { policy });
  // Ties the provider to the running test, so `setUp` has to be called from inside one.
  onTestFinished(() => base.dispose());
  return { folder, base, view: composeView({ base, consumer: 'agent', policy, masked }) };
}

/**
 * To a reader, something hidden has the code of something missing. The message must name the view,
 * which shows that the refusal came from there and not from the disk.
 */
const hidden = { code: 'ENOENT', message: expect.stringContaining('the agent view') };
const refused = { code: 'EACCES', message: expect.stringContaining('the agent view') };

// Reading operations must answer as if nothing were there, changing ones must refuse. The rows
// that pass "a" along with the path show that one hidden path fails the whole batch.
test.for<[name: string, operation: (view: ConsumerView, path: string) => unknown, error: object]>([
  ['readFile', (view, path) => view.readFile(path), hidden],
  ['readFileStream', (view, path) => Array.fromAsync(view.readFileStream(path)), hidden],
  ['stat', (view, path) => view.stat(path), hidden],
  ['lstat', (view, path) => view.lstat(path), hidden],
  ['readdir', (view, path) => view.readdir(path), hidden],
  ['hashFiles', (view, path) => view.hashFiles(['a', path]), hidden],
  ['facts', (view, path) => view.facts(['a', path]), hidden],
  ['statTree', (view, path) => view.statTree(path), hidden],
  ['watch', (view, path) => view.watch({ paths: [path] }, () => undefined), hidden],
  ['writeFile', (view, path) => view.writeFile(path, ''), refused],
  ['mkdir', (view, path) => view.mkdir(path), refused],
  ['unlink', (view, path) => view.unlink(path), refused],
  ['rename from', (view, path) => view.rename(path, 'b'), refused],
  ['rename to', (view, path) => view.rename('a', path), refused],
  ['apply', (view, path) => view.apply({ entries: [{ op: 'delete', path }] }), refused],
])('%s finds no way to a hidden path', async ([, operation, error]) => {
  const { folder, view } = await setUp({ a: 'a', '.git/config': 'old', src: null });
  // All three spellings come down to ".git/config": the plain one, one with a dot and a doubled
  // slash, and one that climbs back out of "src".
  for (const path of ['.git/config', './.git//config', 'src/../.git/config']) {
    // The async wrapper lets an operation that throws at once count as a rejection as well.
    await expect(async () => operation(view, path)).rejects.toMatchObject(error);
    expect(await view.exists(path)).toBe(false);
  }
  expect(await textOf(folder, '.git/config')).toBe('old');
});

test('lists and hears only what the consumer may know of', async () => {
  const { folder, view } = await setUp({ '.git/config': '', 'src/secret/a': '', 'src/b/c': 'c' });
  const provenance = { source: 'project' };
  expect(await view.readdir('')).toEqual(['src']);
  expect(await view.readdirEntries('src')).toEqual([{ name: 'b', kind: 'dir', provenance }]);
  // Links from "src/b" back to "src", so a walk that followed it would go round for ever. The rows
  // below have no place for it: links are left out.
  await fill(folder, { 'src/b/round': { link: '..' } });
  expect(await view.statTree('src')).toMatchObject([
    { path: 'b', type: 'dir' },
    { path: 'b/c', type: 'file', size: 1 },
  ]);
  // `toEqual` where `statTree` had `toMatchObject`: these rows must carry nothing beyond path and
  // type.
  expect(await view.listTree('src')).toEqual([
    { path: 'b', type: 'dir' },
    { path: 'b/c', type: 'file' },
  ]);

  const events: WatchEvent[] = [];
  await view.watch({ paths: ['/'], recursive: true }, (event) => events.push(event));
  await fill(folder, { 'src/secret/a': 'changed', 'src/b/c': 'changed' });
  // Silence about the hidden file means nothing until something has been heard, so the visible
  // change serves as the mark to wait for.
  await eventually(() =>
    expect(events).toContainEqual({ type: 'change', path: 'src/b/c', kind: 'file' }),
  );
  expect(JSON.stringify(events)).not.toContain('secret');
});

test('a masked view changes only what it may, and says so before anything is changed', async () => {
  const { folder, view } = await setUp({ 'fixed/a': 'old', b: 'b' }, true);
  expect(await view.readFile('fixed/a', 'utf8')).toBe('old');
  // The permitted write stands first on purpose: a view that judged entries while applying them
  // would have changed "b" before it came to the refusal.
  const entries = [
    { op: 'write', path: 'b', data: 'new' },
    { op: 'append', path: 'fixed/a', data: 'new' },
  ] as const;
  await expect(view.apply({ entries })).rejects.toMatchObject(refused);
  expect(await textOf(folder, 'b')).toBe('b');
  expect(await view.apply({ entries: entries.slice(0, 1) })).toMatchObject({ state: 'applied' });
  expect(await textOf(folder, 'b')).toBe('new');
});

// Each entry names a folder that may itself be changed; what decides is something inside it.
// Moving "pins" to "new" would bring "pins/pin" to "new/pin", which is read-only, although "pins"
// and "new" are both free.
test.for<[what: string, entries: Changeset['entries'], masked: boolean, isRefused: boolean]>([
  ['moves a folder', [{ op: 'move', from: 'plain', to: 'new' }], true, false],
  ['moves something hidden', [{ op: 'move', from: 'deep', to: 'new' }], false, true],
  ['deletes something hidden', [{ op: 'delete', path: 'deep', recursive: true }], false, true],
  ['deletes something fixed', [{ op: 'delete', path: 'lib', recursive: true }], true, true],
  ['deletes it unmasked', [{ op: 'delete', path: 'lib', recursive: true }], false, false],
  ['moves something to a fixed place', [{ op: 'move', from: 'pins', to: 'new' }], true, true],
  ['moves something fixed', [{ op: 'move', from: 'lib', to: 'new' }], true, true],
])('whoever %s takes along only what it may change', async ([, entries, masked, isRefused]) => {
  // "plain/up" leads out of its folder, yet must not stop the move of "plain".
  const { view } = await setUp(
    {
      'deep/er/secret/a': '',
      'lib/a/fixed': '',
      'pins/pin': '',
      'plain/a': '',
      'plain/up': { link: '..' },
    },
    masked,
  );
  const applied = view.apply({ entries });
  if (isRefused) await expect(applied).rejects.toMatchObject(refused);
  else expect(await applied).toMatchObject({ state: 'applied' });
});

test('what cannot be listed is not taken along', async () => {
  const { folder, base, view } = await setUp({ 'src/lib/a': '' });
  // Replaces both ways of listing: one answers with nothing, the other fails for "src/lib" alone.
  // The view must not take either for an empty folder.
  const unreadable = withOperations(base, {
    listFolders: async () => new Map(),
    async readdirEntries(path: string) {
      if (path === 'src/lib')
        throw new FileSystemError('EACCES', 'EACCES: permission denied: src/lib');
      return base.readdirEntries(path);
    },
  });
  const blind = composeView({ base: unreadable, consumer: 'agent', policy });
  const removal = { entries: [{ op: 'delete', path: 'src', recursive: true }] } as const;
  await expect(blind.apply(removal)).rejects.toMatchObject({ code: 'EACCES' });
  await expect(blind.rename('src', 'new')).rejects.toMatchObject({ code: 'EACCES' });
  expect(await textOf(folder, 'src/lib/a')).toBe('');
  // The same removal passes over the unaltered base, so it was the failed listing that stopped it
  // before.
  expect(await view.apply(removal)).toMatchObject({ state: 'applied' });
});

test('refuses the changes of a project’s life, whatever they touch', async () => {
  const { view } = await setUp({});
  // With no entries to object to, the flag alone must bring the refusal.
  await expect(view.apply({ entries: [], lifecycle: true })).rejects.toMatchObject({
    code: 'EPERM',
    message: 'EPERM: the agent view may not apply a lifecycle changeset.',
  });
});
