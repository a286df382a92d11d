import { expect, test } from 'vitest';
import { Enum, integerOf, itemAt, parseStep, Ref, Typed } from './step-text.ts';

test('the text of a file becomes instances', () => {
  const { entities, complex, schema } = parseStep(`ISO-10303-21;
    FILE_SCHEMA (( 'AP214' )); DATA;
    #5=CARTESIAN_POINT('it''s /* no comment',(0.,1.5,/* a comment */-2.));
    #7=(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,$));
    #3= /* here too */ trimmed_curve('ca
f\\X2\\00E9\\X0\\ \\X4\\0001F600\\X0\\',#2,(PARAMETER_VALUE(0.),#9));
    ENDSEC;`);
  expect(schema).toBe('AP214');
  expect([...entities]).toEqual([
    [5, ['CARTESIAN_POINT', ["it's /* no comment", [0, 1.5, -2]]]],
    [7, ['COMPLEX:LENGTH_UNIT', []]],
    [
      3,
      [
        'TRIMMED_CURVE',
        ['café \u{1f600}', new Ref(2), [new Typed('PARAMETER_VALUE', [0]), new Ref(9)]],
      ],
    ],
  ]);
  expect([...complex.get(7)!]).toEqual([
    ['LENGTH_UNIT', []],
    ['NAMED_UNIT', ['*']],
    ['SI_UNIT', [new Enum('MILLI'), null]],
  ]);
  expect(() => itemAt([1], 1)).toThrow('list index out of range');
  expect(() => integerOf('a')).toThrow("invalid literal for int() with base 10: 'a'");
});
