/*
 * Holds the quick extraction of faces and edges against a mesh that is made face by face, on
 * plates with 64 holes. A seed decides the kinds of holes, the thickness, the rounding and the
 * place of a plate, so a failing trial can be repeated. Each mesh is reduced to a few figures,
 * which must agree, and the edges are counted against those of the shape. All tests share one
 * instance of OpenCascade.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import {
  builtInOcctBuild,
  countOpenEdges,
  exploreShapes,
  extractPlacedEdges,
  extractPlacedFaces,
  hashCodeOf,
  initOcct,
  meshEachFace,
  type ShapeFaces,
} from '@zorlen/opencascade';
import type { AnyShape, Shape3D, Sketch } from 'replicad';
import { expect, test } from 'vitest';
import {
  fillPerforated,
  setPerforatedApart,
} from '../../../../opencascade/src/perforated-faces.ts';
import { loadReplicadLibrary } from '../library/load-library.ts';

const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} });
const replicad = await loadReplicadLibrary(oc);
const { drawCircle, drawRoundedRectangle, makeBaseBox, makeCompound, makeCylinder, makeLine } =
  replicad;

/**
 * The holes have their centres 10 apart, from 5 to 75 along each side of 80. A hole must stay
 * narrower than the pitch, or it would run into the next one.
 */
const GRID = 8;
const PITCH = 10;
const SIDE = GRID * PITCH;
const THICKNESS = 12;
const tolerances = { linearTolerance: 0.05, angularTolerance: 0.3 };

/** A tool that cuts a hole into the upper side at the origin, or only a dimple. */
function holeOf(kind: number, size: number): Shape3D {
  // The tools reach from 1 above the upper side to 1 below a thin plate, from z = 1 to z = -13. No
  // end of a tool then coincides with a side of the plate, and in a thick block the same tools
  // leave pockets.
  const depth = THICKNESS + 2;
  const top = (shape: Shape3D) => shape.translate(0, 0, 1);
  if (kind === 0) return makeCylinder(size, depth, [0, 0, 1 - depth]);
  if (kind === 1) return makeBaseBox(size, size * 1.5, depth).translate(0, 0, 1 - depth);
  if (kind === 2) {
    const rim = drawCircle(size).sketchOnPlane('XY', 1);
    const bottom = drawCircle(size / 2).sketchOnPlane('XY', 1 - depth);
    return (rim as Sketch).loftWith(bottom as Sketch) as Shape3D;
  }
  if (kind === 3) {
    // The corner radius stays just under half the width, so a short straight piece is left at each
    // end: a size of 2 gives a radius of about 0.995.
    const slot = drawRoundedRectangle(size * 2, size, size / 2.01);
    return slot.sketchOnPlane('XY', 1 - depth).extrude(depth) as Shape3D;
  }
  // Lifted by 1, the cylinder reaches from -3 to 1 and leaves a dimple 3 deep.
  return top(makeCylinder(size, 4, [0, 0, -4]));
}

function plateOf(seed: number): Shape3D {
  // The order of the draws belongs to the seed: a draw added or moved changes the plates that all
  // seeds give.
  const random = createRandom(seed);
  const isMixed = random(2) === 0;
  const one = random(5);
  // The even kinds have full circles as rims, which can be rounded later. A mixed plate is taken
  // as round without looking at its holes.
  const isRound = isMixed || one % 2 === 0;
  // The index runs along x first: hole 10 is in column 2 and row 1, at (25, 15).
  const holes = Array.from({ length: GRID * GRID }, (_, at) =>
    holeOf(isMixed ? random(5) : one, 1.5 + random(15) / 10).translate(
      (at % GRID) * PITCH + PITCH / 2,
      Math.floor(at / GRID) * PITCH + PITCH / 2,
      0,
    ),
  );
  // The block hangs below z = 0, so its upper side is where the tools expect it. A thin plate is
  // the top 12 of it.
  const block = makeBaseBox(SIDE, SIDE, SIDE).translate(SIDE / 2, SIDE / 2, -SIDE);
  const plate =
    random(3) === 0
      ? block
      : block.intersect(
          makeBaseBox(SIDE, SIDE, THICKNESS).translate(SIDE / 2, SIDE / 2, -THICKNESS),
        );
  const isThick = plate === block;
  let solid = plate.cut(makeCompound(holes) as Shape3D);
  if (isThick && random(2) === 0) {
    // The side beside it has as many, and an edge in common with it.
    const others = Array.from({ length: GRID * GRID }, (_, at) =>
      makeCylinder(
        2,
        4,
        [-1, ((at % GRID) + 0.5) * PITCH, (-Math.floor(at / GRID) - 0.5) * PITCH],
        [1, 0, 0],
      ),
    );
    solid = solid.cut(makeCompound(others) as Shape3D);
  }
  if (isRound && random(3) === 0)
    solid = solid.fillet(0.4, (edges) => edges.inPlane('XY', 0).ofCurveType('CIRCLE'));
  // The plate is moved last, because the rounding looks for rims at z = 0.
  return random(2) === 0
    ? solid
    : solid.rotate(random(360), [0, 0, 0], [1, 2, 3]).translate(7, -300, 40);
}

function measure({ vertices, triangles, faceGroups }: ShapeFaces) {
  let [volume, area] = [0, 0];
  // A triangle names its corners by vertex, and a vertex has three numbers: vertex 5 is at 15 to
  // 17.
  const corner = (at: number) => vertices.subarray(triangles[at]! * 3, triangles[at]! * 3 + 3);
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [corner(at), corner(at + 1), corner(at + 2)];
    const [ux, uy, uz] = [b[0]! - a[0]!, b[1]! - a[1]!, b[2]! - a[2]!];
    const [vx, vy, vz] = [c[0]! - a[0]!, c[1]! - a[1]!, c[2]! - a[2]!];
    const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx] as const;
    area += Math.hypot(...normal) / 2;
    // Adds the signed volume of the tetrahedron between the triangle and the origin. The corners
    // (1,0,0), (0,1,0) and (0,0,1) have the normal (1,1,1), which gives a volume of 1/6 and an
    // area of half the root of 3.
    volume += (a[0]! * normal[0] + a[1]! * normal[1] + a[2]! * normal[2]) / 6;
  }
  // Rounding hides small differences in the sums, while the other figures must agree exactly.
  return {
    volume: Math.round(volume),
    area: Math.round(area),
    triangleCount: triangles.length / 3,
    faces: faceGroups.map(({ faceId }) => faceId),
    openEdgeCount: countOpenEdges(vertices, triangles),
  };
}

/** Holds the mesh and the edges of a shape against what OpenCascade gives. */
function expectMeshOfOpenCascade({ wrapped }: AnyShape): void {
  const mesh = extractPlacedFaces(oc, wrapped, tolerances);
  const edges = extractPlacedEdges(oc, wrapped, tolerances);
  const slow = meshEachFace(oc, wrapped, tolerances);
  expect(measure(mesh)).toEqual(measure(slow));
  // The explorer comes to an edge once for each face that has it, so the set is needed to count a
  // shared edge once.
  const ids = Array.from(exploreShapes(oc, wrapped, 'TopAbs_EDGE'), (edge) => hashCodeOf(oc, edge));
  expect(edges.edgeGroups).toHaveLength(new Set(ids).size);
}

test.for(trialSeeds(1, 2, 3))(
  'a plate full of holes has the mesh that OpenCascade would give it (seed %i)',
  (seed) => {
    const plate = plateOf(seed);
    expectMeshOfOpenCascade(plate);
    // Where a filling has a fault, OpenCascade's own mesh is taken, and the comparison would tell nothing.
    const apart = setPerforatedApart(oc, plate.wrapped)!;
    using others = apart.others;
    expect(fillPerforated(apart, meshEachFace(oc, others, tolerances))).toBeDefined();
  },
);

test('edges are shown that no other face has, or none at all', () => {
  const plate = plateOf(1);
  const line = makeLine([0, 0, 50], [SIDE, 0, 50]);
  // Without the curved walls, the rims of round holes belong to one face only and the surface is
  // open.
  const flat = plate.faces.filter((face) => face.geomType === 'PLANE');
  expectMeshOfOpenCascade(makeCompound([plate, line]));
  expectMeshOfOpenCascade(makeCompound(flat));
});
