/*
 * Checks how the work of a person in the page and that of an agent are told apart when both touch
 * the same folder during a turn. Each row of the table gives a piece of work and the changes
 * expected from either side. The test admits a turn, runs the work, completes the turn and closes
 * the history, and only then reads Git: the last commit has to be the agent's, and whatever lies
 * between it and the start the person's. A separate test lets renames race with saves.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { NodeFsProvider, type NodeFsProviderClient } from '@zorlen/filesystem';
import type { FileSystemProvider, TurnPlacement } from '@zorlen/types';
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistoryWithPage } from '../fixtures/open-history.ts';

interface Hands {
  readonly page: NodeFsProviderClient;
  /** The agent writes a file, or deletes it. */
  readonly agent: (path: string, text?: string) => void;
}

/**
 * The rows count on these files: "my.key" is ignored and so never committed, and the meshes fall
 * under the LFS rule.
 */
const start = {
  '.gitignore': '/.qiv/chats\n*.key\n',
  '.gitattributes': '*.stl filter=lfs diff=lfs merge=lfs -text\n',
  'stand.scad': 'cube(1);\n',
  'parts/a.scad': 'a;\nb;\nc;\n',
  'parts/b.scad': 'b;\n',
  'my.key': 'mine',
  'windows.txt': 'a\r\nb\r\n',
};

// A row has the name, the work, then the person's changes and the agent's. Both lists are compared
// in order, so the person's must be sorted by path as Git prints them.
test.each<[string, (hands: Hands) => Promise<unknown>, string[], string[]]>([
  [
    'imports a large mesh and a text with the line ends of Windows',
    async ({ page }) => {
      await page.writeFile('large.stl', new Uint8Array(6_000_000));
      await page.writeFile('table.csv', 'a,b\r\n1,2\r\n');
      await page.writeFile('windows.txt', 'a\r\nmine\r\nb\r\n');
    },
    ['A large.stl', 'A table.csv', 'M windows.txt'],
    [],
  ],
  [
    'imports a picture and a large mesh, and gives them and their folder other names',
    async ({ page }) => {
      await page.mkdir('new');
      await page.writeFile('new/a.png', Uint8Array.from([0, 1, 255]));
      await page.writeFile('new/large.stl', new Uint8Array(6_000_000));
      // Only the last names are expected, since the start is compared with the end and names in
      // between don't show.
      await page.rename('new/a.png', 'new/b.png');
      await page.rename('new', 'files');
    },
    ['A files/b.png', 'A files/large.stl'],
    [],
  ],
  [
    'imports texts with other line ends, for Git LFS and with other rights',
    async ({ page }) => {
      await page.writeFile('parts/a.scad', 'a;\r\nb;\r\nc;\r\n');
      await page.writeFile('windows.txt', '\ufeffa\nb\n');
      await page.writeFile('small.stl', 'solid\n');
      await page.writeFile('run.sh', 'ls\n');
      // The list shows a new file as "A" whatever its mode, so the right to execute doesn't appear
      // in the expectation.
      await page.setFileMode!('run.sh', '100755');
    },
    ['M parts/a.scad', 'A run.sh', 'A small.stl', 'M windows.txt'],
    [],
  ],
  [
    'renames a folder in which the agent has changed a file and made another',
    async ({ page, agent }) => {
      agent('parts/a.scad', 'a;\nb;\nagent;\n');
      agent('parts/new.scad', 'agent;\n');
      // The person's part has the old files under their new names. The agent's change then shows
      // as "M" on the moved file, and the file it made, which no commit had yet, as "A" in the new
      // folder.
      await page.applyBatch([{ op: 'move', from: 'parts', to: 'old' }]);
    },
    ['A old/a.scad', 'A old/b.scad', 'D parts/a.scad', 'D parts/b.scad'],
    ['M old/a.scad', 'A old/new.scad'],
  ],
  [
    'types in a file, renames it and types again',
    async ({ page, agent }) => {
      await page.writeFile('parts/a.scad', 'mine;\na;\nb;\nc;\n');
      agent('parts/a.scad', 'mine;\na;\nb;\nc;\nagent;\n');
      await page.rename('parts/a.scad', 'c.scad');
      // The text holds lines of both, typed around the agent's. The new name and "mine too;" are
      // to be the person's, which leaves the agent a change to "c.scad" and no new file.
      await page.writeFile('c.scad', 'mine;\na;\nmine too;\nb;\nc;\nagent;\n');
    },
    ['A c.scad', 'D parts/a.scad'],
    ['M c.scad'],
  ],
  [
    'deletes a folder, from which the agent then makes a file again',
    async ({ page, agent }) => {
      await page.applyBatch([{ op: 'delete', path: 'parts', recursive: true }]);
      // The same path is in both lists: deleted by the person, and added again by the agent.
      agent('parts/a.scad', 'agent;\n');
    },
    ['D parts/a.scad', 'D parts/b.scad'],
    ['A parts/a.scad'],
  ],
  [
    'renames what was ignored, and has something ignored from now on',
    async ({ page }) => {
      // No "D my.key" is expected, as Git never had the file. The other way round, "b.key" is
      // ignored, so only the deletion of its old name shows.
      await page.rename('my.key', 'notes.txt');
      await page.rename('parts/b.scad', 'b.key');
    },
    ['A notes.txt', 'D parts/b.scad'],
    [],
  ],
  [
    'makes a file, and deletes one that the agent has made',
    async ({ page, agent }) => {
      await page.writeFile('short.scad', 'mine;\n');
      await page.unlink('short.scad');
      agent('wrong.scad', 'agent;\n');
      await page.unlink('wrong.scad');
    },
    [],
    [],
  ],
])(
  'a person who %s has that saved as theirs, beside any agent',
  async (_what, work, persons, agents) => {
    for (const isOutside of [true, false]) {
      const { folder, git } = createRepository();
      // Makes the folder too, as the agent may write into one that the person has just deleted.
      const write = (path: string, data: string) => {
        mkdirSync(dirname(join(folder, path)), { recursive: true });
        writeFileSync(join(folder, path), data);
      };
      for (const [path, text] of Object.entries(start)) write(path, text);
      write('.qiv/chats/c/events.jsonl', '');
      git('add', '.');
      git('commit', '--quiet', '--message=Start');
      const { revisions, page } = await openHistoryWithPage(folder, 1_000_000);
      // The placement needs no tools: the agent of these rows writes straight to disk.
      const port = revisions.turns.placement({ open: () => undefined, leave: () => undefined });
      const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
      await port.admit({ requestId: 'a', key, request: 'Higher', isOutside });
      // Qiv's own agent works by a command meanwhile.
      const execution = { key, executionId: 'x' };
      if (!isOutside) await revisions.turns.executions.hold(execution);
      // The agent changes this file in every row, so the turn has something to commit even where
      // its own list is empty.
      write('stand.scad', 'cube(2);\n');
      await work({
        page,
        agent: (path, text) =>
          text === undefined ? rmSync(join(folder, path)) : write(path, text),
      });
      // The execution is released before the turn completes, and the history is closed before Git
      // is asked, so that the log no longer changes under the checks.
      if (!isOutside) await revisions.turns.executions.release(execution);
      await port.complete({ requestId: 'c', key, cut: true });
      await port.acknowledge({ requestId: 'd', key });
      await revisions.close();

      // A rename is listed as "A" and "D", as the rows have it. Two equal trees give an empty
      // output, which splits into one empty text; hence the [''] below.
      const changed = (from: string, to: string) =>
        git('diff', '--name-status', '--no-renames', from, to).replaceAll('\t', ' ').split('\n');
      expect(git('log', '-1', '--format=%s')).toBe('Higher');
      const before = git('rev-list', '--max-parents=0', 'HEAD');
      // Compares with the very first commit, so it doesn't matter in how many commits the person's
      // work was saved.
      expect(changed(before, 'HEAD~1')).toEqual(persons.length > 0 ? persons : ['']);
      // Leaves out the letter and the space when sorting, as Git goes by path: "M old/a.scad", "A
      // old/new.scad", "M stand.scad".
      expect(changed('HEAD~1', 'HEAD')).toEqual(
        [...agents, 'M stand.scad'].toSorted((a, b) => (a.slice(2) < b.slice(2) ? -1 : 1)),
      );
      expect(git('status', '--porcelain')).toBe('');
    }
  },
);

test('files of an agent stay its own where the person renames them while the history looks at them', async () => {
  const { folder, git } = createRepository();
  mkdirSync(join(folder, '.qiv/chats/c'), { recursive: true });
  writeFileSync(join(folder, '.qiv/chats/c/events.jsonl'), '');
  writeFileSync(join(folder, '.gitignore'), '/.qiv/chats\n');
  const names = Array.from({ length: 6 }, (_, index) => `${index}.scad`);
  for (const name of names) writeFileSync(join(folder, name), 'a;\nb;\n');
  git('add', '.');
  git('commit', '--quiet', '--message=Start');
  const { revisions, page } = await openHistoryWithPage(folder, 1_000_000);
  const port = revisions.turns.placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
  const answer = await port.admit({ requestId: 'a', key, request: 'Higher' });
  const { placement } = answer as unknown as { placement: TurnPlacement<FileSystemProvider> };
  for (const name of names) {
    await placement.tools.writeFile(name, 'a;\nagent;\nb;\n');
    // Gives the save below a change of the person's to take up while the agent's file is being
    // renamed.
    await page.writeFile(`my-${name}`, 'mine;\n');
    // Started together on purpose: the rename can fall anywhere within the save, and six files
    // give six chances for it.
    await Promise.all([revisions.save(), page.rename(name, `new-${name}`)]);
  }
  await port.complete({ requestId: 'b', key, cut: true });
  await port.acknowledge({ requestId: 'c', key });
  await revisions.close();
  expect(git('log', '-1', '--format=%s')).toBe('Higher');
  // "M" means that the commit before the agent's has the file under its new name already. Had the
  // rename gone to the agent, the new name would be listed as added or renamed.
  expect(git('diff', '--name-status', 'HEAD~1').replaceAll('\t', ' ').split('\n')).toEqual(
    names.map((name) => `M new-${name}`),
  );
});
