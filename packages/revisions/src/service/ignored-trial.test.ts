// Branches with different ignore rules take turns in one folder, by every way there is, while somebody writes ignored files.
// SEEDS=1-100 tries that many.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createRepository, type PersonsGit } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const branches = {
  main: { 'a.scad': 'cube(1);\n', 'parts/b.scad': 'cube(1);\n' },
  keys: { '.gitignore': '*.key\nlogs/\n', 'a.scad': 'cube(2);\n' },
  nested: { '.gitignore': '.env*\n', 'parts/.gitignore': '*.key\n!public.key\n' },
  open: { '.gitignore': '*.key\n!parts/*.key\n', 'logs/x.scad': 'sphere();' },
} as const;
const branchNames = Object.keys(branches);

const ignoredNames = [
  '.env',
  '.env.local',
  'my.key',
  'parts/my.key',
  'parts/deep/my.key',
  'logs/run.txt',
];

const [first = 0, last = first] = (process.env['SEEDS'] ?? '5-6').split('-').map(Number);
const seeds = Array.from({ length: last - first + 1 }, (_, index) => first + index);

function succeeds(git: PersonsGit, ...args: readonly string[]): boolean {
  try {
    git(...args);
    return true;
  } catch {
    return false;
  }
}

test.each(seeds)(
  'ignored files stay out of the history whatever comes into the folder (%i)',
  async (seed) => {
    const random = createRandom(seed * 7919);
    const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    const { folder, git } = createRepository();
    const write = (path: string, text: string) => {
      mkdirSync(join(folder, path, '..'), { recursive: true });
      writeFileSync(join(folder, path), text);
    };
    for (const [branch, files] of Object.entries(branches)) {
      if (branch !== 'main') git('checkout', '--quiet', '-b', branch, 'main');
      for (const [path, text] of Object.entries(files)) write(path, text);
      git('add', '.');
      git('commit', '--quiet', `--message=${branch}`);
    }

    const open = () => openWorkedProject(folder, {}, { quietMilliseconds: 20 });
    let project = await open();
    const isDone = () => {
      const { branchVerb, restore } = project.revisions.status;
      return !branchVerb.busy && !restore.busy;
    };
    const askFor = async (request: Parameters<typeof project.ask>[0]) => {
      await project.ask(request);
      await expect.poll(isDone).toBe(true);
    };
    let count = 0;
    const next = () => (count += 1);
    const checkout = () => void succeeds(git, 'checkout', '--quiet', pick(branchNames));
    const ignoredFile = () => {
      const path = pick(ignoredNames);
      const isIgnored =
        succeeds(git, 'check-ignore', '--quiet', path) && git('ls-files', path) === '';
      if (isIgnored) write(path, `SECRET ${next()}`);
    };
    const steps = {
      edit: () => write(pick(['a.scad', 'parts/b.scad', 'c.scad']), `cube(${next()});\n`),
      ignoredFile,
      another: ignoredFile,
      save: () => project.save(),
      checkout,
      switch: () => askFor({ type: 'switch', requestId: `${next()}`, branch: pick(branchNames) }),
      merge: () =>
        askFor({ type: 'mergeBranch', requestId: `${next()}`, branch: pick(branchNames) }),
      undo: () => askFor({ type: 'undo' }),
      restore() {
        const revisions = git('log', '--all', '--format=%H', '--', '*.scad', '.gitignore').split(
          '\n',
        );
        return askFor({ type: 'restore', revisionId: pick(revisions) });
      },
      async restart() {
        await project.close();
        if (random(2) === 0) checkout();
        project = await open();
      },
    };
    const done: string[] = [];
    for (let step = 0; step < 20; step += 1) {
      const name = pick(Object.keys(steps) as (keyof typeof steps)[]);
      done.push(name);
      await steps[name]();
      const objects = git('cat-file', '--batch-all-objects', '--batch');
      expect(objects.includes('SECRET'), done.join(', ')).toBe(false);
    }
  },
);
