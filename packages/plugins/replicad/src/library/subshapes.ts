import { hashCodeOf, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

const kinds = {
  vertices: 'TopAbs_VERTEX',
  edges: 'TopAbs_EDGE',
  faces: 'TopAbs_FACE',
  wires: 'TopAbs_WIRE',
  shells: 'TopAbs_SHELL',
  solids: 'TopAbs_SOLID',
} as const;
type Kind = keyof typeof kinds;
type TopoDS_Shape = AnyShape['wrapped'];

/**
 * Finds a shape's parts by their hash codes. The library compares each of them with all before it, which takes a third
 * of a second for a plate with 200 holes.
 */
export function findSubshapesByHash(library: ReplicadLibrary): void {
  for (const kind of ['edges', 'faces', 'wires', 'solids'] as const) {
    Object.defineProperty(library.Shape.prototype, kind, {
      configurable: true,
      get(this: AnyShape) {
        using map = mapSubshapes(library, this, kind);
        return Array.from({ length: map.Extent() }, (_, index) =>
          library.cast(map.FindKey(index + 1)),
        );
      },
    });
  }
}

/** The places of these parts among all of their kind, or nothing when one isn't part of the shape. */
export function ordinalsIn(
  library: ReplicadLibrary,
  owner: AnyShape,
  kind: Kind,
  parts: readonly AnyShape[],
): readonly number[] | undefined {
  using map = mapSubshapes(library, owner, kind);
  const ordinals = parts.map(({ wrapped }) => map.FindIndex(wrapped) - 1);
  return ordinals.includes(-1) ? undefined : ordinals;
}

/** Counts a part as often as OpenCascade meets it. Shells know how many faces they have, and wires their edges. */
export function countSubshapes(
  library: ReplicadLibrary,
  { wrapped: shape }: AnyShape,
  kind: 'faces' | 'edges',
): number {
  const holder = kind === 'faces' ? 'shells' : 'wires';
  const held = explore(library, shape, holder).reduce((sum, part) => sum + part.NbChildren(), 0);
  return explore(library, shape, kind, holder).reduce((count) => count + 1, held);
}

/**
 * Tells plane faces the curves of their edges. They can do without, but a fillet asks for them again and again: one of
 * 400 edges then takes five seconds in place of one.
 */
export function addPlaneCurves(library: ReplicadLibrary, shape: AnyShape): void {
  const { BRepLib, TopoDS } = library.getOC();
  for (const face of shape.faces.filter(({ geomType }) => geomType === 'PLANE')) {
    for (const edge of explore(library, face.wrapped, 'edges')) {
      BRepLib.BuildPCurveForEdgeOnPlane(TopoDS.Edge(edge), face.wrapped);
    }
  }
}

/**
 * Tells plane faces with holes the curves of the edges that an operation has made. Each boolean operation would find
 * them out again, and a plate with 100 holes would take a third longer. Edges of the inputs stay as they are, and faces
 * without holes have too few to matter. Gives the most wires that a face has.
 */
export function addCurvesAroundHoles(
  library: ReplicadLibrary,
  result: TopoDS_Shape,
  inputs: readonly TopoDS_Shape[],
  countWires = (face: TopoDS_Shape) => face.NbChildren(),
): number {
  const oc = library.getOC() as OpenCascadeInstance;
  let known: ReadonlySet<number> | undefined;
  let mostWires = 0;
  for (const face of explore(library, result, 'faces')) {
    const wireCount = countWires(face);
    mostWires = Math.max(mostWires, wireCount);
    if (wireCount < 2) continue;
    known ??= hashEdges(library, inputs);
    for (const edge of explore(library, face, 'edges')) {
      if (known.has(hashCodeOf(oc, edge))) continue;
      oc.BRepLib.BuildPCurveForEdgeOnPlane(oc.TopoDS.Edge(edge), oc.TopoDS.Face(face)); // others have theirs
    }
  }
  return mostWires;
}

function hashEdges(library: ReplicadLibrary, shapes: readonly TopoDS_Shape[]): ReadonlySet<number> {
  const oc = library.getOC() as OpenCascadeInstance;
  const hashes = new Set<number>();
  for (const shape of shapes) {
    for (const edge of explore(library, shape, 'edges')) hashes.add(hashCodeOf(oc, edge));
  }
  return hashes;
}

/** Each part is only lent. Those within another kind of part can be passed over. */
export function* explore(
  library: ReplicadLibrary,
  shape: TopoDS_Shape,
  kind: Kind,
  outside?: Kind,
) {
  const { TopAbs_ShapeEnum, TopExp_Explorer } = library.getOC();
  const avoided = outside ? kinds[outside] : 'TopAbs_SHAPE';
  using explorer = new TopExp_Explorer(
    shape,
    TopAbs_ShapeEnum[kinds[kind]],
    TopAbs_ShapeEnum[avoided],
  );
  for (; explorer.More(); explorer.Next()) {
    using part = explorer.Current();
    yield part;
  }
}

function mapSubshapes(library: ReplicadLibrary, shape: AnyShape, kind: Kind) {
  const oc = library.getOC() as OpenCascadeInstance;
  const map = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape.wrapped, oc.TopAbs_ShapeEnum[kinds[kind]], map);
  return map;
}
