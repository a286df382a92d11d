import { closeBrackets, closeBracketsKeymap, completionStatus } from '@codemirror/autocomplete';
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands';
import {
  bracketMatching,
  codeFolding,
  foldGutter,
  foldKeymap,
  indentOnInput,
} from '@codemirror/language';
import { forEachDiagnostic, setDiagnostics, type Diagnostic } from '@codemirror/lint';
import { gotoLine, highlightSelectionMatches, search, searchKeymap } from '@codemirror/search';
import {
  Compartment,
  countColumn,
  EditorState,
  StateEffect,
  StateField,
  type Extension,
} from '@codemirror/state';
import {
  Decoration,
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
  type DecorationSet,
} from '@codemirror/view';
import type { KernelIssue } from '@zorlen/types';
import { closingBrackets } from './closing-brackets.ts';
import { indentingLikeText } from './indentation.ts';
import { languageOf } from './languages.ts';
import { offeredWords } from './offered-words.ts';
import { changesFromElsewhere, fromElsewhere, undoingBesideOthers } from './others-changes.ts';
import type { TextSelection } from './text-file.ts';
import { theme } from './theme.ts';
import { markingWholeNumbers } from './whole-numbers.ts';

export interface TextEditorOptions {
  readonly path: string;
  readonly text: string;
  readonly isReadOnly?: boolean;
  /** The person has changed the text. */
  onEdit?(readText: () => string): void;
}

const MAX_HIGHLIGHTED_CHARACTERS = 1_000_000; // longer texts are data, and colours in them cost more than they tell

/** A thin frame around the library that edits text. */
export class TextEditor {
  readonly view: EditorView;
  readonly #language = new Compartment();
  readonly #lineBreaks = new Compartment();

  constructor(place: HTMLElement, { path, text, isReadOnly = false, onEdit }: TextEditorOptions) {
    const tellEdits = EditorView.updateListener.of(({ docChanged, transactions }) => {
      const isOwn = transactions.some(
        (change) => change.docChanged && !change.annotation(fromElsewhere),
      );
      if (docChanged && isOwn) onEdit?.(() => this.view.state.doc.toString());
    });
    this.view = new EditorView({
      parent: place,
      state: EditorState.create({
        doc: text,
        extensions: [
          this.#lineBreaks.of(keepingLineBreaks(text)),
          isReadOnly ? reading : [editing, indentingLikeText(path)],
          common,
          EditorView.contentAttributes.of({ 'aria-label': path }),
          this.#language.of([]),
          tellEdits,
        ],
      }),
    });
    void this.#findLanguage(path, text.length);
  }

  /** Puts the text in place that an agent or another program has made. */
  show(text: string): void {
    if (text.includes('\r')) {
      this.view.dispatch({ effects: this.#lineBreaks.reconfigure(keepingLineBreaks(text)) });
    }
    const changes = changesFromElsewhere(this.view.state, text);
    if (changes.length > 0) this.view.dispatch(changes);
  }

  /** Marks the places of problems, which say what is wrong when they are pointed at. */
  markProblems(issues: readonly KernelIssue[]): void {
    const { state } = this.view;
    const diagnostics = issues.flatMap(({ location, message, severity }): Diagnostic[] => {
      if (!location || location.startLineNumber > state.doc.lines) return []; // it is about an older text
      const line = state.doc.line(location.startLineNumber);
      const column = (given: number) => Math.min(line.from + given - 1, line.to);
      const from = column(location.startColumn);
      const to = location.endColumn === undefined ? line.to : column(location.endColumn);
      return [{ from, to: Math.max(from, to), severity, message }];
    });
    this.view.dispatch(setDiagnostics(state, diagnostics), { effects: markLines.of(diagnostics) });
  }

  /** What the person has selected, if anything. */
  get selection(): TextSelection | undefined {
    const { doc, selection } = this.view.state;
    const { from, to, empty } = selection.main;
    if (empty) return undefined;
    const [fromLine, toLine] = [from, to].map((place) => doc.lineAt(place).number);
    return { fromLine: fromLine!, toLine: toLine!, text: doc.sliceString(from, to) };
  }

  /** Has the first key take the place of the whole text. */
  selectAll(): void {
    this.view.dispatch({ selection: { anchor: 0, head: this.view.state.doc.length } });
  }

  /** Scrolls a line into view and puts the cursor there: where its problem begins, if it has one. */
  goToLine(number: number): void {
    const { state, scrollDOM } = this.view;
    const line = state.doc.line(Math.min(Math.max(1, number), state.doc.lines));
    const problems: number[] = [];
    forEachDiagnostic(state, (_, from) => {
      if (from >= line.from && from <= line.to) problems.push(from);
    });
    const place = problems.length > 0 ? Math.min(...problems) : line.from;
    const xMargin = scrollDOM.clientWidth / 3; // what is wrong follows the cursor, and would be out of sight
    this.view.dispatch({
      selection: { anchor: place },
      effects: EditorView.scrollIntoView(place, { y: 'center', xMargin }),
    });
  }

  async #findLanguage(path: string, length: number): Promise<void> {
    if (length > MAX_HIGHLIGHTED_CHARACTERS) return;
    const language = await languageOf(path);
    if (language) this.view.dispatch({ effects: this.#language.reconfigure(language) });
  }
}

/** A text that mixes line breaks keeps each as it is. */
export function keepingLineBreaks(text: string): Extension[] {
  return text.includes('\r') ? [EditorState.lineSeparator.of('\n')] : [];
}

const markLines = StateEffect.define<readonly Diagnostic[]>();

/** The lines with problems, by the worst of each. */
const markedLines = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { state, changes, effects }) {
    for (const effect of effects) {
      if (!effect.is(markLines)) continue;
      const lines = new Map<number, string>();
      for (const { from, severity } of effect.value) {
        const { from: start } = state.doc.lineAt(from);
        if (lines.get(start) !== 'error') lines.set(start, severity);
      }
      const ranges = Array.from(lines, ([start, severity]) =>
        Decoration.line({ class: severity }).range(start),
      );
      return Decoration.set(ranges, true);
    }
    return marks.map(changes);
  },
  provide: (field) => EditorView.decorations.from(field),
});

/**
 * The library scrolls back no further than to the cursor. In an indented line that would hide the margin, and the brace
 * below would seem to be gone.
 */
const scrollingToMargin = EditorView.scrollHandler.of((view, { head }) => {
  const { state, scrollDOM } = view;
  const { from, text } = state.doc.lineAt(head);
  const cursor = countColumn(text, state.tabSize, head - from) * view.defaultCharacterWidth;
  const isSeenFromMargin = cursor < scrollDOM.clientWidth / 2;
  if (cursor < scrollDOM.scrollLeft && isSeenFromMargin) scrollDOM.scrollLeft = 0;
  return false; // the library does the rest
});

const A_DAY = 24 * 60 * 60 * 1000;

const followingFocus = EditorView.domEventHandlers({
  focus({ relatedTarget }, view) {
    // The browser puts the cursor at the start when the text was out of the page meanwhile, as in a hidden tab.
    view.focus();
    // Whoever walks through the window with Tab comes out of the text again, until they press another key in it. Nothing
    // had the focus before if they come back from another program, where they may have typed here.
    const isFromElsewhere = relatedTarget && !view.dom.contains(relatedTarget as Node); // not from its own search
    if (isFromElsewhere) view.setTabFocusMode(A_DAY);
  },
  click: (_, view) => view.setTabFocusMode(false), // Tab indents
});

/**
 * Escape lets Tab out of the text until another key is pressed; the library would give people two seconds for that. Where it
 * closes the list of words, the next Tab still indents, as typing hands mean it.
 */
const leavingByEscape = EditorView.domEventObservers({
  keydown({ key }, view) {
    if (key !== 'Escape' || completionStatus(view.state) === 'active') return;
    queueMicrotask(() => view.setTabFocusMode(A_DAY)); // after the library
  },
});

/** The library begins the words of its search with small letters, and shortens some. */
const words = {
  next: 'Next',
  previous: 'Previous',
  all: 'All',
  'match case': 'Match case',
  regexp: 'Regular expression',
  'by word': 'Whole words',
  replace: 'Replace',
  'replace all': 'Replace all',
  go: 'Go',
};

const common: Extension = [
  theme,
  followingFocus,
  leavingByEscape,
  scrollingToMargin,
  lineNumbers({
    domEventHandlers: {
      // Else the frame around the text takes the focus, and what is typed then goes nowhere.
      mousedown(view, { from }) {
        view.dispatch({ selection: { anchor: from } });
        view.focus();
        return true;
      },
    },
  }),
  codeFolding(),
  foldGutter({ openText: '⌄', closedText: '›' }),
  markedLines,
  highlightSpecialChars(),
  drawSelection(),
  markingWholeNumbers,
  rectangularSelection(),
  bracketMatching(),
  highlightSelectionMatches(),
  search({ top: true }),
  EditorState.phrases.of(words),
  // The search would take this key for its own, and the number would be typed over the next place that it finds.
  keymap.of([{ key: 'Ctrl-g', run: gotoLine }, ...searchKeymap, ...foldKeymap, ...defaultKeymap]),
];

/** Nobody widens the window to read an example. */
const reading: Extension = [EditorState.readOnly.of(true), EditorView.lineWrapping];

const editing: Extension = [
  history(),
  undoingBesideOthers,
  indentOnInput(),
  closingBrackets,
  closeBrackets(),
  offeredWords,
  // Ctrl+D selects the next place with the same word, too. A further click with Ctrl would leave cursors behind.
  EditorState.allowMultipleSelections.of(true),
  EditorView.clickAddsSelectionRange.of(() => false),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  keymap.of([...closeBracketsKeymap, ...historyKeymap, indentWithTab]),
];
