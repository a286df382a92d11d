import { areaOf, type FilledSurface } from './fill-holes.ts';
import { measureSurface, type Point } from './surface.ts';

const MOST_FILLED = 1 / 4; // of the surface: an open box lacks a sixth, and a landscape that is a mere sheet half of it
const MOST_DOUBTED = 1 / 20; // of the volume, since a part may lack its whole underside: its rim is flat, but a landscape's is rough

/** Whether the faces in holes are too much of a guess to make a solid with them. */
export function isMereGuess({ positions, triangles, fillings }: FilledSurface): boolean {
  let [filled, doubted] = [0, 0];
  for (const { rim, triangles: added } of fillings) {
    const area = areaOf(positions, added);
    const points = rim.map(
      (corner) => [...positions.subarray(corner * 3, corner * 3 + 3)] as Point,
    );
    filled += area;
    doubted += area * depthOf(points);
  }
  const whole = measureSurface({ positions, triangles });
  const isMuch = filled > MOST_FILLED * (whole.area - filled);
  return isMuch && doubted >= MOST_DOUBTED * Math.abs(whole.volume);
}

const SURELY_FLAT = 0.02; // of the surface: what is larger may be open on purpose

/** Whether the surface lacked so little that nobody needs to look at what closes it. */
export function isSurelyRight({ positions, triangles, fillings }: FilledSurface): boolean {
  if (fillings.every(({ rim }) => rim.length === 3)) return true;
  const added = fillings.flatMap((filling) => filling.triangles);
  return areaOf(positions, added) <= SURELY_FLAT * measureSurface({ positions, triangles }).area;
}

/** How far apart two planes are that the points fit between. */
function depthOf(points: readonly Point[]): number {
  const normal: Point = [0, 0, 0];
  for (const [index, [x, y, z]] of points.entries()) {
    const [u, v, w] = points[(index + 1) % points.length]!;
    normal[0] += (y - v) * (z + w);
    normal[1] += (z - w) * (x + u);
    normal[2] += (x - u) * (y + v);
  }
  const length = Math.hypot(...normal) || 1;
  let [low, high] = [Infinity, -Infinity];
  for (const [x, y, z] of points) {
    const height = (x * normal[0] + y * normal[1] + z * normal[2]) / length;
    low = Math.min(low, height);
    high = Math.max(high, height);
  }
  return high - low;
}
