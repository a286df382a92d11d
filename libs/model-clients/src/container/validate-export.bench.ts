/*
 * Measures how long the check of a large binary STL takes, three times over the same bytes. The
 * file is built first: two triangles for each step of each ring, written one after the other
 * through a shared view and offset.
 */
import { validateExport } from './validate-export.ts';

// A closed tube of a million triangles.
const ROUND = 1000;
const RINGS = 500;
const TRIANGLES = ROUND * RINGS * 2;

const bytes = new Uint8Array(84 + TRIANGLES * 50);
const view = new DataView(bytes.buffer);
view.setUint32(80, TRIANGLES, true);
let at = 84;
for (let ring = 0; ring < RINGS; ring += 1) {
  for (let step = 0; step < ROUND; step += 1) {
    write([pointAt(ring, step), pointAt(ring + 1, step), pointAt(ring, step + 1)]);
    write([pointAt(ring + 1, step), pointAt(ring + 1, step + 1), pointAt(ring, step + 1)]);
  }
}

// The first run also includes what the engine needs to warm up.
for (const time of ['the first time', 'again', 'once more']) {
  const start = performance.now();
  const validation = validateExport([{ name: 'ring.stl', bytes }]);
  const milliseconds = (performance.now() - start).toFixed(0).padStart(6);
  console.log(`${milliseconds} ms  STL of a million triangles checked ${time}`, validation);
}

/** A ring around a ring, so that it has no ends. */
function pointAt(ring: number, step: number): number[] {
  // The remainder makes ring 500 the very same point as ring 0, so that the seams close without
  // rounding gaps.
  const [around, across] = [(ring % RINGS) / RINGS, (step % ROUND) / ROUND];
  const radius = 3 + Math.cos(across * 2 * Math.PI);
  return [
    radius * Math.cos(around * 2 * Math.PI),
    radius * Math.sin(around * 2 * Math.PI),
    Math.sin(across * 2 * Math.PI),
  ];
}

function write(corners: readonly number[][]): void {
  for (const [index, number] of corners.flat().entries()) {
    // The 12 bytes before the corners are the normal, which stays zero.
    view.setFloat32(at + 12 + index * 4, number, true);
  }
  at += 50;
}
