/*
 * Checks how folding one report into another forgets or keeps filament units and their spools.
 * Each test first folds a report with two units and an external spool into nothing, then a second,
 * partial one on top.
 */
import { assert, test } from 'vitest';
import { foldReport } from './status.ts';

const spools = (...types: readonly string[]) =>
  types.map((type, id) => ({ id: String(id), tray_type: type }));
/**
 * The spools land in slots 0 and 1 for the first unit and 4 for the second; the external one
 * belongs to no unit. The bits '3' say that both units are connected.
 */
const twoUnits = {
  ams: {
    ams: [
      { id: '0', tray: spools('PLA', 'PETG') },
      { id: '1', tray: spools('ABS') },
    ],
    ams_exist_bits: '3',
  },
  vt_tray: spools('TPU')[0],
};

// The bits '2' are binary 10: only the second unit is left, so ABS stays and PLA and PETG go. The
// external TPU outlasts every case.
for (const [what, ams, isChange, left] of [
  ['whose whole list lacks it', { ams: [twoUnits.ams.ams[0]] }, false, ['PLA', 'PETG', 'TPU']],
  ['whose bits lack it', { ams_exist_bits: '2' }, true, ['TPU', 'ABS']],
  ['with an empty list', { ams: [], ams_exist_bits: '0' }, false, ['TPU']],
] as const) {
  test(`an AMS is forgotten with its spools after a report ${what}`, () => {
    const { materials, materialUnits } = foldReport(foldReport(undefined, twoUnits), {
      msg: isChange ? 1 : 0,
      ams,
    });
    const types = Array.from(materials.values(), ({ materialId }) => materialId);
    assert.sameMembers(
      types.filter((type) => type !== undefined),
      [...left],
    );
    // One spool left means just the external one, hence no unit.
    assert.equal(materialUnits.size, left.length === 1 ? 0 : 1);
  });
}

test('an AMS of which only the humidity is told keeps its spools, but for those that are gone', () => {
  // The bits are hexadecimal: 11 sets bits 0 and 4, so slot 1 has lost its spool while slots 0 and
  // 4 keep theirs.
  const ams = { ams: [{ id: '0', humidity: '2' }], tray_exist_bits: '11' };
  const { materials, materialUnits } = foldReport(foldReport(undefined, twoUnits), { msg: 1, ams });
  assert.deepEqual(materials.get(0), { slot: 0, state: 'loaded', materialId: 'PLA' });
  assert.deepEqual(materials.get(1), { slot: 1, state: 'empty' });
  assert.equal(materials.get(4)?.materialId, 'ABS'); // a report of changes needn't list every unit
  assert.deepEqual(materialUnits.get(0), { unit: 0, humidityIndex: 2 });
});
