import { hasCommandKey, keyOf } from '../command-key.ts';
import type { Scope } from '../scope.ts';

/** What keys do, by names such as "Ctrl+s" and "Shift+F6". On a Mac, the command key takes the place of Ctrl. */
const actions = new Map<string, () => void>();

/** Has a key do this wherever the focus is, until the scope ends. Panels may have the key for themselves. */
export function onKey(key: string, run: () => void, scope: Scope): void {
  actions.set(key, run);
  scope.own(() => {
    if (actions.get(key) === run) actions.delete(key);
  });
}

/** What these keys do in a browser has no sense here: it opens other windows, prints the page or saves it, or closes all. */
const ofTheBrowser = new Set([
  'F1',
  'F3',
  'F7',
  'Ctrl+F4',
  ...Array.from('defghjknopstuw', (letter) => `Ctrl+${letter}`),
  ...Array.from('abcdnopstw', (letter) => `Ctrl+Shift+${letter}`),
  'Ctrl+Shift+Delete',
]);

/**
 * People press these for what other programs do with them, and would lose what can be undone. Ctrl+R and Ctrl+Shift+I still
 * do it. In a tab of one's own browser, they are that browser's.
 */
const ofTheOwnWindow = new Set(['F5', 'Ctrl+F5', 'Shift+F5', 'F12']);

export function answerKeys(): void {
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented) return; // a panel has used it
    const name = `${hasCommandKey(event) ? 'Ctrl+' : ''}${event.shiftKey ? 'Shift+' : ''}${keyOf(event)}`;
    const run = actions.get(name);
    const selectsLabels = name === 'Ctrl+a' && !isInText(event);
    const isForNothing =
      ofTheBrowser.has(name) || (ofTheOwnWindow.has(name) && !qivPage.isInOwnBrowser);
    if (run || selectsLabels || isForNothing) event.preventDefault();
    if (!isInDialog(event)) run?.();
  });
  // On Linux, the middle button writes what was marked last wherever the cursor is, also for who zooms or closes a tab.
  addEventListener('mouseup', (event) => {
    if (event.button === 1 && !takesText(event)) event.preventDefault();
  });
  // The browser marks only a part of "-2", and what is typed over that is another number. In "2 in" it marks what is meant.
  addEventListener('dblclick', ({ target }) => {
    const isField = target instanceof HTMLInputElement && target.inputMode === 'decimal';
    if (isField && /^\S+$/.test(target.value)) target.select();
  });
  addEventListener('contextmenu', (event) => {
    if (!isInText(event)) event.preventDefault(); // there, the browser's menu can copy and paste
  });
}

/** Whether the window is behind a dialog, which has to end first. */
function isInDialog(event: Event): boolean {
  return event.composedPath().some((node) => node instanceof HTMLDialogElement);
}

/** Whether it comes from text that people select and copy. */
function isInText(event: Event): boolean {
  const [target] = event.composedPath(); // for a field in one of the shell's dialogs, `event.target` is the dialog's host
  return (
    target instanceof Element &&
    !target.matches('[type=range], [type=checkbox], [type=radio]') &&
    target.closest('input, textarea, [contenteditable], .text') !== null
  );
}

/** Whether the person can write where it comes from. */
function takesText(event: Event): boolean {
  const [target] = event.composedPath();
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) {
    return target.selectionStart !== null && !target.readOnly; // sliders and ticks have no selection
  }
  return (
    target instanceof HTMLElement && (target.isContentEditable || target.closest('.xterm') !== null)
  );
}
