// Aim: a model, its scene and its GLB take at most 1.5 times what the bare library takes for them, and 50 rebuilds
// leave at most 50 MB more behind than 5. The detail is the library's own, so nothing runs a second time.
import { WebIO } from '@gltf-transform/core';
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import type { ManifoldHandle } from './handle.ts';
import { manifold } from './index.ts';
import { loadLibrary } from './library.ts';

type Scene = typeof import('manifold-3d/manifoldCAD');

const kernel = await startKernel<ManifoldHandle>(manifold(), {
  'plate.manifold.js': `
    const scene = require('manifold-3d/manifoldCAD');
    ${plate}
    exports.main = () => plate(scene);`,
});
const build = async () => {
  const handle = await kernel.evaluate('plate.manifold.js');
  return kernel.render(handle);
};
const library = await loadLibrary();
const runBare = async () => {
  const document = await library.sceneBuilder.manifoldToGLTFDoc(plate(library.scene));
  await library.gltfIo.setupIO(new WebIO()).writeBinary(document);
  // The library itself leaves everything behind, which would slow what comes after.
  library.collector.cleanup();
  library.objects.deleteAll();
  library.sceneBuilder.cleanup();
};

const { tessellation } = await build();
const [bare, whole] = await fastestOf(runBare, build);
console.log(
  `plate with ${tessellation!.vertices} vertices: the library alone ${bare!.toFixed(0)} ms, the kernel ${whole!.toFixed(0)} ms (${(whole! / bare!).toFixed(2)} times)`,
);

const heapAfter = async (rebuilds: number) => {
  for (let index = 0; index < rebuilds; index += 1) await build();
  globalThis.gc?.();
  return process.memoryUsage().rss / 2 ** 20;
};
const early = await heapAfter(5);
const late = await heapAfter(45);
console.log(`memory after 5 rebuilds ${early.toFixed(0)} MB, after 50 ${late.toFixed(0)} MB`);

/** 210 x 110 x 10 mm, with 200 holes whose rims are rounded. */
function plate({ CrossSection, Manifold }: Scene) {
  const rim = Array.from({ length: 9 }, (_, step) => {
    const angle = (step / 8) * (Math.PI / 2);
    return [3.5 - 0.5 * Math.sin(angle), 0.5 - 0.5 * Math.cos(angle)] as [number, number];
  });
  const profile = new CrossSection([
    [0, -1],
    [3.5, -1],
    ...rim,
    ...rim.map(([x, z]) => [x, 10 - z] as [number, number]).toReversed(),
    [3.5, 11],
    [0, 11],
  ]);
  const hole = profile.revolve(24);
  const holes = Array.from({ length: 200 }, (_, index) =>
    hole.translate([10 + 10 * (index % 20), 10 + 10 * Math.floor(index / 20), 0]),
  );
  return Manifold.difference([Manifold.cube([210, 110, 10]), ...holes]);
}
