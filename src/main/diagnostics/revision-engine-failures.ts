import { isPlainRecord } from '@zorlen/core';
import type { DesktopSignal } from './error-reporting.ts';
import { scrubFailureText } from './private-text.ts';

const REPEAT_MILLISECONDS = 600_000;

/**
 * Reports what the services host tells of its revision engine, the same failure once in ten minutes.
 * The answer tells whether the frame was one of these.
 */
export function createRevisionEngineFailureReport(
  report: (signal: DesktopSignal) => void,
): (frame: unknown, now?: number) => boolean {
  const revisionEngineFailuresSent = new Map<string, number>(); // times by message

  return function reportRevisionEngineFailure(frame, now = Date.now()) {
    if (!isPlainRecord(frame) || frame['type'] !== 'revision-engine-failed') return false;
    const signal = revisionEngineFailureSignal(frame);
    if (!signal) return true;
    const isRecent = (sent: number) => now - sent < REPEAT_MILLISECONDS;
    if (isRecent(revisionEngineFailuresSent.get(signal.message) ?? -Infinity)) return true;
    for (const [message, sent] of revisionEngineFailuresSent) {
      if (!isRecent(sent)) revisionEngineFailuresSent.delete(message);
    }
    revisionEngineFailuresSent.set(signal.message, now);
    report(signal);
    return true;
  };
}

function revisionEngineFailureSignal(frame: unknown): DesktopSignal | undefined {
  if (!isPlainRecord(frame) || frame['type'] !== 'revision-engine-failed') return undefined;
  const { code, message, detail } = frame;
  if (typeof code !== 'string' || !revisionEngineCodes.has(code)) return undefined;
  const subcommand = gitSubcommandOf(message);
  const gitError = redactGitErrorLine(detail);
  return {
    message: `Revision engine ${code} (git ${subcommand})${gitError && `: ${gitError}`}`,
    level: 'error',
    fingerprint: ['desktop-revision-engine-failed', code, subcommand],
    tags: { error_code: code, git_subcommand: subcommand },
    contexts: {
      revision_engine: { code, subcommand, ...(gitError && { git_error: gitError }) },
    },
  };
}

/** Failures of the engine and its store. What a remote or the person's own state refuses is none. */
const revisionEngineCodes: ReadonlySet<string> = new Set([
  'ENGINE_UNAVAILABLE',
  'ENGINE_FAILED',
  'INVALID_REPOSITORY',
  'UNKNOWN_REVISION',
  'MISSING_LARGE_OBJECT',
]);

/** The engine names it: "Native Git failed rev-parse." or "Native Git stopped fetch: <why>." */
function gitSubcommandOf(message: unknown): string {
  const named = /^Native Git (?:failed|stopped|could not start) ([a-z][a-z-]*)[.:]/;
  return named.exec(String(message))?.[1] ?? 'unknown';
}

function redactGitErrorLine(detail: unknown): string {
  const line = typeof detail === 'string' ? /^(?:fatal|error): .+/im.exec(detail)?.[0] : undefined;
  return scrubFailureText(line ?? '').trim();
}
