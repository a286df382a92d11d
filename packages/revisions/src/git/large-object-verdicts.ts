// What Git LFS says when a remote didn't give the objects that it was asked for.

import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionRemote } from '../contract/port.ts';
import { lacksGitLfs, remoteRefusalOf, takesNoLargeFiles } from './refusals.ts';
import { engineFailure, type StoreResult } from './store.ts';
import { hostOf } from './transport-values.ts';

/** What came of asking one remote. It "lacks" objects when nothing else was wrong with any, and may have "none" at all. */
export type Verdict = 'done' | 'lacks' | 'none' | RevisionPortError;

export function transferVerdict(
  { stderr }: Pick<StoreResult, 'stderr'>,
  asked: ReadonlySet<string>,
  remote: RevisionRemote,
): Verdict {
  const said = stderr
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !chatter.test(line));
  const isAbsent = (line: string) => absent.some((form) => asked.has(form.exec(line)?.[1] ?? ''));
  if (said.length > 0 && said.every(isAbsent)) return 'lacks';
  if (said.some((line) => foreign.test(line))) return foreignBytes();
  if (lacksGitLfs(stderr)) {
    const message = 'This project’s large files need Git LFS, which is not on this computer.';
    return new RevisionPortError('ENGINE_UNAVAILABLE', message);
  }
  const refusal = remoteRefusalOf(stderr, hostOf(remote));
  if (refusal?.code === 'REMOTE_NOT_FOUND' && remote.provider === 'github') {
    const message =
      'GitHub did not find this repository for the connected account. Reconnect it in Qiv.';
    return new RevisionPortError('REMOTE_REAUTHORIZATION_REQUIRED', message, { cause: refusal });
  }
  if (takesNoLargeFiles(stderr)) return 'none';
  const message = 'The remote could not supply this project’s large objects.';
  return refusal ?? engineFailure(message, stderr);
}

/** Whether a remote that was asked for many objects told nothing of any. It would say the same for each by itself. */
export function isUnanswered({ stderr }: Pick<StoreResult, 'stderr'>): boolean {
  return /^(?:batch response: |EOF$)/m.test(stderr); // a server, and a folder
}

/** What Git LFS prints beside the reason. */
const chatter =
  /^(?:Downloading |Errors logged to |Use `git lfs logs last`|fetch: Fetching reference |error: failed to fetch some objects)/;

const absent = [
  /\[0\] remote missing object ([0-9a-f]{64})$/, // a folder
  /\[([0-9a-f]{64})\] Object does not exist[^[]*: \[404\]/, // a server
];

const foreign = /expected OID \w+, got |has an invalid hash \w+, expected /; // a server, and a folder

export function foreignBytes(): RevisionPortError {
  const message = 'A large object arrived with bytes that are not its own.';
  return new RevisionPortError('ENGINE_FAILED', message);
}
