/*
 * Pins colorDistance to exact numbers, then runs mapFilaments on a made-up printer and looks only
 * at the tray numbers it picks or the message it throws. The printer's slots differ in material,
 * colour and place, so that each rule for leaving a slot out has something to act on.
 */
import type { MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { colorDistance, mapFilaments } from './filaments.ts';

// Red against blue has a mean red of 127.5, so both squares of 65,025 weigh 2.498046875, which
// makes 324,870.99609375. The divisors are powers of two, so toBe can compare without rounding.
test.for([
  ['#123456', '#123456', 0],
  ['#000000', '#ffffff', 584_970.996_093_75],
  ['#FF0000', '#0000ff', 324_870.996_093_75],
  ['#000000', undefined, undefined],
  ['#000000', '#000000FF', 0],
  ['#000000', '#00000000', undefined], // of clear filament
] as const)('%s and %s are %s apart', ([first, second, distance]) => {
  expect(colorDistance(first, second)).toBe(distance);
});

/** Four trays and the spool outside; the last tray is empty. */
const printer = {
  name: 'Printer',
  descriptor: {
    capabilities: {
      components: [
        { units: [{ id: 'ams-a', slots: ['a1', 'a2', 'a3', 'a4'].map((id) => ({ id })) }] },
      ],
    },
  },
  snapshot: {
    components: [
      {
        value: {
          kind: 'material-system',
          slots: [
            ['ams-a', 'a1', 'PLA', '#ff0000'],
            ['ams-a', 'a2', 'PLA', '#0000ff'],
            ['ams-a', 'a3', 'PETG', '#00ff00'],
            ['external', 'external', 'PLA', '#00ff00'],
          ].map(([unitId, slotId, materialType, color]) => {
            return { slot: { unitId, slotId }, state: 'loaded', material: { materialType, color } };
          }),
        },
      },
    ],
  },
} as unknown as MachineDirectoryEntry;

/**
 * The material is fixed to PLA, so the PETG tray 2 can be reached only by a saved choice.
 */
const traysFor = (colors: string[], slotsByColor?: Record<string, number>) =>
  mapFilaments(colors, printer, { materialId: 'PLA', slotsByColor }).map(({ tray }) => tray);

// In the last case #00C000 is about 309,891 from red and 342,277 from blue, but the pair of red
// with red is 0 and is settled first, which leaves blue for the green.
test('each colour gets the slot that looks most like it, unless the person has chosen one', () => {
  expect(traysFor(['#1000FF', '#F00000'])).toEqual([1, 0]);
  expect(traysFor(['#F00000', '#1000FF'], { '#f00000': 2 })).toEqual([2, 1]);
  // Green is nearer to red than to blue, but red is red.
  expect(traysFor(['#00C000', '#FF0000'])).toEqual([1, 0]);
});

// In the last case red and blue use up the PLA trays; the green PETG has the wrong material, and
// the green PLA spool is external.
test.for<[string[], Record<string, number>, string]>([
  [['#000000', '#ffffff'], { '#000000': 0, '#ffffff': 0 }, 'mapping repeats a slot'],
  [['#000000'], { '#000000': 254 }, 'Saved material slot 254 is unavailable'],
  [['#000000'], { '#000000': 3 }, 'Saved material slot 3 is unavailable'],
  [
    ['#ff0000', '#0000ff', '#00ff00'],
    {},
    "No free PLA slot in Printer for the model's colour #00ff00; load one for each",
  ],
])('%o with %o is refused', ([colors, saved, reason]) => {
  expect(() => traysFor(colors, saved)).toThrow(reason);
});
