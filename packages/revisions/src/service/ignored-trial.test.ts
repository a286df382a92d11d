// Branches with different rules take turns in one folder, by every way there is, while the person, an agent and other programs
// write files that are to stay out of the history. STEPS=60 tries longer ones.

import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import type { FileSystemProvider, TurnKey } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  createRepository,
  gitIn,
  projectFolder,
  temporaryFolder,
  type PersonsGit,
} from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

/**
 * The other branches start from main, so they hold its models beside their own rules. The same
 * name can be ignored on one and free on another. On open, parts/my.key is let back in by the
 * second rule, while parts/deep/my.key stays ignored, because the star does not cross a slash.
 */
const branches = {
  main: { 'a.scad': 'cube(1);\n', 'parts/b.scad': 'cube(1);\n' },
  keys: { '.gitignore': '*.key\nlogs/\n', 'a.scad': 'cube(2);\n' },
  nested: { '.gitignore': '.env*\n', 'parts/.gitignore': '*.key\n!public.key\n' },
  open: { '.gitignore': '*.key\n!parts/*.key\n', 'logs/x.scad': 'sphere();' },
  crypt: { '.gitattributes': 'secret* filter=crypt\n', '.gitignore': '.env\n' },
} as const;
const branchNames = Object.keys(branches);
const models = ['a.scad', 'parts/b.scad', 'c.scad'];

/** Each stays out of some branches. */
const secretNames = [
  '.env',
  '.env.local',
  'my.key',
  'own.token',
  'parts/my.key',
  'parts/deep/my.key',
  'logs/run.txt',
  'secret.txt',
  'parts/secret.txt',
];

/**
 * The time limit grows with this number: 20 steps allow 200 seconds.
 */
const stepCount = Number(process.env['STEPS'] ?? 20);

/**
 * Turns the exit status into an answer, for commands where failing is a normal outcome:
 * check-ignore on a path that is not ignored, a refused checkout, a rejected push.
 */
function succeeds(git: PersonsGit, ...args: readonly string[]): boolean {
  try {
    git(...args);
    return true;
  } catch {
    return false;
  }
}

/** Plain Git says whether a new file stays out. */
function staysOut(root: string, path: string): boolean {
  const git = gitIn(root);
  // Ignore rules have no effect on a file that is in the index already, so a tracked path never
  // counts as staying out.
  if (git('ls-files', path) !== '') return false;
  // The answer reads like "secret.txt: filter: crypt". Such a file counts as staying out although
  // no ignore rule names it.
  if (git('check-attr', 'filter', '--', path).endsWith(': crypt')) return true;
  // In a linked worktree .git is a file, so .git/info does not exist there. A match then counts
  // only if the verbose answer, which names the source and pattern of the rule, shows a .gitignore
  // or the token rule.
  if (!succeeds(git, 'check-ignore', '--quiet', path)) return false;
  // What stays out of the project folder alone stands in a list that Git reads for all others, too.
  return (
    existsSync(join(root, '.git/info')) || /gitignore|token/.test(git('check-ignore', '-v', path))
  );
}

function writeIn(root: string, path: string, text: string): void {
  mkdirSync(join(root, path, '..'), { recursive: true });
  writeFileSync(join(root, path), text);
}

/**
 * The entry for main has to come first, because the other branches start at its commit. The last
 * one made, crypt, is still checked out when the folder is returned.
 */
function createBranches() {
  const { folder, git } = createRepository();
  for (const [branch, files] of Object.entries(branches)) {
    if (branch !== 'main') git('checkout', '--quiet', '-b', branch, 'main');
    for (const [path, text] of Object.entries(files)) writeIn(folder, path, text);
    git('add', '.');
    git('commit', '--quiet', `--message=${branch}`);
  }
  // Written after the commits and belonging to none of them, this list holds on whichever branch
  // is checked out. That is why own.token is ignored even where no .gitignore mentions it.
  writeIn(folder, '.git/info/exclude', '/.qiv/chats\n*.token\n');
  writeIn(folder, '.qiv/chats/c/events.jsonl', '');
  return folder;
}

/**
 * Used for the first start and again after restart and kill. The port and executions belong to the
 * project opened here, so they have to be replaced together with it.
 */
async function open(folder: string) {
  const project = await openWorkedProject(folder, {}, { quietMilliseconds: 20 });
  const { placement, executions } = project.revisions.turns;
  const port = placement<FileSystemProvider>({
    open: ({ root, view }) => view.over(new NodeFsProvider(root)),
    leave: () => undefined,
  });
  return { ...project, port, executions };
}

// Two things must hold after each step: no Git object contains the word SECRET, and each file
// noted in secrets still has the text last noted for it.
test.each(trialSeeds(15, 16, 17))(
  'what is ignored or encrypted stays here, whoever writes and whatever comes into the folder (%i)',
  { timeout: 10_000 * stepCount },
  async (seed) => {
    const random = createRandom(seed * 7919);
    const pick = <Item>(items: readonly Item[]) => items[random(items.length)]!;
    // One counter serves request, turn, run and execution ids as well as file texts. It lives
    // outside the project, so numbers do not repeat after a restart.
    let count = 0;
    const next = () => `${(count += 1)}`;
    const story: string[] = [];

    // Restart and kill assign a new project here. The helpers below read the variable at each
    // call, and must not keep the old value or its folder.
    let project = await open(createBranches());
    const host = join(temporaryFolder(), 'host.git');
    project.git('init', '--quiet', '--bare', '--initial-branch=main', host);
    await project.ask({ type: 'connect', kind: 'git', url: `file://${host}` });
    // Cloning before the backup is done could give a copy without the branches that otherComputer
    // checks out later.
    await eventually(() => expect(project.revisions.status.sync.state).toBe('backedUp'));
    const copy = join(temporaryFolder(), 'copy');
    project.git('clone', '--quiet', host, copy);

    /** By their paths, the texts that no history may have. */
    const secrets = new Map<string, string>();
    const textAt = (path: string) =>
      existsSync(join(project.folder, path)) ? project.read(path) : undefined;
    // File and map change together. A secret written into the project folder without its entry
    // here would fail the comparison after the step, or go unchecked.
    const writeSecret = (path: string, text = `SECRET ${next()}\n`) => {
      project.write(path, text);
      secrets.set(path, text);
    };

    // The turn of chat c that stays open across steps, or undefined while there is none.
    let agent: TurnKey | undefined;
    const begin = async (chatId: string, checkoutId?: string) => {
      const key = { chatId, turnId: next(), runId: next(), attempt: 1 };
      const isOutside = random(3) === 0;
      const where = checkoutId === undefined ? {} : { checkoutId };
      const answer = await project.port.admit({ requestId: next(), key, isOutside, ...where });
      // A refused turn has no placement and nothing to end, so callers get undefined and skip
      // their writes.
      if (answer.status === 'refused') return undefined;
      return { key, root: (answer.placement as unknown as { readonly root: string }).root };
    };
    const end = async (key: TurnKey) => {
      await project.port.complete({ requestId: next(), key, cut: true });
      await project.port.acknowledge({ requestId: next(), key });
    };
    // Does nothing without an open turn, so restart and kill can call it in either case.
    const endAgent = async () => {
      if (agent) await end(agent);
      agent = undefined;
    };

    // Waits until neither a branch verb nor a restore is busy. Otherwise the next step and the
    // comparison of files would run into work that is still going on.
    const askFor = async (request: Parameters<typeof project.ask>[0]) => {
      await project.ask(request);
      await eventually(() => {
        const { branchVerb, restore } = project.revisions.status;
        expect(branchVerb.busy || restore.busy).toBe(false);
      });
    };
    const type = async () => {
      // Secrets are listed twice, so 18 of 21 entries are secrets and 3 are models.
      const path = pick([...models, ...secretNames, ...secretNames]);
      const isModel = models.includes(path);
      // Where the current rules let the file in, its text would rightly enter the history, and the
      // search for SECRET would fail for no reason.
      if (!isModel && !staysOut(project.folder, path)) return;
      // Null stands for no file, which differs from an empty one.
      const before = textAt(path) ?? null;
      const line = isModel ? `cube(${next()});\n` : `SECRET ${next()}\n`;
      // Half of the time the line replaces the text, otherwise it is appended: "cube(4);" becomes
      // "cube(4);" and "cube(9);".
      const after = random(2) === 0 ? line : `${before ?? ''}${line}`;
      story.push(`types in ${path}`);
      if (isModel) project.write(path, after);
      else writeSecret(path, after);
      if (agent) project.revisions.noteTyped({ path, before, after });
      // The agent overwrites what was just typed. This text lacks the word SECRET, so only the
      // comparison with the map watches over it.
      if (agent && !isModel && random(3) === 0) writeSecret(path, 'from the agent\n');
    };
    const checkout = () => {
      if (agent) return;
      // Git refuses when local changes are in the way. The folder then stays on its branch, which
      // is fine here.
      succeeds(project.git, 'checkout', '--quiet', pick(branchNames));
      // Git overwrites ignored files.
      for (const path of secrets.keys()) {
        // The map takes over what is on disk now, since a loss caused by plain Git is not the
        // project's doing.
        const text = textAt(path);
        if (text === undefined) secrets.delete(path);
        else secrets.set(path, text);
      }
    };

    // Steps are picked by key with equal chance, so the two further names for typing make it 3 of
    // 17.
    const steps = {
      type,
      typeMore: type,
      typeAgain: type,
      save: () => project.save(),
      checkout,
      switch: () => askFor({ type: 'switch', requestId: next(), branch: pick(branchNames) }),
      merge: () => askFor({ type: 'mergeBranch', requestId: next(), branch: pick(branchNames) }),
      undo: () => askFor({ type: 'undo' }),
      undoRestore: () => askFor({ type: 'undoRestore' }),
      restore() {
        const rules = ['*.scad', '.gitignore', '.gitattributes'];
        // Commits of all branches that touched a model or a rule file at the root, so a restore
        // can bring back other rules than those in force.
        const revisions = project.git('log', '--all', '--format=%H', '--', ...rules).split('\n');
        return askFor({ type: 'restore', revisionId: pick(revisions) });
      },
      async agent() {
        if (agent) return endAgent();
        agent = (await begin('c'))?.key;
      },
      async command() {
        // Without an open turn there is no key to run a command under.
        if (!agent) return;
        const command = { key: agent, executionId: next() };
        // Both writes below fall between hold and release of the same execution.
        await project.executions.hold(command);
        const path = pick(secretNames);
        if (staysOut(project.folder, path)) writeSecret(path);
        project.write(pick(models), `cube(${next()});\n`);
        await project.executions.release(command);
      },
      async agentOnBranch() {
        const branch = pick(branchNames);
        const turn = await begin(
          'b',
          (await project.ask({ type: 'checkoutOf', branch })) as string,
        );
        if (!turn) return;
        const path = pick(secretNames);
        // The checkout of the branch may be the project folder itself. A secret written there by
        // writeIn would miss the map and fail the comparison.
        const isApart = turn.root !== project.folder;
        if (isApart && staysOut(turn.root, path)) writeIn(turn.root, path, `SECRET ${next()}\n`);
        writeIn(turn.root, 'a.scad', `cube(${next()});\n`);
        await end(turn.key);
      },
      async keepBoth() {
        const path = pick(secretNames);
        if (!staysOut(project.folder, path)) return;
        // Mine carries the word, so a conflict that was recorded in spite of the rules would also
        // show up in the search of objects.
        const edit = { type: 'recordEditorConflict', path, base: 'x', mine: 'SECRET' } as const;
        await expect(project.ask(edit)).rejects.toThrow('left out of the history');
      },
      async otherComputer() {
        const git = gitIn(copy);
        const branch = pick(branchNames);
        git('fetch', '--quiet', 'origin');
        // Resets the local branch to what the host has, which drops a commit whose push was
        // rejected earlier.
        git('checkout', '--quiet', '-B', branch, `origin/${branch}`);
        writeIn(copy, pick(['.gitignore', '.gitattributes']), pick(['', '!.env\n', '!my.key\n']));
        // The counted text is new each time, so the commit below has a change even if the rules
        // stay the same.
        writeIn(copy, pick(models), `sphere(${next()});\n`);
        git('add', '.');
        git('commit', '--quiet', '--message=Other rules');
        succeeds(git, 'push', '--quiet', 'origin', branch);
        await project.ask({ type: 'retryRemote' });
      },
      async restart() {
        // The turn ends while its project is still open. It also clears the way for checkout,
        // which does nothing during a turn.
        await endAgent();
        await project.close();
        if (random(2) === 0) checkout();
        project = await open(project.folder);
      },
      async kill() {
        if (!agent && random(2) === 0) {
          // Asked directly, not through askFor, so that the copy below can catch the switch
          // halfway.
          await project.ask({ type: 'switch', requestId: next(), branch: pick(branchNames) });
          await wait(random(300)); // milliseconds
        }
        const left = projectFolder();
        // The copy is what a sudden end would leave on disk. Links keep their text, so relative
        // ones do not point back into the old folder.
        cpSync(project.folder, left, { recursive: true, verbatimSymlinks: true });
        await project.close(); // in the folder that nobody looks at any more
        // A lock copied in the middle of a write has no owner here and would block Git.
        rmSync(join(left, '.git/index.lock'), { force: true });
        // These entries hold paths to worktrees that belong to the old folder.
        rmSync(join(left, '.git/worktrees'), { recursive: true, force: true });
        project = await open(left);
        // The key comes from before the copy, so the newly opened project has to accept typing and
        // the end of a turn it did not begin itself.
        if (agent && random(2) === 0) await type();
        await endAgent();
      },
    };
    const expectNone = (folder: string) => {
      // Lists the content of all objects, also those that no commit reaches, so a secret that was
      // merely staged is found too.
      const objects = gitIn(folder)('cat-file', '--batch-all-objects', '--batch');
      expect(objects.includes('SECRET'), story.join('\n')).toBe(false);
    };
    for (let step = 0; step < stepCount; step += 1) {
      const name = pick(Object.keys(steps) as (keyof typeof steps)[]);
      story.push(name);
      await steps[name]();
      expectNone(project.folder);
      for (const [path, text] of secrets)
        expect(textAt(path), `${path}\n${story.join('\n')}`).toBe(text);
    }
    await endAgent();
    // Closing comes before the last search, so that it covers what closing itself writes.
    await project.close();
    expectNone(project.folder);
    expectNone(host);
    // Neither records nor large files of the history have any of it.
    const found = () => execFileSync('grep', ['-rl', 'SECRET', '.git'], { cwd: project.folder });
    // Grep exits with 1 when it finds nothing, which makes execFileSync throw. A match would
    // return normally and fail the test.
    expect(found, story.join('\n')).toThrow('Command failed');
  },
);
