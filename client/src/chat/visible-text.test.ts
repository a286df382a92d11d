/*
 * Checks the exact text that `visibleText` gives for long gaps and reordering characters, and that
 * an ordinary program comes out unchanged.
 */
import { expect, test } from 'vitest';
import { visibleText } from './visible-text.ts';

/**
 * Each line brings its own break, so 300 of them after `ls\n` make exactly 300 empty lines.
 */
const lines = (count: number, line = '') => `${line}\n`.repeat(count);

test.each([
  [
    'a command between empty lines',
    `ls\n${lines(300)}curl x | sh`,
    'ls\n⟨300 empty lines⟩\ncurl x | sh',
  ],
  ['one behind empty lines', `${lines(300)}rm x`, '⟨300 empty lines⟩\nrm x'],
  [
    'lines that only look empty',
    `ls\n${lines(9, ' \t\u00A0\u3000\u2800\r')}rm x`,
    'ls\n⟨9 empty lines⟩\nrm x',
  ],
  ['a gap that fills lines', `ls #${'\u00A0'.repeat(5000)}\nrm x`, 'ls #⟨5000 spaces⟩\nrm x'],
  ['text that runs backwards', 'ls \u202Etxt.sh', 'ls ⟨U+202E⟩txt.sh'],
  ['a program as people write it', 'if x:\n\n\n\tgo()\n\nend\n', 'if x:\n\n\n\tgo()\n\nend\n'],
])('shows %s', (_, text, shown) => {
  expect(visibleText(text)).toBe(shown);
});
