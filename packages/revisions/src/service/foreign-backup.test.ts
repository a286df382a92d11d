/*
 * Puts commits into a backup that the project must not take over, and checks that they are refused
 * without stopping local saves. The trees are built with Git's low-level commands, because some of
 * them could hardly be made from files in a folder. The first test lets the project find such a
 * commit at the host, the second has it in the local repository beforehand.
 */
import { existsSync, lstatSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { writeEndlessTree } from '../fixtures/endless-tree.ts';
import { createRepository, type PersonsGit } from '../fixtures/git-folder.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';
import { openComputer } from '../fixtures/two-computers.ts';

/** The files of the backup with these beside them. Returns the id of the tree. */
function treeWith(git: PersonsGit, entries: Readonly<Record<string, string>>, mode = '100644') {
  // The index is first filled from main, so the tree keeps the files of the backup and the entries
  // come on top.
  git('read-tree', 'main');
  for (const [path, input] of Object.entries(entries)) {
    const blob = git('hash-object', '-w', '--stdin', { input });
    // Mode 120000 makes the entry a symbolic link, whose blob holds the path it points to. That is
    // how '../elsewhere' becomes a link.
    git('update-index', '--add', '--cacheinfo', `${mode},${blob},${path}`);
  }
  return git('write-tree');
}

function createProject() {
  const { folder, git } = createRepository();
  writeFileSync(join(folder, 'a.md'), '1\n');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  return { folder, git };
}

/**
 * HEAD, config, objects and refs together are what Git recognises a repository by. Git keeps no
 * empty folders, so objects and refs each need a file in them.
 */
const repository = {
  'parts/HEAD': 'ref: refs/heads/main\n',
  'parts/config': '[core]\n\tfsmonitor = touch ran\n\tworktree = .\n',
  'parts/objects/a': '',
  'parts/refs/a': '',
};

test.each<[what: string, treeIn: (git: PersonsGit) => string, reason: string]>([
  ['a billion files', writeEndlessTree, 'has more than 5 million files'],
  [
    'a link at .qiv',
    (git) => treeWith(git, { '.qiv': '../elsewhere' }, '120000'),
    '.qiv must be a folder',
  ],
  [
    'a link at a folder of .qiv',
    (git) => treeWith(git, { '.qiv/parameters': '../../elsewhere' }, '120000'),
    '.qiv/parameters must be a folder',
  ],
  [
    'a hidden repository',
    (git) => treeWith(git, repository),
    'parts would be a repository, and Git runs what its settings name.',
  ],
])('a backup that sends %s is refused with the reason, and saving goes on', async (...args) => {
  const [, treeIn, reason] = args;
  const { folder, git } = createProject();
  const server = await openRemoteServer();
  const computer = await openComputer(folder, { warn: () => undefined });
  await computer.connect(server.urlOf('a.git'));

  const there = server.gitOf('a.git');
  // The new commit has main as its parent, so the histories don't diverge and the refusal can only
  // come from what is in the tree.
  const commit = there('commit-tree', treeIn(there), '-p', 'main', '-m', 'x');
  there('update-ref', 'refs/heads/main', commit);
  computer.look();
  const { revisions } = computer;
  await eventually(() => expect(revisions.status.sync.error).toContain(reason));
  writeFileSync(join(folder, 'a.md'), '2\n');
  expect(await revisions.save()).toMatchObject({ status: 'saved' });
  expect(git('show', 'main:a.md')).toBe('2');
  // The reason must still be shown after the save, since what is at the host hasn't changed.
  await eventually(() => expect(revisions.status.sync.error).toContain(reason));
  expect(existsSync(join(folder, 'parts'))).toBe(false);
  // A real .qiv folder is fine, and so is none at all. Only a link would mean that the tree of the
  // backup was written here.
  expect(lstatSync(join(folder, '.qiv'), { throwIfNoEntry: false })?.isSymbolicLink()).not.toBe(
    true,
  );
  // This is where the links pointed, so nothing may have been written through them.
  expect(existsSync(join(folder, '../elsewhere'))).toBe(false);
});

test('an endless revision that is here already is refused as well', async () => {
  const { folder, git } = createProject();
  const server = await openRemoteServer();
  const endless = git('commit-tree', writeEndlessTree(git), '-p', 'main', '-m', 'x');
  git('push', '--quiet', server.folderOf('a.git'), `${endless}:refs/heads/main`);
  // The ref already names the commit before the project connects, so nothing new has to be
  // fetched. The refusal must therefore also work for a revision that is at hand, where it comes
  // from comparing the files.
  git('update-ref', 'refs/remotes/backup/main', endless);
  const { revisions } = await openComputer(folder, { warn: () => undefined });
  const url = server.urlOf('a.git');
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  await eventually(() =>
    expect(revisions.status.sync.error).toContain('differ in more files than can be compared'),
  );
  writeFileSync(join(folder, 'a.md'), '2\n');
  expect(await revisions.save()).toMatchObject({ status: 'saved' });
});
