import { hasCommandKey } from '../command-key.ts';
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

/** What these keys do in a browser has no sense here: it opens other windows, prints the page or saves it. */
const ofTheBrowser = new Set([
  'F1',
  'F3',
  'F7',
  ...Array.from('defghjknopstu', (letter) => `Ctrl+${letter}`),
  ...Array.from('abdnopst', (letter) => `Ctrl+Shift+${letter}`),
  'Ctrl+Shift+Delete',
]);

export function answerKeys(): void {
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented) return; // a panel has used it
    const { shiftKey, key } = event;
    const letter = key.length === 1 ? key.toLowerCase() : key;
    const name = `${hasCommandKey(event) ? 'Ctrl+' : ''}${shiftKey ? 'Shift+' : ''}${letter}`;
    const run = actions.get(name);
    const selectsLabels = name === 'Ctrl+a' && !isInText(event);
    if (run || selectsLabels || ofTheBrowser.has(name)) event.preventDefault();
    if (!isInDialog(event)) run?.();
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
    target.closest('input, textarea, [contenteditable], .text') !== null
  );
}
