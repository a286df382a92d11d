/*
 * Checks which edge lines are left in a mesh where joined bodies run on level, by counting
 * segments or looking for them at given heights. Unions of blocks cover flat sides, and a drilled
 * pipe covers round ones.
 */
import { combineSolids, makeCompound } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { startOcct } from '../../fixtures/start-occt.ts';
import { meshSolid } from './solid-mesh.ts';

const { oc } = await startOcct();

const trace = -3e-16; // turned bodies and the ends of circles have it where 0 is meant
const box = (x: number, height: number) =>
  new oc.BRepPrimAPI_MakeBox(new oc.gp_Pnt(x, trace, 0), new oc.gp_Pnt(x + 10, 10, height)).Shape();
const joined = (height: number) => combineSolids(oc, 'fuse', box(0, 10), [box(10, height)]).shape;

/** A pipe of two pieces, with a hole beside their border. */
function pipe() {
  // The pieces meet at z = 10. The drill, of radius 3 around z = 14, reaches down to z = 11, so
  // the hole leaves the border whole but disturbs the triangles next to it.
  const piece = (z: number) => {
    const axes = new oc.gp_Ax2(new oc.gp_Pnt(0, 0, z), new oc.gp_Dir(0, 0, 1));
    return new oc.BRepPrimAPI_MakeCylinder(axes, 10, 10).Shape();
  };
  const across = new oc.gp_Ax2(new oc.gp_Pnt(0, 0, 14), new oc.gp_Dir(0, 1, 0));
  const drill = new oc.BRepPrimAPI_MakeCylinder(across, 3, 20).Shape();
  const whole = combineSolids(oc, 'fuse', piece(0), [piece(10)]).shape;
  return combineSolids(oc, 'cut', whole, [drill]).shape;
}

// Where the line between them ended, edges of both go on from each other.
test.for([
  {
    what: 'joined blocks have no line where they are level',
    shape: joined(10),
    segments: 12 + 4,
  },
  { what: 'a step has its line', shape: joined(5), segments: 18 + 2 },
  {
    what: 'blocks that only touch have theirs',
    shape: makeCompound(oc, [box(0, 10), box(10, 10)]),
    segments: 24,
  },
])('$what', ({ shape, segments }) => {
  const { lines } = meshSolid(oc, shape, { linearTolerance: 0.1, angularTolerance: 0.5 });
  // A segment takes six numbers, three for each end. The level blocks form one box of 12 edges,
  // four of them split at x = 10, hence 16. The step has 18 edges, two of them split at the
  // bottom.
  expect(lines.length / 6).toBe(segments);
});

test('a round side goes on where pieces of it are joined', () => {
  const { lines } = meshSolid(oc, pipe(), { linearTolerance: 0.1, angularTolerance: 0.2 });
  // Takes the second coordinate of each point, which is the height in the mesh, in metres: z = 10
  // becomes 0.01.
  const heights = Array.from({ length: lines.length / 3 }, (_, at) => lines[at * 3 + 1]!);
  // Even positions start a segment, and both of its ends must lie at the height, so upright lines
  // that merely end there don't count.
  const isAt = (height: number) => (one: number, at: number) =>
    at % 2 === 0 && Math.abs(one - height) < 1e-6 && Math.abs(heights[at + 1]! - height) < 1e-6;
  expect([0, 0.01, 0.02].map((height) => heights.some(isAt(height)))).toEqual([true, false, true]);
});
