// Aims: a million triangles in under a second each, growing in proportion, also on whole coordinates;
// two million triangles written in under 150 ms with one copy of their data.
import { isClosedTriangleMesh } from './closed-mesh.ts';
import { CUBE_INDICES, CUBE_POSITIONS } from './fixtures/cube.ts';
import { detectEdges } from './feature-edges.ts';
import { sphereOf, type PlainMesh } from './testing/sphere.ts';
import { writeGlb } from './write-glb.ts';

for (const [shape, make] of [
  ['sphere', sphereOf],
  ['voxel grid on whole coordinates', voxelGridOf],
] as const) {
  console.log(shape);
  // These counts are targets; the printed count comes from the indices that were really made.
  for (const triangles of [60_000, 250_000, 1_000_000]) {
    const { positions, indices } = make(triangles);
    const closed = fastestOf(() => isClosedTriangleMesh([{ positions, indices }]));
    const edges = fastestOf(() => detectEdges(positions, indices).positions.length / 6);
    console.log(
      `  ${(indices.length / 3).toLocaleString('en')} triangles:` +
        ` closed ${closed.result} in ${closed.time}, ${edges.result} edges in ${edges.time}`,
    );
  }
}

const { positions, indices } = sphereOf(2_000_000);
const scene = {
  nodes: [
    {
      name: 'sphere',
      primitives: [{ mode: 4, positions, normals: positions.slice(), indices, material: {} }],
    },
  ],
} as const;
/**
 * Returning just the length lets each written file be freed between rounds.
 */
const write = fastestOf(() => writeGlb(scene).length);
console.log(`writing ${indices.length / 3} triangles, ${write.result} bytes: ${write.time}`);

/**
 * The first run is not timed, so warming up stays out of the result. Of the five timed rounds the
 * fastest counts, as it is the one least disturbed by other work.
 */
function fastestOf<Result>(run: () => Result): { result: Result; time: string } {
  let fastest = Infinity;
  let result = run();
  for (let round = 0; round < 5; round += 1) {
    const start = performance.now();
    result = run();
    fastest = Math.min(fastest, performance.now() - start);
  }
  return { result, time: `${fastest.toFixed(0)} ms` };
}

/** Unit cubes on whole coordinates, each with a gap around it. */
function voxelGridOf(triangles: number): PlainMesh {
  // A cube has 12 triangles, so the count is rounded to a full grid: 60,000 asks for 5,000 cubes,
  // which gives a side of 17, 4,913 cubes and 58,956 triangles.
  const side = Math.round(Math.cbrt(triangles / 12));
  const positions = new Float32Array(side ** 3 * 24);
  const indices = new Uint32Array(side ** 3 * 36);
  for (let cube = 0; cube < side ** 3; cube += 1) {
    // Counts along x first, then y, then z: with a side of 17, cube 20 stands at 3, 1, 0. Doubling
    // the place below moves it by 6, 2, 0 and leaves the gap.
    const place = [cube % side, Math.floor(cube / side) % side, Math.floor(cube / side ** 2)];
    const vertices = CUBE_POSITIONS.map((value, index) => value + 2 * place[index % 3]!);
    positions.set(vertices, cube * 24);
    // Each cube brings 8 vertices of its own, so its indices start at 8 times its number, 160 for
    // cube 20.
    indices.set(
      CUBE_INDICES.map((vertex) => vertex + cube * 8),
      cube * 36,
    );
  }
  return { positions, indices };
}
