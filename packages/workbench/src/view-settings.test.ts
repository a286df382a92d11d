/*
 * Checks how a view's settings are filled in and how a change of them is told.
 */
import { expect, test } from 'vitest';
import { capturedFields, namedViewFields, qivViewDefaults } from './index.ts';

test('a picture gets every setting: those of the view, and the defaults of the others', () => {
  // Zero and false stay as set, since only null or undefined gives way to a default.
  expect(capturedFields({ fieldOfView: 0, display: { lines: false, sparkle: 3 } })).toEqual({
    fieldOfView: 0,
    upDirection: qivViewDefaults.upDirection,
    display: expect.objectContaining({ lines: false, sparkle: 3, surfaces: true }),
  });
});

test('the fields that a change names are told with their values after it', () => {
  const view = {
    fieldOfView: 30,
    display: { grid: true, axes: false },
    grid: { unit: 'in' },
  } as const;
  // An empty grid still names its unit, while axes, absent from the change, is left out.
  expect(Object.fromEntries(namedViewFields({ display: { grid: true }, grid: {} }, view))).toEqual({
    'display.grid': true,
    'grid.unit': 'in',
  });
});
