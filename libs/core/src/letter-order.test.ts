import { expect, test } from 'vitest';
import { lettersFromLeft, piecesFromLeft } from './letter-order.ts';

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

test.each([
  ['Dana דנה', 'הנד Dana'],
  ['(Anna 12) 😀', '😀 (21 annA)'],
  ['', ''],
])('%j begins at the right when it is told to', (line, seen) => {
  expect(lettersFromLeft(line, 'rtl')).toBe(seen);
});

test('words of Arabic stay as they were typed, in pieces of their own', () => {
  const piecesOf = (line: string) => piecesFromLeft(line).filter((piece) => piece !== '');
  expect(piecesOf('Raum 12 غرفة')).toEqual(['Raum 12 ', 'غرفة']);
  expect(piecesOf('الطابق 2 غرفة؟')).toEqual(['؟', 'غرفة', ' 2 ', 'الطابق']);
  expect(piecesOf('می\u200cخواهم')).toEqual(['خواهم', 'می']);
});
