import type { FaceGroup } from '@zorlen/gltf';
import type { TopoDS_Compound, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from './explore-shapes.ts';
import type { Bindings } from './instance.ts';
import { readNumbers } from './native-memory.ts';
import { fillPerforated, setPerforatedApart, type FaceTriangles } from './perforated-faces.ts';
import type { MeshTolerances } from './tessellation.ts';

/** The meshed faces of a shape, in millimetres. A face's id is its hash code. */
export type ShapeFaces = FaceTriangles;

/** Meshes a shape in its own frame, wherever it is placed. */
export function extractShapeFaces(
  oc: Bindings,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
): ShapeFaces {
  using origin = new oc.TopLoc_Location();
  using unplaced = shape.Located(origin);
  return extractPlacedFaces(oc, unplaced, tolerances);
}

/** Meshes a shape where it stands. Its mesh stays on it, but for flat faces with many holes. */
export function extractPlacedFaces(
  oc: Bindings,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
): ShapeFaces {
  const apart = setPerforatedApart(oc, shape);
  if (!apart) return meshEachFace(oc, shape, tolerances);
  using others = apart.others;
  return (
    fillPerforated(apart, meshEachFace(oc, others, tolerances)) ??
    meshEachFace(oc, shape, tolerances)
  );
}

/** The mesher takes some 80 KB for each face until it is done, and a build has 4 GB. */
const MOST_FACES_AT_ONCE = 30_000;

/** Meshes a shape where it stands, and leaves the mesh of each of its faces on it. */
export function meshEachFace(
  oc: Bindings,
  shape: TopoDS_Shape,
  tolerances: MeshTolerances,
  mostAtOnce = MOST_FACES_AT_ONCE,
): ShapeFaces {
  let faceCount = 0;
  for (const _ of exploreShapes(oc, shape, 'TopAbs_FACE')) faceCount += 1;
  if (faceCount <= mostAtOnce) return meshAtOnce(oc, shape, tolerances);

  using scope = new DisposableStack();
  using builder = new oc.TopoDS_Builder();
  const batches: TopoDS_Compound[] = [];
  let place = 0;
  for (const face of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    if (place % mostAtOnce === 0) {
      batches.push(scope.use(new oc.TopoDS_Compound()));
      builder.MakeCompound(batches.at(-1)!);
    }
    builder.Add(batches.at(-1)!, face);
    place += 1;
  }
  return joinFaces(batches.map((batch) => meshAtOnce(oc, batch, tolerances)));
}

/** The extractor meshes anew each time: the mesher alone keeps a mesh that is finer than what it is asked for. */
function meshAtOnce(
  oc: Bindings,
  shape: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
): ShapeFaces {
  using mesh = oc.ReplicadMeshExtractor.extract(shape, linearTolerance, angularTolerance, false);
  const groups = readNumbers(oc, Int32Array, mesh.getFaceGroupsPtr(), mesh.getFaceGroupsSize());
  return {
    vertices: withoutTraces(
      readNumbers(oc, Float32Array, mesh.getVerticesPtr(), mesh.getVerticesSize()),
    ),
    normals: readNumbers(oc, Float32Array, mesh.getNormalsPtr(), mesh.getNormalsSize()),
    triangles: readNumbers(oc, Uint32Array, mesh.getTrianglesPtr(), mesh.getTrianglesSize()),
    faceGroups: Array.from({ length: groups.length / 3 }, (_, face) => ({
      start: groups[face * 3]!,
      count: groups[face * 3 + 1]!,
      faceId: groups[face * 3 + 2]!,
    })),
  };
}

function joinFaces(meshes: readonly ShapeFaces[]): ShapeFaces {
  const sizeOf = (part: 'vertices' | 'triangles') =>
    meshes.reduce((sum, mesh) => sum + mesh[part].length, 0);
  const vertices = new Float32Array(sizeOf('vertices'));
  const normals = new Float32Array(vertices.length);
  const triangles = new Uint32Array(sizeOf('triangles'));
  const faceGroups: FaceGroup[] = [];
  let [filled, start] = [0, 0];
  for (const mesh of meshes) {
    vertices.set(mesh.vertices, filled);
    normals.set(mesh.normals, filled);
    const first = filled / 3;
    triangles.set(
      mesh.triangles.map((corner) => first + corner),
      start,
    );
    for (const group of mesh.faceGroups) faceGroups.push({ ...group, start: start + group.start });
    filled += mesh.vertices.length;
    start += mesh.triangles.length;
  }
  return { vertices, normals, triangles, faceGroups };
}

const TRACE = 1e-9; // mm

/**
 * Two faces and their edge may have 0 and -3e-16 for one point, and are joined where their numbers are the same.
 * Elsewhere, single precision rounds such differences away.
 */
export function withoutTraces(vertices: Float32Array): Float32Array {
  for (let at = 0; at < vertices.length; at += 1) {
    if (Math.abs(vertices[at]!) < TRACE) vertices[at] = 0;
  }
  return vertices;
}
