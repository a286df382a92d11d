import { isPlainRecord } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { quiesceChannel, quiescedChannel } from '@zorlen/page-channels';
import type { QuiesceRequest } from '@zorlen/page-channels';

export interface QuiesceOptions {
  readonly shell: Pick<Shell, 'on'>;
  readonly pages: readonly ShellWindow[];
  readonly boundMilliseconds: number;
  /** Tells this attempt's replies from late ones. */
  readonly attemptId: string;
}

/** "forced" when a page gave up on something that it should have saved. */
export type QuiesceOutcome = 'no-window' | 'quiesced' | 'forced' | 'timeout';

/** Asks the pages to save what they hold, and waits for all of them. */
export function askRendererToQuiesce({
  shell,
  pages,
  boundMilliseconds,
  attemptId,
}: QuiesceOptions): Promise<QuiesceOutcome> {
  const { promise, resolve } = Promise.withResolvers<QuiesceOutcome>();
  const pending = new Set<ShellWindow>();
  let isForced = false;
  const settle = (outcome: QuiesceOutcome) => {
    clearTimeout(timer);
    stopListening();
    resolve(outcome);
  };
  const finish = (page: ShellWindow, forced: boolean) => {
    if (!pending.delete(page)) return;
    isForced ||= forced;
    if (pending.size === 0) settle(isForced ? 'forced' : 'quiesced');
  };
  const timer = setTimeout(() => settle('timeout'), boundMilliseconds);
  const stopListening = shell.on(quiescedChannel, (page, reply) => {
    if (!isPlainRecord(reply) || reply['attemptId'] !== attemptId) return;
    if (typeof reply['forced'] === 'boolean') finish(page, reply['forced']);
  });

  for (const page of pages) {
    if (page.isLost) continue; // it keeps its texts until it is back
    if (!ask(page, { attemptId })) continue;
    pending.add(page);
    page.once('gone', () => finish(page, true)); // a dead page saves no more
    page.once('closed', () => finish(page, false)); // one that holds something doesn't close
  }
  if (pending.size === 0) settle('no-window');
  return promise;
}

function ask(page: ShellWindow, request: QuiesceRequest): boolean {
  try {
    page.post(quiesceChannel, request);
    return true;
  } catch {
    return false; // it is gone, and what it held with it
  }
}
