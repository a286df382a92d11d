// Runs the commands that talk to remotes. A connection can be lost without a word, and Git would wait on it for ever.

import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { RevisionPortError } from '../contract/errors.ts';
import { CommandAbortedError, silence } from './command.ts';
import { connectionFailureOf, remoteRefusalOf } from './refusals.ts';
import type { RemoteSession } from './relay.ts';
import { engineFailure, type GitStore, type RunOptions, type StoreResult } from './store.ts';
import { hostOf } from './transport-values.ts';

export interface RemoteRunOptions extends Omit<RunOptions, 'remote' | 'patience'> {
  readonly remote: RemoteSession;
}

/** Commands that can take longer tell how far they are, as long as something moves. */
const longestSilence = 120_000; // milliseconds

/** Half a million refs. */
const longestAnswer = 64 * 1024 * 1024; // bytes

/** An exit status other than 0 is an answer. */
export async function runAtRemote(
  store: Pick<GitStore, 'run' | 'gitFolder'>,
  args: readonly string[],
  options: RemoteRunOptions,
): Promise<StoreResult> {
  // A large file that goes to a slow disk is copied without a word, and no connection can be lost there.
  const isFolder = options.remote.address.url.startsWith('file:');
  const limits = { patience: longestSilence, maxBuffer: longestAnswer };
  try {
    return await store.run(args, { ...options, ...(!isFolder && limits) });
  } catch (error) {
    if (!isSilence(error)) throw error;
    const { cause } = error;
    const message = 'Backup is taking too long. Qiv will try again.';
    throw new RevisionPortError('REMOTE_UNAVAILABLE', message, { cause });
  } finally {
    const mayTell = options.remote.authorization !== undefined && args.includes('lfs');
    if (mayTell) await removeTellingLogs(join(store.gitFolder, 'lfs', 'logs'));
  }
}

/** Whether a remote was given up since nothing came from it any more. */
export function isSilence(error: unknown): error is RevisionPortError {
  const { cause } = error as RevisionPortError;
  return cause instanceof CommandAbortedError && cause.reason === silence;
}

/** Git LFS notes its failures in the project with all variables that it was given, also the one that signs the person in. */
async function removeTellingLogs(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const text = await readFile(path, 'utf8').catch(() => '');
    if (text.includes('=Authorization: ')) await rm(path, { force: true });
  }
}

/** Returns what the command prints. Its failures tell what is wrong with the remote, or with the way there. */
export async function outputAtRemote(
  store: Pick<GitStore, 'run' | 'gitFolder'>,
  args: readonly string[],
  options: RemoteRunOptions,
): Promise<Buffer> {
  const { exitCode, stdout, stderr } = await runAtRemote(store, args, options);
  if (exitCode === 0) return stdout;
  throw remoteFailureOf(stderr, options.remote);
}

export function remoteFailureOf(
  stderr: string,
  { address }: Pick<RemoteSession, 'address'>,
): RevisionPortError {
  const place = hostOf(address);
  return (
    remoteRefusalOf(stderr, place) ??
    connectionFailureOf(stderr, place) ??
    engineFailure(`Git could not talk to ${place}. ${reasonIn(stderr)}`.trim(), stderr)
  );
}

/** Progress and the server's own words may stand before it. */
function reasonIn(stderr: string): string {
  const line =
    /^(?:error|fatal): (.+)$/m.exec(stderr) ?? /^(?:[a-z ]+: )?(.+)$/m.exec(stderr.trim());
  return line?.[1]?.slice(0, MAX_CHARACTERS) ?? '';
}

const MAX_CHARACTERS = 200; // a sentence in a panel
