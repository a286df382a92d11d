import type { LastWork } from '../page-bridge.ts';
import type { Boot } from '../pages/protocol.ts';
import { PROTOCOL } from '../wire/web-socket-link.ts';
import { letWindowGo } from './hold-window.ts';
import { make, makeButton, showModal } from './modal.ts';
import { offerFiles } from './offer-files.ts';

const TRIES = 10;
const TRY_MILLISECONDS = 300;
const ANSWER_MILLISECONDS = 10_000; // another program at this port may never answer
const SAVE_MILLISECONDS = 3000;

/**
 * Without its connection a page looks alive and does nothing. Where only the connection has ended, as with the browser's
 * network process, the page loads anew. Otherwise nobody shall type on in it.
 */
export async function endOrReload(boot: Boot, isReplaced: boolean, work: LastWork): Promise<void> {
  letWindowGo();
  forbidCode();
  const goOn = async (answer: Boot | undefined) => {
    if (answer) await loadAnew(work);
    else await end(boot, work);
  };
  const answer = isReplaced ? undefined : await askAgain(boot);
  // Whoever has gone on at the desk shall not lose Qiv to a tablet that only wakes up.
  if (isReplaced || answer?.isElsewhere) {
    const goOnHere = makeButton('Go on here', async () => goOn(await askAgain(boot)));
    tellAsLast('Qiv is open in another tab.', goOnHere);
    keepWindow(boot);
  } else {
    await goOn(answer);
  }
}

/** The program ends once its last tab is closed, and this one could still go on. */
function keepWindow(boot: Boot): void {
  const connection = new WebSocket(`ws://${location.host}/~shell/waiting`, [PROTOCOL, boot.key]);
  connection.addEventListener('close', async () => {
    await waitFor(TRY_MILLISECONDS);
    if (await askAgain(boot)) keepWindow(boot);
  });
}

async function loadAnew(work: LastWork): Promise<void> {
  tellAsLast('Qiv’s page loads anew.'); // what is typed from now on would be lost
  await save(work);
  location.reload();
}

async function end(boot: Boot, work: LastWork): Promise<void> {
  if (!boot.storage) {
    tellAsLast('Qiv has ended. Start it again; what you typed is kept in this browser.');
    return;
  }
  const dialog = tellAsLast(
    'Qiv can’t be reached. If it has ended, start it again, and open its new link.',
  );
  await save(work);
  // No page of a later run has this origin, and another user's program may answer here from now on.
  localStorage.clear();
  const endOffer = offerFiles(await work.listUnsaved(), dialog);
  // A tablet may only have been without its network for a while.
  const again = makeButton('Try again', async () => {
    again.disabled = true;
    if (await askAgain(boot)) {
      endOffer();
      await loadAnew(work);
    }
    again.disabled = false;
  });
  dialog.querySelector('footer')!.append(again);
}

function save(work: LastWork): Promise<unknown> {
  return Promise.race([work.save().catch(() => {}), waitFor(SAVE_MILLISECONDS)]);
}

/** Whoever takes the port once the program has ended could answer with code of their own. */
function forbidCode(): void {
  const policy = make('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = "script-src 'none'; worker-src 'none'; frame-src 'none'";
  document.head.append(policy);
}

/** Gives nothing where this run of the program doesn't answer any more. */
async function askAgain({ key, proof }: Boot): Promise<Boot | undefined> {
  for (let tries = 0; tries < TRIES; tries += 1) {
    try {
      const answer = await fetch('/~shell/boot', {
        method: 'POST',
        headers: { 'x-qiv-key': key },
        signal: AbortSignal.timeout(ANSWER_MILLISECONDS),
      });
      if (!answer.ok) return undefined; // another run of the program doesn't know the key
      const boot = (await answer.json()) as Boot;
      return boot.proof === proof ? boot : undefined; // nor does another program know this
    } catch {
      await waitFor(TRY_MILLISECONDS); // the browser may need a moment
    }
  }
  return undefined;
}

function waitFor(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

function tellAsLast(message: string, ...buttons: readonly HTMLButtonElement[]): HTMLDialogElement {
  let shown: HTMLDialogElement;
  void showModal((dialog) => {
    shown = dialog;
    dialog.addEventListener('cancel', (event) => event.preventDefault());
    const footer = make('footer');
    footer.append(...buttons);
    dialog.append(make('h1', message), footer);
  });
  return shown!;
}
