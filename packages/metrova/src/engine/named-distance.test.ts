/*
 * Measures between named parts of a STEP assembly, and tests the lookup of names by itself.
 * Variants of the assembly are made by replacing text in the bytes of one fixture, so the
 * geometry, and with it the distance of 7, stays the same while the names change.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { measureNamedDistance, namedPath } from './named-distance.ts';

const bytes = readFileSync(join(import.meta.dirname, '../fixtures/assembly.step'));
const measure = (one: string, other: string, source: Uint8Array = bytes) =>
  measureNamedDistance({
    id: 3,
    source: { bytes: source },
    occurrences: [{ name: one }, { name: other }],
  });

test('measures between two named parts of an assembly', async () => {
  const { id, result } = await measure('bracket', 'ball');
  expect(id).toBe(3);
  expect(result).toMatchObject({
    status: 'complete',
    fact: { unit: 'mm', coordinateSystem: 'z-up' },
  });
  const { distance, points } = (
    result as unknown as { fact: { distance: number; points: number[][] } }
  ).fact;
  expect(distance).toBeCloseTo(7); // FreeCAD's number
  // Both points are compared by x alone: 22 - 15 is the whole distance of 7.
  expect(points.map(([x]) => Math.round(x!))).toEqual([15, 22]);

  // STEP writes characters beyond ASCII as hexadecimal UTF-16 between \X2\ and \X0\, so 00F6 is
  // "ö". Going through latin1 maps each byte to one character and back, which leaves the rest of
  // the file untouched.
  const inGerman = bytes.toString('latin1').replaceAll("'ball'", "'K\\X2\\00F6\\X0\\rper'");
  expect(await measure('bracket', 'Körper', Buffer.from(inGerman, 'latin1'))).toMatchObject({
    result: { status: 'complete' },
  });

  // The whole file is called "Unnamed", too.
  const alike = bytes.toString('latin1').replace("'1','bracket'", "'1','Unnamed'");
  expect(await measure('Unnamed', 'ball', Buffer.from(alike, 'latin1'))).toMatchObject({
    result: { status: 'complete', fact: { distance: expect.closeTo(7) } },
  });

  // A string pattern replaces its first match only, so "bracket" remains elsewhere in the file and
  // the part has to answer to both names.
  const numbered = bytes.toString('latin1').replace("'1','bracket'", "'1','J1'");
  for (const name of ['J1', 'bracket']) {
    expect(await measure(name, 'ball', Buffer.from(numbered, 'latin1'))).toMatchObject({
      result: { status: 'complete', fact: { distance: expect.closeTo(7) } },
    });
  }

  // A wrong name is answered with a result and not a rejection, and the message offers the names
  // that exist.
  expect(await measure('bracket', 'lid')).toMatchObject({
    result: {
      code: 'invalid-selection',
      message: 'The model has no single part named "lid". It has "ball" and "bracket".',
    },
  });
  expect(await measure('a', 'b', new Uint8Array(9))).toMatchObject({
    result: { code: 'unsupported-evidence' },
  });
});

test('a name that several parts have names none', () => {
  // The index becomes the path, so "box" is "/1", while "lid" stands at both 0 and 2 and can't be
  // decided. The null row is a part without a name.
  const rows = ['lid', 'box', 'lid', null].map((instanceName, index) => ({
    occurrencePath: `/${index}`,
    instanceName,
  }));
  expect([namedPath(rows, 'box'), namedPath(rows, 'lid'), namedPath(rows, 'other')]).toEqual([
    '/1',
    undefined,
    undefined,
  ]);
  // An empty path is refused even though the name is found exactly once.
  expect(() => namedPath([{ occurrencePath: '', instanceName: 'a' }], 'a')).toThrow('malformed');
});
