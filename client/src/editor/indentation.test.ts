/*
 * Presses Enter at the end of a text and checks how far in the new line begins. The unit comes
 * from the text or the file's ending, the number of units from the language.
 */
import { defaultKeymap } from '@codemirror/commands';
import { keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { Typist } from './fixtures/typist.ts';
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
  // In the docstring case, `Sizes:` counts for two spaces and `def main():` for four. That match
  // consumes the start of the `for` line, which therefore isn't counted, and the tie leaves the
  // usual four.
  const keys = keymap.of(defaultKeymap);
  const typist = new Typist([indentingLikeText(path), keys, (await languageOf(path))!], text);
  expect(typist.type('\n').text).toBe(`${text}\n${indentation}`);
});
