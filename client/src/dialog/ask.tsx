import { render, type ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { splitFileName } from '../file-name.ts';

export interface TextQuestion {
  readonly title: string;
  readonly value?: string;
  /** What an answer looks like. */
  readonly hint?: string;
  /** The words on the button that answers. */
  readonly action: string;
  /** Returns the reason why the answer can't be taken, if there is one. */
  check?(text: string): string | undefined;
}

/** Has the person type something. Gives nothing when they don't. */
export function askForText(question: TextQuestion): Promise<string | undefined> {
  return ask<string>((answer) => <TextForm {...question} onAnswer={answer} />);
}

export interface ChoiceQuestion {
  readonly title: string;
  readonly detail?: string;
  readonly action: string;
  /** The words on the button that leaves all as it is, where "Cancel" could mean either. */
  readonly refusal?: string;
}

/** Has the person agree to something that can't be taken back. */
export async function askToConfirm({
  title,
  detail,
  action,
  refusal,
}: ChoiceQuestion): Promise<boolean> {
  const answer = await ask<boolean>((answer) => (
    <form method="dialog" onSubmit={() => answer(true)}>
      <h2>{title}</h2>
      {detail && <p>{detail}</p>}
      <Buttons action={action} refusal={refusal} />
    </form>
  ));
  return answer ?? false;
}

export interface TextFormProps extends TextQuestion {
  readonly onAnswer: (text: string) => void;
  /** What else is asked, below the text. */
  readonly children?: ComponentChildren;
}

export function TextForm({
  title,
  value = '',
  hint,
  action,
  check = () => undefined,
  onAnswer,
  children,
}: TextFormProps) {
  const [text, setText] = useState(value);
  const problem = text.trim() ? check(text.trim()) : undefined;
  return (
    <form
      method="dialog"
      onSubmit={(event) => {
        if (text.trim() && !problem) onAnswer(text.trim());
        else event.preventDefault();
      }}
    >
      <h2 id="question">{title}</h2>
      {hint && (
        <p class="hint" id="hint">
          {hint}
        </p>
      )}
      <input
        type="text"
        aria-labelledby="question"
        aria-describedby={hint && 'hint'}
        value={text}
        ref={(field) => {
          if (field && document.activeElement !== field) selectStem(field);
        }}
        onInput={({ currentTarget }) => setText(currentTarget.value)}
      />
      <p class="problem" role="alert">
        {problem}
      </p>
      {children}
      <Buttons action={action} disabled={!text.trim() || problem !== undefined} />
    </form>
  );
}

export function Buttons({
  action,
  refusal = 'Cancel',
  disabled = false,
}: {
  readonly action: string;
  readonly refusal?: string | undefined;
  readonly disabled?: boolean;
}) {
  return (
    <footer>
      <button
        type="button"
        onClick={({ currentTarget }) => currentTarget.closest('dialog')!.close()}
      >
        {refusal}
      </button>
      <button type="submit" class="main" disabled={disabled}>
        {action}
      </button>
    </footer>
  );
}

/** Selects a file's name without its ending, which people seldom change. */
function selectStem(field: HTMLInputElement): void {
  field.focus();
  const [, ending] = splitFileName(field.value);
  field.setSelectionRange(0, field.value.length - ending.length);
}

/** Shows a dialog until it is closed, and gives the last answer of its content. */
export function ask<Answer>(
  draw: (answer: (value: Answer) => void) => ComponentChildren,
): Promise<Answer | undefined> {
  const dialog = document.createElement('dialog');
  return new Promise((resolve) => {
    let given: Answer | undefined;
    dialog.addEventListener('close', () => {
      render(null, dialog);
      dialog.remove();
      resolve(given);
    });
    document.body.append(dialog);
    dialog.showModal(); // before its content, which takes the focus
    render(
      draw((value) => {
        given = value;
      }),
      dialog,
    );
    dialog.ariaLabel = dialog.querySelector('h2')?.textContent ?? null;
    // "Cancel" comes first, for whoever presses Enter without reading.
    if (document.activeElement === dialog || !dialog.contains(document.activeElement)) {
      dialog.querySelector<HTMLElement>('button:enabled')?.focus();
    }
  });
}
