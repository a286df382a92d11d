import type { EditorState } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/**
 * A double click on "9.5" marks all of it, as in other programs. The library would leave it at the 9, the 5 or the point, and
 * "9.7" typed over that gives another number.
 */
export const markingWholeNumbers = EditorView.domEventHandlers({
  dblclick(_, view) {
    const number = decimalAround(view.state);
    if (number) view.dispatch({ selection: { anchor: number.from, head: number.to } });
  },
});

const numbers = /(?<![\w.$])(?:\d*\.\d+|\d+(?=e[+-]))(?:e[+-]?\d+)?\w*(?!\w|\.)/gi; // no versions such as 1.2.3

/** The number with decimals or an exponent that the selection is a part of. KCL writes units right behind it. */
export function decimalAround({
  doc,
  selection,
}: EditorState): { readonly from: number; readonly to: number } | undefined {
  const { from, to } = selection.main;
  const line = doc.lineAt(from);
  for (const { index, 0: number } of line.text.matchAll(numbers)) {
    const start = line.from + index;
    const end = start + number.length;
    if (start <= from && to <= end && from < to) return { from: start, to: end };
  }
  return undefined;
}
