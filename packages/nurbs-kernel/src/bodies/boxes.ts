import type { BoxNumbers } from '../contract.ts';
import { boxOfCurve, boxOfPoints, type Box } from '../curves/box.ts';
import type { Surface } from '../surfaces/data.ts';
import { add, dot, norm, scaled, subtract, type Vector } from '../vectors.ts';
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

/** A box that holds the body, but may be larger: it doesn't look where curved faces end. */
export function boxOfBody(data: BodyData): Box {
  return joinBoxes([
    boxOfRims(data),
    ...data.faces.map(({ surface }) => boxOfPoints(bulgeOf(surface))),
  ]);
}

/** A box that holds one face, and may be larger, too. */
export function boxOfFace(data: BodyData, index: number): Box {
  const face = data.faces[index]!;
  return joinBoxes([boxOfRim(data, face), boxOfPoints(bulgeOf(face.surface))]);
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

/**
 * Points whose hull holds whatever of the face reaches out beyond its edges. Straight lines on a surface end at the
 * edges, so planes, cylinders and cones have none.
 */
export function bulgeOf(surface: Surface): readonly Vector[] {
  switch (surface.kind) {
    case 'sphere':
      return directions.map((direction) =>
        add(surface.frame.origin, scaled(direction, surface.radius)),
      );
    case 'torus': {
      const { frame, major, minor } = surface;
      return directions.map((direction) => {
        const flat = Math.sqrt(Math.max(0, 1 - dot(direction, frame.z) ** 2));
        return add(frame.origin, scaled(direction, major * flat + minor));
      });
    }
    case 'bspline':
      return surface.poles;
    case 'revolution':
      return turnedBox(surface);
    case 'offset': {
      const reach = Math.abs(surface.distance);
      const basis = bulgeOf(surface.basis);
      return basis.flatMap((point) =>
        directions.map((direction) => add(point, scaled(direction, reach))),
      );
    }
    default:
      return [];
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
