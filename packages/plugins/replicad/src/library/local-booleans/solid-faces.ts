import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { explore } from '../subshapes.ts';

export type TopoDS_Shape = AnyShape['wrapped'];

/** Names a face. When an operation changes the face, its name stays. */
export type FaceId = number;

export interface SolidFace {
  readonly id: FaceId;
  readonly shape: TopoDS_Shape;
  readonly wires: readonly FaceWire[];
}

export interface FaceWire {
  readonly shape: TopoDS_Shape;
  /** For each edge, the face on its other side. */
  readonly neighbors: readonly FaceId[];
  /** Whether it surrounds a hole in a plane face and touches no other wire. */
  readonly isHole: boolean;
}

let idCount = 0;

/** Reads the faces of a compound with one solid, in their order. Gives nothing for other shapes. */
export function readFaces(
  library: ReplicadLibrary,
  shape: TopoDS_Shape,
  idOf: (face: TopoDS_Shape) => FaceId | undefined = () => undefined,
): readonly SolidFace[] | undefined {
  const oc = library.getOC() as OpenCascadeInstance;
  if (!isOneShell(library, shape)) return undefined;
  using edges = new oc.TopTools_IndexedMapOfShape();
  const facesAt: FaceId[][] = []; // by edge

  const faces = listParts(library, shape, 'faces').map((face) => {
    const id = idOf(face) ?? (idCount += 1);
    const wires = listParts(library, face, 'wires').map((wire) => {
      const places = Array.from(explore(library, wire, 'edges'), (edge) => edges.Add(edge));
      for (const place of places) (facesAt[place] ??= []).push(id);
      return { shape: wire, places };
    });
    return { id, shape: face, wires, holes: findHoles(library, face, wires) };
  });

  const isClosed = facesAt.every(
    ({ length }, place) =>
      length === 2 ||
      (length === 1 && oc.BRep_Tool.Degenerated(oc.TopoDS.Edge(edges.FindKey(place)))),
  );
  if (!isClosed || faces.some(({ shape: face, wires }) => face.NbChildren() !== wires.length)) {
    return undefined; // the solid touches itself, or has edges or corners within
  }
  return faces.map(({ id, shape: face, wires, holes }) => ({
    id,
    shape: face,
    wires: wires.map((wire) => ({
      shape: wire.shape,
      neighbors: wire.places.map((place) => facesAt[place]!.find((other) => other !== id) ?? id),
      isHole: holes.has(wire),
    })),
  }));
}

function isOneShell(library: ReplicadLibrary, shape: TopoDS_Shape): boolean {
  if (shape.IsNull() || shape.ShapeType() !== 'TopAbs_COMPOUND' || shape.NbChildren() !== 1) {
    return false;
  }
  for (const solid of explore(library, shape, 'solids')) return solid.NbChildren() === 1;
  return false;
}

interface ListedWire {
  readonly shape: TopoDS_Shape;
  /** The numbers of its edges. */
  readonly places: readonly number[];
}

function findHoles(
  library: ReplicadLibrary,
  face: TopoDS_Shape,
  wires: readonly ListedWire[],
): ReadonlySet<ListedWire> {
  const holes = new Set<ListedWire>();
  if (wires.length < 2) return holes;
  const oc = library.getOC() as OpenCascadeInstance;
  const { GeomAbs_Plane } = oc.GeomAbs_SurfaceType;
  using surface = new oc.BRepAdaptor_Surface(oc.TopoDS.Face(face), true);
  if (surface.GetType() !== GeomAbs_Plane) return holes;

  using outline = oc.BRepTools.OuterWire(oc.TopoDS.Face(face));
  for (const wire of wires) if (!wire.shape.IsSame(outline)) holes.add(wire);

  using corners = new oc.TopTools_IndexedMapOfShape();
  const wireAt: ListedWire[] = []; // by corner
  for (const wire of wires) {
    const endsOf = Array.from(explore(library, wire.shape, 'edges'), (edge) =>
      Array.from(explore(library, edge, 'vertices'), (corner) => corners.Add(corner)),
    );
    for (const corner of endsOf.flat()) {
      const other = (wireAt[corner] ??= wire);
      if (other !== wire) for (const touching of [wire, other]) holes.delete(touching);
    }
    if (!staysInOrder(endsOf)) holes.delete(wire);
  }
  return holes;
}

/** Whether building the face anew leaves the order of the edges: the first one, those beside it, those beside them. */
function staysInOrder(endsOf: readonly (readonly number[])[]): boolean {
  const order = new Set([0]);
  for (const edge of order) {
    for (const corner of endsOf[edge]!) {
      for (const [next, ends] of endsOf.entries()) if (ends.includes(corner)) order.add(next);
    }
  }
  return order.size === endsOf.length && [...order].every((edge, place) => edge === place);
}

/** The parts are the caller's. */
function listParts(
  library: ReplicadLibrary,
  shape: TopoDS_Shape,
  kind: 'faces' | 'wires',
): readonly TopoDS_Shape[] {
  return Array.from(explore(library, shape, kind), (part) => part.Oriented(part.Orientation()));
}
