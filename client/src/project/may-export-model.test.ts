import { expect, test } from 'vitest';
import { mayExportModel } from './may-export-model.ts';

test.each([
  ['export default ({ width }) => box(width);', true],
  ['export { plate as default };', true],
  ["export * from './plate.ts';", true],
  ['exports.main = () => cuboid();', true],
  ['module.exports = () => cuboid();', true],
  ['export const wall = 2;', false],
  ['exports.wall = 2;', false],
  ['export function sizeOf(screw) { switch (screw) { default: return 3; } }', false],
])('%s may be a model: %s', (script, isModel) => {
  expect(mayExportModel(script)).toBe(isModel);
});
