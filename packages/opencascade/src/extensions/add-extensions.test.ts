/*
 * Exercises the extensions on a box and a ball that all tests share: the indexed map, files
 * without triangles, shape identities and prototype meshes. Helpers place these shapes elsewhere
 * without copying their geometry, which is what the tests on sharing and identity depend on. As a
 * mesh stays with the shared geometry, meshing a placed ball also affects `ball` itself.
 */
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { expect, test } from 'vitest';
import { startOcct } from '../fixtures/start-occt.ts';

const oc = await startOcct();
const box = new oc.BRepPrimAPI_MakeBox(1, 2, 3).Shape();
const ball = new oc.BRepPrimAPI_MakeSphere(5).Shape();

function place(shape: TopoDS_Shape, change: (placement: InstanceType<typeof oc.gp_Trsf>) => void) {
  const placement = new oc.gp_Trsf();
  change(placement);
  // With false, OpenCascade accepts placements that mirror or scale, which it would otherwise
  // refuse with an exception.
  return shape.Moved(new oc.TopLoc_Location(placement), false);
}

const moved = (shape: TopoDS_Shape, x: number) =>
  place(shape, (placement) => placement.SetTranslation(new oc.gp_Vec(x, 0, 0)));

test('an indexed map numbers subshapes in their order, each once', () => {
  const map = new oc.TopTools_IndexedMapOfShape();
  const { TopAbs_EDGE, TopAbs_FACE } = oc.TopAbs_ShapeEnum;
  // Each edge of a box borders two faces, so the explorer meets 24 edges and the map keeps 12. The
  // faces that follow get 13 to 18.
  oc.TopExp.MapShapes(box, TopAbs_EDGE, map);
  expect(map.Extent()).toBe(12);
  oc.TopExp.MapShapes(box, TopAbs_FACE, map);
  const first = new oc.TopExp_Explorer(box, TopAbs_FACE).Current();
  // The reversed face gets 13 again, since orientation doesn't count for being the same.
  expect([map.Extent(), map.FindIndex(first), map.Add(first.Reversed())]).toEqual([18, 13, 13]);
  expect(map.FindKey(13).IsSame(first)).toBe(true);
  expect([map.FindIndex(ball), map.Contains(ball)]).toEqual([0, false]);
  map.delete();
  // Deleting a second time must do no harm.
  map.delete();
});

test('a file without triangles keeps what its solids share', () => {
  const builder = new oc.TopoDS_Builder();
  const row = new oc.TopoDS_Compound();
  builder.MakeCompound(row);
  for (let x = 0; x < 9; x += 1) builder.Add(row, moved(ball, x * 20));
  oc.ReplicadMeshExtractor.mesh(row, 0.01, 0.1);
  const range = new oc.Message_ProgressRange();
  const { BinTools_FormatVersion_CURRENT } = oc.BinTools_FormatVersion;
  // This has to come before the file without triangles, because writing that one may strip the
  // mesh from the shape itself.
  oc.BinTools.Write(row, '/with', range);
  oc.BinTools.Write(row, '/without', false, false, BinTools_FormatVersion_CURRENT, range);
  expect(oc.FS.stat('/with').size).toBeGreaterThan(200_000);
  // Nine balls fit into so few bytes only if their common geometry is written once.
  expect(oc.FS.stat('/without').size).toBeLessThan(3000);
  const read = new oc.TopoDS_Shape();
  expect(oc.BinTools.Read(read, '/without', range)).toBe(true);
  expect(read.NbChildren()).toBe(9);
});

test('a solid has one identity wherever it is placed, also when its memory is used again', () => {
  const { Inspect, Forget } = oc.ReplicadShapeIdentity;
  const identity = Inspect(box);
  const copy = Inspect(moved(box, 7));
  // The matrix goes row by row, so the shift of 7 along x is its fourth number.
  expect(copy).toMatchObject({
    prototypeHash: identity.prototypeHash,
    partnerKey: identity.partnerKey,
    matrix: [1, 0, 0, 7, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1],
    determinant: 1,
    canPrototypeMesh: true,
  });
  // Mirroring in a point turns all three axes round, which gives (-1)³ = -1. Scaling by 2 below
  // gives 2³ = 8.
  const mirrored = place(box, (placement) => placement.SetMirror(new oc.gp_Pnt(1, 0, 0)));
  expect(Inspect(mirrored)).toMatchObject({ determinant: -1, canPrototypeMesh: true });
  const scaled = place(box, (placement) => placement.SetScaleFactor(2));
  expect(Inspect(scaled)).toMatchObject({ determinant: 8, canPrototypeMesh: false });
  expect(Inspect(new oc.TopoDS_Shape())).toMatchObject({ partnerKey: '', canPrototypeMesh: false });

  // Each box is freed before the next one is made, so addresses may come back. Keys must differ
  // all the same, whether the earlier one was forgotten or not.
  const keys = Array.from({ length: 50 }, (_, size) => {
    using maker = new oc.BRepPrimAPI_MakeBox(size + 1, 1, 1);
    using shape = maker.Shape();
    const { partnerKey } = Inspect(shape);
    if (size % 2 === 0) Forget(partnerKey);
    return partnerKey;
  });
  expect(new Set(keys).size).toBe(50);
});

test('a prototype is meshed in its own frame, and its edges lie on that mesh', () => {
  const { ExtractFaces, ExtractEdges } = oc.ReplicadPrototypeMeshExtractor;
  const far = moved(box, 100);
  const { vertices, normals, triangles, faceGroups } = ExtractFaces(far, 0.1, 0.5);
  // Six faces with four corners of three coordinates make 72 numbers, and two triangles for each
  // face make 36 indices.
  expect([vertices.length, normals.length, triangles.length]).toEqual([72, 72, 36]);
  // The largest coordinate is the height of the box; the shift of 100 would show here if the
  // placement were applied.
  expect(Math.max(...vertices)).toBe(3);
  expect(faceGroups.map(({ start, count }) => [start, count])).toEqual(
    [0, 6, 12, 18, 24, 30].map((start) => [start, 6]),
  );
  const { lines, edgeGroups } = ExtractEdges(far, 0.1, 0.5);
  expect([lines.length, edgeGroups.length]).toEqual([72, 12]);
  // Groups count points, not coordinates: eleven edges of two points come before the last one,
  // which starts at 22.
  expect(edgeGroups[11]).toEqual({ start: 22, count: 2, edgeId: 11 });

  // The coarse mesh is asked for between two fine ones, so a mesh left from another tolerance
  // would be noticed.
  const sizes = [0.01, 1, 0.01].map(
    (tolerance) => ExtractFaces(ball, tolerance, 0.5).triangles.length,
  );
  expect(sizes[1]).toBeLessThan(sizes[0]!);
  expect(sizes[2]).toBe(sizes[0]);
});
