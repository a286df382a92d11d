import { isPlainRecord, messageOf } from '@zorlen/core';
import type { WindowEvents } from '@zorlen/desktop-shell';
import { errnoOf } from './errno.ts';
import type { DesktopSignal } from './error-reporting.ts';
import { scrubFailureText } from './private-text.ts';

/** The page's process ended in a way that nobody asked for. */
export function rendererGoneSignal(details: unknown): DesktopSignal | undefined {
  if (!isPlainRecord(details)) return undefined;
  const { reason, exitCode } = details;
  if (typeof reason !== 'string' || !reportedGoneReasons.has(reason)) return undefined;
  return {
    message: `Renderer gone: ${reason}`,
    level: 'error',
    fingerprint: ['desktop-renderer-gone', reason],
    tags: { reason, ...(typeof exitCode === 'number' && { exit_code: String(exitCode) }) },
  };
}

/** What the browser calls the ways in which a page's process can end badly. */
const reportedGoneReasons: ReadonlySet<string> = new Set([
  'abnormal',
  'crashed',
  'failed to launch',
  'killed',
  'oom',
]);

export function appLoadFailureSignal({
  errorCode,
  errorDescription,
  url,
  isMainFrame,
}: WindowEvents['load-failed'][0]): DesktopSignal | undefined {
  if (!isMainFrame || errorCode === abortedLoad) return undefined;
  const code = String(errorCode ?? 'unknown');
  return {
    message: `App document failed to load: ${errorDescription}`,
    level: 'error',
    fingerprint: ['desktop-app-load-failed', code],
    tags: { error_code: code, url_scheme: URL.parse(url)?.protocol.slice(0, -1) ?? 'unknown' },
  };
}

/** The browser's code for a load that another one replaced. */
const abortedLoad = -3;

export function gpuProcessGoneSignal(
  reason: string,
  exitCode: number | undefined,
  isSafeMode: boolean,
): DesktopSignal {
  const safeReason = /^[a-z-]{1,32}$/.test(reason) ? reason : 'unknown';
  return {
    message: `GPU process gone: ${safeReason}`,
    level: 'error',
    fingerprint: ['desktop-gpu-process-gone', safeReason],
    tags: {
      reason: safeReason,
      exit_code: String(exitCode ?? 'unknown'),
      safe_mode: String(isSafeMode),
    },
  };
}

/** The main window's page died, and this is what was done about it. */
export function rendererReloadPolicySignal(
  step: string,
  reason: string,
  count: number,
): DesktopSignal {
  return {
    message: `Renderer gone ${count} times lately: ${step}`,
    level: 'error',
    fingerprint: ['desktop-renderer-reload', step],
    tags: {
      step,
      count: String(count),
      reason: reportedGoneReasons.has(reason) ? reason : 'unknown',
    },
  };
}

export function bootstrapFailedSignal(step: string, error: unknown): DesktopSignal {
  const errno = errnoOf(error) ?? 'none';
  return {
    message: `Start failed (${step}): ${scrubFailureText(messageOf(error))}`,
    level: 'error',
    fingerprint: ['desktop-bootstrap-failed', step, errno],
    tags: { step, errno },
  };
}

export function storeResetSignal(store: string, outcome: string): DesktopSignal {
  return {
    message: `Store reset (${store}): ${outcome}`,
    level: 'error',
    fingerprint: ['desktop-store-reset', store, outcome],
    tags: { store, outcome },
  };
}

export function updaterFailureSignal(
  event: string,
  detail: unknown,
  update: { readonly channel: string; readonly version: string },
): DesktopSignal | undefined {
  const stage = updaterFailureEvents.get(event);
  if (stage === undefined) return undefined;
  const text = isPlainRecord(detail) ? detail['message'] : undefined;
  return {
    message: `Update failed (${stage}): ${typeof text === 'string' ? scrubFailureText(text) : 'unknown'}`,
    level: 'error',
    fingerprint: ['desktop-update-failed', stage],
    tags: {
      update_stage: stage,
      update_channel: update.channel,
      update_from_version: update.version,
    },
  };
}

/** The updater's log events that are failures, and what it was doing. */
const updaterFailureEvents: ReadonlyMap<string, string> = new Map([
  ['updater.error', 'acquire'],
  ['updater.restart-failed', 'restart'],
  ['updater.release-failed', 'release'],
]);
