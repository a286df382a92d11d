import type { Region } from '../region.ts';
import { cellAt, NEIGHBOURS } from './cells.ts';
import { sampleContours, type Samples } from './samples.ts';
import { isFacing } from './strips.ts';

/**
 * Whether two sides of the region face each other from nearer than this, in micrometres. Takes a small part of the time
 * that a closer look does.
 */
export function hasThinWalls(region: Region, thickness: number): boolean {
  const spacing = thickness / 2;
  const samples = sampleContours(region, spacing);
  const { coords } = samples;
  const reach = thickness + spacing; // from a sample to where the side begins that it faces
  const cells = new Map<number, number[]>();
  for (let sample = 0; sample < samples.next.length; sample += 1) {
    const cell = cellAt(coords[sample * 2]!, coords[sample * 2 + 1]!, reach);
    for (const near of NEIGHBOURS) {
      for (const other of cells.get(cell + near) ?? []) {
        if (isThinAt(samples, sample, other, thickness)) return true;
        if (isThinAt(samples, other, sample, thickness)) return true;
      }
    }
    cells.getOrInsertComputed(cell, () => []).push(sample);
  }
  return false;
}

/** Whether the side that begins at a sample faces another sample, with the region between them. */
function isThinAt(samples: Samples, side: number, tip: number, thickness: number): boolean {
  const { coords, next } = samples;
  const x = coords[side * 2]!;
  const y = coords[side * 2 + 1]!;
  const alongX = coords[next[side]! * 2]! - x;
  const alongY = coords[next[side]! * 2 + 1]! - y;
  const tipX = coords[tip * 2]! - x;
  const tipY = coords[tip * 2 + 1]! - y;
  const length = Math.hypot(alongX, alongY);
  // Contours have the region at their left. What is nearer than a micrometre lies on the same straight line.
  const height = (alongX * tipY - alongY * tipX) / length;
  if (!(height > 1 && height < thickness)) return false;
  const foot = (alongX * tipX + alongY * tipY) / length;
  const beside = Math.max(0, -foot, foot - length);
  return Math.hypot(height, beside) < thickness && isFacing(samples, side, tip);
}
