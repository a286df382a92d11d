/*
 * Shows two versions of a file and has the person keep one, or edit the right one and keep that.
 * What was read of the file decides which of these is offered. An effect builds the CodeMirror
 * views in a div that Preact leaves empty, and rebuilds them when one of its inputs changes. Each
 * edit therefore goes to the written texts at once, from where a new view takes it up again.
 */
import { MergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import type { ConflictRead } from '@zorlen/revisions/channel';
import { useEffect, useRef } from 'preact/hooks';
import { keepingLineBreaks } from '../editor/text-editor.ts';
import { theme } from '../editor/theme.ts';
import type { SideWords } from '../project/side-words.ts';
import { SideButtons } from './side-buttons.tsx';
import type { Side } from './state.ts';
import type { WrittenTexts } from './written-texts.ts';

export interface TwoTextsProps {
  /** What the versions are of. */
  readonly title: string;
  readonly path: string;
  /** Whether its text tells a person nothing. */
  readonly isUnread: boolean;
  /** The values of a record that both sides changed. */
  readonly keys: readonly string[];
  readonly words: SideWords;
  /**
   * Undefined until they are read. There are no buttons and no texts before that.
   */
  readonly sides: ConflictRead | undefined;
  /**
   * Content comes only with the side "editor"; the buttons for theirs and ours send none.
   */
  readonly onChoose: (side: Side, content?: string) => void;
  readonly written: WrittenTexts;
  /** What the file is called among these. */
  readonly writtenAs: string;
}

/** Both versions of a file. The person keeps one of them, or makes a third from both where they are texts. */
export function TwoTexts(props: TwoTextsProps) {
  const { title, path, isUnread, keys, words, sides, onChoose, written, writtenAs } = props;
  const place = useRef<HTMLDivElement>(null);
  const view = useRef<MergeView>(undefined);
  const file = sides?.files.find((one) => one.path === path);
  // A file not yet read counts as one to choose whole, so nothing can be edited too early. Without
  // a draft of its own, the right side starts from ours.
  const { ours, theirs, draft = ours, chooseOne = true, lacking } = file ?? {};
  // Where one side lacks the file, the one text that is left is shown alone, with nothing to
  // compare.
  const only = lacking && (theirs ?? ours);
  // Tells whether a choice covers only a part of the file. Keys in a file to choose from make it
  // "values", a draft in an editable one makes it "lines", and all else is the whole "file".
  const isMerged = chooseOne ? keys.length > 0 : file?.draft !== undefined;
  const what = !isMerged ? 'file' : chooseOne ? 'values' : 'lines';
  useEffect(() => {
    if (isUnread) return undefined;
    const common = [theme, lineNumbers(), EditorView.lineWrapping];
    const readOnly = EditorState.readOnly.of(true);
    if (only !== undefined) {
      const text = new EditorView({
        parent: place.current!,
        doc: only,
        extensions: [common, readOnly],
      });
      return () => text.destroy();
    }
    if (theirs === undefined || draft === undefined) return undefined;
    // Has to come before the merge view is made, as both of its editors take their extensions from
    // this list.
    common.push(...keepingLineBreaks(theirs + draft));
    // The draft is kept along with the text, since it is what the person started from. A later
    // read can then join the edits with a draft that has changed meanwhile.
    const keepWritten = EditorView.updateListener.of(({ docChanged, state }) => {
      if (docChanged) written.write(writtenAs, draft, state.doc.toString());
    });
    // Theirs is on the left and can't be edited. The controls that copy a change to the right are
    // left out where the right side is read-only too.
    const merge = new MergeView({
      parent: place.current!,
      a: { doc: theirs, extensions: [common, readOnly] },
      b: {
        doc: written.read(writtenAs, draft) ?? draft,
        extensions: [common, chooseOne ? readOnly : keepWritten],
      },
      ...(!chooseOne && { revertControls: 'a-to-b' }),
      collapseUnchanged: { margin: 3, minSize: 6 },
    });
    // The button that keeps the right text is outside this effect and reads the document through
    // this ref.
    view.current = merge;
    // Without this, the next run would add a second view to the same div.
    return () => merge.destroy();
  }, [isUnread, only, theirs, draft, chooseOne, written, writtenAs]);
  const areTexts = !isUnread && theirs !== undefined && ours !== undefined;
  return (
    <section class="two-texts" aria-label={`Both versions of ${title}`}>
      <div class="choices">
        {file && <SideButtons lacking={lacking} words={words} what={what} onChoose={onChoose} />}
        {areTexts && !chooseOne && (
          <button
            type="button"
            onClick={() => onChoose('editor', view.current!.b.state.doc.toString())}
          >
            Keep the text on the right
          </button>
        )}
      </div>
      {isMerged && (
        <p>
          What only one of them changed elsewhere stays. The whole file of either is in the history.
        </p>
      )}
      {!isUnread && keys.length > 0 && <p>Both changed {keys.join(', ')}.</p>}
      {areTexts && (
        <div class="texts">
          <h3>{words.theirs.title}</h3>
          <h3>
            {draft === ours
              ? words.ours.title
              : `${words.ours.title}, with what fits of ${words.theirs.title}`}
          </h3>
        </div>
      )}
      {file && !isUnread && !areTexts && only === undefined && (
        <p class="hint">This file can’t be shown as text. Keep one of its versions.</p>
      )}
      {!isUnread && <div class="merge" ref={place} />}
    </section>
  );
}
