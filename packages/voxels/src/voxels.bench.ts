// Aim: a gyroid of 50 mm at 0.25 mm, 8 million samples, is meshed in under 2 s.
import { box, gyroid, intersect, VoxelRuntime } from './index.ts';

const runtime = new VoxelRuntime();
const body = intersect(box([0, 0, 0], [50, 50, 50]), gyroid({ period: 10, wall: 1 }));

/**
 * All runs share one runtime, so the first also bears what is done only once. It is printed beside
 * the fastest.
 */
const runs = Array.from({ length: 3 }, () => {
  let triangles = 0;
  const start = performance.now();
  const figures = runtime.mesh(body, { voxelSize: 0.25 }, (chunk) => {
    triangles += chunk.triangles.length / 3;
  });
  return { time: performance.now() - start, triangles, ...figures };
});
/**
 * `toSorted` makes a new array, so `runs[0]` below is still the first run and not the fastest one.
 */
const { time, triangles, memoryBytes } = runs.toSorted((a, b) => a.time - b.time)[0]!;
console.log(
  `A gyroid of 50 mm at 0.25 mm: ${time.toFixed(0)} ms, the first ${runs[0]!.time.toFixed(0)} ms`,
);
console.log(`${triangles} triangles, ${(memoryBytes / 1e6).toFixed(1)} MB while meshing`);
