// Aim: 100 claims about 100,000 triangles in under 5 s.
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { TRIANGLES, writeGlb } from '@zorlen/gltf';
import { createBundlerModuleVm } from '@zorlen/module-vm';
import { startManifold } from './evidence/manifold.ts';
import { createNativeMetrovaRunner } from './runner/native-runner.ts';

/**
 * Manifold has to be started before ball() can call it, so the module waits here.
 */
const { Manifold } = await startManifold();

/** A ball of 100,000 triangles. */
function ball(): Uint8Array {
  // Manifold rounds 447 up to 448 segments, a multiple of four, and refines an octahedron: 8 ×
  // (448 / 4)² = 100,352 triangles. The radius is in metres, as a GLB has it, so 0.01 gives the 20
  // mm across that the claims expect.
  const { vertProperties, triVerts } = Manifold.sphere(0.01, 447).getMesh();
  const primitive = { mode: TRIANGLES, positions: vertProperties, indices: triVerts, material: {} };
  return writeGlb({ nodes: [{ name: 'ball', primitives: [primitive as never] }] });
}

/**
 * Ten claims in ten rounds make the hundred. The numbers are those of a true sphere of radius 10
 * mm: 4188.79 mm³ and 1256.64 mm².
 */
const claims = [
  'toHaveSize({ x: 20, y: 20, z: 20 })',
  'toHaveVolume({ value: 4188 })',
  'toHaveBodies({ count: 1 })',
  'toBeClosed()',
  'toHaveDistance({ to: ball, atMost: 0 })',
  'toHaveMaterial({ at: [[0, 0, 0]], notAt: [[0, 0, 11]] })',
  'toHaveCentreOfMass({ at: [0, 0, 0] })',
  'toHaveArea({ value: 1256 })',
  'toHaveBounds({ min: [-10, -10, -10] })',
  'toBeSymmetric({ normal: "x", tolerance: 0.1 })',
];
const files = new MemoryFileSystem();
await files.writeFile(
  'ball.metrova.ts',
  `import { expectGeo, loadModel, test } from 'metrova';
  for (let round = 0; round < 10; round += 1) test('round ' + round, async () => {
    const ball = await loadModel({ file: 'ball' });
    ${claims.map((claim) => `expectGeo(ball).${claim};`).join('\n')}
  });`,
);
/**
 * The mesh is made before the clock starts, so its cost stays out of the measured time.
 */
const bytes = ball();

const start = performance.now();
const runner = createNativeMetrovaRunner({
  vm: createBundlerModuleVm({ filesystem: adaptInlineFileSystem(files) }),
  carried: new Map(),
  exporter: {
    id: 'ball',
    extensions: [],
    capabilities: { formats: ['glb'], parameters: false, region: false, inlineSources: false },
    export: async () => ({ success: true, bytes, accuracy: 0.01 }),
    revision: async () => undefined,
    close: async () => undefined,
  },
});
const { files: results } = await runner.run({ files: ['ball.metrova.ts'] });
const judged = results.flatMap(({ result }) => result.tests.flatMap((test) => test.assertions));
console.log(`${judged.length} claims: ${Math.round(performance.now() - start)} ms`);
// The first ten assertions belong to round 0, before the later rounds load the same file again.
for (const { kind, durationMs, report } of judged.slice(0, 10)) {
  console.log(`  ${kind}, the first time: ${durationMs} ms, ${report!.status}`);
}
await runner.close();
