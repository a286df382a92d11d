import type { Browser } from './browser.ts';
import type { BrowserSession } from './browser-pipe.ts';

const LOOK_MILLISECONDS = 30_000; // the protocol doesn't tell when a process ends

/** Tells each time the process that draws the browser's windows has ended by a fault, within half a minute. */
export function watchGraphics(browser: Browser, onGone: () => void): void {
  const look = graphicsLook(browser.pipe.browser, onGone);
  const looks = setInterval(look, LOOK_MILLISECONDS).unref();
  browser.onExit(() => clearInterval(looks));
  void look();
}

/** Gives the way to compare the process with that of the look before. */
export function graphicsLook(
  browser: Pick<BrowserSession, 'send'>,
  onGone: () => void,
): () => Promise<void> {
  let known: number | undefined;
  return async () => {
    const answer = await browser.send('SystemInfo.getProcessInfo').catch(() => undefined); // it has ended
    const processes: { type: string; id: number }[] = answer?.['processInfo'] ?? [];
    const drawing = processes.filter(({ type }) => type === 'GPU').map(({ id }) => id);
    // None is there while the browser closes. Others than the first come and go, to find out what the computer can do.
    if (drawing.length === 0 || drawing.includes(known!)) return;
    const isAnother = known !== undefined;
    known = drawing[0];
    if (isAnother) onGone();
  };
}
