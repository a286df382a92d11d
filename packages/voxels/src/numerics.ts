import { checkPoint, type Point } from './arguments.ts';
import type { Body } from './body.ts';
import type { Mesh } from './mesh-input/from-mesh.ts';
import { checkBodies } from './shapes.ts';
import { sineOfTurns } from './sine.ts';
import { Evaluator, tapeOf } from './tape.ts';

const TURN = 6.283185307179586;

/** The sine, in place of `Math.sin`, whose last digit may differ between computers: with this one a model has the same bytes on all. */
export function sin(radians: number): number {
  return sineOfTurns(radians / TURN);
}

export function cos(radians: number): number {
  return sineOfTurns(radians / TURN + 0.25);
}

/** Numbers from 0 to below 1 that look random, and are the same for a seed on every run. */
export function createRandom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    // Mulberry32: a counter, well stirred
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** About how far a point is from the body's surface, negative inside. */
export function distance(body: Body, point: Point): number {
  checkBodies('distance', [body]);
  const [x, y, z] = checkPoint('distance point', point);
  const places = [Float64Array.of(x), Float64Array.of(y), Float64Array.of(z)] as const;
  return new Evaluator([1, 1, 1]).evaluate(tapeOf(body), places)[0]!;
}

/** What a closed mesh encloses, in cubic millimetres. */
export function volume({ vertices, triangles }: Mesh): number {
  let sum = 0;
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [3 * triangles[at]!, 3 * triangles[at + 1]!, 3 * triangles[at + 2]!];
    const [ax, ay, az] = [vertices[a]!, vertices[a + 1]!, vertices[a + 2]!];
    const [bx, by, bz] = [vertices[b]!, vertices[b + 1]!, vertices[b + 2]!];
    const [cx, cy, cz] = [vertices[c]!, vertices[c + 1]!, vertices[c + 2]!];
    sum += ax * (by * cz - bz * cy) + ay * (bz * cx - bx * cz) + az * (bx * cy - by * cx);
  }
  return sum / 6;
}
