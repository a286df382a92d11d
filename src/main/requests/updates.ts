import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import { updateNewsChannel, updatesChannel } from '@zorlen/page-channels';
import type { UpdateNews } from '@zorlen/page-channels';
import type { Updater } from '../updates/status.ts';

/** Lets pages see how it goes with updates, and ask for one. */
export function answerUpdates(shell: Pick<Shell, 'handle'>, updater: Updater): void {
  shell.handle(updatesChannel, async (_page, request) => {
    if (request === 'check') await updater.check();
    if (request === 'install') await updater.install();
    if (request === 'cancel') updater.cancelInstall();
    return updater.news();
  });
}

export function tellUpdateNews(pages: readonly ShellWindow[], news: UpdateNews): void {
  for (const page of pages) {
    try {
      page.post(updateNewsChannel, news);
    } catch {
      // The window is gone.
    }
  }
}
