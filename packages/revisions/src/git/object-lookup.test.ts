/*
 * Asks real repositories for objects through a small shell script that stands in for Git, writes
 * down the process id of each cat-file and then becomes Git. The tests read these notes to count
 * the starts, and send signals to the ids to stop a Git, kill it or see whether it still runs.
 * Each call of openStore makes a store of its own, and since a lasting Git is kept per store, no
 * test meets the Git of another.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { createRepository, temporaryFolder } from '../fixtures/git-folder.ts';
import { lookUpObjects } from './object-lookup.ts';
import { openGitStore } from './store.ts';

/** A repository with a text, and a Git that notes the id of each process of its own that looks objects up. */
function openStore(before = '') {
  const { folder, git } = createRepository();
  const ids = join(temporaryFolder(), 'ids');
  const gitExecutable = join(temporaryFolder(), 'git');
  // The shell keeps its process id through exec, so the noted $$ is the id of Git itself. What
  // stands in "before" runs ahead of the note: a start that exits there leaves no line.
  const script = `case "$*" in *cat-file*) ${before} echo $$ "$*" >> ${ids} ;; esac; exec git "$@"`;
  writeFileSync(gitExecutable, `#!/bin/sh\n${script}\n`);
  chmodSync(gitExecutable, 0o755);
  const add = (text: string) => {
    writeFileSync(join(folder, 'file'), text);
    return git('hash-object', '-w', 'file').trim();
  };
  const store = openGitStore({ repositoryPath: folder, gitExecutable });
  const lookUp = async (...wanted: readonly string[]) => {
    const found = await lookUpObjects(store, 'contents', wanted);
    return found.map((one) => one && Buffer.from(one.content).toString());
  };
  const started = () => readFileSync(ids, 'utf8').trimEnd().split('\n');
  return { folder, git, gitExecutable, add, store, lookUp, started };
}

/**
 * parseInt stops at the space behind the id. An empty file gives NaN, which is not greater than 0.
 */
const lastIdOf = (started: readonly string[]) => Number.parseInt(started.at(-1)!, 10);

const hasEnded = (id: number) => {
  try {
    // Signal 0 is not delivered and just checks that the process exists. Where it doesn't, kill
    // throws.
    return !process.kill(id, 0);
  } catch {
    return true;
  }
};

const none = '0'.repeat(40);

test('one Git answers many, also about what was written since it started, and ends soon', async () => {
  const { add, store, lookUp, started } = openStore();
  const [first, empty] = [add('a\nb\n'), add('')];
  const size = { id: first, type: 'blob', size: 4, content: new Uint8Array() };
  // All three share one Git, which answers in the order of the questions. The newlines within
  // "a\nb\n" show that contents are cut by their size of 4, not by lines.
  expect(
    await Promise.all([
      lookUp(first, none, empty),
      lookUpObjects(store, 'info', [none, first]),
      lookUp(first),
    ]),
  ).toEqual([['a\nb\n', undefined, ''], [undefined, size], ['a\nb\n']]);
  expect(started()).toHaveLength(1);
  // A loose object leaves the pack folder as it was, so the Git that runs already is asked and has
  // to find it.
  expect(await lookUp(add('later'))).toEqual(['later']);
  await eventually(() => expect(hasEnded(lastIdOf(started()))).toBe(true));
  expect(await lookUp(first)).toEqual(['a\nb\n']);
});

test('nobody is left waiting by a Git that is killed, or too old to stay', async () => {
  const killed = openStore();
  const id = killed.add('x');
  await killed.lookUp(id);
  const process = lastIdOf(killed.started());
  // A stopped Git can't answer, so the lookup is still unsettled when the kill comes. It must then
  // get its answers from another process.
  globalThis.process.kill(process, 'SIGSTOP');
  const waiting = killed.lookUp(id, none);
  await new Promise(setImmediate);
  globalThis.process.kill(process, 'SIGKILL');
  expect(await waiting).toEqual(['x', undefined]);
  expect(await killed.lookUp(id)).toEqual(['x']);

  // 129 is the status by which keepGit learns that its Git is too old. Plain "--batch" doesn't
  // match the pattern, so askAlone still gets through.
  const old = openStore('case "$*" in *--batch-command*) exit 129 ;; esac;');
  const other = old.add('y');
  expect([await old.lookUp(other), await old.lookUp(other)]).toEqual([['y'], ['y']]);
});

test('what is gone from the store is no longer found', async () => {
  const { folder, git, add, lookUp } = openStore();
  const id = add('x');
  git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '--quiet', '--allow-empty', '-m', 'x');
  // The ref brings the blob into the pack. Without it, the second repack drops the blob along with
  // the old pack.
  git('update-ref', 'refs/kept/x', id);
  git('repack', '-adq');
  git('prune-packed');
  expect(await lookUp(id)).toEqual(['x']);
  git('update-ref', '-d', 'refs/kept/x');
  git('repack', '-adq');
  // The Git from before still reads the deleted pack and would answer "x". The changed state of
  // the store has to bring a new one.
  expect(await lookUp(id)).toEqual([undefined]);

  // Somebody may put another project in the place of this one.
  const other = openStore();
  const [theirs, moved] = [other.add('y'), add('z')];
  expect(await lookUp(moved)).toEqual(['z']);
  renameSync(folder, join(temporaryFolder(), 'moved'));
  renameSync(other.folder, folder);
  expect(await lookUp(moved, theirs)).toEqual([undefined, 'y']);
});

test('it ends with the process that asks', async () => {
  const { folder, gitExecutable, add, started } = openStore();
  const urlOf = (name: string) => JSON.stringify(new URL(name, import.meta.url));
  // Asking every 10 milliseconds keeps Git from ever being idle for long enough to end by itself.
  // What ends it here is that its input closes with the host, which SIGKILL leaves no time to tidy
  // up.
  const script = `
    const { lookUpObjects } = await import(${urlOf('object-lookup.ts')});
    const { openGitStore } = await import(${urlOf('store.ts')});
    const store = openGitStore(${JSON.stringify({ repositoryPath: folder, gitExecutable })});
    const ask = () => lookUpObjects(store, 'info', [${JSON.stringify(add('x'))}]);
    setInterval(ask, 10);`;
  const host = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: 'inherit',
  });
  onTestFinished(() => void host.kill('SIGKILL'));
  const id = await eventually(() => {
    const last = lastIdOf(started());
    expect(last).toBeGreaterThan(0); // the shell makes the file before it writes
    return last;
  });
  host.kill('SIGKILL');
  await once(host, 'exit');
  await eventually(() => expect(hasEnded(id)).toBe(true));
});
