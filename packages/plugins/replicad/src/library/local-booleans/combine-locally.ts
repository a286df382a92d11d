import type {
  CombinationSettings,
  CombinedSolids,
  IndexedShapeMap,
  OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { areApart, boxAround } from '../shape-boxes.ts';
import { addCurvesAroundHoles, explore } from '../subshapes.ts';
import { findBranches, type Branch } from './branches.ts';
import { sortHoles, type FlatBox } from './hole-order.ts';
import {
  readFaces,
  type FaceId,
  type FaceWire,
  type SolidFace,
  type TopoDS_Shape,
} from './solid-faces.ts';

/** A solid whose faces are known. */
export interface KnownSolid {
  readonly shape: TopoDS_Shape;
  /** In their order. */
  readonly faces: ReadonlyMap<FaceId, SolidFace>;
  readonly branches: ReadonlyMap<FaceId, Branch>;
}

/** Has OpenCascade combine a solid with the tool. */
export type Combine = (
  solid: TopoDS_Shape,
  settings?: Pick<CombinationSettings, 'onlyOnce'>,
) => CombinedSolids;

/** With fewer, OpenCascade is as quick with the whole solid. */
const MIN_FAR_BRANCHES = 8;
/** In millimetres; more than the tolerances of a sound solid. */
const GAP = 0.01;

export function readSolid(library: ReplicadLibrary, shape: TopoDS_Shape): KnownSolid | undefined {
  const faces = readFaces(library, shape);
  return faces && { shape, faces: mapById(faces), branches: findBranches(library, faces) };
}

/**
 * Combines a solid with a tool without the branches that the tool doesn't reach, and puts them back where they would be
 * if the whole solid had been combined. Gives nothing where that can't be foretold.
 */
export function combineLocally(
  library: ReplicadLibrary,
  solid: KnownSolid,
  tool: TopoDS_Shape,
  combine: Combine,
): KnownSolid | undefined {
  const oc = library.getOC() as OpenCascadeInstance;
  const toolBox = boxAround(library, [tool]);
  const far = new Set(
    [...solid.branches.values()].filter(({ box }) => areApart(toolBox, box, GAP)),
  );
  if (far.size < MIN_FAR_BRANCHES) return undefined;
  const isOnFar = (id: FaceId) => far.has(solid.branches.get(id)!);

  const bareFaces = [...solid.faces.values()]
    .filter(({ id }) => !isOnFar(id))
    .map((face) => takeOff(library, face, ({ neighbors }) => isOnFar(neighbors[0]!)));
  const bare = withFaces(
    library,
    solid.shape,
    bareFaces.map(({ shape }) => shape),
  );
  using result = combine(bare, { onlyOnce: true }); // other ways take long, and are for the whole
  if (result.isSimplified) return undefined; // the whole could be simplified in another way

  using successors = new oc.TopTools_IndexedMapOfShape();
  const ids = mapSuccessors(successors, bareFaces, result);
  const faces = readFaces(library, result.shape, (face) => ids[successors.FindIndex(face)]);
  if (!faces) return undefined;
  if (faces.every(({ id }) => solid.faces.has(id))) return undefined; // without new faces, the old ones keep their order
  const farWires = new Map(bareFaces.map(({ id, far: wires }) => [id, wires.length]));
  addCurvesAroundHoles(
    library,
    result.shape,
    [bare, tool],
    (face) => face.NbChildren() + (farWires.get(ids[successors.FindIndex(face)]!) ?? 0),
  );
  const byId = mapById(faces);
  const branches = new Map(findBranches(library, faces));
  for (const face of bareFaces) {
    if (face.far.length === 0) continue;
    const changed = byId.get(face.id);
    const whole = changed && !branches.has(face.id) && putBack(library, face, changed, result);
    if (!whole) return undefined;
    byId.set(face.id, whole);
  }
  for (const branch of far) {
    for (const face of branch.faces) {
      byId.set(face.id, face);
      branches.set(face.id, branch);
    }
  }
  const ordered = inOrder(faces[0]!.id, byId);
  if (ordered.length < byId.size) return undefined;
  const shape = withFaces(
    library,
    result.shape,
    ordered.map((face) => face.shape),
  );
  return { shape, faces: mapById(ordered), branches };
}

/** A face without the wires on which far branches hang. */
interface BareFace {
  readonly id: FaceId;
  readonly shape: TopoDS_Shape;
  readonly whole: SolidFace;
  readonly near: readonly FaceWire[];
  readonly far: readonly FaceWire[];
}

function takeOff(
  library: ReplicadLibrary,
  whole: SolidFace,
  isFar: (wire: FaceWire) => boolean,
): BareFace {
  const { true: far = [], false: near = [] } = Object.groupBy(whole.wires, (wire) =>
    isFar(wire) ? 'true' : 'false',
  );
  const shape = far.length > 0 ? withWires(library, whole.shape, near) : whole.shape;
  return { id: whole.id, shape, whole, near, far };
}

/** Fills the map with what the faces have become, and gives the names of these by their numbers. */
function mapSuccessors(
  map: IndexedShapeMap,
  bareFaces: readonly BareFace[],
  result: CombinedSolids,
): readonly FaceId[] {
  const ids: FaceId[] = [];
  for (const { id, shape } of bareFaces) {
    const images = result.imagesOf(shape);
    if (images.length < 2) ids[map.Add(images[0] ?? shape)] = id; // a face in pieces has no successor
  }
  return ids;
}

/** Gives the face with all its wires, in the order that they would have in the whole solid. */
function putBack(
  library: ReplicadLibrary,
  { id, shape, whole, near, far }: BareFace,
  changed: SolidFace,
  result: CombinedSolids,
): SolidFace | undefined {
  const isSame = changed.shape.IsSame(shape);
  if (isSame || !hasNewEdges(library, near, changed, result)) {
    // Where nothing crosses a face, its wires stay in their order.
    if (changed.wires.length !== near.length) return undefined;
    const rest = changed.wires.values();
    const wires = whole.wires.map((wire) => (far.includes(wire) ? wire : rest.next().value!));
    return { id, shape: isSame ? whole.shape : withWires(library, changed.shape, wires), wires };
  }

  const [outline, ...holes] = near;
  if (!outline || outline.isHole) return undefined;
  // Holes that have merged with the outline don't count for the order, others do.
  if (!areOnFace(library, changed.shape, [outline]) && !areOnFace(library, changed.shape, holes)) {
    return undefined;
  }
  const [newOutline, ...newHoles] = changed.wires;
  const sorted = sortHoles(
    [...newHoles, ...far].map((wire) => ({ wire, box: flatBoxOf(library, changed.shape, wire) })),
    holes.map((wire) => flatBoxOf(library, changed.shape, wire)),
  );
  if (!sorted) return undefined;
  const wires = [newOutline!, ...sorted.map(({ wire }) => wire)];
  return { id, shape: withWires(library, changed.shape, wires), wires };
}

function hasNewEdges(
  library: ReplicadLibrary,
  wires: readonly FaceWire[],
  changed: SolidFace,
  result: CombinedSolids,
): boolean {
  const oc = library.getOC() as OpenCascadeInstance;
  using old = new oc.TopTools_IndexedMapOfShape();
  for (const { shape } of wires) {
    for (const edge of explore(library, shape, 'edges')) {
      for (const image of [edge, ...result.imagesOf(edge)]) old.Add(image);
    }
  }
  return Array.from(explore(library, changed.shape, 'edges'), (edge) =>
    old.Contains(edge),
  ).includes(false);
}

/** Whether the face has all edges of these wires. */
function areOnFace(
  library: ReplicadLibrary,
  face: TopoDS_Shape,
  wires: readonly FaceWire[],
): boolean {
  const oc = library.getOC() as OpenCascadeInstance;
  using edges = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(face, oc.TopAbs_ShapeEnum.TopAbs_EDGE, edges);
  return wires
    .flatMap(({ shape }) =>
      Array.from(explore(library, shape, 'edges'), (edge) => edges.Contains(edge)),
    )
    .every(Boolean);
}

const flatBoxes = new WeakMap<FaceWire, FlatBox>();

function flatBoxOf(library: ReplicadLibrary, face: TopoDS_Shape, wire: FaceWire): FlatBox {
  return flatBoxes.getOrInsertComputed(wire, () => {
    const { Bnd_Box2d, BRepTools, TopoDS } = library.getOC();
    using box = new Bnd_Box2d();
    BRepTools.AddUVBounds(TopoDS.Face(face), TopoDS.Wire(wire.shape), box);
    return [
      [box.GetXMin(), box.GetXMax()],
      [box.GetYMin(), box.GetYMax()],
    ];
  });
}

/** OpenCascade begins with the first face, goes on to those beside it along its edges, and so on. */
function inOrder(first: FaceId, faces: ReadonlyMap<FaceId, SolidFace>): readonly SolidFace[] {
  const order = new Set([first]);
  for (const id of order) {
    for (const { neighbors } of faces.get(id)!.wires) for (const next of neighbors) order.add(next);
  }
  return [...order].map((id) => faces.get(id)!);
}

function mapById(faces: readonly SolidFace[]): Map<FaceId, SolidFace> {
  return new Map(faces.map((face) => [face.id, face]));
}

function withWires(
  library: ReplicadLibrary,
  face: TopoDS_Shape,
  wires: readonly FaceWire[],
): TopoDS_Shape {
  return fill(
    library,
    face,
    wires.map(({ shape }) => shape),
  );
}

/** A compound like the given one, with other faces in its solid. */
function withFaces(
  library: ReplicadLibrary,
  compound: TopoDS_Shape,
  faces: readonly TopoDS_Shape[],
): TopoDS_Shape {
  let content = faces;
  for (const kind of ['shells', 'solids'] as const) {
    for (const container of explore(library, compound, kind)) {
      content = [fill(library, container, content)];
      if (kind === 'shells') content[0]!.Closed(true);
    }
  }
  return fill(library, compound, content);
}

/** A copy of a shape that has these parts in place of its own. */
function fill(
  library: ReplicadLibrary,
  shape: TopoDS_Shape,
  parts: readonly TopoDS_Shape[],
): TopoDS_Shape {
  using builder = new (library.getOC().TopoDS_Builder)();
  const copy = shape.EmptyCopied();
  for (const part of parts) builder.Add(copy, part);
  return copy;
}
