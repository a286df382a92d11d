/*
 * Plays through the moments at which a folder changes branch, gains an agent or gets a commit
 * while tree writes are under way in a real Git folder. Its steps share one repository and build
 * on each other: each starts on the branch, and with the files, that the step before left behind.
 * Git commands placed inside the callbacks `build`, `record` and `publish`, or behind the listing
 * of worktrees, make each race happen at the same point in every run.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { InternalAuthority, NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import { decisionsInMemory } from '@zorlen/types/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createCloudService } from '../cloud/service.ts';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { bytes, openProject } from '../fixtures/revisions.ts';
import { createRevisionActors } from '../service/actors.ts';

test('what is to come to a branch doesn’t come to one that was just begun there', async () => {
  const { folder, port, save, git } = openProject({
    checkouts: { projectId: 'project', directory: temporaryFolder() },
  });
  await port.initStore();
  writeFileSync(join(folder, 'a.scad'), '1\n');
  const authority = new InternalAuthority({ directory: temporaryFolder() });
  authority.admit(folder);
  onTestFinished(() => authority.close());
  let begin = () => undefined as unknown;
  const { treeWrites, captures, recording, leases } = await createRevisionActors({
    workspaceRoot: folder,
    projectId: 'project',
    decisions: decisionsInMemory(),
    computer: 'test',
    cloud: createCloudService(() => undefined),
    port: {
      ...port,
      // The list is taken before `begin` runs, so the caller holds places that are already out of
      // date. `begin` is looked up at each call, which lets later steps swap it.
      async listWorktrees() {
        const places = await port.listWorktrees();
        begin();
        return places;
      },
    },
    openFolder: (root) => ({
      files: new NodeFsProvider(root, { policy: qivPathPolicy }),
      writer: authority.open(root),
    }),
    warn: (message) => expect.fail(message),
  });
  const [live] = await port.listWorktrees();
  // The head gets the tree as `recordable` gives it, because a write compares that tree's id with
  // the head's and refuses where they differ.
  const { tree } = await recording.recordable(await captures.capture(live!), undefined);
  const head = await save(tree);
  const changed = tree.with(new Map([['a.scad', { content: bytes('other computer\n') }]]));
  const theirs = await save(changed, 'theirs');
  git('branch', 'next', 'main');
  // Both branches have the same commit, so only the branch name tells `build` that the folder has
  // left `main`. The advance then tries again and finds no folder there.
  begin = () => git('symbolic-ref', 'HEAD', 'refs/heads/next');
  const published: string[] = [];
  const advanced = await treeWrites.advance({
    branch: 'main',
    head,
    what: 'the merge',
    build: async () => ({ tree: changed, revisionId: theirs }),
    publish: async (revisionId) => void published.push(revisionId),
  });
  expect(published).toEqual([theirs]);
  // A `treeId` would show that the advance had gone through the checkout.
  expect(advanced).toEqual({ revisionId: theirs }); // without files
  expect(readFileSync(join(folder, 'a.scad'), 'utf8')).toBe('1\n');

  // So it is where Git takes the folder to another branch while files are replaced.
  git('reset', '--quiet', '--hard', 'next');
  begin = () => undefined;
  const written = treeWrites.write({
    checkoutId: 'live',
    what: 'the restore',
    build: async (saved) => ({
      tree: saved.tree.with(new Map([['a.scad', changed.file('a.scad')]])),
    }),
    // Runs after the files were found saved and before the first is replaced, so the check before
    // publishing has to notice the switch.
    async record() {
      git('switch', '--quiet', 'main');
      return theirs;
    },
    publish: async () => expect.fail('It came to the wrong branch.'),
  });
  await expect(written).rejects.toThrow('These files changed while the restore was being prepared');
  expect(readFileSync(join(folder, 'a.scad'), 'utf8')).toBe('1\n');

  // Another copy of the application may let an agent begin on the branch that is just being left.
  const key = { chatId: 'chat', turnId: 'turn', runId: 'run', attempt: 1 };
  const left = treeWrites.write({
    checkoutId: 'live',
    what: 'the switch',
    build: async () => ({ tree: changed, revisionId: theirs }),
    // Both earlier looks for an agent have passed by now.
    async record() {
      await leases.writeLease({ ...key, checkoutId: 'live', startedAt: Date.now() });
      return theirs;
    },
    publish: async () => expect.fail('The agent would work on another branch.'),
  });
  await expect(left).rejects.toThrow('An agent is working');
  expect(readFileSync(join(folder, 'a.scad'), 'utf8')).toBe('1\n');
  // Otherwise the next write would be refused because of the agent, before its `build` ran.
  await leases.retireLease(key);

  // Where no file is to change, what Git has just changed would go along to the other branch.
  const switched = treeWrites.write({
    checkoutId: 'live',
    what: 'the switch',
    async build({ tree }) {
      git('rm', '--quiet', 'a.scad');
      git('commit', '--quiet', '--message=Remove it');
      return { tree };
    },
    publish: async () => expect.fail('It took the deletion along.'),
  });
  await expect(switched).rejects.toThrow('These files changed while the switch was being prepared');

  // Where Git comes to a branch just as another computer's change does, its files get that, too.
  git('switch', '--quiet', 'next');
  await treeWrites.advance({
    branch: 'main',
    head: git('rev-parse', 'main'),
    what: 'the merge',
    build: async () => ({ tree: changed, revisionId: theirs }),
    // Runs twice. The first time no folder was on `main`, so the branch is put back to its head
    // and the advance starts over, now with the folder's files.
    async publish(revisionId) {
      git('switch', '--quiet', 'main');
      git('update-ref', 'refs/heads/main', revisionId);
    },
  });
  expect(readFileSync(join(folder, 'a.scad'), 'utf8')).toBe('other computer\n');
  expect(git('rev-parse', 'main')).toBe(theirs);
});
