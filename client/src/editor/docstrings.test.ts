/*
 * Types Python texts key by key into an editor that closes quotes by itself, with the docstring
 * handling that the Python support brings along.
 */
import { closeBrackets } from '@codemirror/autocomplete';
import { defaultKeymap } from '@codemirror/commands';
import { keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { Typist } from './fixtures/typist.ts';
import { languageOf } from './languages.ts';

const openText = async (text?: string) =>
  new Typist([closeBrackets(), keymap.of(defaultKeymap), (await languageOf('wing.py'))!], text);

test.each([
  '"""Wing."""\nchord = 1',
  `'''It's here.'''\nname = ''`,
  'text = f"""{a} and {b["c"]}"""\nname = ""',
  'text = """He said "hi" """',
  'text = """"Hi," she said."""',
  'text = """A "long"\nlist"""\nempty = """"""',
  'print("""a""", "b")',
])('a docstring comes out as it is typed: %j', async (text) => {
  // Quotes that the editor adds must be used up by the typed ones, or the result is longer than
  // the text.
  expect((await openText()).type(text).text).toBe(text);
});

test('quotes still close by themselves', async () => {
  // The bracket of `print(` was there from the start, not typed, so no `)` is expected after it.
  expect((await openText()).type('"""Wing').text).toBe('"""Wing"""');
  expect((await openText('print(')).type('"Wing').text).toBe('print("Wing"');
});
