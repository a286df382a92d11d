/*
 * Runs real Git commands in a folder while the same folder is open as a project, and checks that
 * both sides end up with the right commits. `openBesideTerminal` starts with one commit, "By
 * hand", and returns only once the live status is `clean`, so an edit in a test is the first thing
 * to save. Saving happens in the background, so results are polled rather than read once.
 */
import { execFile } from 'node:child_process';
import { chmodSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository, personsEnvironment } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

/** A project on "main" that is open in Qiv, and a terminal in its folder. */
async function openBesideTerminal(quietMilliseconds?: number) {
  const { folder, git } = createRepository();
  const write = (text: string) => writeFileSync(join(folder, 'model.scad'), text);
  write('cube(1);');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  const revisions = await openHistory(folder, quietMilliseconds);
  onTestFinished(() => revisions.close());
  await expect.poll(() => revisions.live?.status).toBe('clean');
  return { folder, git, write, revisions, titles: () => git('log', '--format=%s').split('\n') };
}

// `before` is what must remain under the new commit: an amend replaces "By hand", while a new
// commit keeps it.
test.each([
  { options: ['--amend'], before: [] },
  { options: ['--all', '--allow-empty'], before: ['By hand'] },
])(
  'a commit ($options) gets its own words, and what is edited meanwhile is saved after it',
  async ({ options, before }) => {
    const { folder, git, write, revisions, titles } = await openBesideTerminal();
    // This script stands in for a person at the editor. It rewrites the first line of the message,
    // then touches the file every 0.05 seconds until `.git/done` exists, so the test decides when
    // the commit ends.
    const editor = join(folder, '.git/editor');
    // People save the draft of a longer message, too.
    const lines = [
      'sed -i "1s/.*/Wider plate/" "$1"',
      'until [ -e .git/done ]; do touch "$1"; sleep 0.05; done',
    ];
    writeFileSync(editor, ['#!/bin/sh', ...lines].join('\n'));
    chmodSync(editor, 0o755);
    const env = { ...personsEnvironment, GIT_EDITOR: editor };
    const committed = promisify(execFile)('git', ['commit', ...options], { cwd: folder, env });
    await expect.poll(() => revisions.port.commitAskedAt()).toBeGreaterThan(0);
    // The spy goes in after the commit is known, so it counts only later looks. More than two of
    // them show that the edit is being held back, even if the status never says `waiting`.
    const looks = vi.spyOn(revisions.port, 'commitAskedAt');
    write('cube(2);');
    // "git commit --all" keeps the index locked, which also holds a save that has begun.
    const isWaiting = () => revisions.live?.status === 'waiting' || looks.mock.calls.length > 2;
    await expect.poll(isWaiting).toBe(true);
    expect(titles()).toEqual(['By hand']);
    writeFileSync(join(folder, '.git/done'), '');
    await committed;
    await expect.poll(() => git('show', 'HEAD:model.scad')).toBe('cube(2);');
    // The newest title belongs to the save of `cube(2);`, so the comparison starts at the second.
    expect(titles().slice(1)).toEqual(['Wider plate', ...before]);
  },
);

test('nothing waits for a commit that was given up, once somebody goes on', async () => {
  const { folder, git, write } = await openBesideTerminal();
  // The command `false` fails as an editor, so Git gives up the commit but leaves its message file
  // behind.
  expect(() => git('-c', 'core.editor=false', 'commit', '--amend')).toThrow();
  const message = join(folder, '.git/COMMIT_EDITMSG');
  const now = Date.now() / 1000;
  // The message is 30 seconds newer than the last entry in the log of HEAD, like that of an open
  // commit, but older than the edit that follows.
  utimesSync(join(folder, '.git/logs/HEAD'), now - 60, now - 60);
  utimesSync(message, now - 30, now - 30);
  write('cube(2);');
  await expect.poll(() => git('show', 'HEAD:model.scad')).toBe('cube(2);');
});

test('where Git can’t tell of a commit, what is edited is saved all the same', async () => {
  const { git, write, revisions } = await openBesideTerminal();
  vi.spyOn(revisions.port, 'commitAskedAt').mockRejectedValue(new Error('Git stopped.'));
  write('cube(2);');
  await expect.poll(() => git('show', 'HEAD:model.scad')).toBe('cube(2);');
});

test('what Git does without changing a file is seen: another branch, other words, one commit of two', async () => {
  const { git, write, revisions, titles } = await openBesideTerminal();
  const isSeen = (branch: string) =>
    expect
      .poll(() => [
        revisions.status.line?.name,
        revisions.live?.branch,
        revisions.live?.headRevisionId,
      ])
      .toEqual([branch, branch, git('rev-parse', 'HEAD')]);
  git('switch', '--quiet', '--create', 'lid');
  await isSeen('lid');
  git('commit', '--quiet', '--amend', '--message=Other words');
  await isSeen('lid');
  write('cube(2);');
  await expect.poll(() => titles().length).toBe(2);
  await isSeen('lid'); // the index is written after the branch has moved
  // The soft reset moves `lid` back to `main` but keeps the index, so the next commit holds both
  // earlier ones in one.
  git('reset', '--quiet', '--soft', 'main');
  git('commit', '--quiet', '--message=Both');
  await isSeen('lid');
  git('switch', '--quiet', 'main');
  await isSeen('main');
});
