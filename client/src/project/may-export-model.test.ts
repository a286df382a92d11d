import { expect, test } from 'vitest';
import { mayExportModel } from './may-export-model.ts';

test.each([
  ['export default ({ width }) => box(width);', true],
  ["const page = 'https://example.org'; export { plate as default };", true],
  ["export * from './plate.ts';", true],
  ['exports.main = () => cuboid();', true],
  ['module.exports = () => cuboid();', true],
  ["module.exports = { wall, ...require('./plate.js') };", true],
  ['module.exports = { defaultParams: { wall: 2 }, default: plate };', true],
  ['export const wall = 2;', false],
  ['exports.wall = 2;', false],
  ['module.exports = { wall: 2 };', false],
  ['export default { wall: 2 };', false],
  ['export function sizeOf(screw) { switch (screw) { default: return 3; } }', false],
  ['// 2 mm by default\nexport const wall = 2; /* not the\nmain one */', false],
  ["export const screw = { name: 'the main screw', length: 12 };", false],
  ["exports['main'] = () => cuboid();", true],
  ["const plain = text.replace(/'/g, ''); export { plate as default }; const name = 'a';", true],
  ['def main():\n    return Box(1, 2, 3)', true, 'plate.py'],
  ['"""Sizes of the\nmain plate"""\nwall = dict(default=2)  # of main', false, 'sizes.py'],
  ['screw = dict(name="main screw", length=12)', false, 'sizes.py'],
  ['use <nuts.scad>\nwall /* mm */ = 2;;\nmodule screw() cube(wall);', false, 'screws.scad'],
  ['wall = 3;\nassert(wall > 1, "too thin");', false, 'sizes.scad'],
  ['wall = 3;\nassert(wall > 1) cube(wall);', true, 'box.scad'],
  ['function half(x) = x / 2;\necho(half(3));', true, 'half.scad'],
  ['function half(x) = x / 2;\n#cube(half(3));', true, 'SCREW.SCAD'],
  ['include <box.scad>\nwall = 3;', true, 'wide-box.scad'],
  ['wall = ;', undefined, 'half-typed.scad'],
  ['// for the sketch\nexport sketchWidth = 2in', false, 'sizes.kcl'],
  ['plate = startSketchOn(XY)', true, 'plate.kcl'],
  ['gear::spur(nTeeth = 21)', true, 'gear.kcl'],
])('%s may be a model: %s', (script, isModel, path = '') => {
  expect(mayExportModel(script, path)).toBe(isModel);
});

test('a script with a large mesh in it may be a model', () => {
  const mesh = 'A'.repeat(20_000_000);
  expect(mayExportModel(`const mesh = '${mesh}'; export default () => read(mesh);`)).toBe(true);
});
