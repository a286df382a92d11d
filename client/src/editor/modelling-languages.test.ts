/*
 * Types samples of OpenSCAD and KCL line by line into an editor state without a view, and expects
 * the indentation that the language gives after Enter to match the sample.
 */
import { insertNewlineAndIndent } from '@codemirror/commands';
import { StreamLanguage, type StreamParser } from '@codemirror/language';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { kcl, openscad } from './modelling-languages.ts';

test.each<[string, StreamParser<unknown>, string[]]>([
  [
    'after references in OpenSCAD',
    openscad,
    ['use <../screws.scad>', 'include <sizes.scad>', '', 'translate([0, 0, 4])', '  screw();'],
  ],
  [
    'in KCL, where nothing ends a statement but its line',
    kcl,
    [
      'import width from "sizes.kcl"',
      'height = 4',
      'fn half(@side) {',
      '  a = side / 2',
      '  return a',
    ],
  ],
])('a new line begins where the next statement does %s', (_, language, lines) => {
  let state = EditorState.create({ extensions: StreamLanguage.define(language) });
  for (const [index, line] of lines.entries()) {
    if (index > 0) {
      insertNewlineAndIndent({ state, dispatch: (change) => (state = change.state) });
    }
    // Without its leading blanks, `  screw();` goes in as `screw();`, so the two blanks in the
    // result can only come from the Enter before it.
    state = state.update(state.replaceSelection(line.trimStart())).state;
  }
  expect(state.doc.toString()).toBe(lines.join('\n'));
});
