import { withScratchFile, type OpenCascadeInstance, type TopoDS_Shape } from '@zorlen/opencascade';
import { deletePieces, distanceBetween, piecesOf, type Piece } from './brep-pieces.ts';
import type { Box, Evidence, Measured } from './evidence.ts';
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
}

const ARC_STEPS = 8; // an eighth of a turn apart at most

/** A model with its exact surfaces. */
export class BrepEvidence implements Evidence {
  readonly kind = 'brep';
  readonly accuracy = 0;
  readonly rounding = 1e-5; // what OpenCascade takes for one place, and some sums
  readonly #oc: OpenCascadeInstance;
  readonly #shape: TopoDS_Shape;
  #mass: { readonly volume: number; readonly area: number; readonly centre: Vector } | undefined;
  #bounds: Box | undefined;
  #pieces: readonly Piece[] | undefined;
  #cylinders: readonly Cylinder[] | undefined;

  constructor(oc: OpenCascadeInstance, shape: TopoDS_Shape) {
    this.#oc = oc;
    this.#shape = shape;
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

  /** A shape without solids is a surface, which ends somewhere. */
  get openEdges(): number {
    return this.bodies > 0 ? 0 : this.#count('TopAbs_EDGE');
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
    if (!this.#bounds) {
      using box = new this.#oc.Bnd_Box();
      this.#oc.BRepBndLib.AddOptimal(this.#shape, box, false, false);
      this.#bounds = {
        min: [box.GetXMin(), box.GetYMin(), box.GetZMin()],
        max: [box.GetXMax(), box.GetYMax(), box.GetZMax()],
      };
    }
    return exact(this.#bounds);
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
    if (this.#cylinders) return this.#cylinders;
    const walls: CylindricalFace[] = [];
    for (const face of this.#cylindricalFaces()) {
      const known = walls.find(({ cylinder }) => isSameWall(cylinder, face.cylinder));
      if (known) known.directions.push(...face.directions);
      else walls.push(face);
    }
    return (this.#cylinders = walls.filter(isHalfRound).map(({ cylinder }) => cylinder));
  }

  dispose(): void {
    deletePieces(this.#pieces ?? []);
    this.#shape.delete();
  }

  #piecesOf(): readonly Piece[] {
    return (this.#pieces ??= piecesOf(this.#oc, this.#shape));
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

  #count(kind: 'TopAbs_FACE' | 'TopAbs_SOLID' | 'TopAbs_EDGE'): number {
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
          axis: [direction.X(), direction.Y(), direction.Z()],
          through: [location.X(), location.Y(), location.Z()],
        },
        directions,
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
  return shape && new BrepEvidence(oc, shape);
}

function isSameWall(one: Cylinder, other: Cylinder): boolean {
  return (
    one.kind === other.kind &&
    Math.abs(one.diameter - other.diameter) < 1e-4 &&
    Math.abs(dot(one.axis, other.axis)) > 1 - 1e-9 &&
    distanceToAxis(other.through, one) < 1e-4
  );
}

/** Whether a wall goes at least half way round its axis. */
function isHalfRound({ cylinder, directions }: CylindricalFace): boolean {
  const x = directions[0]!;
  const y = cross(cylinder.axis, x);
  const angles = directions
    .map((direction) => Math.atan2(dot(direction, y), dot(direction, x)))
    .toSorted((one, other) => one - other);
  const gaps = angles.map((angle, at) => (angles[at + 1] ?? angles[0]! + 2 * Math.PI) - angle);
  return Math.max(...gaps) <= Math.PI + 1e-3;
}

export function distanceToAxis(point: Vector, { axis, through }: Cylinder): number {
  const away = minus(point, through);
  return lengthOf(minus(away, times(axis, dot(away, axis))));
}

function exact<Value>(value: Value): Measured<Value> {
  return { value, accuracy: 0 };
}
