// Aims: a Boolean of two meshes of 50,000 triangles takes at most 1.3 times as long as the library alone, and 70,000
// triangles are thinned to 7,000 in 0.1 s.
import { fastestOf } from '@zorlen/core/testing';
import { createKernelModule, type KernelCalls } from '../index.ts';
import { startManifold } from './manifold.ts';

const { Manifold, Mesh } = await startManifold();
const kernel = (await createKernelModule()) as unknown as KernelCalls;

/** A ball of eight times the square of `steps`, with points that have no single precision. */
function ball(steps: number, x: number) {
  const { vertProperties, triVerts } = Manifold.sphere(10, 4 * steps).getMesh();
  const points = Float64Array.from(vertProperties, (at, axis) => at * 1.1 + (axis % 3 ? 0 : x));
  return { points, triangles: triVerts };
}
const [a, b] = [ball(79, 0.1), ball(79, 5.3)];
const big = ball(94, 0);

function fuseByLibrary(): void {
  const [one, other] = [a, b].map(({ points, triangles }) =>
    Manifold.ofMesh(
      new Mesh({ numProp: 3, vertProperties: Float32Array.from(points), triVerts: triangles }),
    ),
  );
  const both = one!.add(other!);
  both.getMesh();
  for (const made of [one, other, both]) made!.delete();
}

function fuse(): void {
  const polys = [a, b].map(({ points, triangles }) =>
    kernel.poly_from_triangles(points, triangles),
  );
  polys.push(kernel.poly_boolean(polys[0]!, polys[1]!, 0));
  for (const poly of polys) kernel.delete_polybrep(poly);
}

const thin = () => kernel.decimate_triangles(big.points, big.triangles, 0.9, 30);

const times = await fastestOf(fuseByLibrary, fuse, thin);
const [byLibrary, exact, thinned] = times.map((time) => `${time.toFixed(0)} ms`);
console.log(`Two meshes of ${a.triangles.length / 3} triangles fused: ${exact}`);
console.log(`the same by the library alone: ${byLibrary}`);
console.log(`${big.triangles.length / 3} triangles thinned to a tenth: ${thinned}`);
