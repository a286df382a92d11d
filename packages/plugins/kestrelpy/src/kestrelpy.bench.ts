// Aims: a bundle of 100 MB becomes a GLB in under a second where its material doesn't ask whether the shape is closed.
import { sphereOf } from '@zorlen/gltf/testing';
import { makeBundle } from './fixtures/bundle.ts';
import { readKestrelpyMeshBundle } from './mesh-bundle.ts';
import { convertKestrelpyGeometriesToGltf } from './scene.ts';

const { positions, indices } = sphereOf(4_160_000);
for (const [looks, appearance] of [
  ['with a material', { material: { doubleSided: true } }],
  ['in a colour', { color: '#ff0000' }],
] as const) {
  const bundle = makeBundle([{ ...appearance, vertices: positions, triangles: indices }]);
  const times = Array.from({ length: 5 }, () => {
    const start = performance.now();
    convertKestrelpyGeometriesToGltf({
      ...readKestrelpyMeshBundle(bundle),
      onIssues: () => undefined,
    });
    return performance.now() - start;
  });
  const fastest = Math.min(...times).toFixed(0);
  console.log(`bundle of ${Math.round(bundle.length / 1e6)} MB ${looks}: ${fastest} ms`);
}
