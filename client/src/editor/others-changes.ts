import { isolateHistory } from '@codemirror/commands';
import {
  Annotation,
  EditorSelection,
  EditorState,
  StateField,
  Transaction,
  type ChangeSet,
  type Extension,
  type Text,
} from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { changesBetween, type TextChange } from './merge-edits.ts';

/** Marks what an agent or another program has changed. */
export const fromElsewhere = Annotation.define<true>();

/**
 * Puts another text in place, line by line. The cursor stays in its line. "Undo" takes back what the person did and leaves
 * others' changes alone, unless they lie in a line that it would change: there it takes them back first, or pieces of them
 * would be left.
 */
export function changesFromElsewhere(state: EditorState, text: string): Transaction[] {
  const places = state.field(undoablePlaces, false) ?? [];
  const among: TextChange[] = [];
  const beside: TextChange[] = [];
  for (const change of changesBetween(state.doc.toString(), text)) {
    const isAmong = places.some((place) => goesInto(place, change, state.doc));
    (isAmong ? among : beside).push(change);
  }
  const besideSet = state.changes(beside);
  const amongSet = state.changes(among).map(besideSet);
  const steps: Transaction[] = [];
  const add = (changes: ChangeSet, undoing: Annotation<unknown>) => {
    if (changes.empty) return;
    const last = steps.at(-1)?.state ?? state;
    const selection = selectionAfter(changes, last);
    const isMoved = !selection.eq(last.selection.map(changes)); // telling one would close the list of completions
    const annotations = [fromElsewhere.of(true), undoing];
    steps.push(last.update({ changes, annotations, ...(isMoved && { selection }) }));
  };
  add(besideSet, Transaction.addToHistory.of(false));
  add(amongSet, isolateHistory.of('full'));
  return steps;
}

interface Place {
  readonly from: number;
  readonly to: number;
  /** Whether "undo" may join lines there, as after Enter within one, or where several took the place of one. */
  readonly joinsLines: boolean;
}

/** Whether a change goes into a line that "undo" would change, or between two that it would join. */
function goesInto(place: Place, { from, to, insert }: TextChange, doc: Text): boolean {
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
  const endsBelow = from === first.from && to === last.from && (!insert || insert.endsWith('\n'));
  const addsLines = from === to && (endsBelow || (from === first.to && insert.startsWith('\n')));
  if (addsLines) return place.joinsLines && place.from < from && place.to >= from;
  return place.from <= (endsBelow ? to - 1 : last.to) && place.to >= first.from;
}

/** Where "undo" and "redo" would change something, in the order of the text. */
const undoablePlaces = StateField.define<readonly Place[]>({
  create: () => [],
  update(places, change) {
    const { changes, docChanged, newDoc, startState } = change;
    if (!docChanged) return places;
    const all = places.map(({ from, to, joinsLines }) => ({
      joinsLines,
      from: changes.mapPos(from, -1),
      to: changes.mapPos(to, 1),
    }));
    if (change.annotation(Transaction.addToHistory) !== false) {
      changes.iterChangedRanges((oldFrom, oldTo, from, to) => {
        const first = newDoc.lineAt(from);
        const last = startState.doc.sliceString(Math.max(oldFrom, oldTo - 1), oldTo);
        const beginsWithinLine = first.from < from || (last !== '' && last !== '\n');
        all.push({ from, to, joinsLines: beginsWithinLine && first.to < to });
      });
    }
    return joined(all);
  },
});

function joined(places: readonly Place[]): readonly Place[] {
  const result: Place[] = [];
  for (const place of places.toSorted((one, other) => one.from - other.from)) {
    const last = result.at(-1);
    if (last && place.from <= last.to) {
      const joinsLines = last.joinsLines || place.joinsLines;
      result[result.length - 1] = { from: last.from, to: Math.max(last.to, place.to), joinsLines };
    } else result.push(place);
  }
  return result;
}

/** A cursor at the start of a line stays there when another program puts lines before it. */
function selectionAfter(changes: ChangeSet, { doc, selection }: EditorState): EditorSelection {
  const moved = (place: number) => changes.mapPos(place, doc.lineAt(place).from === place ? 1 : -1);
  return EditorSelection.create(
    selection.ranges.map(({ anchor, head }) => EditorSelection.range(moved(anchor), moved(head))),
    selection.mainIndex,
  );
}

/** The cursor may be far from what an agent has changed, and nobody would see that it was taken back. */
const showingWhatIsUndone = EditorState.transactionExtender.of((change) => {
  if (!change.docChanged || !(change.isUserEvent('undo') || change.isUserEvent('redo')))
    return null;
  let place: number | undefined;
  change.changes.iterChangedRanges((_from, _to, from) => (place ??= from));
  return { effects: EditorView.scrollIntoView(place!) };
});

/** Goes with the library's `history()`. */
export const undoingBesideOthers: Extension = [undoablePlaces, showingWhatIsUndone];
