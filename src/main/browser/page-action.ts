import type { Shell, WebView } from '@zorlen/desktop-shell';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { ReadCommand } from '@zorlen/page-channels/browser-commands';
import { webAddress } from './browser-address.ts';
import type { BrowserTab } from './browser-tab.ts';

export async function runPageAction(
  tab: BrowserTab,
  action: ReadCommand<'action'>['action'],
  shell: Pick<Shell, 'dialogs' | 'system'>,
): Promise<void> {
  const { view } = tab;
  switch (action) {
    case 'back':
      return view?.go(-1);
    case 'forward':
      return view?.go(1);
    case 'reload':
      return tab.reload();
    case 'stop':
      return tab.stop();
    case 'external':
      return shell.system.openExternal(webAddress(tab.state.url).href);
    case 'print':
      return view && print(view, shell);
    case 'screenshot':
      return view && saveScreenshot(view, shell);
    case 'devtools':
      throw new Error(
        'A tab has no developer tools: every user of this computer could reach them.',
      );
  }
}

async function saveScreenshot(view: WebView, { dialogs }: Pick<Shell, 'dialogs'>): Promise<void> {
  const picture = await view.capture({ format: 'png' });
  const path = await dialogs.save({
    title: 'Save page screenshot',
    suggested: 'page.png',
    filters: [{ name: 'PNG image', extensions: ['png'] }],
  });
  if (path !== undefined) await writeFileAtomic(path, picture);
}

/** Makes a PDF, since a browser without windows can't show the system's dialog for printing. */
async function print(view: WebView, { dialogs }: Pick<Shell, 'dialogs'>): Promise<void> {
  const path = await dialogs.save({
    title: 'Print to a PDF file',
    suggested: 'page.pdf',
    filters: [{ name: 'PDF document', extensions: ['pdf'] }],
  });
  if (path === undefined) return;
  try {
    await writeFileAtomic(path, await view.print());
  } catch (cause) {
    throw new Error('Printing could not be completed.', { cause });
  }
}
