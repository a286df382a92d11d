import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NodeFsProvider } from '@zorlen/filesystem';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MachineSettingsOwner, type MachineSettingsSnapshot } from './settings-owner.ts';

async function openSettings() {
  const root = await mkdtemp(join(tmpdir(), 'qiv-settings-'));
  const folder = join(root, '.qiv', 'machines');
  await mkdir(folder, { recursive: true });
  const files = new NodeFsProvider(root);
  const owner = new MachineSettingsOwner(files);
  onTestFinished(async () => {
    owner.dispose();
    await files.dispose?.();
    await rm(root, { recursive: true });
  });
  const write = (text: string, typeId = 'mill') => writeFile(join(folder, `${typeId}.json`), text);
  return { files, owner, folder, write };
}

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
  const seen: MachineSettingsSnapshot[] = [];
  const release = owner.subscribe('mill', (snapshot) => seen.push(snapshot));

  await write(settings('First'));
  await expect.poll(() => seen.at(-1)).toMatchObject({ status: 'current' });
  const [first, again] = await Promise.all([1, 2].map(() => owner.read({ typeId: 'mill' })));
  expect(first).toBe(again);
  const before = reads.mock.calls.length;
  expect(await owner.read({ typeId: 'mill' })).toBe(first);
  expect(reads).toHaveBeenCalledTimes(before);

  await rm(join(folder, 'mill.json'));
  await expect.poll(() => seen.at(-1)).toEqual({ status: 'absent' });
  release();
  release();
  owner.dispose();
  await expect(owner.read({ typeId: 'mill' })).rejects.toThrow('authority is closed');
});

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
  await expect.poll(() => owner.read({ typeId: 'mill' })).toEqual({ status: 'absent' });
});

test('only so many types are kept, and the longest unused goes first', async () => {
  const { owner } = await openSettings();
  for (let index = 0; index < 32; index += 1) owner.subscribe(`type-${index}`, () => undefined);
  await expect(owner.read({ typeId: 'one-more' })).rejects.toThrow('at capacity');
  const { owner: other } = await openSettings();
  for (let index = 0; index < 40; index += 1) {
    expect(await other.read({ typeId: `type-${index}` })).toEqual({ status: 'absent' });
  }
});
