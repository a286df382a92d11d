import { MergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import { useEffect, useRef } from 'preact/hooks';
import { keepingLineBreaks } from './text-editor.ts';
import type { DiskText, TextFile } from './text-file.ts';
import { theme } from './theme.ts';

interface ConflictProps {
  readonly file: TextFile;
  /** What another program has saved, or nothing when it has deleted the file. */
  readonly theirs: DiskText | undefined;
  /** Keeps both texts in the history, until the person decides. */
  readonly onKeepBoth: () => void;
}

/** Shows both texts, of which the person takes one or makes a third. */
export function Conflict({ file, theirs, onKeepBoth }: ConflictProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!theirs) return undefined;
    const breaks = keepingLineBreaks(theirs.text + file.text);
    const common = [theme, lineNumbers(), EditorView.lineWrapping, ...breaks];
    const tellEdits = EditorView.updateListener.of(({ docChanged, state }) => {
      if (docChanged) file.edit(() => state.doc.toString());
    });
    const merge = new MergeView({
      parent: place.current!,
      a: { doc: theirs.text, extensions: [common, EditorState.readOnly.of(true)] },
      b: { doc: file.text, extensions: [common, tellEdits] },
      revertControls: 'a-to-b',
      collapseUnchanged: { margin: 3, minSize: 6 },
    });
    return () => merge.destroy();
  }, [file, theirs]);
  return (
    <section class="conflict" aria-label="Two texts of this file">
      <p role="alert">
        {theirs
          ? 'Another program has saved this file while you edited it. Nothing is overwritten until you choose.'
          : 'This file was deleted while you edited it.'}
      </p>
      <div class="choices">
        <button type="button" onClick={() => file.takeTheirs()}>
          {theirs ? 'Take what is saved' : 'Give up my text'}
        </button>
        <button type="button" class="main" onClick={() => void file.keepMine()}>
          {theirs ? 'Save my text' : 'Save it again'}
        </button>
        <button type="button" onClick={onKeepBoth}>
          Decide later
        </button>
      </div>
      {theirs && (
        <div class="texts">
          <h3>Saved</h3>
          <h3>Yours</h3>
        </div>
      )}
      <div class="merge" ref={place} />
    </section>
  );
}
