import {
  acceptCompletion,
  autocompletion,
  closeCompletion,
  completionStatus,
  currentCompletions,
  moveCompletionSelection,
  nextSnippetField,
  selectedCompletion,
  type Completion,
} from '@codemirror/autocomplete';
import { getIndentUnit, language } from '@codemirror/language';
import {
  countColumn,
  EditorSelection,
  Prec,
  type EditorState,
  type Extension,
} from '@codemirror/state';
import { keymap, tooltips, type Command } from '@codemirror/view';

/** Tab takes the word that an arrow key has chosen, or else the first one. */
const takeWord: Command = (view) => {
  const { state } = view;
  if (completionStatus(state) !== 'active') return false;
  if (selectedCompletion(state)) return acceptCompletion(view);
  const [first] = currentCompletions(state);
  if (first && isThere(first, state)) {
    closeCompletion(view);
    return false;
  }
  return moveCompletionSelection(true)(view) && acceptCompletion(view);
};

/** A list that offers only the word that stands there would keep the arrow keys from moving the cursor. */
const leaveNeedlessList: Command = (view) => {
  const words = currentCompletions(view.state);
  if (words.length > 0 && words.every((word) => isThere(word, view.state))) closeCompletion(view);
  return false;
};

function isThere({ label, apply }: Completion, { doc, selection }: EditorState): boolean {
  const { head } = selection.main;
  return !apply && doc.sliceString(doc.lineAt(head).from, head).endsWith(label);
}

/** Behind a text, Tab adds blanks up to the next step. The library would move the line, which Python refuses. */
const addBlanks: Command = ({ state, dispatch }) => {
  const isList = state.facet(language)?.name === 'markdown'; // people nest lists by Tab
  const textsBefore = state.selection.ranges.map(({ head }) =>
    state.sliceDoc(state.doc.lineAt(head).from, head),
  );
  const isBehindText = textsBefore.every((text) => text.trim());
  if (state.readOnly || isList || !isBehindText) return false;
  if (state.selection.ranges.some(({ empty }) => !empty)) return false;
  const unit = getIndentUnit(state);
  const changes = state.changeByRange(({ head }) => {
    const { from } = state.doc.lineAt(head);
    const column = countColumn(state.sliceDoc(from, head), state.tabSize);
    const insert = ' '.repeat(unit - (column % unit));
    return { changes: { from: head, insert }, range: EditorSelection.cursor(head + insert.length) };
  });
  dispatch(state.update(changes, { userEvent: 'input', scrollIntoView: true }));
  return true;
};

/**
 * Words that are offered while somebody types. Enter takes only what an arrow key has chosen: a list opens by itself, and
 * whoever ends a line with a short name would find another word there, and no new line.
 */
export const offeredWords: Extension = [
  Prec.highest(
    keymap.of([
      // Those who fill in the fields of a loop that was offered go on to the next one.
      { key: 'Tab', run: (view) => nextSnippetField(view) || takeWord(view) || addBlanks(view) },
      { key: 'ArrowUp', run: leaveNeedlessList },
      { key: 'ArrowDown', run: leaveNeedlessList },
    ]),
  ),
  autocompletion({ activateOnTyping: true, selectOnOpen: false }),
  tooltips({ tooltipSpace: partInSight }),
];

/** Without what lies below a tablet’s keyboard, or beside what two fingers have enlarged. */
function partInSight() {
  const { offsetLeft: left, offsetTop: top, width, height } = visualViewport!;
  return { left, top, right: left + width, bottom: top + height };
}
