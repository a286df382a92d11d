import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { RevisionPort } from '../contract/port.ts';
import { createRepository, type PersonsGit } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const textsOf = (branch: string) => ({ 'a.kcl': `${branch}\n1\n2\n3\n`, 'b.kcl': `${branch}\n` });
const commit = ['commit', '--quiet', '--all', '--message=By hand'];
const merge = ['merge', '--quiet', '--no-edit', 'next'];

const hands: Readonly<Record<string, (git: PersonsGit, folder: string) => void>> = {
  commits: (git) => git(...commit),
  'amends the last commit': (git) => git(...commit, '--amend', '--allow-empty'),
  'commits a line that was just typed'(git, folder) {
    appendFileSync(join(folder, 'a.kcl'), 'typed\n');
    git(...commit);
  },
  merges: (git) => git(...merge),
  'commits and merges'(git) {
    git(...commit);
    git(...merge);
  },
};

/** What the service asks or does once the files are replaced, with the folder still on its branch. */
const moments = ['listWorktrees', 'setHead'] as const satisfies readonly (keyof RevisionPort)[];

test.each(Object.keys(hands).flatMap((name) => moments.map((moment) => [name, moment] as const)))(
  'each branch keeps its own files where Git %s during a switch, before %s',
  async (name, moment) => {
    const { folder, git } = createRepository();
    const commitFiles = (texts: Readonly<Record<string, string>>) => {
      for (const [path, text] of Object.entries(texts)) writeFileSync(join(folder, path), text);
      git('add', '.');
      git(...commit);
    };
    commitFiles(textsOf('main'));
    git('switch', '--quiet', '--create', 'side');
    commitFiles(textsOf('side'));
    git('switch', '--quiet', '--create', 'next', 'main');
    commitFiles({ 'new.kcl': 'new\n' });
    git('switch', '--quiet', 'main');
    const project = await openWorkedProject(folder);
    const { revisions, read } = project;

    const operation = revisions.port[moment] as (...input: unknown[]) => Promise<unknown>;
    let isDone = false;
    const afterGit = async (...input: unknown[]) => {
      if (!isDone && read('a.kcl').startsWith('side')) {
        isDone = true;
        hands[name]!(git, folder);
      }
      return operation(...input);
    };
    Object.assign(revisions.port, { [moment]: afterGit });
    expect(await project.verb('switch', 'side')).toMatchObject({ type: 'toast.branch' });
    expect(isDone).toBe(true);
    await project.save();

    expect(git('status', '--porcelain')).toBe('');
    const linesOf = (branch: string) => git('grep', '-h', '', branch, '--', '*.kcl').split('\n');
    const typed = name.includes('typed') ? ['typed'] : [];
    const merged = name.includes('merges') ? ['new'] : [];
    expect(linesOf('main')).toEqual(['main', '1', '2', '3', ...typed, 'main', ...merged]);
    expect(linesOf('side')).toEqual(['side', '1', '2', '3', 'side']);
  },
);
