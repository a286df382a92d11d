/*
 * Checks the order of letters from the left, the joining of Arabic, and the warning about marks.
 * Fonts are replaced by small objects, so no font file is needed.
 */
import { expect, test } from 'vitest';
import {
  joinArabic,
  joinWhereNeeded,
  lettersFromLeft,
  piecesFromLeft,
  warningOfMarks,
} from './letter-order.ts';

test.each([
  ['Dana Żółć 12 😀', 'Dana Żółć 12 😀'],
  ['חדר 12', '12 רדח'],
  ['Dana דנה', 'Dana הנד'],
  ['דנה M3 (x2)', 'M3 (x2) הנד'],
  ['כתב (12:30-14:00)', '(12:30-14:00) בתכ'],
  ['😀 «דנה ❤\ufe0f»', '«❤ הנד» 😀'],
  ['\u{1e900}\u{1e901} 12', '12 \u{1e901}\u{1e900}'], // Adlam, whose letters are long ones
  ['\u202bדנה\u202c!', '!הנד'],
])('%j reads %j from the left', (line, seen) => {
  expect(lettersFromLeft(line)).toBe(seen);
});

// The first line is mixed, so only its runs change places. The second has no letters that run from
// the right, so it is turned letter by letter and its parentheses are mirrored.
test.each([
  ['Dana דנה', 'הנד Dana'],
  ['(Anna 12) 😀', '😀 (21 annA)'],
  ['', ''],
])('%j begins at the right when it is told to', (line, seen) => {
  expect(lettersFromLeft(line, 'rtl')).toBe(seen);
});

test('words of Arabic stay as they were typed, in pieces of their own', () => {
  // Splitting leaves empty pieces beside a word at the edge of the line or next to another match;
  // they draw nothing.
  const piecesOf = (line: string) => piecesFromLeft(line).filter((piece) => piece !== '');
  expect(piecesOf('Raum 12 غرفة')).toEqual(['Raum 12 ', 'غرفة']);
  expect(piecesOf('الطابق 2 غرفة؟')).toEqual(['؟', 'غرفة', ' 2 ', 'الطابق']);
  expect(piecesOf('می\u200cخواهم')).toEqual(['خواهم', 'می']);
});

test.each([
  ['محمد 12', 'ﻣﺤﻤﺪ 12'],
  ['لَا إلا كتابًا', 'ﻻَ ﺇﻻ ﻛﺘﺎﺑًﺎ'],
  ['می\u200cخواهم گچ', 'ﻣﯽ\u200cﺧﻮﺍﻫﻢ ﮔﭻ'],
  ['دار، Anna דנה', 'ﺩﺍﺭ، Anna דנה'],
])('%s is joined letter by letter', (text, joined) => {
  expect(joinArabic(text, () => true)).toBe(joined);
  // Without any of the forms, each letter falls back to itself and the text is unchanged.
  expect(joinArabic(text, () => false)).toBe(text);
});

test('Arabic is joined here only for fonts whose rules the font library leaves out or fails at', () => {
  const fontWith = (stringToGlyphs: (text: string) => string[]) => ({
    charToGlyphIndex: () => 1,
    stringToGlyphs,
  });
  // One glyph for the whole text makes the first glyph of two letters differ from that of one,
  // which counts as joining. A glyph for each letter makes them equal.
  const joining = fontWith((text) => [text]);
  const unjoining = fontWith((text) => [...text]);
  const failing = fontWith(() => {
    throw new Error('lookupType: 5');
  });
  expect(joinWhereNeeded('من', joining)).toBe('من');
  expect(joinWhereNeeded('من', unjoining)).toBe('ﻣﻦ');
  expect(joinWhereNeeded('من', failing)).toBe('ﻣﻦ');
  expect(joinWhereNeeded('Anna', failing)).toBe('Anna');
});

test('only marks that may stand in wrong places are told', () => {
  expect(warningOfMarks('Anna हिन्दी 12')).toContain('marks of "हिन्दी" may');
  expect(warningOfMarks('ปู่')).toContain('"ปู่"');
  // Hebrew points, variation selectors and the enclosing keycap are marks, too, but the pattern
  // leaves them out.
  expect(warningOfMarks('Nguyễn שָׁלוֹם कमल ❤\ufe0f 1\ufe0f\u20e3')).toBeUndefined();
});
