/*
 * Sends solids through the render mesh and then through `jscadPartIssue`, as the issue is judged
 * from both the solid's own faces and the mesh. The first table holds sound solids whose Booleans,
 * size or rounding make them hard to mesh, and expects no issue. The second holds one fault per
 * row, and expects a warning with the reason and the edge counts that belong to it.
 */
import { expect, test } from 'vitest';
import { loadModeling, type Outline, type Solid } from './modeling.ts';
import { normalizeJscadShapeForRenderMesh } from './solid-mesh.ts';
import { jscadPartIssue } from './solid-validation.ts';

const modeling = await loadModeling();
const { booleans, extrusions, geometries, primitives, transforms } = modeling;
const { geom3, poly3 } = geometries;

function issueOf(shape: Solid) {
  const mesh = normalizeJscadShapeForRenderMesh(modeling, shape);
  return jscadPartIssue(modeling, { shape, name: 'Lid', index: 0 }, shape, mesh);
}

/**
 * The radii grow from 2 to 2.15, so no two holes have the same outline. A height of 10 goes right
 * through the plate, which is 4 thick.
 */
const holes = [-25, -15, -5, 5, 15, 25].map((x, index) =>
  primitives.cylinder({ center: [x, 0, 0], radius: 2 + index * 0.03, height: 10 }),
);
const plate = booleans.subtract(primitives.cuboid({ size: [60, 40, 4] }), ...holes);
/**
 * The sphere's 600 reaches past the sides, which are 500 from the middle, but not to the edges,
 * which are about 707 away. What remains is a frame with an opening in each side.
 */
const apart = booleans.subtract(
  primitives.cube({ size: 1000 }),
  primitives.sphere({ radius: 600 }),
);
const foot = extrusions.extrudeLinear(
  { height: 12 },
  booleans.subtract(
    primitives.roundedRectangle({ size: [80, 30], roundRadius: 3 }),
    ...[28, -28].map((x) => primitives.circle({ radius: 3.25, center: [x, 0] })),
  ),
);
const rib = primitives.cuboid({ size: [12, 30, 23], center: [0, 0, 22.5] });
/**
 * The rib starts at z = 11, one below the foot's top. Its raised copy starts at 22.5 and cuts the
 * rib off there, with walls that run exactly along the rib's own.
 */
const stand = booleans.subtract(booleans.union(foot, rib), transforms.translateZ(11.5, rib));
/**
 * Outlines of 100 by 70 and 96 by 66 with radii of 6 and 4, which leaves a wall 2 thick all round.
 */
const [floor, inside] = [100, 96].map((length, index) =>
  primitives.roundedRectangle({ size: [length, length - 30], roundRadius: 6 - 2 * index }),
) as [Outline, Outline];
/**
 * Both extrusions start at the same height and share the outer outline, so the walls overlap the
 * floor through its whole thickness.
 */
const box = booleans.union(
  extrusions.extrudeLinear({ height: 2 }, floor),
  extrusions.extrudeLinear({ height: 20 }, booleans.subtract(floor, inside)),
);
test.for<[string, Solid]>([
  ['a plate with holes', plate],
  ['a box of two outlines, where the library leaves out some faces', box],
  ['a stand, where the library leaves a sliver and its back', stand],
  ['a turned plate', geom3.create(geom3.toPolygons(transforms.rotate([0.3, 1, 0.2], plate)))],
  ['a mirrored plate', transforms.mirrorX(transforms.translate([99, 0, 0], plate))],
  ['a plate in single precision', geom3.fromCompactBinary(geom3.toCompactBinary(plate))],
  ['a box in single precision', geom3.fromCompactBinary(geom3.toCompactBinary(box))],
  ['a large frame', apart],
  ['a small frame', transforms.scale([1e-4, 1e-4, 1e-4], apart)],
])('no warning for %s', ([, solid]) => {
  expect(issueOf(solid)).toBeUndefined();
});

const cube = geom3.toPolygons(primitives.cube({ size: 2 }));
/**
 * Three corners in line enclose no area.
 */
const line = poly3.create([
  [0, 0, 0],
  [1, 0, 0],
  [2, 0, 0],
]);
// Edges are counted in the triangulated mesh. A cube has 12 edges and 6 diagonals, so the one that
// is there twice has 18 edges with four triangles each, and none is open. A side that faces
// inwards spoils only its 4 outer edges, since its diagonal still runs both ways. The cube that is
// inside out has no irregular edge, so its reason comes from the mesh not being closed.
test.for<[string, Solid, reason: string, topology: object]>([
  [
    'a cube without its left side',
    geom3.create(cube.slice(1)),
    'non-manifold edges 4',
    {
      openBoundaryEdges: 4,
      boundaryCentroid: [-1, 0, 0],
      aabb: { min: [-1, -1, -1], max: [1, 1, 1], center: [0, 0, 0] },
    },
  ],
  [
    'a cube that is there twice, beside another',
    geom3.create([...cube, ...cube, ...geom3.toPolygons(primitives.cube({ center: [9, 0, 0] }))]),
    'non-manifold edges 18',
    { openBoundaryEdges: 0 },
  ],
  [
    'a cube with a side that faces inwards',
    geom3.create([poly3.invert(cube[0]!), ...cube.slice(1)]),
    'non-manifold edges 4',
    { openBoundaryEdges: 0 },
  ],
  [
    'a face that is a line',
    geom3.create([...cube, line]),
    'poly3 area must be greater than zero',
    { irregularEdges: 0 },
  ],
  [
    'a cube that is inside out',
    geom3.invert(geom3.create(cube)),
    'its faces point inwards',
    { irregularEdges: 0 },
  ],
  [
    'a face with a dent',
    geom3.create([
      poly3.create([
        [0, 0, 0],
        [4, 0, 0],
        [1, 1, 0],
        [0, 4, 0],
      ]),
    ]),
    'poly3 must be convex',
    {},
  ],
  [
    'a place that is none',
    { ...geom3.create(cube), transforms: cube.flatMap(() => [NaN, 0, 0]).slice(0, 16) as never },
    'geom3 invalid transforms NaN,0,0',
    { totalEdges: 0 },
  ],
])('a warning for %s', ([, solid, reason, topology]) => {
  const issue = issueOf(solid);
  // Matches only the fields listed, so each row names just the topology that matters to it.
  // `polygonCount` is that of the solid, not of its triangles.
  expect(issue).toMatchObject({
    code: 'GEOMETRY_INVALID',
    severity: 'warning',
    details: { geometry: { partName: 'Lid', polygonCount: solid.polygons.length, topology } },
  });
  // Looks for a part of the message, so the row with the invalid transforms needs only the first
  // three of its 16 numbers.
  expect(issue!.message).toContain(`JSCAD part 'Lid' is not a closed oriented solid: ${reason}`);
});
