/**
 * Builds a modal dialog in a shadow root of its own and hands it to the caller's `fill`, which
 * adds elements made by `make` and `makeButton`. Finishing with a result and plain closing both
 * lead to the dialog's `close` event, and only there is the host removed and the promise resolved.
 * A result must therefore be stored before the dialog closes.
 */
const STYLE = `
  dialog {
    box-sizing: border-box; min-width: 22rem; max-width: min(34rem, 90vw); max-height: 90vh;
    padding: 1.25rem; border: 1px solid #8886; border-radius: .75rem;
    background: Canvas; color: CanvasText; color-scheme: light dark;
    font: .875rem/1.45 system-ui, sans-serif; box-shadow: 0 1rem 3rem #0006;
  }
  dialog::backdrop { background: #0005 }
  h1 { margin: 0 0 .5rem; font-size: 1rem; font-weight: 600 }
  p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere }
  footer { display: flex; flex-wrap: wrap; justify-content: end; gap: .5rem; margin-top: 1.25rem }
  button, input {
    font: inherit; padding: .35rem .8rem; border: 1px solid #8888; border-radius: .4rem;
    background: Field; color: FieldText;
  }
  button:hover { border-color: AccentColor }
  button.main { background: AccentColor; border-color: AccentColor; color: white; color: AccentColorText }
  input { box-sizing: border-box; width: 100%; margin-bottom: .5rem }
  ul {
    margin: 0 0 .5rem; padding: .25rem; height: 14rem; overflow: auto; list-style: none;
    border: 1px solid #8886; border-radius: .4rem;
  }
  li button { width: 100%; border: 0; background: none; color: inherit; text-align: start }
  li button:hover { background: #8883 }
`;

/**
 * Shows a dialog over the page, which can't restyle it. `fill` adds the content and may call
 * `finish` at any time; closing the dialog finishes with nothing.
 */
export function showModal<Result>(
  fill: (dialog: HTMLDialogElement, finish: (result: Result) => void) => void,
): Promise<Result | undefined> {
  const host = document.createElement('div');
  const dialog = document.createElement('dialog');
  const style = make('style', STYLE);
  host.attachShadow({ mode: 'open' }).append(style, dialog);
  document.documentElement.append(host);

  return new Promise((resolve) => {
    // Stays undefined when Escape or a bare `dialog.close()` ends the dialog, which is how callers
    // tell a dismissal from a choice.
    let result: Result | undefined;
    dialog.addEventListener('close', () => {
      host.remove();
      resolve(result);
    });
    // Runs at once, within the caller's own call, so a caller can keep the dialog from `fill` and
    // use it right after. It has to come before the heading is read and before opening sets the
    // focus.
    fill(dialog, (value) => {
      result = value;
      dialog.close();
    });
    dialog.ariaLabel = dialog.querySelector('h1')?.textContent ?? null;
    dialog.showModal();
  });
}

/**
 * The text goes in as plain text, so markup in a label or a file name shows as it was typed.
 */
export function make<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  text = '',
): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  element.textContent = text;
  return element;
}

export function makeButton(label: string, onClick: () => void): HTMLButtonElement {
  const button = make('button', label);
  button.type = 'button';
  button.addEventListener('click', onClick);
  return button;
}
