import { normalOfSurface } from '../surfaces/evaluate.ts';
import { subtract, type Vector } from '../vectors.ts';
import type { FaceData } from './data.ts';

/** The unit normal that points out of the material, or to the front of a sheet. */
export function outwardNormalOf({ surface, natural }: FaceData, u: number, v: number): Vector {
  const normal = normalOfSurface(surface, u, v);
  return natural ? normal : subtract([0, 0, 0], normal); // zeros stay positive, and read well
}
