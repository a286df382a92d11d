/*
 * Tells a person that their file was changed or is gone while they were editing, and passes their
 * decision on. With `theirs` there is a text to compare, so the message leads to the comparison;
 * without it the choices stand in the message itself. Nothing is stored here: the buttons call
 * `file` or `onKeepBoth`.
 */
import type { TextConflict, TextFile } from './text-file.ts';

interface QuestionProps {
  readonly file: TextFile;
  readonly conflict: TextConflict;
  /** Keeps both texts in the history, until the person decides. */
  readonly onKeepBoth: () => void;
}

/** Says above the text what another program has done, while the person goes on writing. */
export function Question({ file, conflict, onKeepBoth }: QuestionProps) {
  const { theirs, lines } = conflict;
  return (
    <div class="problem">
      <p role="alert">
        {theirs
          ? `Another program has changed ${placeOf(lines)}, too.`
          : 'This file was moved or deleted while you edited it.'}
      </p>
      {theirs ? (
        <button type="button" onClick={() => file.compare(true)}>
          Compare …
        </button>
      ) : (
        <Choices file={file} theirs={theirs} onKeepBoth={onKeepBoth} />
      )}
    </div>
  );
}

export function Choices({
  file,
  theirs,
  onKeepBoth,
}: Omit<QuestionProps, 'conflict'> & Pick<TextConflict, 'theirs'>) {
  return (
    <>
      <button type="button" onClick={() => file.takeTheirs()}>
        {theirs ? 'Take what is saved' : 'Give up my text'}
      </button>
      <button type="button" class="main" onClick={() => void file.keepMine()}>
        {theirs ? 'Save my text' : 'Save it again'}
      </button>
      <button type="button" onClick={onKeepBoth}>
        Decide later
      </button>
    </>
  );
}

const MOST_NUMBERS = 4; // more of them say nothing

function placeOf(lines: readonly number[]): string {
  if (lines.length === 0) return 'this file';
  if (lines.length === 1) return `line ${lines[0]}`;
  if (lines.length > MOST_NUMBERS) return `${lines.length} of your lines`;
  return `lines ${lines.slice(0, -1).join(', ')} and ${lines.at(-1)}`;
}
