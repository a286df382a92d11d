/*
 * Runs removeTree on real temporary folders, by path and, where descriptors can be reached, also
 * through a held folder. The first test checks that links go while the things they lead to stay.
 * The second lets another process swap folders for links during the removal and then counts the
 * files outside.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { descriptorsAreReachable } from '../descriptors.ts';
import { removeTree } from './remove-tree.ts';

const ways = descriptorsAreReachable ? [true, false] : [false];

test.each(ways)('removes a tree and not what its links lead to (held: %s)', async (isPinned) => {
  const folder = await temporaryFolder();
  await fill(folder, {
    'outside/kept': 'kept',
    'tree/to-folder': { link: '../outside' },
    'tree/sub/to-file': { link: '../../outside/kept' },
    'tree/sub/deeper/.hidden': '',
    'tree/empty': null,
  });
  // In latin1 these two letters become the bytes f6 and df, which aren't valid UTF-8 here. A
  // removal that turned names into strings would miss this file.
  if (descriptorsAreReachable) {
    await writeFile(Buffer.from(join(folder, 'tree/gr\xf6\xdfe'), 'latin1'), '');
  }
  await removeTree(join(folder, 'tree'), isPinned);
  expect(await readdir(folder, { recursive: true })).toEqual(['outside', 'outside/kept']);
});

test.runIf(process.platform !== 'win32').each(ways)(
  'keeps what lies outside while a program puts links in the place of folders (held: %s)',
  async (isPinned) => {
    const folder = await temporaryFolder();
    const tree = join(folder, 'tree');
    const aside = join(folder, 'aside');
    const outside = join(folder, 'outside');
    const names = Array.from({ length: 200 }, (_, at) => `file-${at + 100}`);
    const files = Object.fromEntries(names.map((name) => [name, '']));
    await mkdir(aside);
    for (const full of [outside, join(tree, 'one'), join(tree, 'two'), join(tree, 'three')]) {
      await fill(full, files);
    }
    const program = join(import.meta.dirname, '../../fixtures/swap-folders.ts');
    const swapper = spawn(process.execPath, [program, tree, aside, outside]);
    onTestFinished(() => void swapper.kill());
    // Waiting for the first output keeps the rounds from being over before the other process runs.
    await once(swapper.stdout, 'data');

    for (let round = 0; round < 20; round += 1) {
      await removeTree(tree, isPinned).catch(() => undefined); // the other program goes on filling it
    }
    // The folder was filled with 200 files, so even one deleted through a link shows.
    expect(await readdir(outside)).toHaveLength(names.length);
  },
);
