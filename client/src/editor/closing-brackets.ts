import { matchBrackets, syntaxTree } from '@codemirror/language';
import {
  RangeSet,
  RangeValue,
  StateField,
  type EditorState,
  type Extension,
  type Transaction,
} from '@codemirror/state';
import { EditorView } from '@codemirror/view';

const MAX_BLANKS = 1000; // nobody looks further for a bracket

/** A pair of brackets of which the editor has added the closing one. */
class Pair extends RangeValue {
  override startSide = 1;
  override endSide = -1;
}
const pair = new Pair();

const addedPairs = StateField.define<RangeSet<Pair>>({
  create: () => RangeSet.empty,
  update(pairs, change) {
    const moved = pairs.map(change.changes);
    const { head } = change.newSelection.main;
    return addsPairAround(head, change)
      ? moved.update({ add: [pair.range(head - 1, head + 1)] })
      : moved;
  },
});

function addsPairAround(place: number, change: Transaction): boolean {
  if (!change.docChanged || !change.isUserEvent('input.type')) return false;
  if (!/^(\(\)|\[\]|\{\})$/.test(change.newDoc.sliceString(place - 1, place + 1))) return false;
  let isNew = false;
  change.changes.iterChangedRanges((_from, _to, from, to) => {
    isNew ||= from < place && place < to;
  });
  return isNew;
}

/**
 * Whoever closes each bracket finds the one that the editor has added some lines below. The library steps over it only in
 * the same line.
 */
const steppingOver = EditorView.inputHandler.of((view, from, to, typed) => {
  const { state } = view;
  if (from !== to || state.selection.ranges.length > 1 || !/^[)\]}]$/.test(typed)) return false;
  if (state.readOnly || view.compositionStarted) return false;
  const [blanks] = /^\s*/.exec(state.sliceDoc(from, from + MAX_BLANKS))!;
  const closing = from + blanks.length;
  if (state.sliceDoc(closing, closing + 1) !== typed) return false;
  if (blanks && !blanks.includes('\n')) return false;
  if (isInComment(state, from)) return false;
  if (!closesAddedPair(state, closing)) return false;
  const line = state.doc.lineAt(from);
  const isBlank = line.text.slice(0, from - line.from).trim() === '';
  const start = isBlank ? line.from : from;
  const end = isBlank ? state.doc.lineAt(closing).from : closing;
  view.dispatch({
    changes: { from: start, to: end },
    selection: { anchor: closing + 1 - (end - start) },
    userEvent: 'input.type',
    scrollIntoView: true,
  });
  return true;
});

/** Enter would move the closing one out of the comment, as after `// difference() {`, and break the code. */
const addingNoneInComments = EditorView.inputHandler.of((view, from, _to, typed, insert) => {
  const { state } = view;
  if (state.selection.ranges.some(({ empty }) => !empty)) return false; // that gets brackets around it
  if (view.compositionStarted || !/^[([{]$/.test(typed) || !isInComment(state, from)) return false;
  view.dispatch(insert());
  return true;
});

function isInComment(state: EditorState, place: number): boolean {
  return /comment/i.test(syntaxTree(state).resolveInner(place, -1).name);
}

/** A bracket that was added may belong to another pair by now, as where somebody puts an `if` around existing lines. */
function closesAddedPair(state: EditorState, closing: number): boolean {
  const match = matchBrackets(state, closing + 1, -1, { maxScanDistance: Infinity });
  let isClosed = false;
  state.field(addedPairs).between(closing, closing + 1, (start, end) => {
    if (end !== closing + 1) return;
    // The language finds no pairs in what it doesn't understand.
    isClosed = match?.end ? match.end.from === start : isEven(state.sliceDoc(start, end));
  });
  return isClosed;
}

function isEven(text: string): boolean {
  const count = (bracket: string) => text.split(bracket).length;
  return count(text.at(0)!) === count(text.at(-1)!);
}

/** Goes before the library's own `closeBrackets()`. */
export const closingBrackets: Extension = [addedPairs, steppingOver, addingNoneInComments];
