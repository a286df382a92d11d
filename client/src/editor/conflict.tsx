import { MergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import { useEffect, useRef } from 'preact/hooks';
import type { DiskText } from './disk-text.ts';
import { changesBetween } from './merge-edits.ts';
import { Choices } from './question.tsx';
import { keepingLineBreaks } from './text-editor.ts';
import type { TextFile } from './text-file.ts';
import { theme } from './theme.ts';

interface ConflictProps {
  readonly file: TextFile;
  /** What another program has saved. */
  readonly theirs: DiskText;
  /** Keeps both texts in the history, until the person decides. */
  readonly onKeepBoth: () => void;
}

/** Shows both texts, of which the person takes one or makes a third. */
export function Conflict({ file, theirs, onKeepBoth }: ConflictProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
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
    // The other program may save again while the person types here. The next key must find that in the text.
    const unfollow = file.state.subscribe((state) => {
      if (state.name !== 'conflict' || !state.isCompared || !state.theirs) return;
      const { a, b } = merge;
      const { text: mine } = file; // the first change makes the file read the second text
      a.dispatch({ changes: changesBetween(a.state.doc.toString(), state.theirs.text) });
      b.dispatch({ changes: changesBetween(b.state.doc.toString(), mine) });
    });
    return () => {
      unfollow();
      merge.destroy();
    };
  }, [file]);
  return (
    <section class="conflict" aria-label="Two texts of this file">
      <p>
        Another program has saved this file while you edited it. Nothing is overwritten until you
        choose.
      </p>
      <div class="choices">
        <Choices file={file} theirs={theirs} onKeepBoth={onKeepBoth} />
        <button type="button" onClick={() => file.compare(false)}>
          Back to my text
        </button>
      </div>
      <div class="texts">
        <h3>Saved</h3>
        <h3>Yours</h3>
      </div>
      <div class="merge" ref={place} />
    </section>
  );
}
