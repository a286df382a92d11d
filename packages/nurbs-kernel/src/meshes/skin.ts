import { add, dot, norm, scaled, subtract, type Vector } from '../vectors.ts';
import { middleOf } from './overlap.ts';
import { crossOf, pointOf } from './triangles.ts';

/** What triangles enclose, also where holes or cracks lie between them. */
export interface Skin {
  readonly volume: number;
  readonly area: number;
  /** Whether it faces all ways alike, as a skin does that has only cracks. */
  readonly isWhole: boolean;
}

export function skinOf(vertices: Float64Array, corners: Uint32Array): Skin {
  const origin = middleOf({ points: vertices });
  let [volume, area] = [0, 0];
  let areas: Vector = [0, 0, 0];
  for (let triangle = 0; triangle < corners.length / 3; triangle += 1) {
    const across = scaled(crossOf(vertices, corners, triangle), 1 / 2);
    volume += dot(subtract(pointOf(vertices, corners[3 * triangle]!), origin), across) / 3;
    area += norm(across);
    areas = add(areas, across);
  }
  return { volume, area, isWhole: norm(areas) < 0.01 * area };
}

/**
 * Pieces of a torn skin that hang together nowhere are closed one by one, flat ones with their own reverse. A sound
 * repair leaves half of the volume at least. Where large parts of the skin are missing, nobody knows how much it was.
 */
export const leastVolume = ({ volume, isWhole }: Skin): number =>
  isWhole ? Math.abs(volume) / 2 : 0;
