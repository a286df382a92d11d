import { messageOf } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { CommandAbortedError } from '../git/command.ts';
import { objectAtHostOnly } from '../git/object-answers.ts';

export interface EngineFailure {
  readonly code: string;
  readonly message: string;
  /** What Git printed. */
  readonly detail?: string;
}

/** Returns the same port, whose failures are also reported. */
export function withFailureReports(
  port: RevisionPort,
  report: (failure: EngineFailure) => void,
  /** Fails with what is missing, if that is why Git can't be started. */
  assertReady: () => Promise<void> = async () => undefined,
): RevisionPort {
  const observed = Object.entries(port).map(([name, operation]) => [
    name,
    async (...parameters: readonly unknown[]) => {
      try {
        return await (operation as (...parameters: readonly unknown[]) => unknown)(...parameters);
      } catch (error) {
        const failure = engineFailureOf(error);
        if (failure) report(failure);
        const isMissing = /ENOENT|in no folder of PATH/.test(failure?.detail ?? ''); // and not too busy
        if (failure?.code === 'ENGINE_UNAVAILABLE' && isMissing) await assertReady();
        if (failure && isAtHostOnly.test(failure.detail ?? '')) {
          throw objectAtHostOnly(error);
        }
        throw error;
      }
    },
  ]);
  return Object.fromEntries(observed) as RevisionPort;
}

const isAtHostOnly = /lazy fetching disabled|from promisor remote/;

function engineFailureOf(error: unknown): EngineFailure | undefined {
  if (!(error instanceof RevisionPortError)) return undefined;
  const { code, message, cause } = error;
  // Whoever closes a project stops what is under way.
  if (cause instanceof CommandAbortedError && cause.cause !== undefined) return undefined;
  const detail = cause === undefined ? '' : messageOf(cause).trim();
  return { code, message, ...(detail !== '' && { detail }) };
}
