/*
 * Checks that a click near an edge finds that edge and that the measurements drawn from it agree
 * with the known geometry. Random plates are built in several modelling languages, clicked as
 * whole solids and as sections across x and z, and each answer is compared with the size or gap
 * worked out from the plate itself. Fixed shapes then cover edges close together and rims that are
 * split by a seam. The models are in metres and the expectations in millimetres, so values are
 * converted on the way in and out.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { ShownModel } from '../geometry/shown-model.ts';
import type { Feature } from './features.ts';
import { measure, type Finding } from './findings.ts';
import { Clicker } from './fixtures/clicks.ts';
import {
  edgesOf,
  gapBetween,
  outlinesAt,
  profileOf,
  seamsOf,
  sizeOf,
  type KnownEdge,
  type Told,
} from './fixtures/known-edges.ts';
import {
  jscadPlate,
  openScadPlate,
  randomFrom,
  randomPlate,
  replicadPlate,
  type Plate,
} from './fixtures/plates.ts';
import { exportStep, showModel } from './fixtures/show-model.ts';

const SLACK = 0.02; // millimetres or degrees: what calipers tell
const CLICKS = 60;

const languages = {
  'OpenSCAD with fine rounds': (plate) =>
    showModel('plate.scad', openScadPlate(plate, '$fn = 64;')),
  'OpenSCAD with coarse rounds': (plate) => showModel('plate.scad', openScadPlate(plate)),
  JSCAD: (plate) => showModel('plate.js', jscadPlate(plate)),
  replicad: (plate) => showModel('plate.ts', replicadPlate(plate)),
  STEP: async (plate) =>
    showModel('plate.step', await exportStep('plate.ts', replicadPlate(plate))),
} satisfies Record<string, (plate: Plate) => Promise<ShownModel>>;

const cases = Object.entries(languages).flatMap(([name, build]) =>
  trialSeeds(1, 5).map((seed) => ({ name, seed, build })),
);

test.each(cases)('edges of $name have their sizes, plate $seed', async ({ name, seed, build }) => {
  const random = randomFrom(createRandom(seed));
  const plate = randomPlate(random);
  const model = await build(plate);
  const level = random(0.1 * plate.height, 0.9 * plate.height);
  const edges = edgesOf(plate);
  // Mismatches are gathered and asserted once at the end, so that a failure lists each wrong edge
  // of the plate.
  const wrong: string[] = [];
  const check = (findings: readonly Finding[], known: Told, ...of: readonly KnownEdge[]) => {
    const told = findings[0] && toldBy(findings[0]);
    // Without a finding the kinds already differ, so told[1] isn't reached. For a diameter of 8,
    // 8.015 passes and 8.03 doesn't.
    const isRight = told?.[0] === known[0] && Math.abs(told[1] - known[1]) < SLACK;
    if (!isRight) wrong.push(`${told} in place of ${known}: ${JSON.stringify(of)}`);
  };
  const clickAround = (clicker: Clicker, shown: readonly KnownEdge[]) => {
    // Where a circle has few sides, it has corners between them.
    const isExact = ({ kind }: KnownEdge) => kind === 'line' || !name.includes('coarse');
    const clicks = clicker.clickAround(shown.filter(isExact), random, [
      ...shown,
      ...edges,
      ...seamsOf(plate),
    ]);
    let last: { readonly edge: KnownEdge; readonly feature: Feature } | undefined;
    for (const { edge, found } of clicks.take(CLICKS)) {
      const feature = found?.feature;
      // A click that finds nothing is checked against an empty list, and so counts as wrong.
      check(feature ? measure(feature) : [], sizeOf(edge), edge);
      if (feature && last)
        check(measure(last.feature, feature), gapBetween(last.edge, edge), last.edge, edge);
      // A miss clears this, so a gap is measured only between two clicks that directly follow each
      // other.
      last = feature && { edge, feature };
    }
  };
  // The three rounds share one random source, so another order or number of clicks gives the later
  // ones other places for the same seed.
  clickAround(new Clicker(model), edges);
  clickAround(new Clicker(model, { axis: 'x', offset: 0 }), profileOf(plate));
  clickAround(new Clicker(model, { axis: 'z', offset: level }), outlinesAt(plate, level));
  expect(wrong).toEqual([]);
});

/**
 * The walls are 1 mm thick, so the outer and inner top edges lie at y 0 and y 1. The hollow
 * reaches up to z 31, past the rim at 30, to leave it open.
 */
const tray = 'difference() { cube([80, 60, 30]); translate([1, 1, 1]) cube([78, 58, 30]); }';
test.each([
  { source: tray, y: 0, z: 30, edge: [0, 30] },
  { source: tray, y: 1, z: 30, edge: [1, 30] },
  { source: 'cube([80, 60, 1]);', y: 60, z: 0, edge: [60, 1] }, // the plate hides its lower edge
])(
  'of two edges that are close together, the one that is seen under the pointer is meant: $edge',
  async ({ source, y, z, edge }) => {
    const clicker = new Clicker(await showModel('part.scad', source));
    const place = new Vector3(40, y, z).divideScalar(1000);
    const found = clicker.clickOn(place, new Vector3(0.3, -1, 1), 0.2); // a millimetre is 3 pixels there
    // Both edges run along x, so only y and z tell them apart.
    const [, ...seen] = found!.outline[0]!.toArray();
    expect(seen.map((metres) => Math.round(metres * 1000))).toEqual(edge);
  },
);

const bore = 'makeBaseBox(40, 40, 5).cut(makeCylinder(4, 5))';
const slot = 'drawRectangle(40, 40).cut(drawRoundedRectangle(20, 8, 4)).sketchOnPlane().extrude(5)';
/**
 * Half the diagonal of this square is 4, so its turned corner touches the cylinder's rim at x 4.
 */
const post =
  'drawRectangle(4 * Math.SQRT2, 4 * Math.SQRT2).rotate(45).sketchOnPlane("XY", 5).extrude(3)';
test.for<[solid: string, x: number, z: number, expected: Told | undefined]>([
  [bore, 4, 4.8, ['diameter', 8]],
  [`${bore}.chamfer(1, top)`, 4.8, 4.8, ['diameter', 10]],
  [`${bore}.fillet(1, top)`, 4, 3.9, ['diameter', 8]],
  [slot, 10, 4.8, ['radius', 4]], // two quarters meet there
  [`makeCylinder(4, 5).fuse(${post})`, 4, 5.2, undefined], // the post has a corner there
])('a rim has no corner where only its seam ends: %s', async ([solid, x, z, expected]) => {
  const source = `
    import { drawRectangle, drawRoundedRectangle, makeBaseBox, makeCylinder } from 'replicad';
    const top = (edges) => edges.inPlane('XY', 5).ofCurveType('CIRCLE');
    export default () => ${solid};`;
  const clicker = new Clicker(await showModel('part.ts', source));
  // The rim of a hole is seen from across the hole, that of the post's cylinder from outside.
  const direction = new Vector3(expected ? -1 : 1, 0.3, 1);
  const found = clicker.clickOn(new Vector3(x, 0, z).divideScalar(1000), direction, 0.1);
  const [finding] = measure(found!.feature);
  expect(finding && toldBy(finding)).toEqual(
    expected && [expected[0], expect.closeTo(expected[1])],
  );
});

/**
 * Lengths go from metres to millimetres, 0.008 to 8, while angles stay as they are. The "about"
 * becomes part of the kind, so an approximate value doesn't pass for an exact one.
 */
function toldBy({ kind, value, isAbout }: Finding): Told {
  return [isAbout ? `about ${kind}` : kind, kind === 'angle' ? value : value * 1000];
}
