import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { mirroredAlong, transposed } from '../surfaces/rows.ts';
import { type UVBox, uvBoxOf } from './boxes.ts';
import type { FaceData } from './data.ts';

/** One of the four sides of a face that covers a whole range of u and v: the lower or the upper end of one of them. */
export interface Side {
  readonly axis: 'u' | 'v';
  readonly end: 0 | 1;
}

/** The sides that an edge runs along, told by its u and v. */
export function sidesAlong(box: UVBox, uv: Curve): Side[] {
  const places = [0, 0.5, 1].map((share) => pointOn(uv, uv.from + share * (uv.to - uv.from)));
  return (['u', 'v'] as const).flatMap((axis, at) =>
    ([0, 1] as const)
      .filter((end) => {
        const [low, high] = box[axis];
        return places.every(
          (place) => Math.abs(place[at]! - box[axis][end]) <= 1e-6 * (high - low),
        );
      })
      .map((end) => ({ axis, end })),
  );
}

/** The side of a face that an edge covers from end to end. */
export function wholeSideOf(face: FaceData, edge: number): Side {
  const box = uvBoxOf(face);
  const uses = face.loops.flat().filter((use) => use.edge === edge);
  const [side] = uses.flatMap(({ uv }) => sidesAlong(box, uv));
  const isWhole =
    side &&
    uses.some(({ uv }) => {
      const along = side.axis === 'u' ? 1 : 0;
      const [low, high] = side.axis === 'u' ? box.v : box.u;
      const [start, end] = [uv.from, uv.to].map((t) => pointOn(uv, t)[along]!);
      return Math.abs(end! - start!) >= (1 - 1e-6) * (high - low);
    });
  if (isWhole && face.loops.length === 1) return side;
  throw invalidInput('the edge is no whole side of a face that covers its surface');
}

/** The surface turned so that a side is its first row, along u. */
export function turnedTo(surface: BsplineSurface, { axis, end }: Side): BsplineSurface {
  const along = axis === 'u' ? transposed(surface) : surface;
  return end === 1 ? mirroredAlong(along, 'v') : along;
}

/** Undoes `turnedTo`. */
export function turnedBack(surface: BsplineSurface, { axis, end }: Side): BsplineSurface {
  const along = end === 1 ? mirroredAlong(surface, 'v') : surface;
  return axis === 'u' ? transposed(along) : along;
}
