/*
 * Kills a process group at work on a repository at a random moment, then opens the history on the
 * same folder and checks what it makes of the remains. The branches are built so that a merge has
 * many files to write and no conflicts. Between kill and reopening, locks and drafts are made to
 * look old, and branch and head are noted as the state to be kept. A second test lays out the
 * remains of a merge by hand instead of waiting for chance to produce them.
 */
import { spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createRepository, type PersonsGit } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

/** Two branches that differ in many files and links, all of which a merge brings together. */
function createBranches() {
  const { folder, git } = createRepository();
  const fill = (from: number, to: number, text: string) => {
    // File 38 goes to parts/3, as 38 % 7 is 3, and has 39 lines. The growing sizes make some
    // writes take longer than others.
    for (let index = from; index < to; index += 1) {
      const part = join(folder, `parts/${index % 7}`);
      mkdirSync(part, { recursive: true });
      writeFileSync(join(part, `${index}.scad`), `${text}\n`.repeat(index + 1));
    }
  };
  const commit = (message: string) => {
    git('add', '--all');
    git('commit', '--quiet', `--message=${message}`);
  };
  fill(0, 80, 'old');
  commit('Parts');
  git('checkout', '--quiet', '-b', 'side');
  fill(0, 40, 'side');
  symlinkSync('parts', join(folder, 'linked'));
  commit('Side');
  git('checkout', '--quiet', 'main');
  // Side changed files 0 to 39 and main changes 40 to 79, so the two merge without conflict.
  fill(40, 80, 'main');
  commit('Main');
  return { folder, git };
}

/** Ends a busy history and all that it has started, at a random moment of what it does. Returns what that was. */
async function killBusyHistory(folder: string, seed: number): Promise<string> {
  const program = join(import.meta.dirname, '../fixtures/busy-history.ts');
  // Detached makes it the leader of its own process group, which the kill below needs to reach its
  // children as well.
  const busy = spawn(process.execPath, [program, folder, `${seed}`], {
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const random = createRandom(seed * 7919);
  // Between 1 and 8 lines of output are read before the kill.
  let steps = 1 + random(8);
  let doing = '';
  let since = performance.now();
  for await (const line of createInterface({ input: busy.stdout })) {
    // If the step before took 40 milliseconds, the wait is 0 to 39, which likely ends within the
    // current step.
    const lastStep = Math.ceil(performance.now() - since); // this one takes as long or so
    [doing, since] = [line, performance.now()];
    steps -= 1;
    if (steps > 0) continue;
    await wait(random(lastStep));
    break;
  }
  // Listening starts before the kill, so the event cannot be missed. It comes once the process has
  // ended and its output is closed.
  const ended = once(busy, 'close');
  // The negative number addresses the whole group, and SIGKILL leaves no process a chance to tidy
  // up.
  process.kill(-busy.pid!, 'SIGKILL');
  await ended;
  return doing;
}

const namesIn = (folder: string) => readdirSync(folder, { recursive: true, encoding: 'utf8' });

/** What was killed may have left locks and drafts, which count as left after some minutes. */
function letTimePass(folder: string): void {
  for (const name of namesIn(folder)) {
    // Sets the times to one second after the start of 1970, older than any age limit in minutes.
    if (/\.(?:lock|tmp)$/.test(name)) utimesSync(join(folder, name), 1, 1);
  }
}

/** Drafts in the repository are no leftovers: whoever writes there later removes them. */
const leftovers = (folder: string) =>
  namesIn(folder).filter((name) => /\.lock$|index\.qiv-|qiv-left|^(?!\.git\/).*\.tmp$/.test(name));

/**
 * Without differences the output is empty and splits into one empty name, which the filter
 * removes.
 */
const changedFiles = (git: PersonsGit, from: string) =>
  git('diff', '--name-only', from, 'HEAD').split('\n').filter(Boolean);

test.each(trialSeeds(1, 2, 3, 4))(
  'whenever all processes end, files are whole and on their branch (%i)',
  async (seed) => {
    const { folder, git } = createBranches();
    const doing = await killBusyHistory(folder, seed);
    letTimePass(folder);
    // Read after the kill and before the history opens, so these are the branch and commit that
    // recovery must keep.
    const [branch, head] = [git('symbolic-ref', 'HEAD'), git('rev-parse', 'HEAD')];

    const revisions = await openHistory(folder, 1_000_000);
    // The test closes the history itself before its last checks. The flag keeps the clean-up from
    // closing it twice, yet lets it close after a failed expectation.
    let isOpen = true;
    onTestFinished(async () => {
      if (isOpen) await revisions.close();
    });
    // There may be nothing to save, so any status but failed will do. The new file further down
    // then requires a real save.
    expect((await revisions.save()).status, doing).not.toBe('failed');
    // Whatever a switch, merge or restore had begun is done or undone. Only the person's edits are new.
    expect(
      changedFiles(git, head).filter((path) => !path.startsWith('edits/')),
      doing,
    ).toEqual([]);
    writeFileSync(join(folder, 'next.scad'), 'cube(1);');
    expect(await revisions.save(), doing).toMatchObject({ status: 'saved' });
    expect(git('symbolic-ref', 'HEAD')).toBe(branch);
    expect(git('show', 'HEAD:next.scad')).toBe('cube(1);');
    await revisions.close();
    isOpen = false;
    // Checked after closing, when the index, the files and the commit have to agree.
    expect(git('status', '--porcelain'), doing).toBe('');
    expect(git('fsck', '--strict', '--no-dangling'), doing).toBe('');
    expect(leftovers(folder), doing).toEqual([]);
  },
);

test('what a killed merge has left beside the files goes with the next start', async () => {
  const { folder, git } = createBranches();
  const [branch, before, target] = ['main', git('rev-parse', 'main'), git('rev-parse', 'side')];
  // Head equals before: the branch has not moved to the target yet.
  const record = { branch, head: before, before, target };
  mkdirSync(join(folder, '.git/qiv/replacing'), { recursive: true });
  writeFileSync(join(folder, '.git/qiv/replacing/live.json'), JSON.stringify(record));
  // The process has ended when this returns, so its number in the draft's name belongs to no
  // running writer.
  const { pid } = spawnSync('true');
  const left = join(folder, `parts/3/.3.scad.${pid}.${randomUUID()}.tmp`);
  writeFileSync(left, 'side');
  letTimePass(folder);
  const revisions = await openHistory(folder, 1_000_000);
  await revisions.save();
  await revisions.close();
  expect(existsSync(left)).toBe(false);
  expect(git('status', '--porcelain')).toBe('');
});
