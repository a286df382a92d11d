/*
 * Gives a CodeMirror editor its look as a single extension: one part styles the editor's frame,
 * gutters, panels and tooltips, the other colours the words of the code. The colours are CSS
 * variables, which the browser resolves anew when the page's values change, so the editor needn't
 * be reconfigured for that. The theme isn't declared as a dark one, so the library's base rules
 * for light editors apply wherever no rule here overrides them.
 */
import { HighlightStyle, syntaxHighlighting } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import { tags } from '@lezer/highlight';

// The colours are those of the page's style sheet, which has them for light and dark.

const surface = EditorView.theme({
  '&': { height: '100%', color: 'var(--text)', backgroundColor: 'transparent' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--code-font)', fontSize: '12px', lineHeight: '1.65' },
  '.cm-content': { padding: '0.3rem 0 3rem', caretColor: 'var(--text)' },
  '.cm-cursor': { borderLeftColor: 'var(--text)' },
  '.cm-gutters': { border: '0', color: 'var(--quiet)', backgroundColor: 'var(--panel)' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '2.6rem', padding: '0 0.2rem 0 0.8rem' },
  '.cm-activeLine, .cm-activeLineGutter': { backgroundColor: 'transparent' },
  // Translucent, since the selection lies beneath the lines.
  '&.cm-focused .cm-activeLine': {
    backgroundColor: 'color-mix(in srgb, var(--text) 6%, transparent)',
  },
  '&.cm-focused .cm-activeLineGutter': { color: 'var(--text)' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground':
    {
      backgroundColor: 'var(--chosen)',
    },
  '.cm-selectionMatch': { backgroundColor: 'var(--chosen)' },
  '.cm-panels': {
    color: 'var(--text)',
    backgroundColor: 'var(--panel)',
    borderColor: 'var(--line)',
  },
  // The library's own fields and buttons are light ones, also in the dark.
  '.cm-panel.cm-search': { padding: '0.4rem 2rem 0.4rem 0.6rem', font: 'inherit' },
  '.cm-panel.cm-search label': { fontSize: 'inherit' },
  '.cm-panel .cm-textfield': {
    padding: '0.2rem 0.4rem',
    font: 'inherit',
    color: 'inherit',
    backgroundColor: 'var(--panel)',
    border: '1px solid var(--line)',
    borderRadius: '0.3rem',
  },
  '.cm-panel .cm-button': {
    padding: '0.2rem 0.7rem',
    font: 'inherit',
    color: 'inherit',
    background: 'var(--panel)',
    border: '1px solid var(--line)',
    borderRadius: '0.3rem',
  },
  '.cm-panel .cm-button:hover, .cm-panel .cm-button:active': { background: 'var(--hover)' },
  '.cm-panel.cm-search [name=close]': { padding: '0 0.4rem', font: 'inherit', color: 'inherit' },
  '.cm-tooltip': {
    color: 'var(--text)',
    backgroundColor: 'var(--panel)',
    border: '1px solid var(--line)',
    borderRadius: '0.3rem',
  },
  '.cm-tooltip-autocomplete ul li[aria-selected]': {
    color: 'var(--text)',
    backgroundColor: 'var(--chosen)',
  },
  '.cm-collapsedLines': { color: 'var(--quiet)', background: 'var(--hover)' },
  '.cm-collapsedLines:before, .cm-collapsedLines:after': { content: '"⋯"' }, // most fonts lack the library's sign
  '.cm-foldPlaceholder': { color: 'var(--quiet)', backgroundColor: 'var(--hover)', border: '0' },
});

/**
 * The library looks for a rule for the most specific tag first and then for its parents, so a line
 * comment takes the colour of `tags.comment`. `tags.null` and `tags.atom` are kinds of keyword
 * there and would get the keyword's colour if they weren't listed with the numbers. Plain variable
 * names match no rule and keep the text colour; only those marked as standard ones get a colour of
 * their own.
 */
const words = HighlightStyle.define([
  { tag: tags.comment, color: 'var(--quiet)' },
  { tag: [tags.string, tags.regexp], color: 'var(--code-text)' },
  { tag: [tags.keyword, tags.modifier, tags.heading], color: 'var(--code-keyword)' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom], color: 'var(--code-number)' },
  {
    tag: [tags.typeName, tags.className, tags.tagName, tags.standard(tags.name)],
    color: 'var(--code-name)',
  },
  { tag: tags.invalid, color: 'var(--error)' },
]);

/**
 * Without the `fallback` option, this style takes the place of highlighters that are registered as
 * fallbacks, such as the library's default one.
 */
export const theme: Extension = [surface, syntaxHighlighting(words)];
