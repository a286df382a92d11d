import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { hasCommandKey, keyOf } from '../command-key.ts';
import type { Scope } from '../scope.ts';
import type { TerminalScreen, TerminalSize } from './state.ts';

export interface DrawnScreen extends TerminalScreen {
  readonly size: TerminalSize;
  focus(): void;
}

export interface ScreenHandlers {
  onInput(text: string): void;
  onResize(size: TerminalSize): void;
}

/** Draws a terminal into an element, as large as that is, once the element can be seen. */
export function openScreen(
  element: HTMLElement,
  { onInput, onResize }: ScreenHandlers,
  scope: Scope,
): DrawnScreen {
  const terminal = new Terminal({
    fontSize: 12,
    scrollback: 5000,
    minimumContrastRatio: 4.5, // programs choose colours for either ground, and ours changes
    screenReaderMode: false,
  });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  scope.own(() => terminal.dispose());
  terminal.onData(onInput);
  terminal.onResize(({ cols: columns, rows }) => onResize({ columns, rows }));

  let isSeen = false;
  const show = () => {
    const wasSeen = isSeen;
    isSeen = element.offsetParent !== null;
    if (!isSeen) return; // a hidden one has no colours and no size, and keeps those that it had
    if (!wasSeen) terminal.options.theme = themeOf(element);
    if (!terminal.element) {
      terminal.options.fontFamily = getComputedStyle(element).fontFamily;
      terminal.open(element);
    }
    fit.fit();
  };
  show();
  const observer = new ResizeObserver(show);
  observer.observe(element);
  scope.own(() => observer.disconnect());
  matchMedia('(prefers-color-scheme: dark)').addEventListener(
    'change',
    () => {
      if (isSeen) terminal.options.theme = themeOf(element);
    },
    { signal: scope.signal },
  );
  // F6 leads out of it, as out of all else.
  terminal.attachCustomKeyEventHandler(
    (event) => event.key !== 'F6' && !copiesOrPastes(event, terminal),
  );

  return {
    write: (text, drawn) => terminal.write(text, drawn),
    clear: () => terminal.reset(),
    focus: () => terminal.focus(),
    get size() {
      return { columns: terminal.cols, rows: terminal.rows };
    },
  };
}

/** With something selected, Ctrl+C copies it, as everywhere else in the window; otherwise it is the shell's. */
function copiesOrPastes(event: KeyboardEvent, terminal: Terminal) {
  if (!hasCommandKey(event)) return false;
  const key = keyOf(event);
  if (key === 'v') return true; // the browser pastes
  if (key !== 'c' || !terminal.hasSelection()) return false;
  if (event.type === 'keydown') {
    void navigator.clipboard.writeText(terminal.getSelection());
    terminal.clearSelection();
  }
  return true;
}

function themeOf(element: HTMLElement) {
  const { color, backgroundColor, accentColor } = getComputedStyle(element);
  const selection = `${accentColor.replace(/^rgb\((.*)\)$/, 'rgba($1, 0.35)')}`;
  return {
    foreground: color,
    background: backgroundColor,
    cursor: color,
    selectionBackground: selection,
  };
}
