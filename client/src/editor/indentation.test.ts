import { insertNewlineAndIndent } from '@codemirror/commands';
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { indentingLikeText } from './indentation.ts';
import { languageOf } from './languages.ts';

test.each([
  ['plate.py', 'def main(width=60):', '    '],
  [
    'plate.py',
    'def main(\n        width=60):\n    with BuildPart() as plate:\n        Box(1, 2, 3)',
    '        ',
  ],
  ['plate.py', '"""Sizes:\n  small\n"""\ndef main():\n    for x in []:\n        pass', '        '],
  ['plate.py', 'def main():\n  for x in []:\n    pass', '    '],
  ['plate.ts', 'function main() {', '  '],
  ['plate.scad', 'module plate()\n{\n    cube(60);', '    '],
  ['plate.ts', 'function main() {\n    if (true) {\n        run();', '        '],
  ['plate.ts', 'function main() {\n\tif (true) {\n\t\trun();', '\t\t'],
])('in %s, a line after %j begins with %j', async (path, text, indentation) => {
  let state = EditorState.create({
    doc: text,
    selection: { anchor: text.length },
    extensions: [indentingLikeText(path), (await languageOf(path))!],
  });
  insertNewlineAndIndent({ state, dispatch: (change) => (state = change.state) });
  expect(state.doc.line(state.doc.lines).text).toBe(indentation);
});
