import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { Box, Cylinder, fromFile, Part, setWarningHandler, toStep } from '../../index.ts';

const solid = readFileSync(
  new URL('../iges/fixtures/drilled-solid.igs', import.meta.url),
  'latin1',
);
const post = toStep(Cylinder(2, 5));
const [, corner] = /VERTEX_POINT\('',#(\d+)\)/.exec(post)!;

for (const [name, damaged] of [
  ['a.igs', solid.replace('502,10,0.,0.,0.,', '502,10,9E15,0,0,')],
  ['a.step', post.replace(new RegExp(`(#${corner}=CARTESIAN_POINT\\('',\\()[^,]+`), '$19.E+15')],
] as const) {
  test(`a damaged corner in ${name} is told, instead of being computed with for hours`, () => {
    const warnings: string[] = [];
    setWarningHandler((warning) => warnings.push(warning));
    onTestFinished(() => setWarningHandler(console.warn));
    let message = '';
    try {
      fromFile(damaged, name);
    } catch (error) {
      message = (error as Error).message;
    }
    expect([message, ...warnings].join('\n')).toContain('a place or a size beyond 10,000 km');
  });
}

test('bodies may stand where maps have them', () => {
  const house = Box(10_000, 8000, 6000);
  const read = fromFile(toStep(house.translate([4.5e9, 5e8, 0])), 'a.step') as Part;
  expect(read.volume / house.volume).toBeCloseTo(1, 6);
});
