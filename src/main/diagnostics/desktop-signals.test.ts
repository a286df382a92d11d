import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  appLoadFailureSignal,
  gpuProcessGoneSignal,
  rendererGoneSignal,
  updaterFailureSignal,
} from './desktop-signals.ts';
import { flushDesktopErrorReporting, reportDesktopSignal, reportToLog } from './error-reporting.ts';
import { createRevisionEngineFailureReport } from './revision-engine-failures.ts';

test('a signal reaches the client with its event as a tag, and nobody without one', async () => {
  const events: unknown[] = [];
  const client = {
    captureEvent: (event: unknown) => void events.push(event),
    flush: () => Promise.reject(new Error('offline')),
  };
  const signal = rendererGoneSignal({ reason: 'crashed', exitCode: 5 });
  reportDesktopSignal(signal, client);
  reportDesktopSignal(undefined, client);
  reportDesktopSignal(signal, undefined);
  await flushDesktopErrorReporting(client);
  assert.deepEqual(events, [
    {
      message: 'Renderer gone: crashed',
      level: 'error',
      fingerprint: ['desktop-renderer-gone', 'crashed'],
      tags: { reason: 'crashed', exit_code: '5', qiv_event: 'desktop-renderer-gone' },
    },
  ]);
});

test('a signal that nothing sends stands in the log', () => {
  const lines: unknown[] = [];
  const log = {
    log: (...line: readonly unknown[]) => void lines.push(line),
    flush: async () => {},
  };
  reportDesktopSignal(gpuProcessGoneSignal('killed', 9, false), reportToLog(log));
  const detail = { message: 'GPU process gone: killed', reason: 'killed', exit_code: '9' };
  const line = ['error', 'main.desktop-gpu-process-gone', { ...detail, safe_mode: 'false' }];
  assert.deepEqual(lines, [line]);
});

test('what is no failure, or not understood, gives no signal', () => {
  const update = { channel: 'staging', version: '1.2.3' };
  const load = { errorDescription: 'x', url: 'x', isMainFrame: true };
  for (const signal of [
    rendererGoneSignal(undefined),
    rendererGoneSignal({ reason: 'clean-exit' }),
    rendererGoneSignal({ reason: 5 }),
    appLoadFailureSignal({ ...load, isMainFrame: false }),
    appLoadFailureSignal({ ...load, errorCode: -3 }),
    updaterFailureSignal('updater.downloaded', { message: 'x' }, update),
  ]) {
    assert.equal(signal, undefined);
  }
});

test('a load failure tells no more of the address than its scheme', () => {
  const failure = {
    errorDescription: 'refused',
    url: 'http://a.example/secret',
    isMainFrame: true,
  };
  assert.deepEqual(appLoadFailureSignal({ ...failure, errorCode: -102 }), {
    message: 'App document failed to load: refused',
    level: 'error',
    fingerprint: ['desktop-app-load-failed', '-102'],
    tags: { error_code: '-102', url_scheme: 'http' },
  });
  assert.deepEqual(appLoadFailureSignal({ ...failure, url: 'nowhere' })?.tags, {
    error_code: 'unknown',
    url_scheme: 'unknown',
  });
});

test('a GPU reason is sent only when it looks like one', () => {
  for (const [reason, sent] of [
    ['launch-failed', 'launch-failed'],
    ['a'.repeat(32), 'a'.repeat(32)],
    ['a'.repeat(33), 'unknown'],
    ['Crashed', 'unknown'],
    ['oom2', 'unknown'],
    ['', 'unknown'],
  ] as const) {
    const { message, tags } = gpuProcessGoneSignal(reason, 9, true);
    assert.equal(message, `GPU process gone: ${sent}`);
    assert.deepEqual(tags, { reason: sent, exit_code: '9', safe_mode: 'true' });
  }
});

test('a failure of the revision engine is reported once in ten minutes', () => {
  const messages: string[] = [];
  const report = createRevisionEngineFailureReport(({ message }) => void messages.push(message));
  const failed = {
    type: 'revision-engine-failed',
    code: 'ENGINE_FAILED',
    message: 'Native Git failed fetch.',
    detail: "hint: try again\nfatal: unable to access 'https://ann:secret@example.com/': 403\n",
  };
  const tenMinutes = 600_000;

  assert.equal(report({ type: 'quiesced' }, 0), false);
  assert.equal(report(undefined, 0), false);
  assert.equal(report({ ...failed, code: 'REMOTE_NOT_FOUND' }, 0), true);
  assert.deepEqual(messages, []);

  assert.equal(report(failed, 0), true);
  assert.equal(report(failed, tenMinutes - 1), true);
  const fetchFailed =
    'Revision engine ENGINE_FAILED (git fetch): fatal: unable to access <name>: 403';
  assert.deepEqual(messages, [fetchFailed]);

  report({ type: failed.type, code: failed.code, message: 5 }, tenMinutes);
  report(failed, tenMinutes);
  assert.deepEqual(messages, [
    fetchFailed,
    'Revision engine ENGINE_FAILED (git unknown)',
    fetchFailed,
  ]);
});
