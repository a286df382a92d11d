/*
 * Checks that an export's parameters, nested ones too, become short texts, and that these texts in
 * turn name the exported file.
 */
import { expect, test } from 'vitest';
import { pathWithValues, valuesOfExport } from './export-values.ts';

test.each([
  [{ dn: 150 }, ['dn 150'], 'parts/flansch-dn-150.ts'],
  [
    { '/dn': 150, lid: { isRound: true } },
    ['dn 150', 'isRound true'],
    'parts/flansch-dn-150-isround-true.ts',
  ],
  [{ offset: -2.5 }, ['offset -2.5'], 'parts/flansch-offset-minus-2,5.ts'],
  [undefined, [], 'parts/flansch.ts'],
])('an export with %o is told and called after it', (parameters, values, path) => {
  // Without parameters the key is left out entirely, instead of being there with undefined.
  const input = { targetFile: 'parts/flansch.ts', to: 'step', ...(parameters && { parameters }) };
  expect(valuesOfExport(input)).toEqual(values);
  expect(pathWithValues('parts/flansch.ts', values)).toBe(path);
});
