// What ignore rules have left out stays on this computer, whatever becomes of the rules. Plain Git says what is in the history.

import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  createRepository,
  gitIn,
  projectFolder,
  temporaryFolder,
  type PersonsGit,
} from '../fixtures/git-folder.ts';
import { openProject as openPort, treeOf } from '../fixtures/revisions.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

type Project = Awaited<ReturnType<typeof openWorkedProject>>;

/** A project with keys that were ignored from their first day on, and an earlier branch without ignore rules. */
async function openWithKeys() {
  const { folder, git } = createRepository();
  // A bare repository in a folder plays the part of the backup, and later tests clone it to play
  // another computer.
  const host = join(temporaryFolder(), 'host.git');
  git('init', '--quiet', '--bare', '--initial-branch=main', host);
  const open = () => openWorkedProject(folder);
  const project = await openWorkedProject(folder, { 'a.scad': 'cube(1);\n' });
  const { write, save } = project;
  write('.gitignore', 'other\n');
  await save();
  // At this point the rules name only "other". Whoever goes to this branch therefore loses the
  // rules for the keys from the ignore files, while the keys still lie in the folder.
  git('branch', 'old');
  write('.gitignore', '.env*\n');
  // The exception lets public.key into the history although it matches *.key, so the tests can see
  // that exceptions are kept along with the rules.
  write('parts/.gitignore', '*.key\n!public.key\n');
  write('parts/public.key', 'for everybody');
  await save();
  // The keys are written only after their rules were saved, so no commit has ever had them.
  write('.env', 'secret');
  write('parts/my.key', 'secret');
  await save();
  await project.ask({ type: 'connect', kind: 'git', url: `file://${host}` });
  // The backup must be complete before a test goes on, since some clone it at once.
  await backedUp(project);
  return { project, open, folder, git, host };
}

const backedUp = ({ revisions }: Project) =>
  eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));

type Opened = Awaited<ReturnType<typeof openWithKeys>>;

/** Another computer takes the rules out and saves. */
async function pushWithoutRules({ host }: Opened) {
  const copy = join(temporaryFolder(), 'copy');
  gitIn(host)('clone', '--quiet', host, copy);
  removeRules(gitIn(copy));
  gitIn(copy)('push', '--quiet', 'origin', 'HEAD:main');
}

function removeRules(git: PersonsGit): void {
  // Takes the ignore files out of both the index and the folder, after which plain Git would see
  // the keys as new files.
  git('rm', '--quiet', '.gitignore', 'parts/.gitignore');
  git('commit', '--quiet', '--message=No rules');
}

/**
 * The ways by which the rules can vanish from the ignore files. One of them closes the project and
 * gives a new one, which the test must use from then on. The others give nothing.
 */
const ways: readonly [what: string, go: (opened: Opened) => Promise<Project | void>][] = [
  [
    'a return',
    async ({ project, git }) => {
      // Without paths, the whole project goes back to the state of that commit, ignore files
      // included.
      const done = await project.do({ type: 'restore', revisionId: git('rev-parse', 'old') });
      expect(done).toMatchObject({ type: 'toast.restored' });
    },
  ],
  [
    'a switch',
    async ({ project }) => {
      expect(await project.verb('switch', 'old')).toMatchObject({ type: 'toast.branch' });
    },
  ],
  [
    'a merge',
    async ({ project, git }) => {
      const beside = join(temporaryFolder(), 'beside');
      // The rules are removed on a branch in a work tree of its own, so the project's folder first
      // hears of it with the merge. Removing the work tree leaves the branch in place.
      git('worktree', 'add', '--quiet', '-b', 'bare', beside);
      removeRules(gitIn(beside));
      git('worktree', 'remove', beside);
      expect(await project.verb('mergeBranch', 'bare')).toMatchObject({ type: 'toast.branch' });
    },
  ],
  [
    'changes of another computer',
    async (opened) => {
      await pushWithoutRules(opened);
      await opened.project.ask({ type: 'retryRemote' });
      // The ignore file vanishing here is the sign that the changes of the other computer have
      // arrived.
      await eventually(() => expect(existsSync(join(opened.folder, '.gitignore'))).toBe(false));
    },
  ],
  ['one’s own Git', async ({ git }) => void git('checkout', '--quiet', 'old')],
  [
    'one’s own Git while the project is closed',
    async ({ project, git, open }) => {
      // Nobody watches while the branch changes, so the project can learn only on opening that the
      // rules are gone.
      await project.close();
      git('checkout', '--quiet', 'old');
      return open();
    },
  ],
];

test.each(ways)('ignored keys stay here after %s', async (_what, go) => {
  const opened = await openWithKeys();
  const { folder, git, host } = opened;
  const project = (await go(opened)) ?? opened.project;
  const { write, save } = project;
  await save();
  write('a.scad', 'cube(2);\n');
  // New files that the lost rules would have matched: .env~ by .env*, and second.key by the *.key
  // in parts. The public.key in a new folder falls under the exception and must be saved.
  write('.env~', 'secret');
  write('parts/second.key', 'secret');
  write('parts/new/public.key', 'for everybody');
  await save();
  // Nothing was written since the last save. The keys must stay out of such a save too.
  await save();
  expect(git('show', 'HEAD:a.scad')).toBe('cube(2);');
  // Plain Git doesn't report the keys as untracked either, although the ignore files no longer
  // name them.
  expect(git('status', '--porcelain')).toBe('');
  expect(git('ls-files')).toContain('parts/new/public.key');
  await backedUp(project);
  // All refs are searched, here and in the backup, so a key in a commit on some side branch would
  // be found as well. The a.scad check shows that the list isn't just empty.
  for (const repository of [folder, host]) {
    const saved = gitIn(repository)('log', '--all', '--format=', '--name-only');
    expect(saved).toContain('a.scad');
    expect(saved).not.toMatch(/\.env|my\.key|second\.key/);
  }
  expect(project.read('.env')).toBe('secret');
});

// The three ways that lead to the state of the branch "old" while the project stays open.
test.each([ways[0]!, ways[1]!, ways[4]!])(
  'and so do those in folders with a Git of their own after %s',
  async (_what, go) => {
    const opened = await openWithKeys();
    const { project, git } = opened;
    const { write, save } = project;
    // Two folders get a Git of their own. The top rules leave out "private" as a whole, while
    // "library" is part of the project and has a further rule for its keys. Its .env falls under
    // the top rule, its my.key under its own.
    write('.gitignore', '.env*\nprivate/\n');
    for (const folder of ['private', 'library']) git('init', '--quiet', folder);
    write('private/notes.txt', 'secret');
    write('library/.gitignore', '*.key\n');
    for (const key of ['.env', 'my.key']) write(`library/${key}`, 'secret');
    write('library/a.scad', 'cube(1);\n');
    await save();
    await go(opened);
    await save();
    // Another file in the library has that folder looked at again, now that the rules are gone.
    write('library/b.scad', 'cube(2);\n');
    await save();
    const saved = git('log', '--all', '--format=', '--name-only');
    // The files are in the history by name. Had Git taken the library as a repository within the
    // repository, the list would show only "library".
    expect(saved).toContain('library/a.scad');
    expect(saved).toContain('library/b.scad');
    expect(saved).not.toMatch(/\.env|my\.key|private/);
  },
);

test('the history names what stays out, and saves it when it is asked to', async () => {
  const { project, git } = await openWithKeys();
  const { revisions, save, write } = project;
  const ignored = () => revisions.status.ignoredFiles;
  // While the ignore files themselves have the rules, there is nothing to tell.
  expect(ignored()).toBeUndefined();
  const before = git('rev-parse', 'HEAD');
  await project.do({ type: 'restore', revisionId: git('rev-parse', 'old') });
  await save();
  const paths = ['.env', 'parts/my.key'];
  // "staying" counts what is kept out although the ignore files no longer say so, and "saved"
  // counts what is in the history although a rule would leave it out.
  expect(ignored()).toEqual({ staying: { count: 2, paths }, saved: { count: 0, paths: [] } });
  expect(await project.ask({ type: 'saveIgnored', paths: ['.env'] })).toMatchObject({
    status: 'saved',
  });
  // Saving .env lifts the rule for this one file. A new file that matches .env* still stays out.
  write('.env~', 'secret');
  await save();
  expect(git('ls-files')).toBe('.env\n.gitignore\na.scad');
  expect(ignored()?.staying.paths).toEqual(['.env~', 'parts/my.key']);

  // Once the ignore files have the rules again, whoever takes them out there has the files saved.
  await project.do({ type: 'restore', revisionId: before });
  await save();
  expect(ignored()).toBeUndefined();
  // The state that was brought back has no .env, yet the return must not delete the person's key
  // from the folder.
  expect(project.read('.env')).toBe('secret');
  // Here the person empties the rules in the project's own folder, unlike a return that brings
  // older ones. That counts as a wish, so the key is saved.
  write('parts/.gitignore', '');
  await save();
  expect(git('ls-files', 'parts/my.key')).toBe('parts/my.key');
});

test('an exception that another computer has made brings no key of this one into the history', async () => {
  const opened = await openWithKeys();
  const { project, folder, git, host } = opened;
  const copy = join(temporaryFolder(), 'copy');
  gitIn(host)('clone', '--quiet', host, copy);
  // In an ignore file the last matching line wins, so with this exception Git would take .env for
  // a file to save.
  writeFileSync(join(copy, '.gitignore'), '.env*\n!.env\n');
  gitIn(copy)('commit', '--quiet', '--all', '--message=Mine is public');
  gitIn(copy)('push', '--quiet', 'origin', 'HEAD:main');
  await project.ask({ type: 'retryRemote' });
  await eventually(() => expect(project.read('.gitignore')).toContain('!.env'));
  // Two rounds, so that the key stays out not only of the first save after the exception arrived
  // but also of a later one.
  for (const text of ['2', '3']) {
    project.write('a.scad', text);
    project.revisions.ignoredFiles.decide(true); // has everything looked at
    await project.save();
  }
  expect(git('show', 'HEAD:a.scad')).toBe('3');
  expect(git('log', '--all', '--format=', '--name-only')).not.toMatch(/\.env/);
  expect(existsSync(join(folder, '.env'))).toBe(true);
});

test('a file that was saved before its rule leaves the history once that is wanted, and no folder', async () => {
  const { project, git, host } = await openWithKeys();
  const { write, save, revisions, read } = project;
  // Both files are saved and backed up before a rule names them. Git goes on tracking such files,
  // whatever the rules say later.
  write('token.txt', 'secret 1');
  write('built.txt', 'as wanted');
  await save();
  await backedUp(project);
  const folder = join(temporaryFolder(), 'other');
  gitIn(host)('clone', '--quiet', host, folder);
  // The second computer gets both files while they are still in the history, so it has something
  // to lose when one leaves.
  const other = await openWorkedProject(folder);
  await other.ask({ type: 'connect', kind: 'git', url: `file://${host}` });
  await backedUp(other);
  write('.gitignore', '.env*\n*.txt\n');
  write('token.txt', 'secret 2');
  await save();
  expect(revisions.status.ignoredFiles?.saved).toEqual({
    count: 2,
    paths: ['built.txt', 'token.txt'],
  });
  // The first answer keeps built.txt in the history. The second names no paths and so covers the
  // rest, which is token.txt. After that no question is open.
  await project.ask({ type: 'decideIgnored', stay: true, paths: ['built.txt'] });
  await project.ask({ type: 'decideIgnored', stay: false });
  expect(revisions.status.ignoredFiles).toBeUndefined();
  write('token.txt', 'secret 3');
  await save();
  expect(git('ls-files', '*.txt')).toBe('built.txt');
  expect(git('status', '--porcelain')).toBe('');
  // Leaving the history doesn't touch the file in the folder, which has the newest text.
  expect(read('token.txt')).toBe('secret 3');

  await eventually(() => expect(gitIn(host)('ls-tree', '-r', 'main')).not.toContain('token.txt'));
  await other.ask({ type: 'retryRemote' });
  await eventually(() => expect(other.git('ls-files', '*.txt')).toBe('built.txt'));
  // On the other computer the file leaves the index but not the folder. It has the text from
  // before, as "secret 2" never lay there by itself.
  expect(other.read('token.txt')).toBe('secret 1'); // both changes came at once
});

test('ignored files that a return has brought go again with its undo, unless somebody has changed them', async () => {
  const logs = { 'one.log': '1', 'two.log': '2' };
  const project = await openWorkedProject(undefined, { 'a.scad': 'cube(1);', ...logs });
  const { git, write, folder } = project;
  const start = git('rev-parse', 'HEAD');
  write('.gitignore', '*.log\n');
  // The logs go from the history and the folder by the person's own Git, in the same commit that
  // brings the rule against them.
  git('rm', '--quiet', 'one.log', 'two.log');
  git('add', '.gitignore');
  git('commit', '--quiet', '--message=No logs');
  await project.save();
  await project.do({ type: 'restore', revisionId: start });
  expect(project.read('one.log')).toBe('1');
  // One of the two returned logs is edited. The other stays just as the return has written it.
  write('two.log', 'mine');
  await project.save();
  // Leads back to the state without logs. Here one.log may be deleted, since its text is still
  // that of the return, but "mine" in two.log is somebody's work and must stay.
  await project.do({ type: 'restore', revisionId: git('rev-parse', 'HEAD~2') });
  expect(existsSync(join(folder, 'one.log'))).toBe(false);
  expect(project.read('two.log')).toBe('mine');
});

test('a key stays here after a kill, also where the list beside the ignore files has just changed', async () => {
  const { folder, git } = createRepository();
  let project = await openWorkedProject(folder, { 'a.scad': 'cube(1);' });
  await project.save();
  // This branch has no rule for keys, so checking it out later takes the rule away while my.key
  // remains in the folder.
  git('branch', 'plain');
  project.write('.gitignore', '*.key\n');
  await project.save();
  project.write('my.key', 'secret');
  await project.save();
  git('checkout', '--quiet', 'plain');
  await project.save();
  await project.close(); // notes how things stand
  project = await openWorkedProject(folder);
  project.write('.gitignore', '*.key\n'); // so the list needs it no more
  await project.save();
  // The undo takes the rule out of the ignore file again, so the list beside it is needed once
  // more, right after it could do without.
  await project.do({ type: 'undo' });
  const left = projectFolder();
  // After a kill, a Git that is moving a ref still comes to its end, so it leaves no lock.
  const isLeft = (path: string) => !/[/\\]refs[/\\].*\.lock$/.test(path);
  // The folder is copied while the project is still open, so the copy has what a killed program
  // would leave, without the notes that closing makes.
  cpSync(folder, left, { recursive: true, filter: isLeft });
  project = await openWorkedProject(left, { 'a.scad': 'cube(2);' });
  await project.save();
  // Neither the key nor the ignore file is tracked, and the edit made on opening the copy was
  // still saved.
  expect(project.git('ls-files')).toBe('a.scad');
  expect(project.git('show', 'HEAD:a.scad')).toBe('cube(2);');
});

test('an agent that writes the ignore file anew brings no key that lies there into the history', async () => {
  const project = await openWorkedProject(undefined, {
    '.gitignore': '/.qiv/chats\n.env\n*.stl\nprivate/\n',
    'a.scad': 'cube(1);\n',
    '.qiv/chats/c/events.jsonl': '',
  });
  const { ask, git, revisions, save, write } = project;
  await save();
  // These fall under the first ignore file and lie in the folder before the agent begins.
  for (const path of ['.env', 'old.stl', 'private/notes.txt']) write(path, 'secret');
  await save();
  const port = revisions.turns.placement({ open: () => undefined, leave: () => undefined });
  const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
  // A turn of an agent goes through admit, hold, release, complete and acknowledge, in this order.
  // What is written between hold and release plays the part of the agent's command.
  await port.admit({ requestId: 'a', key });
  const command = { key, executionId: 'x' };
  await revisions.turns.executions.hold(command);
  // The new file drops the rules for .env, *.stl and private/, which would bring three older files
  // into the next save.
  write('.gitignore', '/.qiv/chats\nnode_modules/\n');
  write('new.stl', 'solid');
  await revisions.turns.executions.release(command);
  await port.complete({ requestId: 'b', key, cut: true });
  await port.acknowledge({ requestId: 'c', key });
  await save();
  expect(git('show', 'HEAD:.gitignore')).toContain('node_modules');
  expect(git('show', 'HEAD:new.stl')).toBe('solid'); // as the agent's rules have it
  // This prints the contents of all objects in the store, also those that no commit refers to. So
  // the secrets weren't even stored in passing.
  expect(git('cat-file', '--batch-all-objects', '--batch')).not.toContain('secret');
  // The old .stl file is held back although the new one is saved, and a folder that stays out as a
  // whole is named once, with a slash.
  expect(revisions.status.ignoredFiles?.staying.paths).toEqual(['.env', 'old.stl', 'private/']);
  await ask({ type: 'saveIgnored', paths: ['old.stl'] });
  expect(git('show', 'HEAD:old.stl')).toBe('secret');
});

test('what editors and office programs put beside an ignored key stays out as well', async () => {
  const { git, save, write } = await openWorkedProject(undefined, { 'a.scad': 'cube(1);' });
  write('.gitignore', 'key.txt\n.env\n');
  // None of these names matches the two rules, since a pattern has to match a whole name. Yet such
  // files can hold the text of the key.
  const ofEditors = ['.key.txt.swp', '.env.swo', 'key.txt~', '#key.txt#', '.key.txt.un~'];
  const ofOffices = ['.~lock.key.txt#', '~$key.txt'];
  for (const path of ['key.txt', '.env', ...ofEditors, ...ofOffices]) write(path, 'password');
  await save();
  // A tilde in the middle of a name makes no backup copy, so this model has to be saved.
  write('b~c.scad', 'cube(2);');
  await save();
  expect(git('ls-files', '*.scad').split('\n')).toEqual(['a.scad', 'b~c.scad']);
  expect(git('status', '--porcelain')).toBe('');
  expect(git('cat-file', '--batch-all-objects', '--batch')).not.toContain('password');
});

test('the person’s own ignore file counts, and none that a repository names', async () => {
  const settings = temporaryFolder();
  mkdirSync(join(settings, 'git'));
  writeFileSync(join(settings, 'git/ignore'), '.env\n');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Git looks for the person's own ignore file in the folder "git" below this one. It is set
  // before the project opens, so that its rules count from the first save.
  vi.stubEnv('XDG_CONFIG_HOME', settings);
  const { folder, git } = createRepository();
  // The repository points to a file of rules of its own, which names a.scad. If that counted, the
  // model would be missing from the list below.
  git('config', 'core.excludesFile', join(folder, 'rules'));
  const files = { rules: 'a.scad\n', 'a.scad': 'cube(1);', '.env': 'secret', '.DS_Store': 'seen' };
  const { write, save } = await openWorkedProject(folder, files);
  await save();
  // The personal rule keeps .env out, and .DS_Store stays out although no rule in this test names
  // it.
  expect(git('ls-files')).toBe('a.scad\nrules');

  // What is in the history already stays there.
  writeFileSync(join(settings, 'git/ignore'), '.env\na.scad\n');
  write('a.scad', 'cube(2);');
  write('.env', 'another secret');
  await save();
  expect(git('show', 'HEAD:a.scad')).toBe('cube(2);');
  expect(git('log', '--all', '--', '.env')).toBe('');
});

test('what stays out of one folder is no rule for the folders of branches', async () => {
  const { port, folder, git, save } = openPort({
    checkouts: { projectId: 'project', directory: temporaryFolder() },
  });
  await port.initStore({ createSetupFiles: false });
  const from = await save(treeOf({ 'a.scad': '' }));
  // Puts the same model into the new folder, so that it agrees with the commit it starts from.
  const fill = async (root: string) => writeFileSync(join(root, 'a.scad'), '');
  const { root } = await port.addCheckout({ branch: 'side', from, fill });
  for (const place of [folder, root]) {
    for (const name of ['a.key', 'b.log', 'c.txt']) writeFileSync(join(place, name), '');
  }
  git('config', 'core.excludesFile', '');
  // Git reads this one file for all work trees of a repository, which is why c.txt is left out in
  // both folders below.
  writeFileSync(join(folder, '.git/info/exclude'), 'c.txt\n');
  // Without a root, the list is that of the project's main folder. Each of the two folders has its
  // own: *.key concerns only the first, *.log only the second.
  await port.setStayingRules(undefined, ['*.key']);
  await port.setStayingRules(root, ['*.log']);
  expect((await port.ignoredPaths()).paths).toEqual(['a.key', 'c.txt']);
  expect((await port.ignoredPaths(root)).paths).toEqual(['b.log', 'c.txt']);
  // Emptying one list must leave the other as it was.
  await port.setStayingRules(undefined, []);
  expect((await port.ignoredPaths()).paths).toEqual(['c.txt']);
  expect(await port.stayingRules(root)).toEqual(['*.log']);
});

/**
 * Ignore files that can't be read in the usual way. Opening a pipe waits until somebody writes
 * into it, which would hold up a save for good.
 */
const oddities: readonly [what: string, path: string, make: (path: string) => void][] = [
  ['a pipe', 'parts/.gitignore', (path) => void execFileSync('mkfifo', [path])],
  ['a pipe in the top folder', '.gitignore', (path) => void execFileSync('mkfifo', [path])],
  [
    'a file of a terabyte without any bytes',
    'parts/.gitignore',
    (path) => {
      writeFileSync(path, '');
      // Sets the length to 2 to the power of 40 bytes without writing them. The file takes hardly
      // any room on the disk, but reading it whole would fill the memory.
      truncateSync(path, 2 ** 40);
    },
  ],
];

test.each(oddities)(
  'an ignore file that is %s keeps no edit elsewhere from being saved',
  async (_what, path, make) => {
    const project = await openWorkedProject(undefined, {
      '.gitignore': '*.log\n',
      'a.scad': 'cube(1);',
      'parts/b.scad': 'cube(1);',
      'parts/.gitignore': '*.key\n',
    });
    const { folder, git, write, save, revisions } = project;
    rmSync(join(folder, path));
    make(join(folder, path));
    write('a.scad', 'cube(2);');
    write('new.scad', 'cube(3);');
    // Depending on the case, the rule for one of these two files stood in the ignore file that
    // can't be read now. It must hold all the same.
    write('run.log', 'mine');
    write('parts/my.key', 'secret');
    expect(await save()).toMatchObject({ status: 'saved' });
    expect(git('show', '--format=', '--name-only')).toBe('a.scad\nnew.scad');
    // The person is told of the one file that keeps something from being saved, by its path and
    // with the rules as the reason.
    expect(revisions.status.unsaved).toEqual({ count: 1, path, reason: 'rules' });

    rmSync(join(folder, path));
    write(path, '*.key\n*.log\n');
    write('parts/b.scad', 'cube(2);');
    await save();
    // With a readable ignore file, the next save takes that file and the edit beside it, and the
    // notice goes away.
    expect(git('show', '--format=', '--name-only')).toBe(`${path}\nparts/b.scad`);
    expect(revisions.status.unsaved).toBeUndefined();
  },
);

test('what the person types into files that stay out is in no revision, also beside an agent', async () => {
  const project = await openWorkedProject(undefined, {
    '.gitignore': '/.qiv/chats\n.env*\n*.key\n',
    '.gitattributes': 'secret* filter=crypt\n',
    'a.scad': 'cube(1);\n',
    '.env': 'password 0\n',
    '.qiv/chats/c/events.jsonl': '',
  });
  const { ask, folder, git, revisions, save, write } = project;
  await save();
  const port = revisions.turns.placement({ open: () => undefined, leave: () => undefined });
  const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
  await port.admit({ requestId: 'a', key });
  const paths = ['.env', 'new.key', 'gone.key', 'secret.txt', 'secret-gone.txt'];
  // Each text is both written and reported as typed, so it could reach the history in two ways:
  // from the file, or from what was typed.
  for (const path of [...paths, 'a.scad', 'gone.scad']) {
    const text = paths.includes(path) ? `password of ${path}\n` : 'cube(2);\n';
    write(path, text);
    revisions.noteTyped({ path, before: null, after: text });
    if (path.includes('gone')) rmSync(join(folder, path)); // by a command of the agent
  }
  await save();
  await port.complete({ requestId: 'c', key, cut: true });
  // A model that was typed and then deleted is still in a revision. So typed text does get saved
  // on its own, and the missing passwords below mean something.
  expect(git('log', '--format=', '--name-only', '--', '*.scad')).toContain('gone.scad');
  expect(git('show', 'HEAD:a.scad')).toBe('cube(2);');
  for (const path of paths) {
    // A conflict in the editor would store its texts as well, so for files that stay out it has to
    // be refused, whether they still exist or not.
    const edit = { type: 'recordEditorConflict', path, base: 'before', mine: 'password' } as const;
    await expect(ask(edit)).rejects.toThrow('left out of the history');
    const isThere = existsSync(join(folder, path));
    if (isThere) expect(await ask({ type: 'isLeftOut', path }), path).toBe(true);
  }
  expect(await ask({ type: 'isLeftOut', path: 'a.scad' })).toBe(false);
  expect(git('cat-file', '--batch-all-objects', '--batch')).not.toContain('password');
});

test('tells which files and folders no return can bring back whole', async () => {
  const { ask, save, write } = await openWorkedProject(undefined, {
    '.gitignore': 'dist\n*.key\n',
    'dist/part.scad': 'cube(1);',
    'parts/a.scad': 'cube(2);',
    'keys/a.scad': 'cube(3);',
    'keys/old/lid.key': 'password',
  });
  await save(); // from here on, the project's own rules leave out what systems leave
  write('parts/.DS_Store', 'of the system');
  write('parts/__pycache__/a.pyc', 'of Python');
  // A folder counts as left out if a return would lack something in it: "keys" does because of
  // lid.key, one level deeper. What the system and Python leave behind doesn't count against
  // "parts", although .DS_Store itself is left out.
  for (const [path, isLeftOut] of [
    ['dist', true],
    ['dist/part.scad', true],
    ['parts', false],
    ['parts/a.scad', false],
    ['parts/.DS_Store', true],
    ['keys', true],
  ] as const) {
    expect(await ask({ type: 'isLeftOut', path }), path).toBe(isLeftOut);
  }
});

test('saves go on after a branch was renamed, and where Git has cleaned up what was checked out', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': 'cube(1);' });
  const { git, write, save, folder } = project;
  // The person renames the branch while the project is open, so a save that held on to the old
  // name would fail or make "main" anew.
  git('branch', '--move', 'main', 'trunk');
  write('b.scad', 'cube(2);');
  expect(await save()).toMatchObject({ status: 'saved' });
  // Makes a commit with the same files but without a parent or a branch. Checking it out and
  // leaving it again puts it into Git's log of what was checked out.
  const gone = git('commit-tree', '-m', 'Gone', 'HEAD^{tree}');
  git('checkout', '--quiet', gone);
  git('checkout', '--quiet', 'trunk');
  // Removes the commit as a clean-up by Git would. Loose objects lie in a folder named by the
  // first two digits, under the rest of the id. The log still names the commit, and the next save
  // has to cope with that.
  rmSync(join(folder, '.git/objects', gone.slice(0, 2), gone.slice(2)), { force: true });
  write('c.scad', 'cube(3);');
  expect(await save()).toMatchObject({ status: 'saved' });
  expect(git('ls-files', '*.scad').split('\n')).toEqual(['a.scad', 'b.scad', 'c.scad']);
});
