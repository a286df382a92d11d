import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, lstat, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import type { ImportCopy } from './import-copy.ts';
import { listImportSource, readImportSource, type ImportGrant } from './import-source.ts';

async function grantOf(path: string): Promise<ImportGrant> {
  const { dev, ino } = await lstat(path, { bigint: true });
  const kind = (await lstat(path)).isDirectory() ? 'directory' : 'file';
  return { path, kind, identity: { dev: String(dev), ino: String(ino) } };
}

describe.for([
  ['where a path leads through a descriptor', true],
  ['where none does', false],
] as const)('%s', ([, descriptorsAreReachable]) => {
  async function setUp(entries: Parameters<typeof fill>[1]) {
    vi.resetModules();
    vi.doMock('../descriptors.ts', async (original) => ({
      ...(await original<typeof import('../descriptors.ts')>()),
      descriptorsAreReachable,
    }));
    const importSource = await import('./import-source.ts');
    const { NodeFsProvider } = await import('../provider.ts');
    const folder = await temporaryFolder();
    await fill(folder, { project: null, ...entries });
    const files = new NodeFsProvider(join(folder, 'project'));
    return { folder, files, ...importSource };
  }

  test('lists a chosen folder without following its links', async () => {
    const { folder, listImportSource, readImportSource } = await setUp({
      'chosen/a.txt': 'text',
      'chosen/lib/b': '',
      'chosen/up': { link: '..' },
      secret: 'secret',
    });
    const chosen = await grantOf(join(folder, 'chosen'));
    const { rows, more } = await listImportSource(chosen, '');
    const mtimeMs = expect.any(Number);
    expect(rows.toSorted((one, other) => one.name.localeCompare(other.name))).toEqual([
      { name: 'a.txt', kind: 'file', size: 4, mtimeMs },
      { name: 'lib', kind: 'dir', size: 0, mtimeMs },
      { name: 'up', kind: 'symlink', size: 0, mtimeMs },
    ]);
    expect(more).toBe(false);

    const read = (path: string, position = 0) =>
      readImportSource(chosen, path, { position, maximumBytes: 3 });
    expect(Buffer.from(await read('a.txt', 2)).toString()).toBe('xt');
    expect(await read('a.txt', 9)).toHaveLength(0);
    for (const [path, message] of [
      ['up/secret', 'ELOOP: refusing to follow a symbolic link in an import source: up/secret'],
      ['up', 'ELOOP: refusing to follow a symbolic link in an import source: up'],
      ['lib', 'EOPNOTSUPP: not a regular file: lib'],
      ['none', 'ENOENT: no such file or directory: none'],
    ] as const) {
      await expect(read(path)).rejects.toThrow(message);
    }
    await expect(read('../secret')).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });
    await expect(listImportSource(chosen, 'a.txt')).rejects.toThrow('not a folder');
  });

  test('copies chosen files into the project and tells what landed', async () => {
    const { folder, files } = await setUp({ 'chosen/a.txt': 'one\ntwo', 'chosen/b': '12345' });
    await chmod(join(folder, 'chosen/a.txt'), 0o755);
    const source = await grantOf(join(folder, 'chosen'));
    const copies: ImportCopy[] = [
      { source, from: 'a.txt', path: 'src/a.txt', size: 7 },
      { source, from: 'b', path: 'src/b', size: 4 },
      { source, from: 'none', path: 'src/none', size: 1 },
    ];
    await files.writeFile('src/b', 'old');
    const [applied, grown, missing] = await files.copyImportFiles(copies);
    expect(applied).toMatchObject({
      outcome: 'applied',
      created: true,
      facts: { contentKind: 'text', lineCount: 2, sha256: sha256Hex(Buffer.from('one\ntwo')) },
    });
    expect(await textOf(folder, 'project/src/a.txt')).toBe('one\ntwo');
    expect((await stat(join(folder, 'project/src/a.txt'))).mode & 0o111).toBe(0);
    expect(grown).toMatchObject({ outcome: 'failed', error: { code: 'ESTALE' } });
    expect(await textOf(folder, 'project/src/b')).toBe('old');
    expect(missing).toMatchObject({ outcome: 'failed', error: { code: 'ENOENT' } });
    expect((await files.readdir('src')).toSorted()).toEqual(['a.txt', 'b']);
  });

  test('a source that is no longer the chosen one is refused', async () => {
    const { folder, files, listImportSource } = await setUp({ 'chosen/a': '', 'other/a': '' });
    const source = await grantOf(join(folder, 'chosen'));
    await rename(join(folder, 'chosen'), join(folder, 'aside'));
    await rename(join(folder, 'other'), join(folder, 'chosen'));
    const replaced = 'EACCES: the chosen source was replaced since it was chosen: ';
    await expect(listImportSource(source, '')).rejects.toThrow(replaced);
    const [receipt] = await files.copyImportFiles([{ source, from: 'a', path: 'a', size: 0 }]);
    expect(receipt).toMatchObject({ outcome: 'failed', error: { message: `${replaced}a` } });
  });
});

test('a chosen file is listed alone, and a large folder in pages', async () => {
  const folder = await temporaryFolder();
  const names = Array.from({ length: 2049 }, (_, index) => `many/${index}`);
  await fill(folder, { 'a.txt': 'text', ...Object.fromEntries(names.map((name) => [name, ''])) });

  const file = await grantOf(join(folder, 'a.txt'));
  const page = await listImportSource(file, '');
  expect(page).toMatchObject({ rows: [{ name: 'a.txt', kind: 'file', size: 4 }], more: false });
  expect(await listImportSource(file, '', 1)).toEqual({ rows: [], more: false });
  await expect(listImportSource(file, 'a.txt')).rejects.toMatchObject({ code: 'ENOTDIR' });

  const many = await grantOf(join(folder, 'many'));
  const pages = [0, 1024, 2048].map((offset) => listImportSource(many, '', offset));
  expect((await Promise.all(pages)).map(({ rows, more }) => [rows.length, more])).toEqual([
    [1024, true],
    [1024, true],
    [1, false],
  ]);
});

test.runIf(process.platform === 'linux')(
  'nothing outside is read while another program swaps a folder for a link',
  async () => {
    const folder = await temporaryFolder();
    await fill(folder, {
      'outside/a': 'secret',
      'outside/b': '',
      'chosen/way/a': 'inside',
    });
    const chosen = await grantOf(join(folder, 'chosen'));
    const swapper = spawn(process.execPath, [
      join(import.meta.dirname, '../../fixtures/swap-for-link.ts'),
      join(folder, 'chosen/way'),
      join(folder, 'outside'),
    ]);
    onTestFinished(() => void swapper.kill());
    await once(swapper.stdout, 'data');

    const range = { position: 0, maximumBytes: 100 };
    const reads = {
      file: async () => Buffer.from(await readImportSource(chosen, 'way/a', range)).toString(),
      names: async () =>
        (await listImportSource(chosen, 'way')).rows.map(({ name }) => name).join(),
    };
    const seen = new Set<string>();
    // On a slow computer, the folder may be in its place at none of so many reads.
    for (let round = 0; round < 1500 || seen.size < 2; round += 1) {
      for (const [what, read] of Object.entries(reads)) {
        const answer = await read().catch((error) => error.code as string);
        if (!['ENOENT', 'ENOTDIR', 'ELOOP', 'ESTALE'].includes(answer))
          seen.add(`${what}: ${answer}`);
      }
    }
    expect(Array.from(seen).toSorted()).toEqual(['file: inside', 'names: a']);
  },
);
