import { Prec, StateField, type Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/** Where the docstring ends that somebody is typing, with the closing quotes that the editor has added. */
const endOfDocstring = StateField.define<number | undefined>({
  create: () => undefined,
  update(end, change) {
    const { head } = change.newSelection.main;
    if (change.docChanged && change.isUserEvent('input.type')) {
      const around = change.newDoc.sliceString(head - 3, head + 3);
      if (around === '""""""' || around === "''''''") return head + 3;
    }
    const moved = end && change.changes.mapPos(end, -1);
    return moved && head < moved ? moved : undefined;
  },
});

/** The library steps over all three closing quotes at the first one that is typed, and the other two came on top. */
const quoteByQuote = EditorView.inputHandler.of((view, from, to, typed) => {
  const { state } = view;
  const end = state.field(endOfDocstring);
  if (!end || from !== to || state.selection.ranges.length > 1) return false;
  if (state.readOnly || view.compositionStarted) return false;
  const ahead = state.sliceDoc(from, end);
  if (!/^(["'])\1{0,2}$/.test(ahead)) return false;
  const quote = ahead[0]!;
  if (typed !== quote && ahead.length === 3) return false;
  // Quotes that more text follows are part of it, and the closing ones are still to come.
  const insert = typed === quote ? '' : typed + quote.repeat(3 - ahead.length);
  view.dispatch({
    changes: { from, insert },
    selection: { anchor: from + typed.length },
    userEvent: 'input.type',
    scrollIntoView: true,
  });
  return true;
});

export const docstrings: Extension = [endOfDocstring, Prec.high(quoteByQuote)];
