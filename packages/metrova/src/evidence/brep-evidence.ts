import {
  trueBoundsOf,
  withScratchFile,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import { deletePieces, distanceBetween, piecesOf, type Piece } from './brep-pieces.ts';
import type { Box, Evidence, Measured } from './evidence.ts';
import {
  bodiesOfPart,
  joinBodies,
  namedBodiesOf,
  namedPlace,
  type NamedBody,
} from './named-bodies.ts';
import { startOpenCascade } from './opencascade.ts';
import { cross, dot, lengthOf, minus, plus, times, type Vector } from './vectors.ts';

/** A round wall: of a hole, or of a pin. */
export interface Cylinder {
  readonly kind: 'hole' | 'boss';
  readonly diameter: number;
  readonly axis: Vector;
  /** A point on the axis. */
  readonly through: Vector;
}

interface CylindricalFace {
  readonly cylinder: Cylinder;
  /** Directions from the axis to points all along the face. */
  readonly directions: Vector[];
  /** The points on the axis where the wall begins and ends. */
  readonly ends: readonly [Vector, Vector];
}

const ARC_STEPS = 8; // an eighth of a turn apart at most

/** A model with its exact surfaces. */
export class BrepEvidence implements Evidence {
  readonly kind = 'brep';
  readonly accuracy = 0;
  readonly isCoarse = false;
  readonly rounding = 1e-5; // what OpenCascade takes for one place, and some sums
  readonly #oc: OpenCascadeInstance;
  readonly #shape: TopoDS_Shape;
  #mass: { readonly volume: number; readonly area: number; readonly centre: Vector } | undefined;
  #bounds: Box | undefined;
  #pieces: readonly Piece[] | undefined;
  #roundWalls: Readonly<Record<'whole' | 'partial', readonly Cylinder[]>> | undefined;
  readonly #source: Uint8Array | readonly NamedBody[];
  /** Those of the file that it was read from, once somebody has asked for a name. */
  #bodies: readonly NamedBody[] | undefined;
  readonly #named = new Map<string, BrepEvidence>();

  /** The source tells names: a STEP file, or bodies that another model has read of one. */
  constructor(
    oc: OpenCascadeInstance,
    shape: TopoDS_Shape,
    source: Uint8Array | readonly NamedBody[] = [],
  ) {
    this.#oc = oc;
    this.#shape = shape;
    this.#source = source;
  }

  get size(): number {
    return 100 * this.faces;
  }

  get faces(): number {
    return this.#count('TopAbs_FACE');
  }

  get bodies(): number {
    return this.#count('TopAbs_SOLID');
  }

  /** Those of the faces that belong to no solid. */
  get openEdges(): number {
    const { TopExp_Explorer, TopoDS, BRep_Tool, TopTools_IndexedMapOfShape } = this.#oc;
    using edges = new TopTools_IndexedMapOfShape();
    const uses: number[] = []; // by faces, of each edge
    using faces = new TopExp_Explorer(this.#shape, 'TopAbs_FACE', 'TopAbs_SOLID');
    for (; faces.More(); faces.Next()) {
      using face = faces.Current();
      using explorer = new TopExp_Explorer(face, 'TopAbs_EDGE');
      for (; explorer.More(); explorer.Next()) {
        using shape = explorer.Current();
        using edge = TopoDS.Edge(shape);
        if (BRep_Tool.Degenerated(edge)) continue;
        const index = edges.Add(edge);
        uses[index] = (uses[index] ?? 0) + 1;
      }
    }
    const open = uses.filter((count) => count % 2 === 1).length;
    return open || edges.Extent(); // what only looks closed is no solid either
  }

  get volume(): Measured<number> {
    return exact(this.#massOf().volume);
  }

  get area(): Measured<number> {
    return exact(this.#massOf().area);
  }

  get centre(): Measured<Vector> {
    return exact(this.#massOf().centre);
  }

  get bounds(): Measured<Box> {
    return exact((this.#bounds ??= trueBoundsOf(this.#oc, this.#shape) as unknown as Box));
  }

  /** The distance between the models: 0 where they touch or one lies in the other. */
  distanceTo(other: BrepEvidence): number {
    return distanceBetween(this.#oc, this.#piecesOf(), other.#piecesOf());
  }

  /** Whether the material takes the point in. */
  holds(point: Vector): boolean {
    const { gp_Pnt, BRepBuilderAPI_MakeVertex } = this.#oc;
    using place = new gp_Pnt(...point);
    using maker = new BRepBuilderAPI_MakeVertex(place);
    using vertex = maker.Vertex();
    const pieces = piecesOf(this.#oc, vertex);
    const distance = distanceBetween(this.#oc, this.#piecesOf(), pieces);
    deletePieces(pieces);
    return distance <= this.rounding;
  }

  /** The walls of one hole, which are often several faces, count once. Rounded edges don't count. */
  get cylinders(): readonly Cylinder[] {
    return this.#roundWallsOf().whole;
  }

  /** What goes round too little to be a hole or a pin: rounded edges, open cradles and the ends of slots. */
  get partialCylinders(): readonly Cylinder[] {
    return this.#roundWallsOf().partial;
  }

  part(name: string): BrepEvidence {
    return this.#named.getOrInsertComputed(`part ${name}`, () => {
      const bodies = bodiesOfPart(this.#bodiesOf(), name);
      return new BrepEvidence(this.#oc, joinBodies(this.#oc, bodies), bodies);
    });
  }

  place(name: string): BrepEvidence {
    return this.#named.getOrInsertComputed(`place ${name}`, () => {
      return new BrepEvidence(this.#oc, namedPlace(this.#oc, this.#bodiesOf(), name));
    });
  }

  dispose(): void {
    for (const named of this.#named.values()) named.dispose();
    this.#named.clear();
    for (const { shape } of this.#bodies ?? []) shape.delete();
    this.#bodies = undefined;
    deletePieces(this.#pieces ?? []);
    this.#shape.delete();
  }

  #bodiesOf(): readonly NamedBody[] {
    if (!(this.#source instanceof Uint8Array)) return this.#source;
    return (this.#bodies ??= namedBodiesOf(this.#oc, this.#shape, this.#source));
  }

  #piecesOf(): readonly Piece[] {
    return (this.#pieces ??= piecesOf(this.#oc, this.#shape));
  }

  #roundWallsOf() {
    if (this.#roundWalls) return this.#roundWalls;
    let walls: CylindricalFace[] = [];
    for (const face of this.#cylindricalFaces()) {
      // Two walls that were apart so far may both meet the new one.
      const parts = walls.filter((wall) => isSameWall(wall, face));
      walls = [...walls.filter((wall) => !parts.includes(wall)), joinWalls([...parts, face])];
    }
    const isChosen = this.#shape.ShapeType() === 'TopAbs_FACE'; // by its name
    const isWhole = (wall: CylindricalFace) => isChosen || isRound(wall);
    const cylindersOf = (some: readonly CylindricalFace[]) => some.map(({ cylinder }) => cylinder);
    return (this.#roundWalls = {
      whole: cylindersOf(walls.filter(isWhole)),
      partial: cylindersOf(walls.filter((wall) => !isWhole(wall))),
    });
  }

  #massOf() {
    if (this.#mass) return this.#mass;
    const { GProp_GProps, BRepGProp } = this.#oc;
    using volume = new GProp_GProps();
    using area = new GProp_GProps();
    BRepGProp.VolumeProperties(this.#shape, volume, true, false, false);
    BRepGProp.SurfaceProperties(this.#shape, area, false, false);
    using centre = volume.CentreOfMass();
    return (this.#mass = {
      volume: volume.Mass(),
      area: area.Mass(),
      centre: [centre.X(), centre.Y(), centre.Z()],
    });
  }

  #count(kind: 'TopAbs_FACE' | 'TopAbs_SOLID'): number {
    let count = 0;
    using explorer = new this.#oc.TopExp_Explorer(this.#shape, kind);
    for (; explorer.More(); explorer.Next()) count += 1;
    return count;
  }

  *#cylindricalFaces(): Generator<CylindricalFace> {
    const { TopExp_Explorer, TopoDS, BRepAdaptor_Surface } = this.#oc;
    using explorer = new TopExp_Explorer(this.#shape, 'TopAbs_FACE');
    for (; explorer.More(); explorer.Next()) {
      using shape = explorer.Current();
      using face = TopoDS.Face(shape);
      using surface = new BRepAdaptor_Surface(face, true);
      if (surface.GetType() !== 'GeomAbs_Cylinder') continue;
      using cylinder = surface.Cylinder();
      using axis = cylinder.Axis();
      using direction = axis.Direction();
      using location = axis.Location();
      using xAxis = cylinder.XAxis();
      using yAxis = cylinder.YAxis();
      using x = xAxis.Direction();
      using y = yAxis.Direction();
      const [start, end] = [surface.FirstUParameter(), surface.LastUParameter()];
      const along: Vector = [direction.X(), direction.Y(), direction.Z()];
      const through: Vector = [location.X(), location.Y(), location.Z()];
      const directions = Array.from({ length: ARC_STEPS + 1 }, (_, step): Vector => {
        const angle = start + ((end - start) * step) / ARC_STEPS;
        return plus(
          times([x.X(), x.Y(), x.Z()], Math.cos(angle)),
          times([y.X(), y.Y(), y.Z()], Math.sin(angle)),
        );
      });
      // The surface's own normal leads away from the axis, unless its frame is left-handed.
      const isTurned = face.Orientation() === 'TopAbs_REVERSED';
      yield {
        cylinder: {
          kind: isTurned === cylinder.Direct() ? 'hole' : 'boss',
          diameter: 2 * cylinder.Radius(),
          axis: along,
          through,
        },
        directions,
        ends: [
          plus(through, times(along, surface.FirstVParameter())),
          plus(through, times(along, surface.LastVParameter())),
        ],
      };
    }
  }
}

/** Answers nothing when the file holds no shape. */
export async function readStepEvidence(bytes: Uint8Array): Promise<BrepEvidence | undefined> {
  const oc = await startOpenCascade();
  const shape = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, bytes);
    using reader = new oc.STEPControl_Reader();
    if (reader.ReadFile(path) !== 'IFSelect_RetDone') return undefined;
    for (let root = 1; root <= reader.NbRootsForTransfer(); root += 1) reader.TransferRoot(root);
    return reader.NbShapes() > 0 ? reader.OneShape() : undefined;
  });
  return shape && new BrepEvidence(oc, shape, bytes);
}

const NEAR = 1e-4; // mm

/** Whether two faces have one axis and one diameter, and meet along it: lugs in a row have a hole each. */
function isSameWall(wall: CylindricalFace, face: CylindricalFace): boolean {
  const [one, other] = [wall.cylinder, face.cylinder];
  if (
    one.kind !== other.kind ||
    Math.abs(one.diameter - other.diameter) >= NEAR ||
    Math.abs(dot(one.axis, other.axis)) <= 1 - 1e-9 ||
    distanceToAxis(other.through, one) >= NEAR
  ) {
    return false;
  }
  const [low, high] = rangeOf(wall, one);
  const [otherLow, otherHigh] = rangeOf(face, one);
  return low <= otherHigh + NEAR && otherLow <= high + NEAR;
}

function joinWalls(walls: readonly [...CylindricalFace[], CylindricalFace]): CylindricalFace {
  const { cylinder } = walls[0]!;
  const ranges = walls.map((wall) => rangeOf(wall, cylinder)).flat();
  const endAt = (position: number) => plus(cylinder.through, times(cylinder.axis, position));
  return {
    cylinder,
    directions: walls.flatMap(({ directions }) => directions),
    ends: [endAt(Math.min(...ranges)), endAt(Math.max(...ranges))],
  };
}

/** From where to where a wall goes along an axis. */
function rangeOf({ ends }: CylindricalFace, { axis, through }: Cylinder): [number, number] {
  const [one, other] = ends.map((end) => dot(minus(end, through), axis)) as [number, number];
  return [Math.min(one, other), Math.max(one, other)];
}

/** Half a pin is still one. A hole goes round by more than half: the ends of a slot are halves, too. */
function isRound({ cylinder, directions }: CylindricalFace): boolean {
  const x = directions[0]!;
  const y = cross(cylinder.axis, x);
  const angles = directions
    .map((direction) => Math.atan2(dot(direction, y), dot(direction, x)))
    .toSorted((one, other) => one - other);
  const gaps = angles.map((angle, at) => (angles[at + 1] ?? angles[0]! + 2 * Math.PI) - angle);
  return Math.max(...gaps) <= Math.PI + (cylinder.kind === 'hole' ? -1e-3 : 1e-3);
}

export function distanceToAxis(point: Vector, { axis, through }: Cylinder): number {
  const away = minus(point, through);
  return lengthOf(minus(away, times(axis, dot(away, axis))));
}

function exact<Value>(value: Value): Measured<Value> {
  return { value, accuracy: 0 };
}
