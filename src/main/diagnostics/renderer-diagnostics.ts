import type { ShellWindow, WindowEvents } from '@zorlen/desktop-shell';
import type { DiagnosticsLog, LogLevel } from '@zorlen/diagnostics-log';
import { appLoadFailureSignal, rendererGoneSignal } from './desktop-signals.ts';
import type { DesktopSignal } from './error-reporting.ts';

export interface RendererDiagnosticsOptions {
  /** Called when the page's process ended and is wanted back. */
  recover?(reason: string): void;
  report?(signal: DesktopSignal): void;
}

/** Writes down what goes wrong in a window's page, and what the page itself says. */
export function forwardRendererDiagnostics(
  page: Pick<ShellWindow, 'on'>,
  log: Pick<DiagnosticsLog, 'log'>,
  { recover, report }: RendererDiagnosticsOptions = {},
): void {
  const tell = (signal: DesktopSignal | undefined) => {
    if (signal) report?.(signal);
  };
  page.on('load-failed', (failure) => {
    const { errorCode, errorDescription, url } = failure;
    log.log('error', 'renderer.did-fail-load', { errorCode, errorDescription, url });
    tell(appLoadFailureSignal(failure));
  });
  page.on('gone', (details) => {
    log.log('error', 'renderer.render-process-gone', details);
    tell(rendererGoneSignal(details));
    if (details.reason !== 'clean-exit') recover?.(details.reason);
  });
  page.on('console', createConsoleForwarding(log));
}

/** Writes a line that a page repeats only once, and how often it came before the next one. */
function createConsoleForwarding(
  log: Pick<DiagnosticsLog, 'log'>,
): (line: WindowEvents['console'][0]) => void {
  let previous: { key: string; level: LogLevel; repeats: number } | undefined;

  return ({ level: pageLevel, message, sourceId, lineNumber }) => {
    const level = normalizeRendererLevel(pageLevel);
    const key = [level, message, sourceId, lineNumber].join(' | ');
    if (previous?.key === key) {
      previous.repeats += 1;
      return;
    }
    if (previous && previous.repeats > 0) {
      log.log(previous.level, 'renderer.console', { message: `↳ repeated ×${previous.repeats}` });
    }
    previous = { key, level, repeats: 0 };
    log.log(level, 'renderer.console', { message, source: sourceId, line: lineNumber });
  };
}

function normalizeRendererLevel(level: string): LogLevel {
  if (level === 'error' || level === 'assert') return 'error';
  return level === 'warning' ? 'warn' : 'info';
}
