/*
 * Types text into an editor without a browser test of the whole app, and compares what stands
 * there with what a person would expect. Each test opens a text through the same helper, which
 * joins the bracket handling with the indentation and the language that belong to the path.
 */
import { closeBrackets } from '@codemirror/autocomplete';
import { defaultKeymap } from '@codemirror/commands';
import { indentOnInput } from '@codemirror/language';
import { keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { closingBrackets } from './closing-brackets.ts';
import { Typist } from './fixtures/typist.ts';
import { indentingLikeText } from './indentation.ts';
import { languageOf } from './languages.ts';

async function openText(path: string, text?: string): Promise<Typist> {
  const keys = keymap.of(defaultKeymap);
  // Of extensions with equal precedence the earlier one has the first say, so closingBrackets sees
  // a typed bracket before closeBrackets does.
  const brackets = [closingBrackets, closeBrackets()];
  const language = (await languageOf(path))!;
  return new Typist([indentingLikeText(path), indentOnInput(), brackets, keys, language], text);
}

test.each([
  ['lamp.scad', 'module lamp() {\n  difference() {\n    cube(5);\n    sphere(2);\n  }\n}\nlamp();'],
  [
    'lamp.ts',
    'const sizes = [\n  { width: 5 },\n  [1, 2],\n];\nmain(() => {\n  // 1) first\n  run();\n});',
  ],
  ['lamp.scad', '// difference() {\ncube(5);\n// }\n/* (\n) */\nsphere(2);'],
  ['lamp.ts', 'export {\n  type Lamp,\n  lamp,\n};\nlamp();'],
  ['lamp.py', 'print(\n    "a",\n    "b")\nsizes = {\n    "a": 1,\n}'],
  ['lamp.json', '{\n  "sizes": [\n    1,\n    2\n  ]\n}'],
  ['lamp.kcl', 'sizes = [\n  1,\n  2\n]'],
])('brackets over several lines stand in %s as they are typed: %j', async (path, text) => {
  const typist = await openText(path);
  // The spaces at the start of each line are left out, so the indentation in the result has to
  // come from the editor.
  typist.type(text.replace(/^ +/gm, ''));
  expect(typist.text).toBe(text);
});

test('the `}` of an `if` that is put around existing lines stays', async () => {
  const typist = await openText('lamp.ts');
  typist.type('main(() => {\nfirst();\nlast();');
  const start = typist.text.indexOf('first');
  typist.dispatch({ selection: { anchor: start } });
  typist.type('if (isOn) {');
  // The 7 is the length of last(); and puts the cursor right behind it.
  typist.dispatch({ selection: { anchor: typist.text.indexOf('last();') + 7 } });
  typist.type('\n}');
  // Both main and if open a brace, so two must close. Typing over the one of main would leave a
  // single one.
  expect(typist.text.match(/\}/g)).toHaveLength(typist.text.match(/\{/g)!.length);
});

test('a smile in a comment leaves the brackets of the code alone', async () => {
  const typist = await openText('lamp.ts');
  expect(typist.type('lamp(\n// nice :)').text).toBe('lamp(\n  // nice :)\n)');
});

test('what is selected in a comment gets brackets around it', async () => {
  const typist = await openText('lamp.ts', '// a lamp');
  typist.dispatch({ selection: { anchor: 5, head: 9 } });
  expect(typist.type('(').text).toBe('// a (lamp)');
});
