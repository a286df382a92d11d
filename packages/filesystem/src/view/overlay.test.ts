/*
 * Lays one overlay of small texts over a real temporary folder and checks how the view combines
 * the two. `overlayOf` makes the overlay from a map of texts, and `setUp` builds the view with a
 * base whose `hashFiles` is watched and whose checked write is replaced. The tests go from listing
 * and reading through searches and batch questions to changes, where a unit is either the
 * overlay's or, as a whole, the project's.
 */
import { joinRootedPath, sha256Hex } from '@zorlen/core';
import type { CheckedResult, CheckedWrite } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { withOperations } from '../bridge/host/operations.ts';
import { getFileContentMetadata } from '../derived/content-facts.ts';
import { NodeFsProvider } from '../disk/provider.ts';
import { fill, temporaryFolder } from '../fixtures/folders.ts';
import { qivPathPolicy } from '../policy.ts';
import { composeView } from './compose-view.ts';
import type { ViewOverlay } from './overlay.ts';

const root = '.agents/skills';
/**
 * Chosen for their contents: "one\ntwo" has 7 bytes and 2 lines, the zero byte makes "mill/logo"
 * binary, and "ä" takes two bytes for its one character.
 */
const skills = { 'mill/SKILL.md': 'one\ntwo', 'mill/logo': '\0', 'lathe/SKILL.md': 'ä' };
const encoded = (text: string) => new TextEncoder().encode(text);
const digest = (text: string) => sha256Hex(encoded(text));

/** Serves texts; each folder at the root is a unit. */
function overlayOf(texts: Record<string, string>): ViewOverlay {
  const files = new Map(
    Object.entries(texts).map(([path, text]) => [joinRootedPath(root, path), encoded(text)]),
  );
  return {
    root,
    source: 'system-skills',
    // For ".agents/skills/mill/logo" the part after the root is "mill/logo", which gives the unit
    // "mill" with identity "mill@1". The root itself leaves an empty name and so belongs to no
    // unit, which lets the view merge it with the project's folder.
    unit(path) {
      const name = path.slice(root.length + 1).split('/')[0];
      return name && Object.keys(texts).some((file) => file.startsWith(`${name}/`))
        ? { root: joinRootedPath(root, name), identity: `${name}@1` }
        : undefined;
    },
    // Folders exist only through the files below them. The set keeps each child once, in the order
    // of the texts, so the root lists "mill" before "lathe".
    node(path) {
      const file = files.get(path);
      if (file) return { type: 'file', size: file.length, ...getFileContentMetadata(file) };
      const below = Array.from(files.keys()).filter((name) => name.startsWith(`${path}/`));
      const children = new Set(below.map((name) => name.slice(path.length + 1).split('/')[0]!));
      return children.size > 0 ? { type: 'dir', children: Array.from(children) } : undefined;
    },
    read: async (path) => files.get(path)!,
  };
}

async function setUp(entries: Parameters<typeof fill>[1], overlay = overlayOf(skills)) {
  const folder = await temporaryFolder();
  await fill(folder, entries);
  const disk = new NodeFsProvider(folder);
  onTestFinished(() => disk.dispose());
  // Passes through to the disk, so the digests are real while the calls can be counted.
  const hashFiles = vi.fn<typeof disk.hashFiles>((paths) => disk.hashFiles(paths));
  const base = withOperations(disk, {
    hashFiles,
    // Writes without looking at the preconditions, so any refusal in these tests comes from the
    // view. The view offers checked writes only if its base does.
    async writeFileChecked({ path, data }: CheckedWrite): Promise<CheckedResult> {
      await disk.writeFile(path, data);
      return { status: 'applied', content: data };
    },
  });
  const view = composeView({ base, consumer: 'agent', policy: qivPathPolicy, overlays: [overlay] });
  return { view, hashFiles };
}

test('lists the project’s entries first, then what the overlay adds to them', async () => {
  const { view } = await setUp({ [`${root}/own/SKILL.md`]: '', [`${root}/mill/SKILL.md`]: 'mine' });
  const rows = await view.readdirEntries(root);
  // The disk promises no order, so a copy is sorted by name, backwards.
  expect(rows.toSorted((first, second) => (first.name < second.name ? 1 : -1))).toEqual([
    { name: 'own', kind: 'dir', provenance: { source: 'project' } },
    { name: 'mill', kind: 'dir', provenance: { source: 'project', overrides: 'mill@1' } },
    { name: 'lathe', kind: 'dir', provenance: { source: 'system-skills', identity: 'lathe@1' } },
  ]);
  // `rows` itself is still unsorted, and here the overlay's row has to come last.
  expect(rows.at(-1)?.name).toBe('lathe');
  expect(await view.readFile(`${root}/mill/SKILL.md`, 'utf8')).toBe('mine');
  expect(await view.exists(`${root}/mill/logo`)).toBe(false); // replaced as a whole
});

test('serves an overlay where the project has nothing', async () => {
  const { view } = await setUp({ a: 'a' });
  // The project lacks this folder altogether; the view takes that for an empty listing and not for
  // an error.
  expect(await view.readdir(root)).toEqual(['mill', 'lathe']);
  expect(await view.stat(root)).toMatchObject({
    type: 'dir',
    provenance: { source: 'system-skills' },
  });
  expect(await view.readdirWithStats(`${root}/mill`)).toMatchObject([
    { name: 'SKILL.md', type: 'file', size: 7, contentKind: 'text', lineCount: 2 },
    { name: 'logo', type: 'file', size: 1, contentKind: 'binary' },
  ]);
  // Positions count bytes: "one\n" fills 0 to 3, so two bytes from 4 on are "tw".
  const stream = view.readFileStream(`${root}/mill/SKILL.md`, { position: 4, length: 2 });
  expect(await Array.fromAsync(stream)).toEqual([encoded('tw')]);
  await expect(view.readFile(`${root}/mill`)).rejects.toMatchObject({
    code: 'EISDIR',
    message: `EISDIR: ${root}/mill`,
  });
  await expect(view.readFile(`${root}/mill/none`)).rejects.toMatchObject({ code: 'ENOENT' });
  await expect(view.readdir(`${root}/mill/logo`)).rejects.toMatchObject({ code: 'ENOTDIR' });
});

test('searches what came with the application only where it is asked to', async () => {
  const { view } = await setUp({ [`${root}/own/SKILL.md`]: '' });
  const filesBelow = async (folder: string) => {
    const rows = await view.statTree(folder);
    return rows.filter(({ type }) => type === 'file').map(({ path }) => path);
  };
  // The project's top folder lies above the overlay's root, so only the base is walked.
  expect(await filesBelow('')).toEqual([`${root}/own/SKILL.md`]);
  // From the root of the overlay downwards the view walks itself, and finds the files of both.
  expect(await filesBelow(root)).toEqual([
    'lathe/SKILL.md',
    'mill/SKILL.md',
    'mill/logo',
    'own/SKILL.md',
  ]);
});

test('answers for both at once, and leaves the base alone where it has no say', async () => {
  const { view, hashFiles } = await setUp({ a: 'a\n', b: '' });
  // Spelled with a leading "./" to show that answers come back under the caller's own spelling.
  const [skill, logo] = [`./${root}/mill/SKILL.md`, `${root}/mill/logo`];
  // "mill/none" lies in a unit that the overlay serves, so its absence is settled without the
  // base.
  expect(await view.hashFiles([skill, `${root}/mill/none`])).toEqual({
    [skill]: digest('one\ntwo'),
    [`${root}/mill/none`]: 'missing',
  });
  expect(hashFiles).not.toHaveBeenCalled();
  expect(await view.hashFiles(['./a', skill, 'a', 'none'])).toEqual({
    './a': digest('a\n'),
    [skill]: digest('one\ntwo'),
    a: digest('a\n'),
    none: 'missing',
  });
  // Three of the four paths were the project's, yet they travel in one call.
  expect(hashFiles).toHaveBeenCalledTimes(1);
  // "none" and the root get no entry: the first exists nowhere, and the second is a folder.
  expect(await view.facts(['./a', skill, logo, 'none', root], { lineCount: true })).toEqual(
    new Map<string, object>([
      ['./a', { contentKind: 'text', lineCount: 2 }],
      [skill, { contentKind: 'text', lineCount: 2 }],
      [logo, { contentKind: 'binary' }],
    ]),
  );
});

test('a plain change puts nothing in place of a whole unit', async () => {
  const { view } = await setUp({ a: 'a' });
  const skill = `${root}/mill/SKILL.md`;
  const expecting = (expected: Uint8Array | null) => {
    return { path: skill, data: encoded('mine'), preconditions: [{ path: skill, expected }] };
  };
  // Kept as functions so that each change starts only once the one before it was refused. The last
  // expects exactly what the overlay serves and is refused all the same, as the project has no
  // such file.
  for (const change of [
    () => view.writeFile(skill, 'mine'),
    () => view.unlink(skill),
    () => view.mkdir(`${root}/mill/new`),
    () => view.rename('a', skill),
    () => view.rename(skill, 'b'),
    () => view.writeFileChecked!(expecting(encoded('one\ntwo'))),
  ]) {
    await expect(change()).rejects.toMatchObject({
      code: 'EROFS',
      message: expect.stringContaining('what comes from system-skills can only be read'),
    });
  }
  // "own" is no unit of the overlay, so the project may add it beside the others.
  await view.writeFile(`${root}/own/SKILL.md`, 'mine');
  expect(await view.readdir(`${root}/mill`)).toEqual(['SKILL.md', 'logo']);
  // Expecting nothing is the one way in: the write puts a "mill" into the project, which from then
  // on replaces the whole unit. That is why "logo" is gone from the next listing.
  expect(await view.writeFileChecked!(expecting(null))).toMatchObject({ status: 'applied' });
  expect(await view.readdir(`${root}/mill`)).toEqual(['SKILL.md']);
});

test('refuses a file of another length than the overlay declares', async () => {
  const overlay = overlayOf(skills);
  // The overlay still declares 7 bytes for the file, but reading now yields 3.
  const { view } = await setUp({}, { ...overlay, read: async () => encoded('one') });
  await expect(view.readFile(`${root}/mill/SKILL.md`)).rejects.toMatchObject({
    code: 'EIO',
    message: `EIO: ${root}/mill/SKILL.md did not match its declared length.`,
  });
});
