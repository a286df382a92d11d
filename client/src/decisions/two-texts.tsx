import { MergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import type { ConflictRead } from '@zorlen/revisions/channel';
import { useEffect, useRef } from 'preact/hooks';
import { keepingLineBreaks } from '../editor/text-editor.ts';
import { theme } from '../editor/theme.ts';
import type { Side } from './state.ts';

export interface TwoTextsProps {
  readonly path: string;
  /** The values of a record that both sides changed. */
  readonly keys: readonly string[];
  readonly labels: { readonly ours: string; readonly theirs: string };
  readonly sides: ConflictRead | undefined;
  readonly onChoose: (side: Side, content?: string) => void;
}

/** Both versions of a file. The person keeps one of them, or makes a third from both where they are texts. */
export function TwoTexts({ path, keys, labels, sides, onChoose }: TwoTextsProps) {
  const place = useRef<HTMLDivElement>(null);
  const view = useRef<MergeView>(undefined);
  const { ours, theirs, draft = ours } = sides?.files.find((file) => file.path === path) ?? {};
  useEffect(() => {
    if (theirs === undefined || draft === undefined) return undefined;
    const breaks = keepingLineBreaks(theirs + draft);
    const common = [theme, lineNumbers(), EditorView.lineWrapping, ...breaks];
    const merge = new MergeView({
      parent: place.current!,
      a: { doc: theirs, extensions: [common, EditorState.readOnly.of(true)] },
      b: { doc: draft, extensions: [common] },
      revertControls: 'a-to-b',
      collapseUnchanged: { margin: 3, minSize: 6 },
    });
    view.current = merge;
    return () => merge.destroy();
  }, [theirs, draft]);
  const isText = draft !== undefined;
  const isSame = labels.ours === labels.theirs;
  return (
    <section class="two-texts" aria-label={`Both versions of ${path}`}>
      <div class="choices">
        <button type="button" onClick={() => onChoose('theirs')}>
          {isSame ? 'Keep what is saved' : `Keep the file of ${labels.theirs}`}
        </button>
        <button type="button" onClick={() => onChoose('ours')}>
          {isSame ? 'Keep what you wrote' : `Keep the file of ${labels.ours}`}
        </button>
        {isText && (
          <button
            type="button"
            onClick={() => onChoose('editor', view.current!.b.state.doc.toString())}
          >
            Keep the text on the right
          </button>
        )}
      </div>
      {keys.length > 0 && <p>Both changed {keys.join(', ')}.</p>}
      {isText ? (
        <div class="texts">
          <h3>{isSame ? 'Saved' : labels.theirs}</h3>
          <h3>{isSame ? 'Yours' : `${labels.ours}, with what fits of ${labels.theirs}`}</h3>
        </div>
      ) : (
        sides && <p class="hint">This file can’t be shown as text. Keep one of its versions.</p>
      )}
      <div class="merge" ref={place} />
    </section>
  );
}
