import { srgbHexToLinearTuple, type LinearColor } from '@zorlen/gltf';
import type { ShapeAppearance } from '@zorlen/gltf/shape-scene';
import type { TopLoc_Location, TopoDS_Shape } from 'replicad-opencascadejs';
import { listDistinctFaces } from '../distinct-faces.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { readLocationMatrix } from '../location-matrix.ts';
import { makeCompound } from '../make-compound.ts';
import { withPlainRings } from './plain-rings.ts';
import { withSeamlessBalls } from './seamless-balls.ts';
import { splitPipes, type SplitPipes } from './split-pipes.ts';
import type { ResolvedInterface, StepSolid } from './step-solid.ts';

/** A solid that a file holds once, however often it is placed. */
export interface StepProduct {
  readonly name: string;
  /** The solid in its own frame, as are the interfaces. */
  readonly shape: TopoDS_Shape;
  readonly interfaces: readonly ResolvedInterface[];
  readonly density: number | undefined;
  readonly occurrences: readonly StepOccurrence[];
}

export interface StepOccurrence {
  readonly name: string;
  readonly location: TopLoc_Location;
  readonly color: LinearColor | undefined;
}

/**
 * Groups copies of one solid. They must agree in what a file tells of the solid itself, unless the model has made them
 * by calls of their own, of which the second was answered with the first one's solid.
 */
export function prepareStepProducts(
  oc: OpenCascadeInstance,
  given: readonly StepSolid[],
): StepProduct[] {
  const placed = given.map((solid, index) => placeSolid(oc, solid, index));
  using solids = new oc.TopTools_IndexedMapOfShape();
  const bySolid = Map.groupBy(placed, ({ shape }) => solids.Add(shape));
  const groups = Array.from(bySolid, ([prototypeHash, copies]) =>
    groupAgreeing(copies, prototypeHash),
  );
  const inOrder = groups.flat().toSorted(([one], [other]) => one.index - other.index);
  return inOrder.map((copies) => {
    const [first] = copies;
    const { name, density } = first.solid;
    const copy = copySolid(oc, first.shape);
    const split = splitPipes(oc, copy);
    const interfaces = followFaces(oc, first.interfaces, copy, split);
    const writable = withSeamlessBalls(oc, withPlainRings(oc, split.shape));
    const shape = wrapSimpleShape(oc, writable);
    return { name, shape, interfaces, density, occurrences: copies.map(toOccurrence) };
  });
}

/** Writing notes curves on the edges of some solids, such as mirrored ones, which would grow with each export. */
function copySolid(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  return new oc.BRepBuilderAPI_Transform(shape, new oc.gp_Trsf(), true, false).Shape();
}

/** The interfaces with the places of their faces in the split solid. A face in halves gives its name to one of them. */
function followFaces(
  oc: OpenCascadeInstance,
  interfaces: readonly ResolvedInterface[],
  whole: TopoDS_Shape,
  { shape, imagesOf }: SplitPipes,
): readonly ResolvedInterface[] {
  if (shape === whole || interfaces.length === 0) return interfaces;
  const [before, after] = [whole, shape].map((one) => listDistinctFaces(oc, one));
  return interfaces.map((known) => {
    const face = known.kind !== 'datum' && before![known.faceIndex];
    if (!face) return known;
    const image = imagesOf(face)[0] ?? face;
    return { ...known, faceIndex: after!.findIndex((one) => one.IsSame(image)) };
  });
}

/** OpenCascade names no point, and no face that is a whole product. */
function wrapSimpleShape(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  const { TopAbs_FACE, TopAbs_VERTEX } = oc.TopAbs_ShapeEnum;
  const type = shape.ShapeType();
  return type === TopAbs_FACE || type === TopAbs_VERTEX ? makeCompound(oc, [shape]) : shape;
}

interface PlacedSolid extends Pick<StepProduct, 'shape' | 'interfaces'> {
  readonly index: number;
  readonly solid: StepSolid;
  readonly location: TopLoc_Location;
}

const SCALE_TOLERANCE = 1e-9;

function placeSolid(oc: OpenCascadeInstance, solid: StepSolid, index: number): PlacedSolid {
  const { density, interfaces = [], shape: placed } = solid;
  if (density !== undefined && !(Number.isFinite(density) && density > 0)) {
    throw new TypeError(`Metrova: entry ${index} must declare a finite positive density in g/cm3`);
  }
  const origin = new oc.TopLoc_Location();
  const shape = placed.Located(origin);
  const location = placed.Location();
  const placement = location.Transformation();
  if (Math.abs(placement.ScaleFactor() - 1) < SCALE_TOLERANCE) {
    const matrix = readLocationMatrix(placed);
    const inProduct = interfaces.map((known) => toProductFrame(known, matrix));
    return { index, solid, shape, location, interfaces: inProduct };
  }
  // A file can only turn and shift a solid. One that is mirrored or scaled becomes a solid of its own.
  const changed = new oc.BRepBuilderAPI_Transform(shape, placement, true, false);
  return { index, solid, shape: changed.Shape(), location: origin, interfaces };
}

type Triple = readonly [x: number, y: number, z: number];

function toProductFrame(known: ResolvedInterface, placement: readonly number[]): ResolvedInterface {
  if (known.kind !== 'datum') return known;
  const [a = 0, b = 0, c = 0, x = 0, d = 0, e = 0, f = 0, y = 0, g = 0, h = 0, i = 0, z = 0] =
    placement;
  const turnBack = ([u, v, w]: Triple): Triple => [
    round(a * u + d * v + g * w),
    round(b * u + e * v + h * w),
    round(c * u + f * v + i * w),
  ];
  const { origin, xAxis, zAxis } = known;
  return {
    ...known,
    origin: turnBack([origin[0] - x, origin[1] - y, origin[2] - z]),
    xAxis: turnBack(xAxis),
    zAxis: turnBack(zAxis),
  };
}

/** Takes away the traces of calculation. */
function round(coordinate: number): number {
  return Math.round(coordinate * 1e9) / 1e9 + 0;
}

type AgreeingCopies = [PlacedSolid, ...PlacedSolid[]];

function groupAgreeing(copies: readonly PlacedSolid[], prototypeHash: number): AgreeingCopies[] {
  const groups: AgreeingCopies[] = [];
  const firstOfOrigin = new Map<number | undefined, PlacedSolid>();
  for (const copy of copies) {
    const first = firstOfOrigin.getOrInsertComputed(copy.solid.origin, () => copy);
    const disagreement = findDisagreement(first, copy);
    if (disagreement) {
      const names = `'${first.solid.name}' and '${copy.solid.name}'`;
      throw new Error(
        `Metrova: prototypeHash ${prototypeHash} is shared by occurrences ${names} ${disagreement}`,
      );
    }
    const group = groups.find(([known]) => !findDisagreement(known, copy));
    if (group) group.push(copy);
    else groups.push([copy]);
  }
  return groups;
}

function findDisagreement(first: PlacedSolid, other: PlacedSolid): string | undefined {
  const others = new Map(other.interfaces.map((known) => [known.name, known]));
  const isSame =
    first.interfaces.length === others.size &&
    first.interfaces.every((known) => isSameInterface(known, others.get(known.name)));
  if (!isSame) return 'but their resolved interface sets differ';
  return first.solid.density === other.solid.density ? undefined : 'with conflicting densities';
}

/** Millimetres. Copies are placed by calculation, which adds up errors. */
const FRAME_TOLERANCE = 1e-5;

function isSameInterface(first: ResolvedInterface, other: ResolvedInterface | undefined): boolean {
  if (first.kind !== other?.kind) return false;
  if (first.kind !== 'datum') return first.faceIndex === (other as typeof first).faceIndex;
  const [numbers, others] = [first, other as typeof first].map(({ origin, xAxis, zAxis }) => [
    ...origin,
    ...xAxis,
    ...zAxis,
  ]);
  return numbers!.every((value, at) => Math.abs(value - others![at]!) < FRAME_TOLERANCE);
}

function toOccurrence({ solid, location }: PlacedSolid): StepOccurrence {
  return { name: solid.name, location, color: resolveStepAppearance(solid) };
}

/** The colour alone: our builds can't write materials. */
function resolveStepAppearance({
  material,
  color,
  opacity,
}: ShapeAppearance): LinearColor | undefined {
  if (!material) return color === undefined ? undefined : srgbHexToLinearTuple(color, opacity ?? 1);
  const [red = 1, green = 1, blue = 1, alpha = 1] =
    material.pbrMetallicRoughness?.baseColorFactor ?? [];
  return [red, green, blue, alpha];
}
