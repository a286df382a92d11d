import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import type { KernelIssue } from '@zorlen/types';
import { Scope } from '../scope.ts';
import { Conflict } from './conflict.tsx';
import { Question } from './question.tsx';
import { TextEditor } from './text-editor.ts';
import type { TextFile } from './text-file.ts';
import { noteKey } from './typing.ts';

export interface EditorProps {
  readonly file: TextFile;
  /** What is wrong in this file. */
  readonly issues: readonly KernelIssue[];
  /** A line to show, until it is shown. */
  readonly place: { readonly line: number } | undefined;
  readonly onPlaceShown: () => void;
  /** Whether the file was made just now: its text gets the focus, and the first key takes the place of all of it. */
  readonly isNew: boolean;
  readonly onFocused: () => void;
  /** The person has begun to type. */
  readonly onEdit: () => void;
  /** Another program has saved the file too, and the person wants to decide later. */
  readonly onKeepBoth: () => void;
}

/** The text of a file. It saves itself shortly after the last key. */
export function Editor({ onKeepBoth, ...props }: EditorProps) {
  const { file } = props;
  const { value: state } = file.state;
  const { isCompared } = file;
  return (
    <div class="editor">
      {state.name === 'failed' && (
        <p class="problem" role="alert">
          Your changes aren’t saved yet. {state.problem}
          <button type="button" onClick={() => void file.save()}>
            Try again
          </button>
        </p>
      )}
      {state.name === 'closed' && <p class="hint">{state.problem}</p>}
      {state.name === 'conflict' && !isCompared && (
        <Question file={file} conflict={state} onKeepBoth={onKeepBoth} />
      )}
      {state.name === 'conflict' && isCompared && state.theirs && (
        <Conflict file={file} theirs={state.theirs} onKeepBoth={onKeepBoth} />
      )}
      {state.name !== 'closed' && state.name !== 'loading' && (
        <EditedText {...props} isHidden={isCompared} />
      )}
    </div>
  );
}

interface EditedTextProps extends Omit<EditorProps, 'onKeepBoth'> {
  /** The person compares texts. The editor stays, and with it what can be undone. */
  readonly isHidden: boolean;
}

function EditedText(props: EditedTextProps) {
  const { file, issues, place, onPlaceShown, isNew, onFocused, onEdit, isHidden } = props;
  const element = useRef<HTMLDivElement>(null);
  const editor = useRef<TextEditor>(undefined);
  useEffect(() => {
    const scope = new Scope();
    const text = new TextEditor(element.current!, {
      path: file.path,
      text: file.text,
      onEdit(readText) {
        noteKey();
        file.edit(readText);
        onEdit();
      },
    });
    editor.current = text;
    scope.own(() => text.view.destroy());
    file.readSelection = () => text.selection;
    scope.own(() => (file.readSelection = undefined));
    const shown = file.loaded.value;
    scope.own(
      file.loaded.subscribe((loaded) => {
        if (loaded && loaded !== shown && !file.isCompared) text.show(loaded.text);
      }),
    );
    return () => scope.close();
  }, [file]);
  useLayoutEffect(() => {
    if (isHidden || !editor.current) return;
    editor.current.show(file.text);
    editor.current.view.focus();
  }, [isHidden]);
  useEffect(() => editor.current!.markProblems(issues), [issues, file.loaded.value]);
  useEffect(() => {
    if (!place) return;
    editor.current!.goToLine(place.line);
    editor.current!.view.focus(); // whoever clicked on a problem goes on to mend it
    onPlaceShown();
  }, [place]);
  useEffect(() => {
    if (!isNew) return;
    editor.current!.view.focus();
    editor.current!.selectAll();
    onFocused();
  }, [isNew]);
  return <div class="code" hidden={isHidden} ref={element} />;
}
