/*
 * Shows how two texts of one file differ, in a read-only editor below a line of words for each
 * notice. The editor lives outside of what Preact renders: an effect builds it in an otherwise
 * empty div, and builds it anew when the path or one of the texts changes.
 */
import { unifiedMergeView } from '@codemirror/merge';
import { EditorState } from '@codemirror/state';
import { EditorView, lineNumbers } from '@codemirror/view';
import type { FileChange } from '@zorlen/revisions/channel';
import { useEffect, useRef } from 'preact/hooks';
import { theme } from '../editor/theme.ts';

/** A file with what was added to it and what was taken away. */
export function ChangedText({ path, original, modified, notices = [] }: FileChange) {
  const place = useRef<HTMLDivElement>(null);
  // An empty string is text too, so a file that was emptied still gets its editor.
  const isText = original !== undefined || modified !== undefined;
  useEffect(() => {
    // Without text the div isn't rendered, and the editor would have no parent.
    if (!isText) return undefined;
    // A deleted file gives an empty document, with its whole original marked as taken away.
    const view = new EditorView({
      parent: place.current!,
      doc: modified ?? '',
      extensions: [
        theme,
        lineNumbers(),
        EditorView.lineWrapping,
        EditorState.readOnly.of(true),
        EditorView.contentAttributes.of({ 'aria-label': path }),
        // A new file is new throughout, and needs no marks.
        original === undefined
          ? []
          : unifiedMergeView({
              original,
              mergeControls: false,
              collapseUnchanged: { margin: 3, minSize: 6 },
            }),
      ],
    });
    // Otherwise the old editor would stay in the div beside its successor.
    return () => view.destroy();
  }, [path, original, modified, isText]);
  return (
    <>
      {notices.map((notice) => (
        <p key={notice} class="hint">
          {noticeWords[notice]}
        </p>
      ))}
      {isText ? (
        <div class="text" ref={place} />
      ) : (
        <p class="hint">This file can’t be shown as text.</p>
      )}
    </>
  );
}

const noticeWords = {
  'empty-added': 'The file is empty.',
  'empty-deleted': 'The file was empty.',
  encoding: 'The text has another encoding now.',
  'executable-added': 'The file can be run as a program now.',
  'executable-removed': 'The file can’t be run as a program any more.',
  'line-endings': 'The lines end in another way now.',
  'final-newline': 'The line break at the end was added or removed.',
} as const;
