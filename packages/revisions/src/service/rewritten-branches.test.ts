/*
 * Moves main on one side of a shared backup and checks that the other side never follows without
 * an answer. openTwo gives two projects that are connected to the same backup. The tests change
 * main with plain Git commands or swap the backup's folder, send a retry so that syncing looks
 * again, and poll until the question shows in the status. They then answer with settleRewrite, and
 * meet brings both projects and the backup to the same commits.
 */
import { cpSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { gitIn, projectFolder, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

type Project = Awaited<ReturnType<typeof openWorkedProject>>;

/**
 * Nothing here waits for the sync to end, so the tests poll the status afterwards.
 */
const look = ({ revisions }: Project) => revisions.send({ type: 'sync', event: { type: 'retry' } });
const question = ({ revisions }: Project) => revisions.status.sync.rewritten;
/**
 * With the hashes in it, two equal logs mean the very same commits, and not just the same
 * messages.
 */
const logOf = (git: Project['git']) => git('log', '--format=%H %s', 'main');

/** Commands of Git, over and over, would hold up the projects, which work in this process. */
const headOf = (folder: string, gitFolder = '.') =>
  readFileSync(join(folder, gitFolder, 'refs/heads/main'), 'utf8').trim();

/** Two computers with one backup, which has three saves of theirs. */
async function openTwo() {
  const backup = temporaryFolder();
  const host = join(backup, 'project.git');
  const connect = async (project: Project) => {
    const event = { type: 'connect', kind: 'folder', url: backup } as const;
    project.revisions.send({ type: 'remote', event });
    await eventually(() => expect(project.revisions.status.sync.state).toBe('backedUp'));
    return project;
  };
  const one = await connect(await openWorkedProject(undefined, { 'a.md': '0\n' }));
  for (const text of ['1\n', '2\n', '3\n']) {
    one.write('a.md', text);
    await one.save();
  }
  const copy = projectFolder();
  // The clone has to find the third save. Until the backup's main has arrived there, the
  // comparison fails and is tried again.
  await eventually(() => expect(headOf(host)).toBe(headOf(one.folder, '.git')));
  gitIn(backup)('clone', '--quiet', host, copy);
  const other = await connect(await openWorkedProject(copy));
  /** Waits until both and the backup have the same. */
  const meet = async () => {
    for (const project of [one, other]) {
      await eventually(() => {
        const { state } = project.revisions.status.sync;
        const isThere = headOf(project.folder, '.git') === headOf(host);
        const isAtRest = state === 'backedUp' || state === 'failed';
        // A retry goes out only at rest: after a failure, or when the project counts as backed up
        // while its head differs from the backup's. It has to come before the comparison below,
        // which throws and so ends this try.
        if (isAtRest && !(isThere && state === 'backedUp')) look(project);
        expect([state, isThere]).toEqual(['backedUp', true]);
      });
      expect(project.git('status', '--porcelain')).toBe('');
      expect(logOf(project.git)).toBe(logOf(gitIn(host)));
    }
  };
  return { one, other, host, meet };
}

test('what the person takes out with Git goes everywhere once they say so', async () => {
  const { one, other, host, meet } = await openTwo();
  const { git } = one;
  const commit = (...args: readonly string[]) => git('commit', '--quiet', ...args);
  // Each change starts from what the one before has left. With the saves 1, 2 and 3 on top of 0,
  // the first replaces 3 by Mine, so one commit is missing. The second folds 2 and Mine into Both,
  // so two are missing and the text stays 3. The third drops Both and 1, which leaves the text 0.
  const changes = [
    [() => commit('--amend', '--message=Mine'), 1, '3\n'],
    [
      () => {
        git('reset', '--quiet', '--soft', 'HEAD~2');
        commit('--message=Both');
      },
      2,
      '3\n',
    ],
    [() => git('reset', '--quiet', '--hard', 'HEAD~2'), 2, '0\n'],
  ] as const;
  for (const [change, revisions, text] of changes) {
    const before = logOf(git);
    change();
    const after = logOf(git);
    look(one);
    const asked = { branch: 'main', missing: 'here', revisions };
    await eventually(() => expect(question(one)).toEqual(asked));
    // Until there is an answer, neither side moves: the project keeps its new history, and the
    // backup its old one.
    expect([logOf(git), logOf(gitIn(host))]).toEqual([after, before]);
    await one.ask({ type: 'settleRewrite', branch: 'main', keep: 'here' });
    await meet();
    expect([logOf(git), other.read('a.md')]).toEqual([after, text]);
    expect([question(one), question(other)]).toEqual([undefined, undefined]);
  }
});

test('what was taken back with Git comes again where the backup is to count', async () => {
  const { one, host, meet } = await openTwo();
  const before = logOf(one.git);
  one.git('reset', '--quiet', '--hard', 'HEAD~2');
  look(one);
  await eventually(() => expect(question(one)).toBeDefined());
  await one.ask({ type: 'settleRewrite', branch: 'main', keep: 'backup' });
  await eventually(() => expect(one.read('a.md')).toBe('3\n'));
  await meet();
  // The hashes are the same as before the reset, so the old commits themselves are back, and not
  // new ones with the same text.
  expect(logOf(one.git)).toBe(before);

  // Some hosts let nobody take anything out.
  gitIn(host)('config', 'receive.denyNonFastForwards', 'true');
  // The host now refuses a main that lacks commits it has, so the answer “here” can't be carried
  // out and has to end as a failure that people can read.
  one.git('reset', '--quiet', '--hard', 'HEAD~1');
  look(one);
  await eventually(() => expect(question(one)).toBeDefined());
  await one.ask({ type: 'settleRewrite', branch: 'main', keep: 'here' });
  const error = expect.stringContaining('lets nobody take anything out of main');
  await eventually(() =>
    expect(one.revisions.status.sync).toMatchObject({ reason: 'access', error }),
  );
});

test('a host that was put back to an older copy gets everything again, and nobody loses it', async () => {
  const { one, other, host, meet } = await openTwo();
  const older = join(temporaryFolder(), 'older.git');
  cpSync(host, older, { recursive: true });
  for (const text of ['4\n', '5\n']) {
    one.write('a.md', text);
    await one.save();
  }
  // Both projects need the saves 4 and 5 before the backup loses them, or they wouldn't both miss
  // two revisions there.
  await meet();
  const before = logOf(one.git);
  // Copying over the folder would leave newer objects in it, so it goes first.
  rmSync(host, { recursive: true });
  cpSync(older, host, { recursive: true });
  for (const project of [one, other]) {
    look(project);
    const missing = { branch: 'main', missing: 'there', revisions: 2 };
    await eventually(() => expect(question(project)).toEqual(missing));
  }
  // One answer is enough. The first project is never answered, and its question has to go away
  // once the backup has everything again.
  await other.ask({ type: 'settleRewrite', branch: 'main', keep: 'here' });
  look(one);
  await meet();
  expect([logOf(one.git), one.read('a.md')]).toEqual([before, '5\n']);
  // Another look must not bring the question back.
  look(one);
  await eventually(() => expect(one.revisions.status.sync.state).toBe('backedUp'));
  expect(question(one)).toBeUndefined();
});
