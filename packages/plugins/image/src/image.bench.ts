// Aims: a photo of 3000 × 2000 pixels becomes a JPEG of 1000 in under 300 ms, and a million triangles a picture of
// 1024 × 1024 in under 500 ms. What is used for the first time has to be loaded.
import { fastestOf } from '@zorlen/core/testing';
import {
  createLineMaterial,
  createSurfaceMaterial,
  LINES,
  TRIANGLES,
  writeGlb,
} from '@zorlen/gltf';
import { drawingImageOptionsSchema, renderImageOptionsSchema } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { transcodeSvg } from './drawing/transcode-svg.ts';
import { createRasterCodecs } from './raster/codecs.ts';
import { encodeRasterImage } from './raster/encode-image.ts';
import { transcodeGlb } from './scene/transcode-glb.ts';

/**
 * The same codecs serve the whole run, so the cost of loading them falls on the first JPEG and not
 * on the later timings.
 */
const codecs = createRasterCodecs();
const services = {
  logger: { log: () => undefined } as never,
  signal: new AbortController().signal,
};

const [width, height] = [3000, 2000];
/**
 * Filled with 255, so the alpha and the blue, which the loop leaves alone, are at their highest.
 */
const samples = new Uint8ClampedArray(width * height * 4).fill(255);
for (let index = 0; index < samples.length; index += 4) {
  // Four bytes make a pixel: index 12004 is pixel 3001, which is x = 1 and y = 1.
  const [x, y] = [(index / 4) % width, Math.floor(index / 4 / width)];
  // Waves with a fine pattern on top give the encoder both smooth areas and detail. Red stays
  // between 28 and 244 and green between 28 and 250, so nothing is clamped.
  samples[index] = 128 + 100 * Math.sin(x / 50) + ((x * y) % 17);
  samples[index + 1] = 128 + 100 * Math.cos(y / 70) + ((x ^ y) % 23);
}
const first = { data: samples, width, height };
/**
 * The JPEG is kept, as it is the source that convert decodes.
 */
const photo = await timed('the first JPEG, with the codecs', () => codecs.encodeJpeg(first, 90));

const svg = new TextEncoder().encode(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100"><circle cx="50" cy="50" r="40"/></svg>',
);
const draw = async () =>
  expectFiles(
    await transcodeSvg(
      {
        from: 'svg',
        to: 'png',
        files: [createExportFile('svg', 'a.svg', svg)],
        options: drawingImageOptionsSchema.parse({}),
      },
      services,
      codecs,
    ),
  );
// Runs before the repeated timings, so loading the rasteriser is reported apart from them.
await timed('the first drawing, with the rasteriser', draw);

const convert = async () => {
  const image = await codecs.decode(photo, width * height);
  return encodeRasterImage(codecs, image, { to: 'jpeg', options: { maxEdge: 1000 } });
};
/**
 * Built once and outside render, so making the sphere isn't timed.
 */
const glb = createExportFile('glb', 'a.glb', sphereOf(1_000_000));
const render = async (options: object) =>
  expectFiles(
    await transcodeGlb(
      {
        from: 'glb',
        to: 'png',
        files: [glb],
        options: renderImageOptionsSchema.parse(options) as never,
      },
      services,
      codecs,
    ),
  );
/**
 * The times are read in the order of these functions. The last one cuts the sphere through its
 * centre with a level plane.
 */
const [photoTime, drawingTime, modelTime, cutTime] = await fastestOf(
  convert,
  draw,
  () => render({}),
  () => render({ sections: { planes: [{ point: [0, 0, 0], normal: [0, 1, 0] }] } }),
);
console.log(`a photo of 3000 × 2000 to a JPEG of 1000: ${photoTime!.toFixed()} ms`);
console.log(`a small drawing: ${drawingTime!.toFixed()} ms`);
console.log(
  `a million triangles at 1024 × 1024: ${modelTime!.toFixed()} ms, cut open ${cutTime!.toFixed()} ms`,
);
console.log(`memory after all of it: ${megabytes()} MB`);
await codecs.dispose();

async function timed<Result>(title: string, run: () => Promise<Result>): Promise<Result> {
  // Memory is read before and after for the process as a whole, so the difference can also be
  // negative.
  const [start, before] = [performance.now(), megabytes()];
  const result = await run();
  const time = performance.now() - start;
  console.log(`${title}: ${time.toFixed()} ms, ${megabytes() - before} MB more`);
  return result;
}

function megabytes(): number {
  return Math.round(process.memoryUsage().rss / 1024 ** 2);
}

function expectFiles(result: { readonly success: boolean }): void {
  // Without this, a conversion that failed early would count as a fast one.
  if (!result.success) throw new Error(JSON.stringify(result));
}

/** A sphere with its equator as an edge. */
function sphereOf(triangles: number): Uint8Array<ArrayBuffer> {
  // The sphere is a grid of steps × steps squares with two triangles to a square. A million
  // triangles give 707 steps and so 999,698 triangles.
  const steps = Math.round(Math.sqrt(triangles / 2));
  const positions = new Float32Array((steps + 1) * steps * 3);
  const indices = new Uint32Array(steps * steps * 6);
  for (let ring = 0; ring <= steps; ring += 1) {
    for (let step = 0; step < steps; step += 1) {
      const [tilt, turn] = [(Math.PI * ring) / steps, (2 * Math.PI * step) / steps];
      // Math.sin(Math.PI) isn't exactly 0, so the radius of the last ring is set by hand to let it
      // close in one point.
      const radius = ring === steps ? 0 : Math.sin(tilt);
      const vertex = ring * steps + step;
      positions.set(
        [radius * Math.cos(turn), Math.cos(tilt), -radius * Math.sin(turn)],
        vertex * 3,
      );
      // The last ring has vertices but no squares, as there is no ring below it.
      if (ring === steps) continue;
      // The remainder leads the last step back to the first, which closes the ring without doubled
      // vertices.
      const next = ring * steps + ((step + 1) % steps);
      indices.set([vertex, vertex + steps, next, next, vertex + steps, next + steps], vertex * 6);
    }
  }
  // Takes the middle ring, number 353 of 707 steps. The slice copies, so the lines have an array
  // of their own. They use two points to a segment, and the odd point left over is dropped below.
  const equator = positions.slice(Math.floor(steps / 2) * steps * 3).subarray(0, steps * 3);
  // The sphere has radius 1 around the origin, so a point's position is also its normal and one
  // array serves for both.
  return writeGlb({
    nodes: [
      {
        name: 'Sphere',
        primitives: [
          {
            mode: TRIANGLES,
            positions,
            normals: positions,
            indices,
            material: createSurfaceMaterial({ isClosed: true }),
          },
          {
            mode: LINES,
            positions: equator.subarray(0, Math.floor(steps / 2) * 6),
            material: createLineMaterial(),
          },
        ],
      },
    ],
  });
}
