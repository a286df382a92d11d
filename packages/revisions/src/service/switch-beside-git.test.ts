/*
 * Runs a person's own Git in the middle of a branch switch and checks that neither branch ends up
 * with the other's files. Both tests replace a method of the port, so that the foreign command
 * falls between two steps of the switch, and then save and compare the lines that main and side
 * hold. In the first test the command has ended before the step goes on; in the second a reset is
 * held open by a filter that waits for a file.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { RevisionPort } from '../contract/port.ts';
import { createRepository, personsEnvironment, type PersonsGit } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const textsOf = (branch: string) => ({ 'a.kcl': `${branch}\n1\n2\n3\n`, 'b.kcl': `${branch}\n` });
const commit = ['commit', '--quiet', '--all', '--message=By hand'];
const merge = ['merge', '--quiet', '--no-edit', 'next'];

/**
 * The test reads these names: "typed" in one makes it expect the line "typed" on main, and
 * "merges" the line "new".
 */
const hands: Readonly<Record<string, (git: PersonsGit, folder: string) => void>> = {
  commits: (git) => git(...commit),
  'amends the last commit': (git) => git(...commit, '--amend', '--allow-empty'),
  'commits a line that was just typed'(git, folder) {
    // The file already has the text of side here, yet the line is expected on main, behind its 3.
    appendFileSync(join(folder, 'a.kcl'), 'typed\n');
    git(...commit);
  },
  merges: (git) => git(...merge),
  'commits and merges'(git) {
    git(...commit);
    git(...merge);
  },
};

/** A project on "main", with a branch "side" that has other files, and "next" with one more. */
function createBranches() {
  const { folder, git } = createRepository();
  const commitFiles = (texts: Readonly<Record<string, string>>) => {
    for (const [path, text] of Object.entries(texts)) writeFileSync(join(folder, path), text);
    git('add', '.');
    git(...commit);
  };
  commitFiles(textsOf('main'));
  git('switch', '--quiet', '--create', 'side');
  commitFiles(textsOf('side'));
  // It starts from main and only adds a file, so a merge into main never touches a.kcl or b.kcl.
  git('switch', '--quiet', '--create', 'next', 'main');
  commitFiles({ 'new.kcl': 'new\n' });
  git('switch', '--quiet', 'main');
  // The empty pattern matches every line and -h drops the names, so the files follow each other by
  // path: main gives main, 1, 2, 3 from a.kcl and then main from b.kcl.
  const linesOf = (branch: string) => git('grep', '-h', '', branch, '--', '*.kcl').split('\n');
  return { folder, git, linesOf };
}

/** What the service asks or does once the files are replaced, with the folder still on its branch. */
const moments = ['listWorktrees', 'setHead'] as const satisfies readonly (keyof RevisionPort)[];

test.each(Object.keys(hands).flatMap((name) => moments.map((moment) => [name, moment] as const)))(
  'each branch keeps its own files where Git %s during a switch, before %s',
  async (name, moment) => {
    const { folder, git, linesOf } = createBranches();
    const project = await openWorkedProject(folder);
    const { revisions, read } = project;

    const operation = revisions.port[moment] as (...input: unknown[]) => Promise<unknown>;
    let isDone = false;
    const afterGit = async (...input: unknown[]) => {
      // The text of side in the folder shows that the files are replaced. The flag is set first,
      // so that the hand acts once however often the method is called.
      if (!isDone && read('a.kcl').startsWith('side')) {
        isDone = true;
        hands[name]!(git, folder);
      }
      return operation(...input);
    };
    Object.assign(revisions.port, { [moment]: afterGit });
    expect(await project.verb('switch', 'side')).toMatchObject({ type: 'toast.branch' });
    // Without this the test would also pass if the moment never came.
    expect(isDone).toBe(true);
    await project.save();

    expect(git('status', '--porcelain')).toBe('');
    const typed = name.includes('typed') ? ['typed'] : [];
    const merged = name.includes('merges') ? ['new'] : [];
    expect(linesOf('main')).toEqual(['main', '1', '2', '3', ...typed, 'main', ...merged]);
    expect(linesOf('side')).toEqual(['side', '1', '2', '3', 'side']);
  },
);

test.each([
  ['ends while the switch waits for it', true],
  ['takes longer than that', false],
])('a Git that puts files back and %s takes no other branch along', async (_how, isSoon) => {
  const { folder, git, linesOf } = createBranches();
  const project = await openWorkedProject(folder);
  const inGit = (name: string) => join(folder, '.git', name);
  writeFileSync(inGit('slow'), '*.kcl filter=slow\n');
  // The filter tells that it has begun, holds Git until the file "go" exists, and then hands the
  // content on unchanged.
  const slow = 'touch .git/begun; until [ -e .git/go ]; do sleep 0.01; done; cat';
  const settings = [`core.attributesFile=${inGit('slow')}`, `filter.slow.smudge=${slow}`];
  const { port } = project.revisions;
  const { setHead } = port;
  // Just the first call is replaced; later ones reach the real method again.
  vi.spyOn(port, 'setHead').mockImplementationOnce(async (...input) => {
    const args = [...settings.flatMap((one) => ['-c', one]), 'reset', '--quiet', '--hard'];
    const reset = spawn('git', args, { cwd: folder, env: personsEnvironment, stdio: 'ignore' });
    // From here on the reset is known to be in the midst of writing files.
    await expect.poll(() => existsSync(inGit('begun'))).toBe(true);
    const end = once(reset, 'close');
    const letGo = () => writeFileSync(inGit('go'), '');
    const moving = setHead(...input);
    if (isSoon) letGo();
    // Whether or not moving the head succeeds, the reset is let go and has ended before the switch
    // continues, so no process outlives the test's own checks.
    await moving.finally(async () => {
      letGo();
      await end;
    });
  });

  expect(await project.verb('switch', 'side')).toMatchObject({ type: 'toast.branch' });
  await project.save();
  expect(linesOf('main')).toEqual(['main', '1', '2', '3', 'main']);
  expect(linesOf('side')).toEqual(['side', '1', '2', '3', 'side']);
  expect(git('status', '--porcelain')).toBe('');
});
