import type { BoxNumbers } from '../records.ts';
import { boxOfCurve, boxOfPoints, type Box } from '../curves/box.ts';
import { findSpan } from '../curves/basis.ts';
import type { Curve } from '../curves/data.ts';
import type { BsplineSurface, Frame, Range, Surface } from '../surfaces/data.ts';
import { add, cross, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
import type { BodyData, FaceData } from './data.ts';

export const emptyBox: Box = boxOfPoints([]);

export const joinBoxes = (boxes: readonly Box[]): Box => [
  boxOfPoints(boxes.map(([low]) => low))[0],
  boxOfPoints(boxes.map(([, high]) => high))[1],
];

/** Whether the boxes have a place in common, or come within `gap` of each other. */
export function boxesMeet([lowA, highA]: Box, [lowB, highB]: Box, gap = 0): boolean {
  return lowA.every((low, axis) => low <= highB[axis]! + gap && lowB[axis]! <= highA[axis]! + gap);
}

export const holdsBox = (outer: Box, inner: Box): boolean =>
  outer[0].every((low, axis) => low <= inner[0][axis]! && inner[1][axis]! <= outer[1][axis]!);

/** An empty body has the box of a point at the origin, which callers can still calculate with. */
export function toBoxNumbers([low, high]: Box): BoxNumbers {
  return low[0] <= high[0] ? [...low, ...high] : [0, 0, 0, 0, 0, 0];
}

/** A box that holds the body, but may be larger: it looks only roughly where curved faces end. */
export function boxOfBody(data: BodyData): Box {
  return joinBoxes([boxOfRims(data), ...data.faces.map(bulgeOf)]);
}

/** A box that holds one face, and may be larger, too. */
export function boxOfFace(data: BodyData, index: number): Box {
  const face = data.faces[index]!;
  return joinBoxes([boxOfRim(data, face), bulgeOf(face)]);
}

/** The least box around all edges and vertices. */
export function boxOfRims({ vertices, edges }: BodyData): Box {
  return joinBoxes([
    boxOfPoints(vertices.map(({ point }) => point)),
    ...edges.map(({ curve }) => (curve ? boxOfCurve(curve) : emptyBox)),
  ]);
}

/** The least box around the edges of a face. */
export function boxOfRim({ vertices, edges }: BodyData, { loops }: FaceData): Box {
  return joinBoxes(
    loops.flat().map(({ edge }) => {
      const { curve, start } = edges[edge]!;
      return curve ? boxOfCurve(curve) : boxOfPoints([vertices[start]!.point]);
    }),
  );
}

const faceBoxes = new WeakMap<BodyData, readonly Box[]>();

/** Loose boxes of all faces. */
export function faceBoxesOf(data: BodyData): readonly Box[] {
  return faceBoxes.getOrInsertComputed(data, () =>
    data.faces.map((_, face) => boxOfFace(data, face)),
  );
}

export interface UVBox {
  readonly u: readonly [number, number];
  readonly v: readonly [number, number];
}

/** Where the face lies in its surface's u and v. */
export function uvBoxOf({ loops }: Pick<FaceData, 'loops'>): UVBox {
  const [low, high] = joinBoxes(loops.flat().map(({ uv }) => boxOfCurve(uv)));
  return { u: [low[0], high[0]], v: [low[1], high[1]] };
}

const bulges = new WeakMap<FaceData, Box>();

/**
 * A box around whatever of the face reaches out beyond its edges. Straight lines on a surface end at the edges, so
 * planes, cylinders and cones have none. Only the face's own stretch of u and v counts: the surface under a gently
 * curved face may be thousands of times as large as the face.
 */
export function bulgeOf(face: FaceData): Box {
  return bulges.getOrInsertComputed(face, () => bulgeWithin(face.surface, uvBoxOf(face)));
}

function bulgeWithin(surface: Surface, range: UVBox): Box {
  switch (surface.kind) {
    case 'sphere':
      return turnedArc(surface.frame, 0, surface.radius, range);
    case 'torus':
      return turnedArc(surface.frame, surface.major, surface.minor, range);
    case 'bspline':
      return boxOfPoints(polesWithin(surface, range));
    case 'revolution': {
      const { curve, origin, axis } = surface;
      const offsets = cornersOf(boxOfCurve(stretchWithin(curve, range.v))).map((corner) =>
        subtract(corner, origin),
      );
      return joinBoxes(
        offsets.map((offset) => {
          const centre = add(origin, scaled(axis, dot(offset, axis)));
          const away = subtract(add(origin, offset), centre);
          return boxOfTurn(centre, unit(away), unit(cross(axis, away)), norm(away), range.u);
        }),
      );
    }
    case 'offset': {
      const reach = Math.abs(surface.distance);
      const [low, high] = bulgeWithin(surface.basis, range);
      return [add(low, [-reach, -reach, -reach]), add(high, [reach, reach, reach])];
    }
    default:
      return emptyBox;
  }
}

/** Unit vectors both ways along each axis. */
export const directions: readonly Vector[] = [
  [1, 0, 0],
  [-1, 0, 0],
  [0, 1, 0],
  [0, -1, 0],
  [0, 0, 1],
  [0, 0, -1],
];

/** The box of an arc that turns around a frame's z, `major` away from it. */
function turnedArc({ origin, x, y, z }: Frame, major: number, minor: number, { u, v }: UVBox): Box {
  const profile = boxOfTurn([major, 0, 0], [1, 0, 0], [0, 1, 0], minor, v);
  const turned = joinBoxes(
    cornersOf(profile).map(([away, along]) =>
      boxOfTurn(add(origin, scaled(z, along)), x, y, away, u),
    ),
  );
  // The corners of a large arc's box reach beyond the whole ball or ring where that is tilted.
  const whole = directions.map((direction) => {
    const flat = Math.sqrt(Math.max(0, 1 - dot(direction, z) ** 2));
    return add(origin, scaled(direction, major * flat + minor));
  });
  return commonBox(turned, boxOfPoints(whole));
}

const boxOfTurn = (centre: Vector, x: Vector, y: Vector, radius: number, [from, to]: Range): Box =>
  boxOfCurve({ kind: 'circle', centre, x, y, radius, from, to });

const cornersOf = ([low, high]: Box): Vector[] =>
  [low, high].flatMap(([x]) =>
    [low, high].flatMap(([, y]) => [low, high].map(([, , z]): Vector => [x, y, z])),
  );

const commonBox = ([lowA, highA]: Box, [lowB, highB]: Box): Box => [
  boxOfPoints([lowA, lowB])[1],
  boxOfPoints([highA, highB])[0],
];

/** The stretch of a surface's curve that a face uses. */
function stretchWithin(curve: Curve, [from, to]: Range): Curve {
  const holdsAll = curve.kind !== 'bspline' || (curve.from <= from && to <= curve.to);
  return holdsAll && from < to ? { ...curve, from, to } : curve;
}

/** The poles that have a say between these parameters. */
function polesWithin(surface: BsplineSurface, { u, v }: UVBox): readonly Vector[] {
  const { poles, knotsU, knotsV, degreeU, degreeV, periodicU, periodicV } = surface;
  const [firstU, lastU] = polesAlong(knotsU, degreeU, periodicU, u);
  const [firstV, lastV] = polesAlong(knotsV, degreeV, periodicV, v);
  const countV = knotsV.length - degreeV - 1;
  return poles.filter((_, index) => {
    const [row, column] = [Math.floor(index / countV), index % countV];
    return row >= firstU && row <= lastU && column >= firstV && column <= lastV;
  });
}

function polesAlong(
  knots: readonly number[],
  degree: number,
  periodic: boolean,
  [from, to]: Range,
): readonly [first: number, last: number] {
  const count = knots.length - degree - 1;
  const goesRound = periodic && (from < knots[degree]! || to > knots[count]!);
  return goesRound
    ? [0, count - 1]
    : [findSpan(degree, knots, from) - degree, findSpan(degree, knots, to)];
}
