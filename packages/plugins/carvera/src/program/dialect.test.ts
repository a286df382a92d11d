/*
 * Pins down which lines the reader lets through and which it refuses, then runs short programs
 * through the summary to see that the right line is named. Refused lines are matched by a fragment
 * of their reason, so the rest of the wording can change.
 */
import { expect, test } from 'vitest';
import { readCarveraLine } from './dialect.ts';
import { summarizeCarveraProgram } from './summary.ts';

// By the public firmware's own source, which refuses none of these lines.
test.each([
  ['G91.1', 'The Carvera takes G91.1 for G91.'],
  ['G0 G54 X10 Y10', 'X follows G54'],
  ['G43 Z5 H1', 'Z follows G43'],
  ['G91 G30 Z0', "doesn't run G30"],
  ['G2 X30 Y10 R15', 'Export arcs with I and J.'],
  ['M6', 'the line of its M6'],
  ['M4 S8000', "doesn't run M4"],
  ['M0', "doesn't run M0"],
  ['G20', 'Export the program in millimetres.'],
  ['N60 X30', 'without line numbers'],
  ['g1 x10', 'small letters'],
  ['G1 X20 (right) Y30', 'all that follows a comment'],
  ['(to the right) G1 X20', 'all that follows a comment'],
  [' G1 X5', 'begin with blanks'],
  ['G81 X5 Y5 Z-3 R2', 'Export drilling as single moves.'],
  ['#1=5', "doesn't run"],
  ['/G1 X5', "doesn't run"],
  [`G1 X1 ;${'-'.repeat(130)}`, '128 characters'],
])('%s is refused', (line, reason) => {
  expect(readCarveraLine(line)).toMatchObject({ reason: expect.stringContaining(reason) });
});

// Several are near twins of refused lines: G43 passes with H1 but not with Z5, and T3M06 names the
// tool that a bare M6 lacks.
test.each([
  'G0 G90 X5',
  'G90 G21 G17',
  'X10 Y5',
  'G3X1Y2I-3.5J.5F600',
  'G53 G0 Z-2',
  'T3M06',
  'G10 L20 P1 X0 Y0 Z0',
  'G38.2 Z-10 F100',
  'G43 H1',
  'M490.2',
  'G92.4 A0 S0',
  'G1 X5 ; right',
  'G0 Z5 (up)\r',
  '(only a comment)',
  '(T1: end mill (1/8; long))',
  '(T1: end mill (1/8) with two flutes)',
  '%',
  'O1001',
  'M801 S100',
])('"%s" does what it says', (line) => {
  // Only a misread line carries a reason, so lines with nothing to run, such as "%", pass too.
  expect(readCarveraLine(line)).not.toHaveProperty('reason');
});

test('the first line that the mill would read otherwise is named', async () => {
  const { misread } = await summarizeCarveraProgram('G90 G21\nG0 X10\nG0 G54 X20\nM4\n');
  expect(misread).toEqual({ line: 3, reason: expect.stringContaining('G54') as unknown });
});

test('an arc that can’t be is refused: the mill would pass over it', async () => {
  // The first arc has no centre. The second puts it at X5 Y0, 5 from the start but about 27 from
  // the end.
  for (const arc of ['G2 X30 Y10', 'G2 X30 Y10 I5']) {
    const { misread } = await summarizeCarveraProgram(`G90 G21\nG0 X0 Y0\n${arc}\nG1 X50`);
    expect(misread).toMatchObject({ line: 3, reason: expect.stringContaining('arc’s centre') });
  }
});
