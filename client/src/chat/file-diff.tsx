/*
 * Shows the new text in an editor that can't be changed, with its differences from the old text
 * marked and longer unchanged stretches folded. The editor opens only once the language for the
 * path has loaded, so an abort signal ties it to the effect that asked for it. New props end the
 * old editor and build another.
 */
import { unifiedMergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import { useEffect, useRef } from 'preact/hooks';
import { languageOf } from '../editor/languages.ts';
import { keepingLineBreaks } from '../editor/text-editor.ts';
import { theme } from '../editor/theme.ts';

export interface FileDiffProps {
  readonly path: string;
  readonly before: string;
  readonly after: string;
}

const SCAN_LIMIT = 10_000; // else two large texts without much in common would hold up the page

/** What has changed in a text, with a few lines around it. */
export function FileDiff({ path, before, after }: FileDiffProps) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const ending = new AbortController();
    const open = async () => {
      const language = await languageOf(path);
      // The effect may have ended while the language loaded. A view made now would stay for good,
      // as a listener added to an aborted signal isn't called.
      if (ending.signal.aborted) return;
      const view = new EditorView({
        parent: place.current!,
        doc: after,
        extensions: [
          theme,
          lineNumbers(),
          EditorView.lineWrapping, // nobody agrees to what stands out of sight
          ...keepingLineBreaks(before + after),
          language ?? [],
          EditorState.readOnly.of(true),
          EditorView.editable.of(false),
          EditorView.contentAttributes.of({ 'aria-label': `Changes in ${path}`, tabindex: '0' }),
          unifiedMergeView({
            original: before,
            mergeControls: false,
            gutter: false,
            collapseUnchanged: { margin: 2, minSize: 3 },
            diffConfig: { scanLimit: SCAN_LIMIT },
          }),
        ],
      });
      ending.signal.addEventListener('abort', () => view.destroy());
    };
    // Not awaited, since an effect has to return its cleanup at once.
    void open();
    return () => ending.abort();
  }, [path, before, after]);
  return <div class="diff" ref={place} />;
}
