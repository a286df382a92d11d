/*
 * Checks joined, cut and intersected solids against volumes known in another way: from formulas
 * for balls, rings and boxes, and from volumeOfSteps for random castings. One test counts faces
 * instead, and the last one also expects a failure. All of them work with the one OpenCascade
 * instance that is started before they run.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { expect, test } from 'vitest';
import { exploreShapes } from '../explore-shapes.ts';
import { buildSteps } from '../fixtures/build-casting.ts';
import { measureMesh } from '../fixtures/measure-mesh.ts';
import { createCasting, createMeeting, volumeOfSteps } from '../fixtures/random-castings.ts';
import { startOcct } from '../fixtures/start-occt.ts';
import { combineSolids } from './combine-solids.ts';
import { measureVolume } from './measures.ts';

const oc = await startOcct();

// OpenCascade by itself turns solids inside out that touch along a line, and loses faces of others. SEEDS=1-1000 tries more.
test.for([
  ...trialSeeds(2, 16, 38, 214).map((seed) => [`meeting ${seed}`, createMeeting, seed] as const),
  ...trialSeeds(2, 48, 63, 116).map((seed) => [`casting ${seed}`, createCasting, seed] as const),
])('random solids are joined and cut (%s)', ([, create, seed]) => {
  // The seed alone decides the casting, so a failure can be repeated from the name of the test.
  const casting = create(createRandom(seed));
  const expected = volumeOfSteps(casting);
  const { volume, openEdgeCount } = measureMesh(oc, buildSteps(oc, casting));
  // The ratio makes the limit relative: half a percent, whatever the size of the casting.
  expect(Math.abs(volume / expected - 1), `${volume} in place of ${expected}`).toBeLessThan(5e-3);
  // Volume alone could look right with a small gap, so the mesh must be closed as well.
  expect(openEdgeCount).toBe(0);
});

test('a ball keeps its shape where its seam is cut', () => {
  // The centre lies on the block's face at x = -10, so exactly half of the ball is inside.
  const turned = new oc.gp_Ax2(new oc.gp_Pnt(-10, 0, 15), new oc.gp_Dir(0, 0, 1));
  const ball = new oc.BRepPrimAPI_MakeSphere(turned, 8).Shape();
  const block = new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(-10, -15, 0), new oc.gp_Pnt(10, 15, 30));
  const { shape } = combineSolids(oc, 'cut', block.Shape(), [ball], { simplify: true });
  // The block has 20 · 30 · 30 = 18,000, and half a ball of radius 8 takes away about 1,072.
  expect(measureVolume(oc, shape).size).toBeCloseTo(18_000 - (4 / 6) * Math.PI * 8 ** 3);
});

test('a ring is joined whole, also to others afterwards', () => {
  const ringFrame = new oc.gp_Ax2(new oc.gp_Pnt(-5, 10, 0), new oc.gp_Dir(0, 0, -1));
  const ring = new oc.BRepPrimAPI_MakeTorus(ringFrame, 16, 3).Shape();
  // A ring has 2π² · R · r², here about 2,842.
  const ringVolume = 2 * Math.PI ** 2 * 16 * 3 ** 2;
  const ball = new oc.BRepPrimAPI_MakeSphere(new oc.gp_Pnt(0, 0, 0), 4).Shape();
  // The same solids are used twice, since the first round could have changed them.
  for (const attempt of ['first', 'second']) {
    const volumeOf = (kind: 'fuse' | 'common') =>
      measureVolume(oc, combineSolids(oc, kind, ball, [ring], { simplify: true }).shape).size;
    // What is joined and what is common add up to both solids, so the overlap needn't be known.
    const sum = ringVolume + (4 / 3) * Math.PI * 4 ** 3;
    // With 0 digits, the sum may be off by up to 0.5.
    expect(volumeOf('fuse') + volumeOf('common'), attempt).toBeCloseTo(sum, 0);
    expect(measureVolume(oc, ring).size, attempt).toBeCloseTo(ringVolume);
  }
});

test('a piece of a ring has one face of it, wherever the seam is', () => {
  const ring = new oc.BRepPrimAPI_MakeTorus(new oc.gp_Ax2(), 7, 2).Shape();
  // It stands upright through the ring's tube and covers y from -1 to 2, so the seam at y = 0
  // crosses it.
  const rod = new oc.BRepPrimAPI_MakeCylinder(
    new oc.gp_Ax2(new oc.gp_Pnt(7, 0.5, -9), new oc.gp_Dir(0, 0, 1)),
    1.5,
    20,
  );
  const piece = combineSolids(oc, 'common', ring, [rod.Shape()], { simplify: true }).shape;
  // One face comes from the side of the rod, and one each from the ring above and below. A seam
  // left in would split the latter and raise the count.
  expect(exploreShapes(oc, piece, 'TopAbs_FACE').reduce((count) => count + 1, 0)).toBe(3);
});

test('a solid that is inside out has all that lies around it', () => {
  const box = new oc.BRepPrimAPI_MakeBox(20, 20, 10).Shape();
  // The axis runs at z = 13 with radius 3, so the rod just reaches the top of the box at z = 10.
  const beside = new oc.gp_Ax2(new oc.gp_Pnt(-15, 10, 13), new oc.gp_Dir(1, 0, 0));
  const rod = new oc.BRepPrimAPI_MakeCylinder(beside, 3, 50).Shape(); // it touches the box along a line
  // Reversed, the rod stands for all space outside of it. That contains the whole box of 20 · 20 ·
  // 10 = 4000, so cutting leaves nothing.
  const allButRod = rod.Reversed();
  const volumeOf = (kind: 'common' | 'cut') =>
    measureVolume(oc, combineSolids(oc, kind, box, [allButRod]).shape).size;
  expect(volumeOf('common')).toBeCloseTo(4000);
  expect(volumeOf('cut')).toBe(0);
});

// As in STEP files of panels with an engraving.
test('solids with sketches beside them are joined, cut and cut out', () => {
  const boxAt = (x: number) =>
    new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(x, 0, 0), 20, 20, 10).Shape();
  const boxBeside = (other: TopoDS_Shape) => {
    const compound = new oc.TopoDS_Compound();
    const builder = new oc.TopoDS_Builder();
    builder.MakeCompound(compound);
    for (const part of [boxAt(0), other]) builder.Add(compound, part);
    return compound;
  };
  const volumeOf = (kind: 'fuse' | 'cut', part: TopoDS_Shape, tool: TopoDS_Shape) =>
    measureVolume(oc, combineSolids(oc, kind, part, [tool], { simplify: true }).shape).size;
  // The line runs at z = 20, above the boxes, which end at z = 10.
  const line = new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Pnt(0, 5, 20), new oc.gp_Pnt(30, 5, 20));
  const sketched = boxBeside(line.Shape());
  // Boxes of 4000 at x = 0 and x = 15 share 5 · 20 · 10 = 1000, so joining gives 7000 and cutting
  // 3000, whichever of them has the sketch.
  expect(volumeOf('fuse', sketched, boxAt(15))).toBeCloseTo(7000);
  expect(volumeOf('fuse', boxAt(15), sketched)).toBeCloseTo(7000);
  expect(volumeOf('cut', sketched, boxAt(15))).toBeCloseTo(3000);
  expect(volumeOf('cut', boxAt(15), sketched)).toBeCloseTo(3000);

  const [sheet] = Array.from(exploreShapes(oc, boxAt(40), 'TopAbs_FACE'), (face) =>
    face.Oriented(face.Orientation()),
  );
  // A loose face, unlike a loose line, is not taken out beforehand, and the cut is expected to
  // fail rather than give a wrong solid.
  expect(() => volumeOf('cut', boxAt(15), boxBeside(sheet!))).toThrow("can't cut these solids");
});
