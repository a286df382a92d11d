import type { Region } from '../region.ts';
import { sampleContours, type Samples } from './samples.ts';

/** Sides at a larger angle than 60° are no wall between them. */
const LEAST_FACING = 0.5;

/**
 * Whether two sides of the region face each other from nearer than this, in micrometres. May say so for nothing, and
 * takes a small part of the time that a closer look does.
 */
export function hasThinWalls(region: Region, thickness: number): boolean {
  const spacing = thickness / 2;
  const samples = sampleContours(region, spacing);
  const { coords } = samples;
  const reach = thickness + spacing;
  const cells = new Map<number, number[]>();
  const cellOf = (x: number, y: number) => Math.floor(x / reach) + Math.floor(y / reach) * COLUMNS;
  for (let sample = 0; sample < samples.next.length; sample += 1) {
    const cell = cellOf(coords[sample * 2]!, coords[sample * 2 + 1]!);
    for (const near of NEIGHBOURS) {
      for (const other of cells.get(cell + near) ?? []) {
        if (isFacing(samples, sample, other, reach)) return true;
      }
    }
    cells.getOrInsertComputed(cell, () => []).push(sample);
  }
  return false;
}

/** More than any plate has. */
const COLUMNS = 1e6;
const NEIGHBOURS = [-1, 0, 1].flatMap((row) => [-1, 0, 1].map((column) => row * COLUMNS + column));

function isFacing({ coords, next }: Samples, one: number, other: number, reach: number): boolean {
  const [from, to] = [coords.subarray(one * 2), coords.subarray(other * 2)];
  const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!];
  if (dx ** 2 + dy ** 2 > reach ** 2) return false;
  const [ax, ay] = sideAt(coords, one, next[one]!);
  const [bx, by] = sideAt(coords, other, next[other]!);
  // Each has the region at its left, and the other one there.
  return ax * dy - ay * dx > 0 && by * dx - bx * dy > 0 && ax * bx + ay * by < -LEAST_FACING;
}

function sideAt(coords: Float64Array, from: number, to: number): [number, number] {
  const x = coords[to * 2]! - coords[from * 2]!;
  const y = coords[to * 2 + 1]! - coords[from * 2 + 1]!;
  const length = Math.hypot(x, y) || 1;
  return [x / length, y / length];
}
