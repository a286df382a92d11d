// The sandbox helper as a program: started for one launch, or to answer one question.

import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';
import { createOutputTail } from '@zorlen/contained-processes';
import { after, messageOf } from '@zorlen/core';
import type { WindowsEnvironment } from '../grant/executables.ts';
import { helperEnvironment } from './environment.ts';

export type HelperProcess = ChildProcessWithoutNullStreams;

/** Starts the helper with these arguments. */
export type SpawnHelper = (words: readonly string[]) => HelperProcess;

export function helperSpawner(helperPath: string, environment: WindowsEnvironment): SpawnHelper {
  const env = helperEnvironment(environment);
  return (words) => spawn(helperPath, words, { env, stdio: 'pipe', windowsHide: true });
}

/** Ends the helper at once, also when one of its own processes still holds its outputs. */
export function killHelper(helper: HelperProcess): void {
  helper.kill('SIGKILL');
  helper.stdout.destroy();
  helper.stderr.destroy();
}

export function exitOf(code: number | null, signal: NodeJS.Signals | null): string {
  return signal === null
    ? `the helper ended with exit code ${code}`
    : `the helper was ended by ${signal}`;
}

export type HelperAnswer =
  | { readonly status: 'not-started'; readonly message: string }
  | {
      readonly status: 'ended';
      /** Nothing after a signal, or when the time was over. */
      readonly exitCode: number | undefined;
      /** How it ended, in words. */
      readonly ended: string;
      readonly output: string;
      readonly errors: string;
    };

const outputCharacters = 65_536;
const errorCharacters = 512;

/** Has the helper do one thing and end. Never fails. */
export function askHelper(
  spawnHelper: SpawnHelper,
  words: readonly string[],
  milliseconds: number,
): Promise<HelperAnswer> {
  const { promise, resolve } = Promise.withResolvers<HelperAnswer>();
  const fail = (error: unknown) => resolve({ status: 'not-started', message: messageOf(error) });
  let helper: HelperProcess;
  try {
    helper = spawnHelper(words);
  } catch (error) {
    fail(error);
    return promise;
  }
  helper.stdin.on('error', () => undefined); // it needn't read
  helper.stdin.end();
  let output = '';
  const decoder = new StringDecoder('utf8');
  helper.stdout.on('data', (chunk: Buffer) => {
    if (output.length < outputCharacters) output += decoder.write(chunk);
  });
  const errors = createOutputTail(errorCharacters);
  helper.stderr.on('data', errors.push);
  let isLate = false;
  const callOff = after(milliseconds, () => {
    isLate = true;
    killHelper(helper);
  });
  helper.once('error', (error) => {
    callOff();
    fail(error);
  });
  helper.once('close', (code, signal) => {
    callOff();
    resolve({
      status: 'ended',
      exitCode: isLate ? undefined : (code ?? undefined),
      ended: isLate
        ? `the helper did not answer within ${milliseconds / 1000} s`
        : exitOf(code, signal),
      output: output.slice(0, outputCharacters),
      errors: errors.end().trim(),
    });
  });
  return promise;
}
