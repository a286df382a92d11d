/*
 * Mends a mesh with the kernel's repair and carries its corner normals over to the result. Both
 * public methods get one record from `_repair`: triangles, the source of each, and points to add.
 * `fillHoles` takes just the triangles without a source from it, `repaired` takes them all, and
 * `_repairedMesh` builds the new mesh.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { Mesh, _flatNormals } from './mesh.ts';

type RepairRecord = ReturnType<typeof ext.repair_triangles>;

declare module './mesh.ts' {
  interface Mesh {
    /** The mesh with triangles in its holes. Its own stay as they are. */
    fillHoles(): Mesh;
    /** The mesh with its points joined, its triangles turned outward and its holes closed. */
    repaired(): Mesh;
    _repair(isComplete: boolean): RepairRecord;
    _repairedMesh(record: RepairRecord, triangles: Uint32Array, keepAll: boolean): Mesh;
  }
}

attachMethods(Mesh, {
  fillHoles() {
    const record = this._repair(false);
    // `at` counts corners but `sources` has one entry per triangle: corners 6, 7 and 8 all ask for
    // source 2. A negative source marks a triangle that the repair added.
    const isNew = (at: number) => record.sources[Math.floor(at / 3)]! < 0;
    const filling = record.triangles.filter((_, at) => isNew(at));
    return this._repairedMesh(record, Uint32Array.from([...this.triangles, ...filling]), true);
  },

  repaired() {
    const record = this._repair(true);
    return this._repairedMesh(record, record.triangles, false);
  },

  _repair(isComplete) {
    return kernelCall(
      'repair',
      () => ext.repair_triangles(this.vertices, this.triangles, isComplete),
      isComplete ? null : 'mesh.repaired() joins points that lie a little apart',
    );
  },

  _repairedMesh(record, triangles, keepAll) {
    const vertices = new Float64Array(this.vertices.length + record.new_vertices.length);
    // New points go behind the mesh's own, so indices into the old points still hold.
    vertices.set(this.vertices);
    vertices.set(record.new_vertices, this.vertices.length);
    // Must run parallel to `triangles`: with `keepAll` each old triangle is its own source, and
    // the added ones follow.
    const sources = keepAll
      ? [...Array(this.length).keys(), ...record.sources.filter((source) => source < 0)]
      : record.sources;
    const normals = this.normals && normalsOfRepair(this, vertices, triangles, sources);
    return keepAll
      ? new Mesh(vertices, triangles, normals)
      : new Mesh(...withoutUnused(vertices, triangles), normals);
  },
});

/** New triangles are flat. Triangles that were turned round take their normals along, the other way. */
function normalsOfRepair(
  mesh: Mesh,
  vertices: Float64Array,
  triangles: Uint32Array,
  sources: ArrayLike<number>,
): Float32Array {
  const before = mesh.triangleNormals;
  const after = _flatNormals(vertices, triangles);
  const normals = new Float32Array(3 * triangles.length);
  for (let triangle = 0; triangle < triangles.length / 3; triangle += 1) {
    const source = sources[triangle]!;
    const flat = after.subarray(3 * triangle, 3 * triangle + 3);
    if (source < 0) {
      for (const corner of [0, 1, 2]) normals.set(flat, 9 * triangle + 3 * corner);
      continue;
    }
    const own = mesh.normals!.subarray(9 * source, 9 * source + 9);
    // Below 0 the triangle now faces the other way; exactly 0 counts as not turned.
    const product = flat.reduce((sum, part, axis) => sum + part * before[3 * source + axis]!, 0);
    if (product >= 0) {
      normals.set(own, 9 * triangle);
      continue;
    }
    // Turning a, b, c into a, c, b swaps the last two corners, so their normals swap too.
    for (const [corner, from] of [0, 2, 1].entries()) {
      const turned = own.subarray(3 * from, 3 * from + 3).map((part) => -part);
      normals.set(turned, 9 * triangle + 3 * corner);
    }
  }
  return normals;
}

function withoutUnused(
  vertices: Float64Array,
  triangles: Uint32Array,
): [vertices: Float64Array, triangles: Uint32Array] {
  const used = new Uint8Array(vertices.length / 3);
  for (const point of triangles) used[point] = 1;
  let count = 0;
  // Counts the used points before each one: used 1, 0, 1 gives 0, 1, 1. The unused point's number
  // is never read.
  const numbers = Uint32Array.from(used, (isUsed) => (count += isUsed) - isUsed);
  const kept = vertices.filter((_, at) => used[Math.floor(at / 3)] === 1);
  return [kept, triangles.map((point) => numbers[point]!)];
}
