/*
 * Feeds small project texts to the version check and compares each issue as `line: declared
 * version`. The cases cover spellings of a name, extras and markers, brackets and comments within
 * the list, and tables or requirements that must give no issue.
 */
import { expect, test } from 'vitest';
import { pythonLibraryVersionMismatches } from './library-pins.ts';

const kernel = { kernelId: 'solid', libraries: { 'build-solid': '2.1', numpy: '3' } };
const linesOf = (text: string) =>
  pythonLibraryVersionMismatches(text, kernel).map(
    ({ location, details }) => `${location!.startLineNumber}: ${details!['declared']}`,
  );

test.each([
  ['[project]\ndependencies = ["Build_Solid==2.0"]', ['2: 2.0']],
  [
    '[project]\ndependencies = ["build-solid==2.1", \'numpy[x] == 4 ; python_version > "3"\']',
    ['2: 4'],
  ],
  [
    '[project]\nname = "a"\ndependencies = [\n  "odd]name==1", # "numpy==9"]\n  "numpy==4",\n]\n[tool]',
    ['5: 4'],
  ],
  ['[tool]\ndependencies = ["numpy==4"]', []],
  ['[project]\n[tool]\ndependencies = ["numpy==4"]', []],
  ['[project]\ndependencies = ["numpy>=4", "other==1"]', []],
])('%j', (text, expected) => expect(linesOf(text)).toEqual(expected));
