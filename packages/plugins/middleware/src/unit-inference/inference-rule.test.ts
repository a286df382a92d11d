/*
 * Checks by tables which names yield a rule and which yield none, with no manifest involved.
 */
import { expect, test } from 'vitest';
import { inferenceRule } from './inference-rule.ts';

test.each([
  ['width', 'mm Width length-width-token-v1'],
  ['wall', 'mm Length length-wall-token-v1'],
  ['wall_thickness', 'mm Thickness length-thickness-token-v1'],
  ['HOLEDia2', 'mm Diameter length-dia-token-v1'],
  ['gapHeight', 'mm Height length-height-token-v1'],
  ['edge-offset', 'mm Length length-offset-token-v1'],
  ['cellSize', 'mm Length length-cell-size-v1'],
  ['tiltAngle', 'rad PlaneAngle angle-default-v1'],
  ['sweepDegrees', 'deg PlaneAngle angle-degree-token-v1'],
  ['twistRadians', 'rad PlaneAngle angle-radian-token-v1'],
  ['recursionAngle', 'rad PlaneAngle angle-default-v1'],
])('%s: %s', (name, expected) => {
  // With "rad" as the default, "sweepDegrees" shows that a unit in the name wins, and "tiltAngle"
  // that the default fills the gap.
  const { unit, quantityKind, id } = inferenceRule(name, 'rad')!;
  expect([unit, quantityKind.split('/').at(-1), id].join(' ')).toBe(expected);
});

// "widthHeight" names two kinds of length, "radiusAngle" a length and an angle, and "fontSize" a
// size that need not be a length.
test.each([
  'x',
  'size',
  'fontSize',
  'widthSegments',
  'heightInches',
  'recursionDepth',
  'degreesOrRadians',
  'widthHeight',
  'radiusAngle',
  'Edge_Chamfer_Proportion',
])('%s says nothing', (name) => {
  expect(inferenceRule(name, 'deg')).toBeUndefined();
});
