/*
 * Turns a shape into a flat list of meshes, one for each part, where copies share the arrays of
 * one body and differ in their placement. A body is meshed at the origin when it is first met, and
 * later copies find that mesh by its key. If faces are missing from it, the importer meshes the
 * same body too, and the result with fewer gaps is kept. Faces stay in the order of the body
 * throughout, even those without triangles.
 */
import {
  exactBoundsOf,
  exploreShapes,
  extractShapeFaces,
  hashCodeOf,
  readLocationMatrix,
  roughBoundsOf,
  type MeshTolerances,
  type OpenCascadeInstance,
  type ShapeFaces,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import {
  loadOcctBackend,
  type MeshSettings,
  type OcctBackend,
  type OcctMesh,
  type ReadModel,
} from './load-occt-backend.ts';
import { listParts } from './step-parts.ts';

type PartMesh = Pick<OcctMesh, 'attributes' | 'index' | 'brep_faces' | 'bounds'>;
type Face = PartMesh['brep_faces'][number];

/** Meshes what `listParts` finds, each part once for all its copies. */
export async function meshParts(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  settings: MeshSettings,
): Promise<ReadModel> {
  const tolerances = tolerancesFor(oc, shape, settings);
  let importer: OcctBackend | undefined;
  using origin = new oc.TopLoc_Location();
  using bodies = new oc.TopTools_IndexedMapOfShape();
  const known = new Map<string, PartMesh>();
  const meshes: OcctMesh[] = [];
  for (const part of listParts(oc, shape)) {
    // Without its location a copy equals the other copies of its body.
    using body = part.Located(origin);
    // `Add` returns the number that an equal shape already has. The map ignores orientation, so
    // that joins the key: a reversed body would otherwise get the mesh of the forward one.
    const key = `${bodies.Add(body)} ${body.Orientation()}`;
    let mesh = known.get(key);
    if (!mesh) {
      mesh = meshBody(oc, body, tolerances);
      // The importer knows another way to mesh, which gets along with some of the faces.
      if (mesh.brep_faces.some(isMissing)) {
        // Loaded only when a body needs it, and then kept for the rest of the parts.
        importer ??= await loadOcctBackend();
        const other = meshByImporter(oc, body, tolerances, importer);
        if (other && countMissing(other) < countMissing(mesh)) mesh = other;
      }
      // Comes after the choice between the two meshes, since it depends on the positions that were
      // kept.
      mesh = { ...mesh, bounds: exactBoundsOf(oc, body, mesh.attributes.position.array) };
      known.set(key, mesh);
    }
    // The placement is read from `part`, as `body` has lost it, and before `part` is deleted.
    meshes.push({ ...mesh, name: '', placement: readLocationMatrix(part) });
    part.delete();
  }
  return { success: true, root: { name: '', meshes: [...meshes.keys()], children: [] }, meshes };
}

/** The importer tells how fine a mesh is to be by the average side of the model's box. */
function tolerancesFor(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  { linearDeflectionType, linearDeflection, angularDeflection }: MeshSettings,
): MeshTolerances {
  const tolerances = { linearTolerance: linearDeflection, angularTolerance: angularDeflection };
  if (linearDeflectionType === 'absolute_value') return tolerances;
  const { min, max } = roughBoundsOf(oc, shape);
  // A box of 30 × 20 × 10 has an average side of 20, so a ratio of 0.001 becomes a deflection of
  // 0.02.
  const side = max.reduce((sum, most, axis) => sum + most - min[axis]!, 0) / 3;
  return { ...tolerances, linearTolerance: linearDeflection * side };
}

function meshBody(
  oc: OpenCascadeInstance,
  body: TopoDS_Shape,
  tolerances: MeshTolerances,
): PartMesh {
  const { vertices, normals, triangles, faceGroups } = extractShapeFaces(oc, body, tolerances);
  return {
    attributes: { position: { array: vertices }, normal: { array: normals } },
    index: { array: triangles },
    brep_faces: placeFaces(oc, body, faceGroups),
  };
}

/** The mesher leaves out the faces that it gives up on. Here they keep their places, since colours go by these. */
function placeFaces(
  oc: OpenCascadeInstance,
  body: TopoDS_Shape,
  groups: ShapeFaces['faceGroups'],
): Face[] {
  let next = 0;
  // Walks the faces and the groups side by side, which needs both in the same order. With faces A,
  // B and C but groups for A and C only, B gets an empty range while `next` waits at C's group.
  return Array.from(exploreShapes(oc, body, 'TopAbs_FACE'), (face) => {
    const group = groups[next];
    if (group?.faceId !== hashCodeOf(oc, face)) return { first: 0, last: -1, color: null };
    next += 1;
    // Groups count index entries, ranges count triangles: start 6 and count 12 become first 2 and
    // last 5.
    return { first: group.start / 3, last: (group.start + group.count) / 3 - 1, color: null };
  });
}

const isMissing = ({ first, last }: Face) => last < first;
const countMissing = (mesh: PartMesh) => mesh.brep_faces.filter(isMissing).length;

function meshByImporter(
  oc: OpenCascadeInstance,
  body: TopoDS_Shape,
  { linearTolerance, angularTolerance }: MeshTolerances,
  importer: OcctBackend,
): PartMesh | undefined {
  // The importer runs in a WebAssembly memory of its own, so the body has to travel as text.
  const text = new TextEncoder().encode(oc.BRepToolsWrapper.Write(body));
  const model = importer.ReadBrepFile(text, {
    linearUnit: 'millimeter',
    linearDeflectionType: 'absolute_value',
    linearDeflection: linearTolerance,
    angularDeflection: angularTolerance,
  });
  // Several meshes, or none, couldn't stand for the one body, so the caller then keeps its own
  // mesh.
  return model.success && model.meshes.length === 1 ? model.meshes[0] : undefined;
}
