import assert from 'node:assert/strict';
import { test } from 'vitest';
import { createMemoryShell } from '@zorlen/desktop-shell/memory';
import { forwardRendererDiagnostics } from './renderer-diagnostics.ts';

async function openForwardedPage() {
  const told: unknown[] = [];
  const page = await createMemoryShell().openWindow({ route: '/', preload: '', arguments: [] });
  forwardRendererDiagnostics(
    page,
    { log: (level, event, detail) => told.push([level, event, detail]) },
    {
      recover: (reason) => told.push(['recover', reason]),
      report: ({ fingerprint }) => told.push(['report', ...fingerprint]),
    },
  );
  return { page, told };
}

test('a dead page is logged, reported and wanted back, unless it ended as it should', async () => {
  const { page, told } = await openForwardedPage();
  page.crash('crashed');
  page.crash('clean-exit');
  const gone = 'renderer.render-process-gone';
  assert.deepEqual(told, [
    ['error', gone, { reason: 'crashed' }],
    ['report', 'desktop-renderer-gone', 'crashed'],
    ['recover', 'crashed'],
    ['error', gone, { reason: 'clean-exit' }],
  ]);
});

test('a failed load is logged, and reported when it was the page itself', async () => {
  const { page, told } = await openForwardedPage();
  const failure = { errorCode: -102, errorDescription: 'refused', url: 'http://a.example/b' };
  page.emit('load-failed', { ...failure, isMainFrame: false });
  page.emit('load-failed', { ...failure, isMainFrame: true });
  const logged = ['error', 'renderer.did-fail-load', failure];
  assert.deepEqual(told, [logged, logged, ['report', 'desktop-app-load-failed', '-102']]);
});

test('a line that the page repeats is logged once, with a count before the next one', async () => {
  const { page, told } = await openForwardedPage();
  const line = { level: 'warning', message: 'slow', sourceId: 'a.js', lineNumber: 3 };
  for (let count = 0; count < 5; count += 1) page.emit('console', line);
  page.emit('console', { ...line, lineNumber: 4 });
  page.emit('console', { ...line, level: 'error' });
  page.emit('console', { ...line, level: 'log' });
  const logged = { message: 'slow', source: 'a.js', line: 3 };
  assert.deepEqual(told, [
    ['warn', 'renderer.console', logged],
    ['warn', 'renderer.console', { message: '↳ repeated ×4' }],
    ['warn', 'renderer.console', { ...logged, line: 4 }],
    ['error', 'renderer.console', logged],
    ['info', 'renderer.console', logged],
  ]);
});
