import type { BoxContent } from '../pages/protocol.ts';
import { make, makeButton, showModal } from './modal.ts';

/** Answers the chosen button's index, or nothing when the person or the signal closed the box. */
export async function showMessageBox(
  box: BoxContent,
  signal: AbortSignal,
): Promise<number | undefined> {
  const pressed = await showModal<number>((dialog, finish) => {
    signal.addEventListener('abort', () => dialog.close());
    const buttons = box.buttons.map((label, index) => makeButton(label, () => finish(index)));
    const main = buttons[box.default ?? 0];
    main?.classList.add('main');
    main?.toggleAttribute('autofocus', true);

    const footer = make('footer');
    footer.append(...buttons);
    dialog.append(make('h1', box.message), make('p', box.detail), footer);
  });
  return pressed ?? box.escape;
}
