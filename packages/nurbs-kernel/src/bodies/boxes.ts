import type { BoxNumbers } from '../contract.ts';
import { boxOfCurve, boxOfPoints, type Box } from '../curves/box.ts';
import type { Frame, Surface } from '../surfaces/data.ts';
import { add, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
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

export function boxOfBody(data: BodyData, tight: boolean): Box {
  return joinBoxes([
    ...data.vertices.map(({ point }): Box => [point, point]),
    ...data.edges.map(({ curve }) => (curve ? boxOfCurve(curve) : emptyBox)),
    ...data.faces.map((face) => boxOfBulge(face, tight)),
  ]);
}

export function boxOfFace(data: BodyData, index: number, tight: boolean): Box {
  const face = data.faces[index]!;
  const edges = face.loops.flat().map(({ edge }) => data.edges[edge]!);
  return joinBoxes([
    ...edges.map(({ curve }) => (curve ? boxOfCurve(curve) : emptyBox)),
    boxOfBulge(face, tight),
  ]);
}

const faceBoxes = new WeakMap<BodyData, readonly Box[]>();

/** Loose boxes of all faces. */
export function faceBoxesOf(data: BodyData): readonly Box[] {
  return faceBoxes.getOrInsertComputed(data, () =>
    data.faces.map((_, face) => boxOfFace(data, face, false)),
  );
}

export interface UVBox {
  readonly u: readonly [number, number];
  readonly v: readonly [number, number];
}

/** Where the face lies in its surface's u and v. */
export function uvBoxOf({ loops }: FaceData): UVBox {
  const [low, high] = joinBoxes(loops.flat().map(({ uv }) => boxOfCurve(uv)));
  return { u: [low[0], high[0]], v: [low[1], high[1]] };
}

/** Where a face may reach out beyond its edges. Straight lines on a surface end at the edges, so most can't. */
function boxOfBulge(face: FaceData, tight: boolean): Box {
  const { surface } = face;
  const places = farthestPlaces(surface);
  if (!tight || places.length === 0) return boxOfPoints(places.map(({ point }) => point));
  const { u, v } = uvBoxOf(face);
  const isWithin = ([from, to]: readonly [number, number], angle: number | null) =>
    angle === null || from + ((((angle - from) % TURN) + TURN) % TURN) <= to + 1e-12;
  return boxOfPoints(
    places
      .filter((place) => place.u === undefined || (isWithin(u, place.u) && isWithin(v, place.v)))
      .map(({ point }) => point),
  );
}

const TURN = 2 * Math.PI;

interface FarPlace {
  readonly point: Vector;
  /** Angles on the surface, where they can be told; null where any will do. */
  readonly u?: number | null;
  readonly v: number | null;
}

/** Places of a bulging surface that lie farthest along the axes, or points whose hull holds it. */
function farthestPlaces(surface: Surface): FarPlace[] {
  switch (surface.kind) {
    case 'sphere':
      return directions.map((direction) => {
        const point = add(surface.frame.origin, scaled(direction, surface.radius));
        const [x, y, z] = within(surface.frame, direction);
        const isPole = Math.hypot(x, y) < 1e-12;
        return { point, u: isPole ? null : Math.atan2(y, x), v: Math.asin(clamp(z)) };
      });
    case 'torus':
      return directions.map((direction) => {
        const { frame, major, minor } = surface;
        const [x, y, z] = within(frame, direction);
        const flat = Math.hypot(x, y);
        const isUpright = flat < 1e-12; // the whole top circle lies equally far
        const outward = isUpright
          ? frame.x
          : unit(subtract(direction, scaled(frame.z, dot(direction, frame.z))));
        const centre = add(frame.origin, scaled(outward, major));
        return {
          point: add(centre, scaled(direction, minor)),
          u: isUpright ? null : Math.atan2(y, x),
          v: Math.atan2(z, flat),
        };
      });
    case 'bspline':
      return surface.poles.map((point) => ({ point, v: null }));
    case 'revolution':
      return turnedBox(surface).map((point) => ({ point, v: null }));
    case 'offset': {
      const reach = Math.abs(surface.distance) * Math.sqrt(3);
      return farthestPlaces(surface.basis).flatMap(({ point }) =>
        directions.map((direction) => ({
          point: add(point, scaled(direction, reach)),
          v: null,
        })),
      );
    }
    default:
      return [];
  }
}

const directions: readonly Vector[] = [
  [1, 0, 0],
  [-1, 0, 0],
  [0, 1, 0],
  [0, -1, 0],
  [0, 0, 1],
  [0, 0, -1],
];

const clamp = (sine: number) => Math.max(-1, Math.min(1, sine));

const within = ({ x, y, z }: Frame, direction: Vector): Vector => [
  dot(direction, x),
  dot(direction, y),
  dot(direction, z),
];

/** Points around what a curve sweeps when it turns a whole round. */
function turnedBox({ curve, origin, axis }: Extract<Surface, { kind: 'revolution' }>): Vector[] {
  const [low, high] = boxOfCurve(curve);
  const corners = [low, high].flatMap(([x]) =>
    [low, high].flatMap(([, y]) => [low, high].map(([, , z]): Vector => [x, y, z])),
  );
  const offsets = corners.map((corner) => subtract(corner, origin));
  const heights = offsets.map((offset) => dot(offset, axis));
  const radius = Math.max(
    ...offsets.map((offset, index) => norm(subtract(offset, scaled(axis, heights[index]!)))),
  );
  return [Math.min(...heights), Math.max(...heights)].flatMap((height) =>
    directions.map((direction) =>
      add(add(origin, scaled(axis, height)), scaled(direction, radius)),
    ),
  );
}
