/*
 * Checks that the quick ways to list folders agree with the slow ones. Each test fills a temporary
 * folder with links, hidden, temporary and undecodable names, then compares bulk answers with
 * those got one folder at a time. The slow answers serve as the expected values, so a change that
 * alters both alike can pass here.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withOperations } from '../../bridge/host/operations.ts';
import { walkEntries, walkTree } from '../../derived/walk-tree.ts';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { qivPathPolicy } from '../../policy.ts';
import { NodeFsProvider } from '../provider.ts';
import { temporarySiblingOf } from '../writes/siblings.ts';

test.each(['', 'src', 'way'])('lists "%s" alike in one go and folder by folder', async (start) => {
  const folder = await temporaryFolder();
  await fill(folder, {
    'outside/secret': '',
    'root/.git/config': '',
    'root/src/deep/er/a': '',
    'root/src/control\tcharacter': '',
    'root/src/unfinished/a': '',
    'root/links/inside': { link: '../src' },
    'root/links/file': { link: '../src/deep/er/a' },
    'root/links/outside': { link: '../../outside' },
    'root/links/hidden': { link: '../.git' },
    'root/links/below/a': '',
    'root/way': { link: 'src' },
  });
  // Listings skip such a name, so both walks must pass over it.
  writeFileSync(temporarySiblingOf(join(folder, 'root/src/unfinished/a')), '');
  // The lone byte 0xe9 isn't UTF-8 and decodes to U+FFFD, which makes the bulk listing leave out
  // its parent folder.
  if (process.platform === 'linux')
    mkdirSync(Buffer.concat([Buffer.from(`${folder}/root/src/deep/latin1 `), Buffer.of(0xe9)]));
  const files = new NodeFsProvider(join(folder, 'root'), { policy: qivPathPolicy });

  // Empty maps answer for no folder, which leaves the walk to ask for each by itself.
  const byFolder = withOperations(files, {
    listFolders: async () => new Map(),
    readdirsAsIs: async () => new Map(),
  });
  const rows = await walkTree(byFolder, start);
  // Without this row, two equally empty walks would pass. Paths are relative to the start, also
  // when that is the link "way".
  expect(rows).toContainEqual(
    expect.objectContaining({ path: start === '' ? 'src/deep/er/a' : 'deep/er/a', type: 'file' }),
  );
  expect(await walkTree(files, start)).toEqual(rows);
  const entries = rows.map(({ path, type }) => ({ path, type }));
  expect(await walkEntries(byFolder, start)).toEqual(entries);
  expect(await walkEntries(files, start)).toEqual(entries);
});

test('tells of many folders in one go what it tells of each, and leaves out those with links or odd names', async () => {
  const folder = await temporaryFolder();
  await fill(folder, {
    'plain/a': 'text',
    'plain/run': '',
    'plain/deeper/b': '',
    'repository/.git/config': '',
    'linked/link': { link: '../plain/a' },
    'odd/a': '',
    way: { link: 'plain' },
  });
  chmodSync(join(folder, 'plain/run'), 0o755);
  writeFileSync(temporarySiblingOf(join(folder, 'plain/a')), '');
  const files = new NodeFsProvider(folder, { policy: qivPathPolicy });
  if (process.platform === 'linux')
    writeFileSync(Buffer.concat([Buffer.from(`${folder}/odd/latin1 `), Buffer.of(0xe9)]), '');
  const listed = await files.readdirsAsIs([
    'plain',
    'repository',
    'linked',
    'odd',
    'way',
    'missing',
  ]);
  // Where descriptors can't be reached by path, the bulk call answers nothing at all.
  const paths = process.platform === 'linux' ? ['plain', 'repository'] : [];
  // Answers keep the order of the paths asked for.
  expect([...listed.keys()]).toEqual(paths);
  for (const path of paths) expect(listed.get(path)).toMatchObject(await files.readdirAsIs(path));
});
