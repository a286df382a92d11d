/*
 * Writes texts through the wrapped functions of the loaded library and compares the warnings on
 * the console with those of each row. A row without unknown letters expects no call at all.
 */
import { expect, test, vi } from 'vitest';
import { loadModeling } from './modeling.ts';
import { withUnknownLettersTold } from './unknown-letters.ts';

const { text } = withUnknownLettersTold(await loadModeling());
/**
 * The keys are letter codes: 65 is "A" and 63 the question mark, so only "B" (66) is missing.
 */
const ownFont = { font: { height: 14, 65: [10, 0, 0, 10, 0], 63: [10] }, input: 'AB' };

test.each([
  ['a text', () => text.vectorText({ height: 9 }, 'Zoë\nZoë'), 'ë'],
  ['a text among the options', () => text.vectorText({ input: 'Łukasz' }), 'Ł'],
  ['a text alone', () => text.vectorText('小明 (7b)'), '小明'],
  ['a letter', () => text.vectorChar('é'), 'é'],
  ['a line from Windows', () => text.vectorText('Zoe\r'), '\\r'],
  ['a font of the model', () => text.vectorText(ownFont), 'B'],
  ['known letters', () => [text.vectorText("O'Neil ~\n"), text.vectorText()], undefined],
])('%s tells which letters are drawn as question marks', (_, write, unknown) => {
  // `using` restores the console when the test ends, so that each row counts its own calls alone.
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  write();
  const told = unknown === undefined ? [] : [[expect.stringContaining(`no "${unknown}",`)]];
  expect(warn.mock.calls).toEqual(told);
});
