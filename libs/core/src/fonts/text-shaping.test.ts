/*
 * Checks shapeLine by the glyphs it gives from left to right, and turnLine by its text. Mixed
 * lines run twice, with the font's own rules and with a copy that hides them, so both ways of
 * joining Arabic must look the same. Further tests cover lines that need no shaping and the places
 * of marks.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { shapeLine, turnLine } from './text-shaping.ts';

/** Has the shapes of Latin letters for those of other scripts, and for each form of two Arabic ones. */
const file = new Uint8Array(readFileSync(new URL('fixtures/forms.ttf', import.meta.url)));
/**
 * A character's place here is the number of its glyph in the font; 0 is the box drawn for
 * characters it lacks.
 */
const glyphs = '□ ABCDEFGHJK12()?^'; // the last one is a mark

const withoutRules = Uint8Array.from(file);
// Turns the table's tag into "GSUX". joinArabic then finds no "init" and puts in the forms that
// are characters.
withoutRules.set([0x58], Buffer.from(file).indexOf('GSUB') + 3);

function readFromLeft(line: string, font: { readonly file: Uint8Array }, direction?: string) {
  const letters = shapeLine(line, font, { direction });
  return letters?.flatMap((letter) => letter.glyphs.map(({ index }) => glyphs[index])).join('');
}

test.each([
  ['דנ 12', '12 KJ'],
  ['AB דנ', 'AB KJ'],
  ['דנ A1 (B2)', 'A1 (B2) KJ'],
  ['דנ (12:1-2)', '(12□1□2) KJ'],
  ['דנ 😀 AB', 'AB □ KJ'],
  ['דנ\u2028AB', 'AB KJ'], // as word processors end a line
  ['\u{1e900}\u{1e901} 12', '12 KJ'], // Adlam, whose letters are long ones
  ['\u202bדנ\u202c?', '?KJ'],
  ['AB דנ', 'KJ AB', 'rtl'],
  ['منم 12 نم؟', '?DF 12 DGB'],
  ['AB 12 من', 'AB 12 HB'],
  ['من\u200cم דנ', 'KJ AHB'],
  ['مَن', 'H^B'],
  ['AB कि\t(12) ก่', 'AB KJ (12) J^'],
  ['कि ก่', 'J^ KJ', 'rtl'],
])('%j reads %j from the left', (line, seen, direction?: string) => {
  expect(readFromLeft(line, { file }, direction)).toBe(seen);
  expect(readFromLeft(line, { file: withoutRules }, direction)).toBe(seen);
});

// Emoji bring variation selectors and a keycap, marks that needsRules leaves out. The second line
// has no letter that runs from the right, so "rtl" changes nothing; the third has some, but "ltr"
// keeps them as typed.
test.each([
  ['Zoë Żółć 12 😀 ❤\ufe0f 1\ufe0f\u20e3', undefined],
  ['Дитячі книги, 日本', 'rtl'],
  ['דנ 12', 'ltr'],
])('the letters of %j just stand side by side (direction %j)', (line, direction) => {
  expect(readFromLeft(line, { file }, direction)).toBeUndefined();
});

test('marks stand where their letter has them', () => {
  const [index, mark] = ['J', '^'].map((name) => glyphs.indexOf(name));
  const letter = { index, x: 0, y: 0 };
  expect(shapeLine('ก่ก', { file })).toEqual([
    { advance: 400, glyphs: [letter, { index: mark, x: 200, y: 750 }] },
    { advance: 400, glyphs: [letter] },
  ]);
});

test('Latin lines are turned letter by letter', () => {
  expect(turnLine('(Anna 12) 😀')).toBe('😀 (21 annA)');
});
