import type { BrepId, KernelFace, Point } from '../records.ts';
import { boxOfPoints } from '../curves/box.ts';
import type { Kernel } from '../objects.ts';
import { movePoint, moveVector, type Matrix } from '../placements.ts';
import { add, scaled, type Vector } from '../vectors.ts';
import type { BodyData } from './data.ts';
import { type FaceIntegral, integrateFace, QUANTITIES, seamCrossing } from './face-integral.ts';
import type { Prototype } from './prototype.ts';

export interface MeasureCalls {
  brep_measure(brep: BrepId, accuracy: number): MassRecord;
  face_measure(
    face: KernelFace,
    accuracy: number,
  ): { readonly area: number; readonly center: Point };
  /** The faces, by their numbers, whose rim crosses the seam of their surface, and along which parameter. */
  seam_problems(
    brep: BrepId,
    faces: readonly number[],
  ): readonly { readonly face: number; readonly crossed: 'u' | 'v' }[];
}

export interface MassRecord {
  readonly volume: number;
  readonly area: number;
  readonly origin: Point;
  readonly first_moments: Point;
  /** xx, yy, zz, yz, zx, xy. */
  readonly second_moments: readonly [number, number, number, number, number, number];
  /** The volume integrated along x, y and z: equal where the faces close up. */
  readonly field_volumes: Point;
  readonly converged: boolean;
  readonly relative_error: number;
  /** The face on which the integration gave up. */
  readonly exhausted?: number;
}

export function measureCalls(kernel: Kernel): MeasureCalls {
  return {
    seam_problems: (id, faces) =>
      faces.flatMap((face) => {
        const crossed = seamCrossing(kernel.bodies.get(id).data.faces[face]!);
        return crossed ? [{ face, crossed }] : [];
      }),
    brep_measure(id, accuracy) {
      const { prototype, placement } = kernel.bodies.get(id);
      return moveRecord(measurePrototype(prototype, accuracy), placement);
    },
    face_measure({ body, index }, accuracy) {
      const { data } = kernel.bodies.get(body);
      const face = data.faces[index]!;
      const origin = middleOf(data);
      const rough = integrateFace(face, origin, () => true);
      const limit = (accuracy * Math.abs(rough.sums[0]!)) / 16;
      const isAccurate = ([error = 0]: Float64Array) => error <= limit;
      const { sums } = isAccurate(rough.errors) ? rough : integrateFace(face, origin, isAccurate);
      const [area, x, y, z] = sums as unknown as [number, number, number, number];
      const offset = scaled([x, y, z], area > 0 ? 1 / area : 0);
      // What rounding left of a zero would be shown to people, as in "center=(5, 3.6e-16, 0)".
      const clean = (value: number) => (Math.abs(value) <= 1e-15 * Math.sqrt(area) ? 0 : value);
      return { area, center: add(origin, [clean(offset[0]), clean(offset[1]), clean(offset[2])]) };
    },
  };
}

const known = new WeakMap<Prototype, { readonly accuracy: number; readonly record: MassRecord }>();

/** The solid in its own frame. Copies of it have the same measures, which are kept. */
export function measurePrototype(prototype: Prototype, accuracy: number): MassRecord {
  const last = known.get(prototype);
  if (last && last.accuracy <= accuracy) return last.record;
  const record = measureBody(prototype.data, accuracy);
  known.set(prototype, { accuracy, record });
  return record;
}

export function measureBody(data: BodyData, accuracy: number): MassRecord {
  const origin = middleOf(data);
  const sides = outwardSides(data);
  const roughly = data.faces.map((face) => integrateFace(face, origin, () => true));
  const rough = sumOverFaces(roughly, sides);
  const limits = limitsOf(data, rough.sums, accuracy);
  const isWithin = (found: Float64Array) =>
    found.every((error, quantity) => error <= limits[quantity]!);
  // Most bodies have plain faces, which the first rule measures to the last digit.
  const { sums, errors, exhausted } = isWithin(rough.errors)
    ? rough
    : sumOverFaces(
        roughly.map((found, face) =>
          isWithin(found.errors) ? found : integrateFace(data.faces[face]!, origin, isWithin),
        ),
        sides,
      );
  const total = (quantity: number) => sums[quantity]!;
  const fields = [total(4), total(5), total(6)] as const;
  const volume = (fields[0] + fields[1] + fields[2]) / 3;
  const relativeErrors = [
    errors[0]! / total(0),
    ...[4, 5, 6].map((field) => errors[field]! / Math.abs(volume)),
  ].filter((error) => error < Infinity); // sheets have no volume
  const relativeError = Math.max(0, ...relativeErrors);
  return {
    volume,
    area: total(0),
    origin,
    first_moments: [total(7), total(8), total(9)],
    second_moments: [total(10), total(11), total(12), total(13), total(14), total(15)],
    field_volumes: fields,
    converged: exhausted === undefined && relativeError <= accuracy,
    relative_error: relativeError,
    ...(exhausted !== undefined && { exhausted }),
  };
}

/** Positions count from the middle of the body, so that a part far from the origin loses no digits. */
function middleOf({ vertices }: BodyData): Vector {
  if (vertices.length === 0) return [0, 0, 0];
  const [low, high] = boxOfPoints(vertices.map(({ point }) => point));
  return scaled(add(low, high), 0.5);
}

/** For each face 1 or −1 for a normal that points out of the material or into it, 0 between two cells. */
function outwardSides({ faces, shells }: BodyData): number[] {
  const sides = faces.map(() => 0);
  for (const shell of shells) {
    for (const { face, natural } of shell.faces) sides[face]! += natural ? 1 : -1;
  }
  return sides;
}

function sumOverFaces(faces: readonly FaceIntegral[], sides: readonly number[]) {
  const sums = new Float64Array(QUANTITIES);
  const errors = new Float64Array(QUANTITIES);
  let exhausted: number | undefined;
  for (const [index, found] of faces.entries()) {
    if (!found.isComplete) exhausted ??= index;
    for (let quantity = 0; quantity < QUANTITIES; quantity += 1) {
      sums[quantity]! += found.sums[quantity]! * (quantity < 4 ? 1 : sides[index]!);
      errors[quantity]! += found.errors[quantity]!;
    }
  }
  return { sums, errors, exhausted };
}

/** How far each integral along one edge may be off, so that all together stay within the accuracy. */
function limitsOf(data: BodyData, rough: Float64Array, accuracy: number): number[] {
  const edges = data.faces.reduce((sum, { loops }) => sum + loops.flat().length, 0);
  const share = accuracy / Math.max(1, 2 * edges);
  const area = Math.abs(rough[0]!);
  const isSolid = data.shells.some(({ solid }) => solid >= 0);
  // A sheet has an area alone.
  const volume = isSolid ? Math.abs(rough[4]! + rough[5]! + rough[6]!) / 3 : Infinity;
  const spread = isSolid ? Math.max(...rough.subarray(10, 13).map(Math.abs)) : Infinity;
  const scales = [
    area,
    ...[1, 2, 3].map(() => Infinity), // nobody asks for these moments here
    ...[4, 5, 6].map(() => volume),
    ...[7, 8, 9].map(() => (isSolid ? Math.sqrt(volume * spread) : Infinity)),
    ...[10, 11, 12, 13, 14, 15].map(() => spread),
  ];
  return scales.map((scale) => scale * share);
}

/** The measures of a copy that was turned and shifted. */
function moveRecord(record: MassRecord, placement: Matrix): MassRecord {
  const [xx, yy, zz, yz, zx, xy] = record.second_moments;
  const columns = (
    [
      [xx, xy, zx],
      [xy, yy, yz],
      [zx, yz, zz],
    ] as const
  ).map((column) => moveVector(placement, column)) as [Vector, Vector, Vector];
  // Turned from both sides: the columns first, then the rows of what came out.
  const [x, y, z] = ([0, 1, 2] as const).map((row) =>
    moveVector(placement, [columns[0][row], columns[1][row], columns[2][row]]),
  ) as [Vector, Vector, Vector];
  return {
    ...record,
    origin: movePoint(placement, record.origin),
    first_moments: moveVector(placement, record.first_moments),
    second_moments: [x[0], y[1], z[2], y[2], z[0], x[1]],
  };
}
