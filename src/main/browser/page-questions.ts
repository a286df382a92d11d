import type { Dialogs, ShellWindow, WebViewEvents } from '@zorlen/desktop-shell';
import type { BrowserTab } from './browser-tab.ts';

type Question = WebViewEvents['question'][0];

/** Tabs that may not ask any more. A page that asks without end would otherwise keep the person from closing it. */
const silenced = new WeakSet<BrowserTab>();
const haveAsked = new WeakSet<BrowserTab>();

/** Shows what a page says or asks by a box. Those of hidden tabs are turned down, like those for a text. */
export async function askForPage(
  tab: BrowserTab,
  { kind, message, answer }: Question,
  { dialogs, window }: { readonly dialogs: Dialogs; readonly window: ShellWindow },
): Promise<void> {
  if (!tab.isShown || silenced.has(tab) || kind === 'prompt') return answer(false);
  const buttons = kind === 'alert' ? ['OK'] : ['OK', 'Cancel'];
  const cancel = buttons.length - 1;
  if (haveAsked.has(tab)) buttons.push('Silence this tab');
  haveAsked.add(tab);
  const pressed = await dialogs.message({
    message: `${new URL(tab.state.url).host} says:`, // or it could speak as if it were this program
    detail: message,
    buttons,
    cancel,
    window,
  });
  if (pressed > cancel) silenced.add(tab);
  answer(pressed === 0);
}
