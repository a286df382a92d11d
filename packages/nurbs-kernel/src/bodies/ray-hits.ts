import type { Box } from '../curves/box.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { lineCrossings, pointAlong, type Line } from '../surfaces/line-crossings.ts';
import { norm, type Vector } from '../vectors.ts';
import { faceBoxesOf } from './boxes.ts';
import type { BodyData } from './data.ts';
import { regionOf } from './uv-region.ts';

/** Where a ray meets a face. */
export interface RayHit {
  readonly face: number;
  readonly t: number;
  readonly u: number;
  readonly v: number;
  readonly point: Vector;
  /** Whether it lies within the tolerance of the face's rim, on either side. */
  readonly isOnRim: boolean;
}

/** All places of a face on a line between two distances, in no order. */
export function hitsOnFace(
  data: BodyData,
  index: number,
  line: Line,
  [from, to]: readonly [number, number],
  tolerance: number,
): RayHit[] {
  if (!meetsBox(line, from, to, faceBoxesOf(data)[index]!, tolerance)) return [];
  const face = data.faces[index]!;
  const region = regionOf(face);
  const { u: rangeU, v: rangeV } = region.box;
  return lineCrossings(face.surface, line, rangeU, rangeV).flatMap(({ t, u, v }): RayHit[] => {
    if (!(t >= from && t <= to)) return [];
    const at = evaluateSurface(face.surface, u, v, 1);
    const margins = [at.u, at.v].map((along) => tolerance / Math.max(norm(along), 1e-12));
    const place = region.classify(u, v, margins as [number, number]);
    if (place === 'outside') return [];
    const isOnRim = place === 'boundary';
    return [{ face: index, t, u, v, point: pointAlong(line, t), isOnRim }];
  });
}

/** Whether a stretch of a line comes within `gap` of a box. */
function meetsBox(
  { origin, direction }: Line,
  from: number,
  to: number,
  [low, high]: Box,
  gap: number,
): boolean {
  let [enter, leave] = [from, to];
  for (const axis of [0, 1, 2] as const) {
    const start = origin[axis];
    const step = direction[axis];
    if (Math.abs(step) < 1e-300) {
      if (start < low[axis] - gap || start > high[axis] + gap) return false;
      continue;
    }
    const one = (low[axis] - gap - start) / step;
    const other = (high[axis] + gap - start) / step;
    enter = Math.max(enter, Math.min(one, other));
    leave = Math.min(leave, Math.max(one, other));
    if (enter > leave) return false;
  }
  return true;
}
