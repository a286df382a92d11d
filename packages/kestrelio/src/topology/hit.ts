import type { Vector } from '../values/vector.ts';
import type { Face } from './face.ts';

/** Where a ray meets a surface. */
export class Hit {
  readonly point: Vector;
  /** How far along the ray the point lies, from the ray's start. */
  readonly distance: number;
  /** The outward unit normal of the surface there. */
  readonly normal: Vector;
  /** The face there; null for a mesh, which has triangles. */
  readonly face: Face | null;
  readonly triangle: number | null;

  constructor(
    point: Vector,
    distance: number,
    normal: Vector,
    face: Face | null = null,
    triangle: number | null = null,
  ) {
    this.point = point;
    this.distance = distance;
    this.normal = normal;
    this.face = face;
    this.triangle = triangle;
  }
}
