/*
 * Checks how IGES text becomes entities, from single fields through the global section to whole
 * files. Whole files come either from a stored solid or from a helper that lays out given entities
 * as text. The last test feeds text that must throw.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { igesText } from './fixtures/iges-text.ts';
import { _fields, _globals, parse } from './file.ts';

/**
 * Latin-1 gives one character per byte, so columns and counted text lengths hold for whatever
 * bytes the file has.
 */
const solid = readFileSync(new URL('fixtures/drilled-solid.igs', import.meta.url), 'latin1');

test('a file reads alike whatever happened to its blanks and the ends of its lines', () => {
  const whole = parse(solid);
  expect(whole.entities.size).toBe(69);
  // Without this padding the section letter leaves column 73; directory lines (D) are not matched
  // and keep their fixed columns.
  const shortened = solid.replaceAll(/ +(?=(?:\d{7})?[SGPT] *\d+$)/gm, '');
  for (const text of [
    solid.replaceAll('\n', '\r\n'),
    solid.replaceAll('\n', '\r'),
    `${solid.trimEnd()}\n\u001A`,
    shortened,
  ]) {
    expect(parse(text)).toEqual(whole);
  }
});

test('fields are numbers, texts with delimiters in them, or nothing', () => {
  // A count shields delimiters: 5H takes a,b;c whole. The first bare semicolon ends the record, so
  // the 9 after it is not returned.
  const cases = [
    ['1.0D-3,-.5E1,007,1.,+2e3;9', [0.001, -5, 7, 1, 2000]],
    [',5Ha,b;c, 3Hend ,;', [null, 'a,b;c', 'end', null]],
    ['3H  x', ['  x']],
    ['', [null]],
  ] as const;
  for (const [text, values] of cases) expect(_fields(text, ',', ';')).toEqual(values);
  expect(() => _fields("1 0,'", ',', ';')).toThrow("IGES: '1 0' is not a number");
});

test('the global section may change the delimiters', () => {
  // Empty fields keep the usual delimiters. In 1H,,1H;,2; the first comma is the text and the
  // second one ends the field.
  const cases = [
    [',,3Habc;', [',', ';', 'abc']],
    ['1H|,1H#,3Habc|4#5', ['|', '#', 'abc', 4]],
    ['1H,,1H;,2;', [',', ';', 2]],
    ['1H,;', [',', ';']],
  ] as const;
  for (const [text, values] of cases) expect([..._globals(text).values()]).toEqual(values);
});

test('texts go on over the end of a line, and entities have what their two lines tell', () => {
  const long = 'a name that is longer than one line can be, with many words in it';
  // The blank within the status is read as a zero.
  const label = { label: 'pin', color: 3, status: '01 20100' };
  const text = igesText([{ type: 406, form: 15, params: `1,${long.length}H${long}`, ...label }]);
  expect(parse(text).entities.get(1)).toEqual({
    type: 406,
    form: 15,
    de: 1,
    params: [1, long],
    transform: 0,
    color: 3,
    status: '01020100',
    label: 'pin',
  });
});

test('other files are refused', () => {
  const cases = {
    'not an IGES file (line 3 has no section letter in column 73)': '\n\nsolid cube',
    'this is a binary or compressed IGES file': `${' '.repeat(72)}C0000001`,
    'it has no global or directory section': `${' '.repeat(72)}S0000001`,
  };
  for (const [message, text] of Object.entries(cases)) expect(() => parse(text)).toThrow(message);
});
