/*
 * Draws the form that asks for a name and a password for one repository address and sends them
 * through the project's history. A submit runs signIn, which asks a signIn question built from the
 * typed values. An answer of signedIn calls done, while a refusal or a thrown error ends up as
 * text in the alert paragraph. The isTrying state holds back further submits until the question
 * has settled.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { ProjectHistory } from '../project/project-history.ts';
import { reasonOf } from '../reason-of.ts';
import { isReadOnTheWay, shortNameOf } from './words.ts';

interface SignInFormProps {
  readonly history: ProjectHistory;
  /** The address of the repository. */
  readonly url: string;
  readonly fetchOnly?: boolean;
  /** The person has just tried to get there, and wants to go on. */
  readonly isAsked?: boolean;
  /** The host has let the person in. */
  readonly done: () => void;
}

/** Asks for what a Git host wants to know of whom it lets in, and tries it at once. */
export function SignInForm({
  history,
  url,
  fetchOnly = false,
  isAsked = false,
  done,
}: SignInFormProps) {
  const first = useRef<HTMLInputElement>(null);
  // The empty list runs this once, after the first drawing, when the ref is already filled. An
  // isAsked that turns true later moves no focus.
  useEffect(() => {
    if (isAsked) first.current?.focus();
  }, []);
  const [name, setName] = useState('');
  const [password, setPassword] = useState('');
  const [isTrying, setTrying] = useState(false);
  const [problem, setProblem] = useState<string | undefined>(undefined);
  const host = shortNameOf(url);
  const signIn = async () => {
    setTrying(true);
    setProblem(undefined);
    try {
      // Where fetchOnly is false the spread adds nothing, so the question lacks that key.
      const wish = { url, name, password, ...(fetchOnly && { fetchOnly }) };
      const answer = await history.ask({ type: 'signIn', ...wish });
      if (answer.status === 'signedIn') done();
      else setProblem(answer.reason);
    } catch (error) {
      setProblem(reasonOf(error));
    }
    // The catch ends every error, so this line is reached after a refusal too and the button can
    // be pressed again.
    setTrying(false);
  };
  return (
    <form
      class="sign-in"
      onSubmit={(event) => {
        event.preventDefault();
        // Repeats the condition that disables the button, so no second question leaves while one
        // is open. An empty name is let through.
        if (password !== '' && !isTrying) void signIn();
      }}
    >
      <h2>Sign in to {host}</h2>
      <label>
        Your name there
        <input
          ref={first}
          type="text"
          autocomplete="off"
          spellcheck={false}
          value={name}
          onInput={({ currentTarget }) => setName(currentTarget.value)}
        />
      </label>
      <label>
        Password or access token
        <input
          type="password"
          autocomplete="off"
          value={password}
          onInput={({ currentTarget }) => setPassword(currentTarget.value)}
        />
      </label>
      <p class="problem" role="alert">
        {problem}
      </p>
      {isReadOnTheWay(url) && (
        <p class="problem">
          This address begins with “http://”, so others on the network can read the password.
        </p>
      )}
      <button type="submit" class="main" disabled={password === '' || isTrying}>
        {isTrying ? 'Signing in …' : 'Sign in'}
      </button>
      <p>
        Many hosts want an access token, which you make in your settings there. It has to be allowed
        to write to repositories. Qiv keeps it safe on this computer, for this address alone. Where
        your own Git signs in, Qiv does too.
      </p>
    </form>
  );
}
