/*
 * Offers signing in and out, and leads through a sign-in that takes place in the browser. The
 * account signal holds the state for the menu entry, the button and the dialog alike. While its
 * phase is "waiting" the dialog stays open, and any other phase closes it. Then signIn() goes on
 * and tells the result.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import { ask } from '../dialog/ask.tsx';
import { MenuEntry } from '../menu/menu.tsx';
import { showConfirmation, showNotice } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import { account, requestOfAccount, signOut } from './state.ts';

/** Has the person sign in with their own browser, and waits for it as long as they do. */
export async function signIn(): Promise<void> {
  const again = { title: 'Sign in …', run: () => void signIn() };
  try {
    // Who is signed in and asked for it all the same has a session that the service takes no longer.
    if (account.value.phase === 'signed-in') await requestOfAccount({ type: 'sign-out' });
    const { phase } = await requestOfAccount({ type: 'sign-in' });
    // Without waiting there is nothing to show a dialog for.
    if (phase !== 'waiting') return;
    await ask<void>(() => <SignInPage />);
    // Sent however the dialog was closed, so that no sign-in is left waiting. The state that comes
    // back decides the message, and a person who has just cancelled, with no problem reported,
    // sees none.
    const state = await requestOfAccount({ type: 'cancel' });
    if (state.phase === 'signed-in') showConfirmation(`You are signed in as ${state.name}.`);
    else if (state.phase === 'signed-out' && state.problem) showNotice(state.problem, again);
  } catch (error) {
    showNotice(`You can’t sign in now. ${reasonOf(error)}`, again);
  }
}

/** Stands in the menus for what concerns the whole application. */
export function AccountEntry() {
  const { value: state } = account;
  if (state.phase === 'unavailable') return null;
  if (state.phase !== 'signed-in') {
    return <MenuEntry onChoose={() => void signIn()}>Sign in …</MenuEntry>;
  }
  return <MenuEntry onChoose={() => void signOut()}>Sign out {state.name}</MenuEntry>;
}

/** Stands where something needs the person's account. */
export function SignInButton() {
  const { phase } = account.value;
  if (phase === 'unavailable') return null;
  return (
    <button type="button" class="sign-in-button" onClick={() => void signIn()}>
      {phase === 'signed-in' ? 'Sign in again …' : 'Sign in …'}
    </button>
  );
}

/** Is closed once the browser has come back. */
function SignInPage() {
  const { value: state } = account;
  const [link, setLink] = useState('');
  const [problem, setProblem] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const isOver = state.phase !== 'waiting';
  // Also runs after the first rendering, so a sign-in that is over by then closes the dialog at
  // once. The form exists when effects run.
  useEffect(() => {
    if (isOver) dialogOf(form.current!).close();
  }, [isOver]);
  // Doesn't close the dialog itself: the request puts the new state into the signal, and the
  // effect above reacts to it. A failure is shown beside the field, where the link can be
  // corrected.
  const openLink = async () => {
    setProblem('');
    await requestOfAccount({ type: 'use-link', link }).catch((error: unknown) =>
      setProblem(reasonOf(error)),
    );
  };
  return (
    <form
      id="sign-in"
      ref={form}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void openLink();
      }}
    >
      <h2>Sign in with your browser</h2>
      <p>A page has opened there. Once you are signed in, it leads back here.</p>
      <details>
        <summary>No page has opened, or it doesn’t lead back</summary>
        <p>Open this address, also on another computer:</p>
        <input
          type="text"
          readOnly
          aria-label="Address of the page"
          value={isOver ? '' : state.address}
          onFocus={({ currentTarget }) => currentTarget.select()}
        />
        <p>Then paste the link that the page ends with:</p>
        <input
          type="text"
          aria-label="Link of the page"
          placeholder="qiv://auth/callback?…"
          spellcheck={false}
          value={link}
          onInput={({ currentTarget: { value } }) => setLink(value)}
        />
        <p class="problem" role="alert">
          {problem}
        </p>
        <button type="submit" class="main" disabled={!link.trim()}>
          Use the link
        </button>
      </details>
      <footer>
        <button type="button" onClick={() => dialogOf(form.current!).close()}>
          Cancel
        </button>
      </footer>
    </form>
  );
}

/**
 * Needs a form that stands within a dialog element. Elsewhere the result would be null, and
 * closing it would throw.
 */
function dialogOf(form: HTMLFormElement): HTMLDialogElement {
  return form.closest('dialog')!;
}
