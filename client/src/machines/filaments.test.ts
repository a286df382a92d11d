/*
 * Checks that a saved slot is taken only for a program's single used filament, and how a slot
 * reads when a spool is chosen.
 */
import { expect, test } from 'vitest';
import { placeForSlot, wordsOfSlot } from './filaments.ts';

const filament = (type: string, slot: number, isUsed = true) => ({ type, slot, isUsed });
/**
 * The lower case of A2 matters: its match with PLA shows that case doesn't count.
 */
const slots = [
  { number: 0, label: 'A1', material: 'PLA' },
  { number: 1, label: 'A2', material: 'pla' },
  { number: 2, label: 'A3', material: 'PETG' },
  { number: 3, label: 'A4' },
];

// The last two values are the saved slot and the expected place, which counts unused filaments
// too: PLA stands second, hence 1.
test.for([
  ['is taken for the only filament', [filament('PETG', 2, false), filament('PLA', 0)], 1, 1],
  ['changes nothing when it is in use', [filament('PLA', 1)], 1, undefined],
  ['is left when it has another material', [filament('PLA', 0)], 2, undefined],
  ['is left when nobody knows what is in it', [filament('PLA', 0)], 3, undefined],
  ['is no choice for several', [filament('PLA', 0), filament('PLA', 1)], 1, undefined],
] as const)('the saved slot %s', ([, filaments, saved, place]) => {
  expect(placeForSlot(filaments, slots, saved)).toBe(place);
});

test('a spool is chosen by its slot, its material and what is left', () => {
  const almostEmpty = { number: 1, label: 'A2', material: 'PLA', remainingPercent: 4 };
  expect([almostEmpty, ...slots.slice(2)].map(wordsOfSlot)).toEqual([
    'A2: PLA, 4 % left',
    'A3: PETG',
    'A4',
  ]);
});
