import { letWindowGo } from './hold-window.ts';
import { make, makeButton, showModal } from './modal.ts';

const TRIES = 10;
const TRY_MILLISECONDS = 300;
const SAVE_MILLISECONDS = 3000;

/**
 * Without its connection a page looks alive and does nothing. Where only the connection has ended, as with the browser's
 * network process, the page loads anew. Otherwise nobody shall type on in it.
 */
export async function endOrReload(
  key: string,
  isReplaced: boolean,
  save: () => Promise<unknown>,
): Promise<void> {
  letWindowGo();
  const loadAnew = async () => {
    await Promise.race([save().catch(() => {}), waitFor(SAVE_MILLISECONDS)]);
    location.reload();
  };
  if (isReplaced) {
    tellAsLast('Qiv is open in another tab.', makeButton('Go on here', loadAnew));
  } else if (await isStillServed(key)) {
    tellAsLast('Qiv’s page loads anew.'); // what is typed from now on would be lost
    await loadAnew();
  } else {
    tellAsLast('Qiv has ended. Start it again; what you typed is kept in this browser.');
  }
}

async function isStillServed(key: string): Promise<boolean> {
  for (let tries = 0; tries < TRIES; tries += 1) {
    try {
      const answer = await fetch('/~shell/boot', { method: 'POST', headers: { 'x-qiv-key': key } });
      return answer.ok; // another run of the program doesn't know the key
    } catch {
      await waitFor(TRY_MILLISECONDS); // the browser may need a moment
    }
  }
  return false;
}

function waitFor(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

function tellAsLast(message: string, ...buttons: readonly HTMLButtonElement[]): void {
  void showModal((dialog) => {
    dialog.addEventListener('cancel', (event) => event.preventDefault());
    const footer = make('footer');
    footer.append(...buttons);
    dialog.append(make('h1', message), footer);
  });
}
