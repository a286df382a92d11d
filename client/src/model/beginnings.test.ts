/*
 * Checks the beginnings of new models against the editor's width and the README's text, and the
 * rule by which a typed name keeps its ending or gets that of a replicad model.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { beginningOf, begunEndings, withEnding } from './beginnings.ts';

const WIDEST = 58; // characters that the editor shows in a window of 1280 pixels

test('what new models begin with can be read to the ends of its lines, and is that of the README', () => {
  const texts = begunEndings.map(beginningOf);
  expect(texts.flatMap((text) => text.split('\n')).filter((line) => line.length > WIDEST)).toEqual(
    [],
  );
  const readme = readFileSync(join(import.meta.dirname, '../../../README.md'), 'utf8');
  expect(readme).toContain(beginningOf('plate.replicad.ts'));
});

test.each(['notes.md', 'sizes.ts', 'plate.build123d.py'])('%s begins empty', (name) => {
  expect(beginningOf(name)).toBe('');
});

// An ending is a last dot with a letter after it: the dots in "M2.5 spacer" and "v1.2/lid" have
// digits there.
test.each([
  ['part', 'part.replicad.ts'],
  ['M2.5 spacer', 'M2.5 spacer.replicad.ts'],
  ['v1.2/lid', 'v1.2/lid.replicad.ts'],
  ['plate.replicad.ts', 'plate.replicad.ts'],
  ['box.scad', 'box.scad'],
  ['.gitignore', '.gitignore'],
])('whoever types %s gets %s', (typed, name) => {
  expect(withEnding(typed)).toBe(name);
});
