/*
 * Decides what becomes of a window whose page died or no longer answers. The returned function
 * takes each death, has rendererReloadStep weigh it against the earlier ones, and then reloads,
 * opens Home or opens recovery. A hang goes another way: the person is asked, and the page is
 * terminated and reloaded on their word. The two ways share endingHungPage, so that a death caused
 * here is not counted, and isClosed, so that a closed window is left alone.
 */
import type { Dialogs, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { rendererReloadPolicySignal } from '../diagnostics/desktop-signals.ts';
import type { DesktopSignal } from '../diagnostics/error-reporting.ts';
import { rendererReloadStep } from '../health/renderer-reload.ts';

export interface PageRecoveryOptions {
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  report(signal: DesktopSignal): void;
  isQuitting(): boolean;
  openRecovery(trigger: string): Promise<void>;
}

/** At "/" the page would open again what it had open when it died. */
const homeRoute = '/home';

/** Brings a window's page back after it died or hung. The result is told why a page's process ended. */
export function createPageRecovery(
  window: ShellWindow,
  { dialogs, log, report, isQuitting, openRecovery }: PageRecoveryOptions,
): (reason: string) => void {
  // Readings of performance.now(), which a change of the system clock doesn't move. The policy
  // hands back the list to keep for the next death.
  let deaths: readonly number[] = [];
  let endingHungPage = false;
  /** Is there while the page hangs. */
  let hang: AbortController | undefined;
  let isClosed = false;
  // Takes back the question that is open, through its signal. Without a hang it does nothing.
  const endHang = () => {
    hang?.abort();
    hang = undefined;
  };
  window.on('closed', () => {
    isClosed = true;
    endHang();
  });
  window.on('responsive', endHang);
  window.on('unresponsive', () => {
    // An aborted signal stays aborted, so each hang needs a controller of its own.
    hang = new AbortController();
    offerToEndHungPage(hang.signal).catch((error: unknown) => {
      log.log('error', 'main.hung-page-failed', error);
    });
  });

  return (reason) => {
    // Returning before the count keeps these deaths from bringing the next one closer to Home or
    // recovery.
    if (endingHungPage || isQuitting() || isClosed) return;
    const { step, count, deaths: counted } = rendererReloadStep(deaths, performance.now());
    deaths = counted;
    log.log('warn', 'main.renderer-reload', { step, reason, count });
    report(rendererReloadPolicySignal(step, reason, count));
    const steps = {
      reload: () => window.reload(),
      home: () => openHomeAfterDeaths(),
      stop: () => openRecovery('renderer-deaths'),
    };
    steps[step]().catch((error: unknown) => {
      log.log('error', 'main.renderer-reload-failed', error);
    });
  };

  async function openHomeAfterDeaths(): Promise<void> {
    // Read before Home loads, since the title may change with the page. A blank one gives "The
    // page was closed".
    const closed = window.title.trim() || 'The page';
    await window.load(homeRoute).catch((error: unknown) => {
      log.log('error', 'main.renderer-home-failed', error);
    });
    // The window can close during the load, and the notice would have nowhere to belong.
    if (isClosed) return;
    try {
      await dialogs.message({
        type: 'warning',
        title: 'Qiv',
        message: `${closed} was closed`,
        detail: 'The page stopped working twice within a minute, so Qiv opened Home instead.',
        buttons: ['OK'],
        window,
      });
    } catch (error) {
      log.log('error', 'main.renderer-home-notice-failed', error);
    }
  }

  /** The question goes away by itself when the page answers again. */
  async function offerToEndHungPage(signal: AbortSignal): Promise<void> {
    if (isQuitting()) return;
    const choice = await dialogs.message({
      type: 'question',
      title: 'Qiv',
      message: 'Qiv isn’t responding',
      detail: 'You can wait, or reload the page. Reloading loses what the page hasn’t saved.',
      buttons: ['Wait', 'Reload'],
      default: 0,
      cancel: 0,
      signal,
    });
    // 1 is "Reload", and dismissing the question counts as 0. The signal is looked at again
    // because the page may have answered just as the person chose.
    if (choice !== 1 || signal.aborted) return;
    endingHungPage = true; // so that its death isn't taken for a fault
    try {
      await window.terminate();
      if (!isClosed) await window.reload();
    } finally {
      endingHungPage = false;
    }
  }
}
