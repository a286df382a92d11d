/*
 * Builds bodies whose parts are shared, moved or cut, then compares the vertices, edges and faces
 * in their `data` with the indexed maps that OpenCascade fills from the same shape. Vertices are
 * matched by position in space. Edges and faces are then matched by the numbers of the vertices
 * they touch, so the vertex check is the base of the other two. All bodies live in one kernel and
 * are built while the module loads, before a test runs.
 */
import assert from 'node:assert/strict';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { test } from 'vitest';
import { createTables, type Kernel } from '../../objects.ts';
import { booleanCalls } from '../../operations/booleans.ts';
import { primitiveCalls } from '../../operations/primitives.ts';
import { bodyCalls } from '../calls.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });
const createTable = createTables();
const kernel: Kernel = {
  oc,
  bodies: createTable('body'),
  curves: createTable('curve'),
  surfaces: createTable('surface'),
  polys: createTable('mesh'),
};
const { create_box, create_sphere, create_cone } = primitiveCalls(kernel);
const { copy_brep, transform_brep, combine } = bodyCalls(kernel);
const { boolean } = booleanCalls(kernel);

/** A copy that shares its solid with the original, so that the text tells it once and places it twice. */
function copyAt(body: number, x: number, angle: number): number {
  const copy = copy_brep(body);
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  // The matrix goes column by column, so the shift along x is the thirteenth number. The turn
  // about z comes first: `copyAt(ball, 40, 2)` turns by 2 radians around the origin, then moves by
  // 40.
  transform_brep(copy, [cos, sin, 0, 0, -sin, cos, 0, 0, 0, 0, 1, 0, x, 0, 0, 1]);
  return copy;
}

const ball = create_sphere([0, 0, 0], 3);
const cone = create_cone([0, 0, 0], 4, 0, 6);
const bodies = {
  'a ball, with its seam and poles': ball,
  'copies of a cone and a ball': combine([cone, copyAt(cone, 20, 1), ball, copyAt(ball, 40, 2)]),
  'copies of such copies': combine(
    [1, 2, 3].map((step) => copyAt(combine([cone, copyAt(ball, 9, 1)]), 30 * step, step)),
  ),
  'a box cut twice by turned ones, and turned itself in between': boolean(
    copyAt(
      boolean(create_box([0, 0, 0], 9, 9, 9), copyAt(create_box([0, 0, -1], 2, 2, 12), 3, 0.2), 2),
      1,
      0.3,
    ),
    copyAt(create_box([0, 0, -1], 2, 2, 12), 4, 0.5),
    2,
  ),
  'a box with a bite taken out': boolean(create_box([0, 0, 0], 5, 5, 5), copy_brep(ball), 2),
};

for (const [name, id] of Object.entries(bodies)) {
  test(`the text numbers the items of ${name} as OpenCascade does`, () => {
    const { prototype } = kernel.bodies.get(id);
    const { data, shape, nativeFaces, nativeEdges } = prototype;
    // `using` frees the map on the WebAssembly heap when the test ends, which garbage collection
    // would not do by itself.
    using vertices = new oc.TopTools_IndexedMapOfShape();
    oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_VERTEX, vertices);
    const points = Array.from({ length: vertices.Extent() }, (_, index) => {
      // OpenCascade counts from 1, the arrays here from 0, hence the `+ 1` at each lookup.
      using point = oc.BRep_Tool.Pnt(oc.TopoDS.Vertex(vertices.FindKey(index + 1)));
      return [point.X(), point.Y(), point.Z()];
    });
    assertClose(
      data.vertices.map(({ point }) => point),
      points,
    );

    /** The numbers of the vertices that an item has, in the order in which they are met. */
    const verticesOf = (item: typeof shape) => {
      using inner = new oc.TopTools_IndexedMapOfShape();
      oc.TopExp.MapShapes(item, oc.TopAbs_ShapeEnum.TopAbs_VERTEX, inner);
      // Sorted, since an edge or face may meet its vertices in another order than the whole body
      // does; only which ones it has counts.
      return Array.from({ length: inner.Extent() }, (_, index) =>
        vertices.FindIndex(inner.FindKey(index + 1)),
      ).toSorted((a, b) => a - b);
    };
    // The set merges the two ends of a closed edge, as the map in `verticesOf` does: start 4 and
    // end 4 give just [5].
    const numbersOf = (edges: readonly { start: number; end: number }[]) =>
      [...new Set(edges.flatMap(({ start, end }) => [start + 1, end + 1]))].toSorted(
        (a, b) => a - b,
      );
    // Without equal counts, the loop below would pass even if the data left out some edges.
    assert.equal(nativeEdges.Extent(), data.edges.length);
    for (const edge of data.edges) {
      // Edges are looked up through `nativeIndex`, whereas faces below have to stand at their very
      // position.
      assert.deepEqual(numbersOf([edge]), verticesOf(nativeEdges.FindKey(edge.nativeIndex + 1)));
    }
    assert.equal(nativeFaces.Extent(), data.faces.length);
    for (const [index, { loops }] of data.faces.entries()) {
      const edges = loops.flat().map(({ edge }) => data.edges[edge]!);
      assert.deepEqual(numbersOf(edges), verticesOf(nativeFaces.FindKey(index + 1)));
    }
  });
}

function assertClose(
  actual: readonly (readonly number[])[],
  expected: readonly (readonly number[])[],
) {
  assert.equal(actual.length, expected.length);
  // The index counts single coordinates: 7 is the y of the third point.
  for (const [index, number] of actual.flat().entries()) {
    assert.ok(Math.abs(number - expected.flat()[index]!) < 1e-12, `${number} at ${index}`);
  }
}
