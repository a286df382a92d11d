/*
 * Runs real shell scripts and Node processes to compare programs spawned by this process with
 * those spawned through the small one, and to see which processes outlive a kill. Scripts that
 * stay write process ids into their own folder. A test waits for these before it signals anything,
 * as they prove that the script has begun, and then checks by id who is still there.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { startProgram, type Program } from './started-program.ts';
import { openStarter } from './starter.ts';

/**
 * The mode has to be set because a newly written file is not executable, and it is spawned
 * directly by its path. A second call for the same folder replaces the script.
 */
function programIn(folder: string, script: string): Program {
  const file = join(folder, 'program');
  writeFileSync(file, `#!/bin/sh\n${script}\n`);
  chmodSync(file, 0o755);
  return { file, args: [], cwd: folder, env: { PATH: process.env['PATH'] }, input: [] };
}

/** Writes its own id and that of the process that has started it, and runs until its folder is gone. */
const tellAndStay = 'echo $$ $PPID > part; mv part ids; while [ -e program ]; do sleep 0.1; done';

/**
 * The script renames its finished file to this name, so once it exists it holds both numbers. "812
 * 790" and a line break give program 812 and starter 790, since Number ignores the break.
 */
async function idsIn(
  folder: string,
): Promise<{ readonly program: number; readonly starter: number }> {
  const path = join(folder, 'ids');
  await eventually(() => expect(existsSync(path)).toBe(true));
  const [program = 0, starter = 0] = readFileSync(path, 'utf8').split(' ').map(Number);
  return { program, starter };
}

/**
 * Signal 0 delivers nothing and only checks that the process exists; kill throws when it does not.
 */
function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

/**
 * Polls, because a signal is sent before its target is gone.
 */
const end = (pid: number) => eventually(() => expect(isRunning(pid)).toBe(false));

/** Starts programs, from here or from the small process. */
async function starts(from: 'here' | 'there') {
  const starter = openStarter();
  await starter.ready;
  const start = from === 'here' ? startProgram : starter.start;
  return (program: Program) => {
    const [stdout, stderr]: Buffer[][] = [[], []];
    const { ended, stop } = start(program, {
      onOutput: (piece) => stdout!.push(piece),
      onError: (piece) => stderr!.push(piece),
    });
    // Output comes in many pieces from here and in one from there, so only the joined bytes can be
    // compared.
    const told = ended.then((exitCode) => ({
      exitCode,
      stdout: Buffer.concat(stdout!),
      stderr: Buffer.concat(stderr!).toString(),
    }));
    return { ended: told, stop };
  };
}

test.each(['here', 'there'] as const)('programs that are started %s behave alike', async (from) => {
  const start = await starts(from);
  const folder = temporaryFolder();
  const program = programIn(folder, 'cat; echo "$1:$SECRET:$OTHER" >&2; exit 3');
  // 255 and 128 are not valid UTF-8 here, so these bytes would change if they passed through a
  // string on the way.
  const bytes = Buffer.from([0, 255, 10, 128]);
  const [first, second] = [
    start({ ...program, args: ['a'], env: { SECRET: 'x' }, input: [bytes, 'ü'] }),
    start({ ...program, args: ['b'], env: { OTHER: 'y' } }),
  ];
  const stdout = Buffer.concat([bytes, Buffer.from('ü')]);
  // The empty last field shows that the second program's environment did not leak into this one,
  // though both were started together.
  expect(await first.ended).toEqual({ exitCode: 3, stdout, stderr: 'a:x:\n' });
  expect(await second.ended).toEqual({ exitCode: 3, stdout: Buffer.alloc(0), stderr: 'b::y\n' });

  const missing = join(folder, 'missing');
  // From there, the error is rebuilt out of a message and its fields, and must still carry the
  // code and path.
  await expect(start({ ...program, file: missing }).ended).rejects.toMatchObject({
    message: `spawn ${missing} ENOENT`,
    code: 'ENOENT',
    path: missing,
  });

  const staying = start(programIn(folder, tellAndStay));
  await idsIn(folder);
  staying.stop();
  expect(await staying.ended).toMatchObject({ exitCode: null });
});

test('when the small process is killed, its programs end too', async () => {
  const start = await starts('there');
  const folder = temporaryFolder();
  const { ended } = start(programIn(folder, tellAndStay));
  const { program, starter } = await idsIn(folder);
  await start(programIn(temporaryFolder(), 'exit')).ended; // by then it has told the id of the first one
  // Only a program whose id has arrived can be ended from here. Without it, the result would still
  // be null, but the script would run on.
  process.kill(starter, 'SIGKILL');
  expect(await ended).toMatchObject({ exitCode: null });
  await end(program);
});

test('when a process is killed, the small one that it uses ends, also while a program runs', async () => {
  const folder = temporaryFolder();
  const program = programIn(folder, tellAndStay);
  const ofReader = temporaryFolder();
  const reader = { ...programIn(ofReader, tellAndStay), endsWithHost: true };
  const script = `
    setInterval(() => undefined, 1000); // an idle starter keeps no process alive
    const { openStarter } = await import(${JSON.stringify(new URL('starter.ts', import.meta.url))});
    const starter = openStarter();
    await starter.ready;
    starter.start(${JSON.stringify(program)}, {});
    starter.start(${JSON.stringify(reader)}, {});`;
  const host = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: 'inherit',
  });
  // The interval would keep the host alive for good if an expectation failed before the kill
  // below.
  onTestFinished(() => void host.kill('SIGKILL'));
  const { starter, program: writing } = await idsIn(folder);
  const { program: reading } = await idsIn(ofReader);
  process.kill(starter, 'SIGINT'); // as a terminal does to all
  expect(isRunning(starter)).toBe(true);
  host.kill('SIGKILL');
  await once(host, 'exit');
  await end(starter);
  // The starter exits once its channel closes, and on exit it kills just the programs marked
  // endsWithHost.
  await end(reading);
  // The unmarked one may finish its work; its loop ends when its folder is removed.
  expect(isRunning(writing)).toBe(true);
});

test('a process with too many open files hears that no program starts, and goes on', () => {
  const script = `
    const { openSync } = await import('node:fs');
    const { startProgram } = await import(${JSON.stringify(new URL('started-program.ts', import.meta.url))});
    const program = { file: '/bin/sh', args: [], cwd: '.', env: {}, input: [] };
    try {
      for (;;) openSync('.', 'r');
    } catch {
      const { ended } = startProgram(program, {});
      await ended.then(() => (process.exitCode = 1), () => undefined);
    }`;
  // The shell takes the path of Node as $0 and the script as $1. Because of exec, the status is
  // that of Node: 0 if the start was rejected, 1 if it seemed to succeed.
  const limited = 'ulimit -n 200 && exec "$0" --input-type=module --eval "$1"';
  const { status } = spawnSync('sh', ['-c', limited, process.execPath, script]);
  expect(status).toBe(0);
});
