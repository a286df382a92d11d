/*
 * Runs the settings owner against real files in a temporary project. Some changes go through the
 * owner and others straight to the disk, as if another program had made them, so the owner has to
 * notice those by watching. Because such notices arrive at no fixed time, the tests poll with
 * `eventually` where they depend on one. Together they cover caching, refused files, the limit on
 * kept types, and saves that meet other writers or bad content.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { InternalAuthority } from '@zorlen/filesystem';
import { expect, onTestFinished, test, vi } from 'vitest';
import { saveSlicingPreferences, slicingPreferences } from './planning/preferences.ts';
import { MachineSettingsOwner, type MachineSettingsSnapshot } from './settings-owner.ts';

async function openSettings() {
  const home = await mkdtemp(join(tmpdir(), 'qiv-settings-'));
  const root = join(home, 'project');
  const folder = join(root, '.qiv', 'machines');
  await mkdir(folder, { recursive: true });
  const authority = new InternalAuthority({ directory: join(home, 'authority') });
  authority.admit(root);
  const files = authority.open(root);
  const owner = new MachineSettingsOwner(files, { definitions: [slicingPreferences] });
  // The order matters: the owner stops watching and the authority closes before their folder is
  // deleted.
  onTestFinished(async () => {
    owner.dispose();
    await authority.close();
    await rm(home, { recursive: true });
  });
  const write = (text: string, typeId = 'mill') => writeFile(join(folder, `${typeId}.json`), text);
  return { files, owner, folder, write };
}

/**
 * `more` is spread last, so a case can replace the version or the type.
 */
const settings = (name: string, more: object = {}) =>
  JSON.stringify({
    version: 1,
    typeId: 'mill',
    activeProfile: 'default',
    profiles: { default: { name, configurations: {} } },
    ...more,
  });

test('settings are read once, and again when their file changes', async () => {
  const { files, owner, folder, write } = await openSettings();
  const reads = vi.spyOn(files, 'readFileStream');
  expect(await owner.read({ typeId: 'mill' })).toEqual({ status: 'absent' });
  // Subscribers hear later snapshots only, so the absence that was read above isn't among these.
  const seen: MachineSettingsSnapshot[] = [];
  const release = owner.subscribe('mill', (snapshot) => seen.push(snapshot));

  await write(settings('First'));
  await eventually(() => expect(seen.at(-1)).toMatchObject({ status: 'current' }));
  const [first, again] = await Promise.all([1, 2].map(() => owner.read({ typeId: 'mill' })));
  expect(first).toBe(again);
  // Counted only now, since the number of earlier reads depends on how many notices the watcher
  // sent.
  const before = reads.mock.calls.length;
  expect(await owner.read({ typeId: 'mill' })).toBe(first);
  expect(reads).toHaveBeenCalledTimes(before);

  await rm(join(folder, 'mill.json'));
  await eventually(() => expect(seen.at(-1)).toEqual({ status: 'absent' }));
  release();
  // Releasing twice must do no harm.
  release();
  owner.dispose();
  await expect(owner.read({ typeId: 'mill' })).rejects.toThrow('authority is closed');
});

// In turn: blanks without a record, JSON that lacks its last 20 characters, a higher version, and
// a type that differs from the one asked for. The title shows the case's index, which keeps the
// long text out of it.
test.for([
  [' '.repeat(262_145), 'INVALID_RECORD'],
  [settings('Half written').slice(0, -20), 'INVALID_RECORD'],
  [settings('New', { version: 2 }), 'NEWER_RECORD'],
  [settings('Other', { typeId: 'printer' }), 'MACHINE_TYPE_MISMATCH'],
] as const)('a file that nobody can use is refused: %#', async ([text, code]) => {
  const { owner, folder, write } = await openSettings();
  await write(text);
  expect(await owner.read({ typeId: 'mill' })).toMatchObject({ status: 'refused', code });
  await rm(join(folder, 'mill.json'));
  // Until the removal is noticed, a read may still return the refused snapshot from memory.
  await eventually(async () =>
    expect(await owner.read({ typeId: 'mill' })).toEqual({ status: 'absent' }),
  );
});

test('only so many types are kept, and the longest unused goes first', async () => {
  const { owner } = await openSettings();
  // A type with a subscriber can't be dropped, so these 32 fill the owner and the next type finds
  // no room.
  for (let index = 0; index < 32; index += 1) owner.subscribe(`type-${index}`, () => undefined);
  await expect(owner.read({ typeId: 'one-more' })).rejects.toThrow('at capacity');
  const { owner: other } = await openSettings();
  // Nobody subscribes here, so each read from the 33rd on pushes out the longest unused type:
  // type-32 takes the place of type-0, and type-39 that of type-7.
  for (let index = 0; index < 40; index += 1) {
    expect(await other.read({ typeId: `type-${index}` })).toEqual({ status: 'absent' });
  }
});

test('what a person chooses is saved beside what others have written meanwhile', async () => {
  const { files, owner, folder } = await openSettings();
  // A second owner has a queue of its own, so only the checked write keeps the two from
  // overwriting each other.
  const other = new MachineSettingsOwner(files);
  onTestFinished(() => other.dispose());
  await rm(folder, { recursive: true }); // a project has no such folder at first
  const first = await saveSlicingPreferences(owner, 'mill', { preset: 'fine', timelapse: true });
  expect(first.status).toBe('saved');
  // The first two saves wait in one queue, while the third may collide with either. Whoever meets
  // a conflict reads the file again and applies its edits to the newer record, so all three
  // changes survive in any order.
  const saves = await Promise.all([
    saveSlicingPreferences(owner, 'mill', { plate: 'cool', timelapse: undefined }),
    saveSlicingPreferences(owner, 'mill', { bedLeveling: false }),
    saveSlicingPreferences(other, 'mill', { preset: 'draft' }),
  ]);
  expect(saves.map(({ status }) => status)).toEqual(['saved', 'saved', 'saved']);
  const written = JSON.parse(await readFile(join(folder, 'mill.json'), 'utf8'));
  expect(written.profiles.default.configurations['qiv.slicing'].values).toEqual({
    preset: 'draft',
    plate: 'cool',
    bedLeveling: false,
  });
  expect(await owner.read({ typeId: 'mill' })).toEqual({ status: 'current', record: written });
});

test('a save that nobody could read is refused, and leaves the file as it was', async () => {
  const { owner, folder, write } = await openSettings();
  const save = (operationId: string, path: readonly string[], after: string) =>
    owner.save({ operationId, typeId: 'mill', edits: [{ path, after }] });
  await write(settings('Mine'));
  // There is no profile "old", and an edit doesn't create the blocks on its way.
  const gone = await save('one', ['profiles', 'old', 'name'], 'New');
  expect(gone).toMatchObject({ message: 'The edited profile or configuration was removed.' });
  // A settled save is found by its id as the same object. An unknown id is uncertain, not refused,
  // because refused would promise that nothing was written.
  expect(await owner.settlement('one')).toBe(gone);
  expect((await owner.settlement('two')).status).toBe('uncertain');
  const wrong = await saveSlicingPreferences(owner, 'mill', { preset: 3 as never });
  expect(wrong.status).toBe('refused');
  // The edited record is read back under its former type before anything is written, so a changed
  // type fails there.
  expect((await save('three', ['typeId'], 'printer')).status).toBe('refused');
  expect(await readFile(join(folder, 'mill.json'), 'utf8')).toBe(settings('Mine'));
  // A file that can't be read is no absent one: the save stops before writing and doesn't put a
  // fresh record in its place.
  await write('{ half');
  expect((await save('four', ['activeProfile'], 'x')).status).toBe('refused');
  expect(await readFile(join(folder, 'mill.json'), 'utf8')).toBe('{ half');
});
