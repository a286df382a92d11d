/*
 * Plants settings, hooks and links in real Git repositories, and checks that gitProgramsOf reports
 * what would run a program when somebody merely looks, and stays silent about the rest. The tests
 * start from openRepository, whose program leaves a marker file when it runs, so that Git itself
 * shows whether something planted has an effect before the judgement is compared with it. The last
 * two tests check how nestedControlPaths and repositoryAround find repositories, also behind
 * folders that can't be listed.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, utimesSync } from 'node:fs';
import {
  appendFile,
  chmod,
  link,
  mkdir,
  mkdtemp,
  readdir,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { nestedControlPaths, repositoryAround } from './control-paths.ts';
import { gitProgramsOf } from './git-programs.ts';

/**
 * Split at spaces when run without a terminal, so no argument here may contain one.
 */
const looks = ['status', 'diff', 'log -p', 'show', 'blame a.txt', 'ls-files -m'];

/** A repository with a changed file, and a program that tells when it is run. */
async function openRepository() {
  // The temporary folder may itself lie behind a symbolic link, and the tests compare reported
  // paths with ones joined from this.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-look-')));
  onTestFinished(async () => {
    execFileSync('chmod', ['-R', 'u+rwx', folder]); // some stay closed, which only root can remove
    await rm(folder, { recursive: true });
  });
  const root = join(folder, 'project');
  const ran = join(folder, 'ran');
  const program = join(folder, 'program');
  // The closing cat hands its input on, so the program can stand in for a filter or a pager too.
  await writeFile(program, `#!/bin/sh\ntouch ${ran}\ncat`, { mode: 0o755 });
  await mkdir(root);
  const git = (...words: string[]) =>
    execFileSync('git', words, { cwd: root, encoding: 'utf8', stdio: 'pipe' });
  git('init', '-q', '-b', 'main');
  git('config', 'user.name', 'Ada');
  git('config', 'user.email', 'ada@example.com');
  // These name a filter and a diff driver that don't exist yet. They take effect once a case sets
  // filter.x or diff.x, and do nothing until then.
  await writeFile(join(root, '.gitattributes'), '*.txt filter=x diff=x\n');
  await writeFile(join(root, 'a.txt'), 'one\n');
  git('add', '.');
  git('commit', '-qm', 'First');
  // Both texts are four bytes long, so the size doesn't give the change away and Git has to
  // compare the content, which takes it through the filter.
  await writeFile(join(root, 'a.txt'), 'two\n');
  // The mode counts only for a file that is new; one that is overwritten, such as .git/config,
  // keeps its own.
  const write = async (path: string, text: string, mode = 0o644) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text, { mode });
  };
  // Goes on counting between calls of runs: the first sets 1000000001, the second 1000000002. So
  // the index is out of date both times, and Git writes it again, which is what sets off
  // post-index-change.
  let time = 1e9;
  return {
    folder,
    root,
    program,
    git,
    write,
    judge: (repository = '.git') => gitProgramsOf(join(root, repository), root),
    /** Whether any way of looking runs the program. In a terminal, Git also starts a pager. */
    runs(inTerminal = false) {
      // The pager settings of Git outrank PAGER, so a planted pager still runs, and cat serves
      // where none is planted.
      const env = { ...process.env, PAGER: 'cat', TERM: 'dumb' };
      // Otherwise Git need not note again that this file is unchanged.
      utimesSync(join(root, '.gitattributes'), 1e9, (time += 1));
      for (const words of looks) {
        const options = { cwd: root, env, stdio: 'ignore', timeout: 20_000 } as const;
        if (inTerminal) spawnSync('script', ['-qec', `git ${words}`, '/dev/null'], options);
        else spawnSync('git', words.split(' '), options);
      }
      // Nothing removes the marker, so once this is true it stays true. A test that expects false
      // has to ask before it plants anything.
      return existsSync(ran);
    },
  };
}

type Repository = Awaited<ReturnType<typeof openRepository>>;

// Elsewhere, the program that plays a terminal has other options.
const testOnLinux = test.runIf(process.platform === 'linux');

// Each row holds a text that the report must contain and a function that plants the cause. A text
// with "pager" in it also makes the test look from within a terminal.
testOnLinux.each<[string, (repository: Repository) => unknown]>([
  ['core.fsmonitor', ({ git, program }) => git('config', 'core.fsmonitor', program)],
  ['core.pager', ({ git, program }) => git('config', 'core.pager', program)],
  ['pager.log', ({ git, program }) => git('config', 'pager.log', program)],
  ['diff.external', ({ git, program }) => git('config', 'diff.external', program)],
  ['diff.x.command', ({ git, program }) => git('config', 'diff.x.command', program)],
  ['diff.x.textconv', ({ git, program }) => git('config', 'diff.x.textconv', program)],
  ['filter.x.clean', ({ git, program }) => git('config', 'filter.x.clean', program)],
  ['filter.x.process', ({ git, program }) => git('config', 'filter.x.process', program)],
  [
    'core.fsmonitor',
    ({ write, program }) =>
      write('.git/config', `[core] repositoryFormatVersion=0\n[CORE]FSMonitor="${program}" ; x`),
  ],
  [
    'core.fsmonitor',
    async ({ git, program }) => {
      git('config', 'extensions.worktreeConfig', 'true');
      // Needs the extension from the line before. Without it, this would end up in the ordinary
      // config, which the first case covers already.
      git('config', '--worktree', 'core.fsmonitor', program);
    },
  ],
  [
    'include.path = ../more',
    async ({ git, write, program }) => {
      await write('more', `[core]\nfsmonitor = ${program}`);
      // Git resolves this from the folder of the config file: ".git/../more" is the file just
      // written in the project.
      git('config', 'include.path', '../more');
    },
  ],
  [
    'Follows',
    async ({ root, program, folder }) => {
      execFileSync('git', ['init', '-q', '--bare', 'other'], { cwd: folder });
      // The lines continue the [core] section. The later "bare = false" wins over the true that a
      // bare repository starts with, as Git would otherwise refuse to show a status here.
      await appendFile(join(folder, 'other/config'), `\tbare = false\n\tfsmonitor = ${program}\n`);
      await writeFile(join(root, '.git/commondir'), join(folder, 'other'));
      // Leaves .git with HEAD and commondir but without objects, which Git still takes for a
      // repository, with its config and objects in the other folder.
      await rm(join(root, '.git/objects'), { recursive: true });
    },
  ],
  [
    'Follows',
    async ({ git, root, program, folder }) => {
      git('config', 'core.fsmonitor', program);
      await rename(join(root, '.git'), join(folder, 'elsewhere'));
      await writeFile(join(root, '.git'), `gitdir: ${join(folder, 'elsewhere')}\n`);
    },
  ],
  [
    'Follows', // behind more line ends than anybody reads
    async ({ git, root, program, folder }) => {
      git('config', 'core.fsmonitor', program);
      await rename(join(root, '.git'), join(folder, 'elsewhere'));
      // Git drops the line ends and resolves the path from the folder of this file, so it arrives
      // at "elsewhere" beside the project.
      await writeFile(join(root, '.git'), `gitdir: ../elsewhere${'\n'.repeat(100_000)}`);
    },
  ],
  [
    'Runs the hook post-index-change',
    ({ write, program }) =>
      write('.git/hooks/post-index-change', `#!/bin/sh\nexec ${program}`, 0o755),
  ],
  [
    'Runs the hook post-index-change',
    async ({ git, write, program }) => {
      await write('hooks/post-index-change', `#!/bin/sh\nexec ${program}`, 0o755);
      git('config', 'core.hooksPath', 'hooks');
    },
  ],
  ...['%(prefix)/../../../..', `~/${relative(homedir(), '/')}`].map(
    (start): [string, (repository: Repository) => unknown] => [
      'hook',
      async ({ root, git, write, program }) => {
        await write('hooks/post-index-change', `#!/bin/sh\nexec ${program}`, 0o755);
        // Both starts climb to "/", from where the absolute root leads down again. With a home of
        // /home/u and a root of /tmp/x, the second becomes "~/../../tmp/x/hooks", the folder
        // written above under another spelling.
        git('config', 'core.hooksPath', `${start}${root}/hooks`);
      },
    ],
  ),
  [
    'Runs hooks from',
    async ({ git, write, program }) => {
      await write('usr/post-index-change', `#!/bin/sh\nexec ${program}`, 0o755);
      git('config', 'core.hooksPath', '/proc/self/cwd/usr'); // where Git works, not we
    },
  ],
  [
    'Follows',
    async ({ git, root, program, folder }) => {
      git('config', 'core.fsmonitor', program);
      await rename(join(root, '.git'), join(folder, 'elsewhere'));
      // For a Git that works in the project, "up" is the folder around it, and so "up/elsewhere"
      // is the moved repository. For a process that works elsewhere, the same link leads
      // elsewhere.
      await symlink('/proc/self/cwd/..', join(root, 'up'));
      await writeFile(join(root, '.git'), 'gitdir: up/elsewhere');
    },
  ],
])('what runs when somebody looks is found: %s', async (told, plant) => {
  const repository = await openRepository();
  // Shows that the bare set-up runs nothing, so that a marker found after planting comes from what
  // was planted.
  expect(repository.runs()).toBe(false);
  await plant(repository);
  expect(repository.runs(told.includes('pager'))).toBe(true);
  const { atOnce } = await repository.judge();
  // Looks for the text anywhere in the report, so further findings don't fail a case.
  expect(atOnce.join('\n')).toContain(told);
});

test('settings that raise no question run nothing, whatever they say', async () => {
  const { root, git, judge, runs, program } = await openRepository();
  const names = `core.excludesFile core.attributesFile extensions.partialClone branch.main.remote branch.main.x
    branch.main.merge user.name user.email user.signingKey http.extraHeader http.https://x.extraHeader
    color.ui color.pager advice.x column.ui gitflow.branch.master gui.geometry pull.rebase push.default
    push.recurseSubmodules status.showUntrackedFiles merge.tool merge.conflictStyle fetch.prune
    remote.origin.url remote.origin.pushUrl remote.origin.fetch remote.origin.qivConnected
    remote.origin.gh-resolved remote.pushDefault checkout.defaultRemote gc.pruneExpire
    blame.ignoreRevsFile commit.template log.date tag.sort diff.orderFile
    diff.tool gpg.format credential.username credential.https://x.provider url.x.insteadOf lfs.url lfs.https://x.access submodule.lib.url`;
  // The old value is read with spawnSync because Git exits with an error for a name that isn't
  // set, at which the git helper would throw. A value that breaks status or log is taken back, and
  // the old one, such as the user's name, returns.
  for (const name of names.split(/\s+/)) {
    // Git takes some of these only if they make sense.
    const previous = spawnSync('git', ['config', name], { cwd: root }).stdout.toString().trim();
    git('config', name, program);
    try {
      git('status');
      git('log');
    } catch {
      git('config', '--unset', name);
      if (previous !== '') git('config', name, previous);
    }
  }
  // A setting that was kept shows the program's path once, and splitting gives one part more than
  // there are paths. So at least 20 were kept; with fewer, the test would prove little.
  expect(git('config', '--local', '--list').split(program).length).toBeGreaterThan(20);
  git('config', 'core.checkStat', 'minimal');
  git('config', 'core.sharedRepository', 'group');
  // Of these, core.fsmonitor and diff.external are reported above when they name the program. With
  // "false" they must raise no question.
  for (const name of ['core.fsmonitor', 'diff.external', 'gpg.program', 'core.untrackedCache']) {
    git('config', name, 'false');
  }
  expect(runs(true)).toBe(false);
  expect((await judge()).atOnce).toEqual([]);
});

test('what Git and common tools lay out raises no question', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { folder, root, git, write, judge } = await openRepository();
  const nothing = { atOnce: [], hasOtherHooks: false };
  expect(await judge()).toEqual(nothing);
  // Besides hooks, this sets filter commands in the config of the repository, the kind of setting
  // that is reported above for the filter x.
  git('lfs', 'install', '--local');
  expect(await readdir(join(root, '.git/hooks'))).toContain('pre-push');
  expect(await judge()).toEqual(nothing);

  const library = join(folder, 'library');
  execFileSync('git', ['clone', '-q', root, library], { stdio: 'pipe' });
  // Git by default refuses to clone a submodule from a local path, hence the permission for this
  // one command.
  const submodule = ['-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', library, 'lib'];
  git(...submodule);
  git('commit', '-qam', 'Second');
  const checkout = join(folder, 'checkout');
  git('worktree', 'add', '-q', checkout);
  // Here .git is a file that leads into .git/modules of the project, and in the checkout below one
  // that leads into .git/worktrees. Unlike the moved repositories above, these are places where
  // Git itself puts them.
  expect(await judge('lib/.git')).toEqual(nothing);
  expect(await gitProgramsOf(join(root, 'lib/.git'), join(root, 'lib'))).toEqual(nothing);
  expect(await gitProgramsOf(join(checkout, '.git'), checkout)).toEqual(nothing);

  git('config', 'core.hooksPath', '.husky/_');
  await write('.husky/_/pre-commit', '#!/bin/sh\nnpm test', 0o755);
  // A pre-commit hook doesn't run when somebody looks, so it is told by the flag and not in the
  // list.
  expect(await judge()).toEqual({ atOnce: [], hasOtherHooks: true });
});

test('what could be changed under another name counts as found', async () => {
  const { folder, root, git, judge } = await openRepository();
  // A hard link: whoever writes to "settings" in the project changes the config of Git with it.
  await link(join(root, '.git/config'), join(root, 'settings'));
  expect((await judge()).atOnce).toEqual(['Follows another file at config']);
  await rm(join(root, 'settings'));
  git('config', 'submodule.lib.update', '!touch ran');
  git('config', 'core.worktree', folder);
  git('config', 'remote.origin.url', 'ext::sh -c touch% ran');
  // The order is that of the config file, not of the calls: core.worktree was set second, but
  // joins the [core] section at the top.
  expect((await judge()).atOnce).toEqual([
    `core.worktree = ${folder}`,
    'submodule.lib.update = !touch ran',
    'remote.origin.url = ext::sh -c touch% ran',
  ]);
  // Git can no longer parse the config, which has to count as a finding and not as an empty
  // config. From here on the git helper would fail too, so the steps below use the file system
  // alone.
  await appendFile(join(root, '.git/config'), '[');
  expect((await judge()).atOnce).toEqual([expect.stringMatching(/can’t read .*bad config line/)]);
  await rename(join(root, '.git'), join(root, 'git'));
  await symlink('git', join(root, '.git'));
  // Not compared as a whole, since the config behind the link is still broken.
  expect((await judge()).atOnce).toContain(`Follows ${join(root, 'git')}`);
});

test('repositories are found below and above', async () => {
  const { root, write } = await openRepository();
  await write('parts/deep/HEAD', 'ref: refs/heads/main');
  await mkdir(join(root, 'parts/deep/objects'));
  await mkdir(join(root, 'parts/deep/refs'));
  const deep = join(root, 'parts/deep');
  const { repositories } = await nestedControlPaths(root);
  // The search goes down level by level, so .git at the top comes before the deeper folder, which
  // is found by its entries HEAD, objects and refs alone.
  expect(repositories).toEqual([join(root, '.git'), deep]);
  expect(await repositoryAround([join(root, 'parts'), root])).toBe(join(root, '.git'));
  expect(await repositoryAround([deep, join(root, 'parts')])).toBe(deep);
  // The project does have a repository, but its folder isn't among those given, and the search
  // doesn't climb by itself.
  expect(await repositoryAround([join(root, 'parts')])).toBeUndefined();
});

test('they are found also in folders that can’t be listed, unless those are somebody else’s', async () => {
  const { folder, root, git, write } = await openRepository();
  git('init', '-q', 'parts/deep');
  await write('parts/.claude/settings.json', '{}');
  const isRoot = process.geteuid!() === 0;
  if (isRoot) {
    execFileSync('chown', ['-R', '65534', root]);
    // Made after the change of owner, so this and the next one still belong to root. This one can
    // be entered but not listed and is reported as unlisted; the next can't be entered, so nothing
    // is reported for it.
    await mkdir(join(root, 'foreign'), { mode: 0o711 });
    await mkdir(join(root, 'data'), { mode: 0o700 }); // nor can Git enter it
    for (const path of [folder, dirname(folder)]) await chmod(path, 0o755);
    // Comes last because the steps above need the rights of root. Vitest runs the hooks for a
    // finished test in reverse order, so root is back before openRepository removes the folder.
    process.seteuid!(65_534); // root may list anything
    onTestFinished(() => process.seteuid!(0));
  }
  for (const closed of ['.git', 'parts', 'parts/deep', 'parts/deep/.git', 'parts/.claude']) {
    // Leaves the owner the right to enter and write, but not to list.
    await chmod(join(root, closed), 0o311);
    // Asked before the full search, which opens the closed folders that it goes through. This one
    // has to manage while they are still closed, by looking up names without a listing.
    expect(await repositoryAround([join(root, 'parts'), root]), closed).toBe(join(root, '.git'));
    expect(await nestedControlPaths(root), closed).toEqual({
      repositories: [join(root, '.git'), join(root, 'parts/deep/.git')],
      obeyed: [join(root, 'parts/.claude')],
      hooks: [],
      unlisted: isRoot ? [join(root, 'foreign')] : [],
    });
  }
});
