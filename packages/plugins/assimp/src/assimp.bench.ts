// Aims: a million triangles of an STL are a GLB in under 1.5 s and have their edges in another, and an abort works
// within 100 ms. Prints what one sphere takes on its way out and back in, and the memory on top of what there was.
import { setTimeout as wait } from 'node:timers/promises';
import { createSurfaceMaterial, TRIANGLES, writeGlb } from '@zorlen/gltf';
import type { NamedFile } from './backend/contract.ts';
import { desktopAssimpBackend } from './backend/desktop.ts';
import { drawEdges } from './draw-edges.ts';

const postProcess = ['joinVertices', 'generateNormals', 'embedTextures'];
/**
 * Nothing aborts this signal. It serves the runs that are meant to finish.
 */
const { signal } = new AbortController();

for (const triangles of [10_000, 100_000, 1_000_000]) {
  const sphere = { name: 'sphere.glb', bytes: sphereOf(triangles) };
  console.log(`${triangles.toLocaleString('en')} triangles`);
  for (const format of ['stl', '3mf', 'obj', 'ply']) {
    const written = await measured(`${format} out`, () => convert(sphere, format));
    // Reads back what the line before wrote, so the order matters and both directions handle the
    // same sphere.
    const read = await measured(`${format} in`, () => convert(written, 'glb'));
    // Edges are drawn from a GLB, whatever format it came from, so once per size is enough.
    if (format === 'stl') await measured('its edges', () => drawEdges(read.bytes, signal));
  }
}

const controller = new AbortController();
/**
 * The catch is attached at once, so the rejection is handled when it comes, and it turns it into
 * the moment of its arrival. The conversion must still be running after the wait below, or there
 * is no abort to time.
 */
const converting = convert(
  { name: 'sphere.glb', bytes: sphereOf(1_000_000) },
  '3mf',
  controller.signal,
).catch(() => performance.now());
await wait(1000);
const start = performance.now();
controller.abort();
console.log(`an abort: ${(Number(await converting) - start).toFixed()} ms`);

async function convert(file: NamedFile, to: string, aborts = signal): Promise<NamedFile> {
  const steps = to === 'glb' ? { postProcess } : {};
  const { files } = await desktopAssimpBackend.convert([file], { to, signal: aborts, ...steps });
  return files[0]!;
}

async function measured<Result>(title: string, work: () => Promise<Result>): Promise<Result> {
  // The function exists only if Node runs with --expose-gc. Without it, leftovers of earlier runs
  // may blur the starting level.
  globalThis.gc?.();
  const before = process.memoryUsage.rss();
  let peak = before;
  // The resident size covers the whole process with its threads. Samples are taken only while this
  // thread is free, so short peaks can be missed.
  const sampling = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 5);
  const start = performance.now();
  const result = await work();
  const time = performance.now() - start;
  clearInterval(sampling);
  const memory = Math.round((peak - before) / 1024 ** 2);
  console.log(`  ${title.padEnd(9)} ${time.toFixed().padStart(5)} ms, ${memory} MB`);
  return result;
}

/** 50 mm wide. */
function sphereOf(triangles: number): Uint8Array {
  // A grid of n by n cells has 2n² triangles, so the count is met roughly: 10,000 gives n = 71 and
  // 10,082 triangles.
  const rings = Math.round(Math.sqrt(triangles / 2));
  // Each row has one vertex more than it has cells, because the seam is stored twice. For n = 71
  // that makes 72² = 5,184 vertices.
  const positions = new Float32Array((rings + 1) ** 2 * 3);
  const indices = new Uint32Array(rings ** 2 * 6);
  for (let ring = 0, at = 0; ring <= rings; ring += 1) {
    for (let step = 0; step <= rings; step += 1, at += 3) {
      const down = (ring / rings) * Math.PI;
      // The remainder takes the last step back to angle 0, so both sides of the seam have
      // identical coordinates and can be joined. The sine of 2π would be slightly off zero.
      const around = ((step % rings) / rings) * 2 * Math.PI;
      // glTF measures in metres, so a radius of 0.025 makes 50 mm. At the poles the width shrinks
      // to nothing, and one triangle of each cell there has practically no area.
      const width = 0.025 * Math.sin(down);
      positions.set(
        [width * Math.cos(around), 0.025 * Math.cos(down), -width * Math.sin(around)],
        at,
      );
    }
  }
  for (let ring = 0, at = 0; ring < rings; ring += 1) {
    for (let step = 0; step < rings; step += 1, at += 6) {
      const a = ring * (rings + 1) + step;
      const b = a + rings + 1;
      // b lies one row below a. For n = 71 the first cell gives 0, 72, 73 and 0, 73, 1,
      // counter-clockwise from outside, which glTF takes as the front.
      indices.set([a, b, b + 1, a, b + 1, a + 1], at);
    }
  }
  const material = createSurfaceMaterial({ isClosed: true });
  return writeGlb({
    nodes: [{ name: 'Sphere', primitives: [{ mode: TRIANGLES, positions, indices, material }] }],
  });
}
