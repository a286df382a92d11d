import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { _formatG } from '../values/text.ts';
import { Mesh, _flatNormals } from './mesh.ts';

type RepairRecord = ReturnType<typeof ext.repair_triangles>;

declare module './mesh.ts' {
  interface Mesh {
    /** The mesh with triangles in its holes. Its own stay as they are. */
    fillHoles(): Mesh;
    /** The mesh with its points joined, its triangles turned outward and its holes closed. */
    repaired(): Mesh;
    /** The solid within a closed mesh, with a flat face for all neighbouring triangles in one plane. */
    toPart(maxFaces?: number): Part;
    _repair(isComplete: boolean): RepairRecord;
    _repairedMesh(record: RepairRecord, triangles: Uint32Array, keepAll: boolean): Mesh;
  }
}

attachMethods(Mesh, {
  fillHoles() {
    const record = this._repair(false);
    const isNew = (at: number) => record.sources[Math.floor(at / 3)]! < 0;
    const filling = record.triangles.filter((_, at) => isNew(at));
    return this._repairedMesh(record, Uint32Array.from([...this.triangles, ...filling]), true);
  },

  repaired() {
    const record = this._repair(true);
    return this._repairedMesh(record, record.triangles, false);
  },

  _repair(isComplete) {
    return kernelCall('repair', () =>
      ext.repair_triangles(this.vertices, this.triangles, isComplete),
    );
  },

  _repairedMesh(record, triangles, keepAll) {
    const vertices = new Float64Array(this.vertices.length + record.new_vertices.length);
    vertices.set(this.vertices);
    vertices.set(record.new_vertices, this.vertices.length);
    const sources = keepAll
      ? [...Array(this.length).keys(), ...record.sources.filter((source) => source < 0)]
      : record.sources;
    const normals = this.normals && normalsOfRepair(this, vertices, triangles, sources);
    return keepAll
      ? new Mesh(vertices, triangles, normals)
      : new Mesh(...withoutUnused(vertices, triangles), normals);
  },

  toPart(maxFaces = 5000) {
    if (!(Number.isInteger(maxFaces) && maxFaces >= 0)) {
      throw new RangeError('toPart: maxFaces must be a whole number, 0 for no limit');
    }
    if (this.length === 0) throw new RangeError('toPart: the mesh has no triangles');
    const openEdges = this._openEdgeCount();
    if (openEdges > 0) {
      throw new ModelingError(
        `toPart: the mesh is open (${openEdges} open edges), and a part needs a closed one; close it first: mesh.fillHoles() or mesh.repaired()`,
      );
    }
    return scope(() => {
      const { brep, faces } = kernelCall(
        'toPart',
        () => ext.brep_from_triangles(this.vertices, this.triangles, true, maxFaces),
        'is the mesh closed, without triangles through each other?',
      );
      if (brep === null) {
        const triangles = Math.max(Math.floor(maxFaces / 2), 4);
        throw new ModelingError(
          `toPart: the part would get ${faces} faces, more than maxFaces=${maxFaces}, and Booleans on it would be slow; decimate the mesh first (mesh.decimate(null, { triangles: ${triangles} })) or give a larger maxFaces`,
        );
      }
      const part = Part._wrap(brep);
      const { volume } = this;
      if (!part.isValid() || volume < 0) {
        throw new ModelingError(
          'toPart: the faceted part is not a valid solid (do triangles cross each other, or face inward?); mesh.repaired() turns them outward',
        );
      }
      if (Math.abs(part.volume - volume) <= 1e-6 * Math.abs(volume)) return part;
      throw new ModelingError(
        `toPart: the faceted part has a volume of ${_formatG(part.volume, 10)}, the mesh ${_formatG(volume, 10)}`,
      );
    });
  },
});

/** New triangles are flat. Those that were turned round take their normals along, the other way. */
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
    const product = flat.reduce((sum, part, axis) => sum + part * before[3 * source + axis]!, 0);
    if (product >= 0) {
      normals.set(own, 9 * triangle);
      continue;
    }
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
  const numbers = Uint32Array.from(used, (isUsed) => (count += isUsed) - isUsed);
  const kept = vertices.filter((_, at) => used[Math.floor(at / 3)] === 1);
  return [kept, triangles.map((point) => numbers[point]!)];
}
