/*
 * Checks how byte offsets become places in an editor, how an engine's messages become issues, and
 * how parameters become OpenSCAD literals.
 */
import { expect, test } from 'vitest';
import { byteOffsetLocation, collectIssues } from './issues.ts';
import { renderParameters, toOpenScadLiteral } from './parameters.ts';

// Offsets count UTF-8 bytes, columns UTF-16 units from 1: the emoji takes four bytes but two
// units, so "b" is in column 3. Offsets outside the text stop at its ends.
test.for([
  ['ab\ncd', -1, 1, 1],
  ['ab\ncd', 0, 1, 1],
  ['ab\ncd', 3, 2, 1],
  ['éb', 2, 1, 2],
  ['éb', 1, 1, 2], // within a character
  ['😀b', 4, 1, 3],
  ['\ufeffab', 3, 1, 2],
  ['ab\ncd', 99, 2, 3],
] as const)('%j has byte %i in line %i, column %i', ([source, offset, line, column]) => {
  expect(byteOffsetLocation(source, 'a.scad', offset)).toEqual({
    fileName: 'a.scad',
    startLineNumber: line,
    startColumn: column,
  });
});

// The second "A" differs in its start alone and is dropped, as is the "A" among the warnings. "B"
// stays twice, since its severity differs.
test('each thing is told once, but a warning and an error are two', () => {
  const issues = collectIssues(
    {
      diagnostics: [
        { message: 'A', severity: 'warning', start: 0 },
        { message: 'A', severity: 'warning', start: 1 },
      ],
      warnings: 'A\n\nB\nC',
      geomErrors: 'B',
      error: 'D',
    },
    'source',
    'a.scad',
  );
  expect(issues.map(({ severity, message, type }) => `${severity} ${message} ${type}`)).toEqual([
    'warning A compilation',
    'warning B kernel',
    'warning C kernel',
    'error B kernel',
    'error D kernel',
  ]);
});

// The group `size` is flattened to its members. `$fa` stays 7 although an angular tolerance of 1
// is given, while `segments` supplies `$fn`.
test('values are given as literals, and those of the model come before the resolution', () => {
  const parameters = { size: { width: 2, on: true }, name: 'a"b', v: [1, 2], none: null, $fa: 7 };
  const literals = renderParameters(parameters, { segments: 5, angularTolerance: 1 });
  expect(Object.fromEntries(literals)).toEqual({
    width: '2',
    on: 'true',
    name: '"a\\"b"',
    v: '[1,2]',
    none: 'undef',
    $fn: '5',
    $fa: '7',
  });
  expect(() => toOpenScadLiteral(() => 1)).toThrow(
    'Unsupported OpenSCAD parameter value type: function',
  );
});
