import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';

/** A right-handed frame in the scene, whose z is the normal of what is drawn in its x and y. */
export interface OfflineFrame {
  readonly origin: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly z: Vector;
}

/** A point or a direction in a frame's x and y. */
export interface PlanarVector {
  readonly x: number;
  readonly y: number;
}

export interface SpatialVector extends PlanarVector {
  readonly z: number;
}

export const globalFrame: OfflineFrame = {
  origin: [0, 0, 0],
  x: [1, 0, 0],
  y: [0, 1, 0],
  z: [0, 0, 1],
};

export const toVector = ({ x, y, z }: SpatialVector): Vector => [x, y, z];

export const fromVector = ([x, y, z]: Vector): SpatialVector => ({ x, y, z });

export function add(a: Vector, b: Vector): Vector {
  return [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
}

export function subtract(a: Vector, b: Vector): Vector {
  return [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
}

/** The point that lies the distance along the direction. */
export function along(point: Vector, direction: Vector, distance: number): Vector {
  return [
    point[0] + direction[0] * distance,
    point[1] + direction[1] * distance,
    point[2] + direction[2] * distance,
  ];
}

export function distanceBetween(a: PlanarVector, b: PlanarVector): number {
  return Math.hypot(a.x - b.x, a.y - b.y);
}

/** A point of the plane in the scene; a height lifts it along the normal. */
export function pointInScene(frame: OfflineFrame, point: PlanarVector, height = 0): Vector {
  return add(frame.origin, directionInScene(frame, point, height));
}

export function directionInScene(
  { x, y, z }: OfflineFrame,
  direction: PlanarVector,
  height = 0,
): Vector {
  return along(along(along([0, 0, 0], x, direction.x), y, direction.y), z, height);
}

export function pointInPlane(frame: OfflineFrame, point: Vector): PlanarVector {
  return directionInPlane(frame, subtract(point, frame.origin));
}

export function directionInPlane({ x, y }: OfflineFrame, direction: Vector): PlanarVector {
  return { x: dot(direction, x), y: dot(direction, y) };
}

/** A frame about a normal of any length. Its x is horizontal unless the normal is vertical. */
export function frameFromNormal(origin: Vector, normal: Vector): OfflineFrame {
  const z = normalize(normal);
  const isVertical = Math.hypot(z[0], z[1]) < 1e-9;
  const x = isVertical ? ([1, 0, 0] as const) : normalize(cross([0, 0, 1], z));
  return { origin, x, y: cross(z, x), z };
}
