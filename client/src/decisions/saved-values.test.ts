/*
 * Checks the words for two saved records, given as JSON text: units from the form or the record,
 * missing and nested values, switches, chosen keys, and a text that is no record.
 */
import { expect, test } from 'vitest';
import type { FormEntry } from '../parameters/form.ts';
import { valuesInWords } from './saved-values.ts';

/**
 * Knows the height alone, so the foot count in the cases below comes out without a unit.
 */
const form: FormEntry[] = [
  {
    caption: 'Height',
    pointer: '/height',
    group: 'default',
    value: 1,
    input: { kind: 'number', unit: 'mm' },
  },
];
/**
 * Without units the group names none, and the form's mm applies. With them, the record's own unit
 * wins, as in "90 mm or 3 in".
 */
const recordOf = (values: object, sourceUnits?: Record<string, string>) =>
  JSON.stringify({
    activeGroup: 'default',
    groups: { default: { values, ...(sourceUnits && { units: sourceUnits, sourceUnits }) } },
  });

test.each<[one: string, other: string, words: string | undefined, keys?: string[]]>([
  [recordOf({ height: 90, width: 5 }), recordOf({ height: 75, width: 5 }), 'height 90 or 75 mm'],
  [recordOf({ height: 90 }), recordOf({}), 'height 90 mm or as in the model'],
  [
    recordOf({ height: 90 }),
    recordOf({ height: 3 }, { '/height': '[in_i]' }),
    'height 90 mm or 3 in',
  ],
  [
    recordOf({ foot: { count: 3 }, round: true }),
    recordOf({ foot: { count: 4 }, round: false }),
    'foot count 3 or 4, round on or off',
  ],
  [
    recordOf({ height: 90, pin: 8 }),
    recordOf({ height: 75, pin: 9 }),
    'height 90 or 75 mm',
    ['/groups/default/values/height'],
  ],
  [
    recordOf({ height: 9 }),
    recordOf({ height: 9 }, { '/height': '[in_i]' }),
    'height 9 mm or 9 in',
  ],
  ['<<<<<<< main', recordOf({}), undefined],
])('tells what two computers have set: %s, %s', (one, other, words, keys) => {
  expect(valuesInWords([one, other], form, keys)).toBe(words);
});
