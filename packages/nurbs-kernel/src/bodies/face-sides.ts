import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { UVBox } from './boxes.ts';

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
