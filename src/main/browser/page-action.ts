import type { Shell, WebView } from '@zorlen/desktop-shell';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { ReadCommand } from '@zorlen/page-channels/browser-commands';
import { webAddress } from './browser-address.ts';
import type { BrowserTab } from './browser-tab.ts';

export async function runPageAction(
  tab: BrowserTab,
  action: ReadCommand<'action'>['action'],
  shell: Pick<Shell, 'dialogs' | 'system'>,
  saved: (path: string) => void,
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
      return view && print(view, shell, saved);
    case 'screenshot':
      return view && saveScreenshot(view, shell, saved);
    case 'devtools':
      throw new Error(
        'A tab has no developer tools: every user of this computer could reach them.',
      );
  }
}

async function saveScreenshot(
  view: WebView,
  { dialogs }: Pick<Shell, 'dialogs'>,
  saved: (path: string) => void,
): Promise<void> {
  const picture = await view.capture({ format: 'png' });
  const path = await dialogs.save({
    title: 'Save page screenshot',
    suggested: 'page.png',
    filters: [{ name: 'PNG image', extensions: ['png'] }],
  });
  if (path === undefined) return;
  await writeFileAtomic(path, picture);
  saved(path);
}

/** Asks for the printer itself, since a browser without windows can't show the system's dialog for printing. */
async function print(
  view: WebView,
  { dialogs, system }: Pick<Shell, 'dialogs' | 'system'>,
  saved: (path: string) => void,
): Promise<void> {
  const printers = await system.printers();
  if (printers.length === 0) return printToFile(view, dialogs, saved);
  const choice = await dialogs.message({
    message: 'Where do you want to print this page?',
    buttons: [...printers, 'Into a PDF file …', 'Cancel'],
  });
  const { [choice]: printer } = printers;
  if (printer !== undefined) {
    return orFail(async () => system.print(await view.print(), printer));
  }
  if (choice === printers.length) await printToFile(view, dialogs, saved);
}

async function printToFile(
  view: WebView,
  dialogs: Shell['dialogs'],
  saved: (path: string) => void,
): Promise<void> {
  const path = await dialogs.save({
    title: 'Print to a PDF file',
    suggested: 'page.pdf',
    filters: [{ name: 'PDF document', extensions: ['pdf'] }],
  });
  if (path === undefined) return;
  await orFail(async () => writeFileAtomic(path, await view.print()));
  saved(path);
}

async function orFail(printing: () => Promise<void>): Promise<void> {
  try {
    await printing();
  } catch (cause) {
    throw new Error('Printing could not be completed.', { cause });
  }
}
