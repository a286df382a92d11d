/*
 * Puts one absurd number into otherwise good IGES and STEP texts and checks that reading them
 * gives the reason, and that a house far from the origin still reads with its volume.
 */
import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { Box, Cone, Cylinder, fromFile, Part, setWarningHandler, toStep } from '../../index.ts';

const solid = readFileSync(
  new URL('../iges/fixtures/drilled-solid.igs', import.meta.url),
  'latin1',
);
const post = toStep(Cylinder(2, 5));
/**
 * Looked up in the text, so that the number replaced below belongs to a point that a vertex uses.
 */
const [, corner] = /VERTEX_POINT\('',#(\d+)\)/.exec(post)!;

const far = 'a place or a size beyond 10,000 km';
// The patterns have one group, so `$19` means group 1 followed by a 9, which writes 9.E+15.
for (const [what, name, damaged, reason] of [
  ['corner', 'a.igs', solid.replace('502,10,0.,0.,0.,', '502,10,9E15,0,0,'), far],
  [
    'corner',
    'a.step',
    post.replace(new RegExp(`(#${corner}=CARTESIAN_POINT\\('',\\()[^,]+`), '$19.E+15'),
    far,
  ],
  [
    'cone',
    'a.step',
    toStep(Cone(3, 1, 4)).replace(/(CONICAL_SURFACE\([^)]*,)[^,)]+/, '$19.E+15'),
    'the sides of a cone lean',
  ],
] as const) {
  test(`a damaged ${what} in ${name} is told, instead of being computed with for hours`, () => {
    const warnings: string[] = [];
    setWarningHandler((warning) => warnings.push(warning));
    onTestFinished(() => setWarningHandler(console.warn));
    let message = '';
    try {
      fromFile(damaged, name);
    } catch (error) {
      message = (error as Error).message;
    }
    // The reason may come as an error or as a warning; either will do.
    expect([message, ...warnings].join('\n')).toContain(reason);
  });
}

test('bodies may stand where maps have them', () => {
  const house = Box(10_000, 8000, 6000);
  // 4.5e9 mm are 4,500 km, within the limit of 10,000 km.
  const read = fromFile(toStep(house.translate([4.5e9, 5e8, 0])), 'a.step') as Part;
  expect(read.volume / house.volume).toBeCloseTo(1, 6);
});
