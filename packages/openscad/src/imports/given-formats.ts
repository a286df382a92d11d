import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, TriangleMesh } from '../geometry/kernel.ts';
import { createFileMesh, OpenMeshError } from '../geometry/meshes.ts';

/** Gives each solid of a file by the corners of its triangles, in millimetres. */
export type SolidsReader = (file: {
  readonly name: string;
  readonly bytes: Uint8Array;
}) => readonly Float32Array[];

/** Loads readers of formats that the engine doesn't know itself, by what names of files end in. */
export type SolidsReaders = Readonly<Record<string, () => Promise<SolidsReader>>>;

/** The formats that the engine's owner brings along. */
export class GivenFormats {
  readonly #readers: SolidsReaders;
  readonly #loaded = new Map<string, SolidsReader>();

  constructor(readers: SolidsReaders) {
    this.#readers = readers;
  }

  get names(): readonly string[] {
    return Object.keys(this.#readers);
  }

  async load(format: string): Promise<void> {
    if (!this.#loaded.has(format)) this.#loaded.set(format, await this.#readers[format]!());
  }

  /** Joins what the file has. The format has to be loaded. */
  read(kernel: GeometryKernel, format: string, file: Parameters<SolidsReader>[0]): Manifold {
    const meshes = this.#loaded.get(format)!(file).map(separateTriangles);
    const solids: Manifold[] = [];
    try {
      for (const mesh of meshes) solids.push(createFileMesh(kernel, mesh));
      return kernel.Manifold.union(solids);
    } catch (error) {
      if (!(error instanceof OpenMeshError)) throw error;
      const positions = meshes.flatMap((mesh) => [...mesh.positions]);
      throw new OpenMeshError(error.message, separateTriangles(Float32Array.from(positions)));
    } finally {
      for (const solid of solids) solid.delete();
    }
  }
}

function separateTriangles(positions: Float32Array): TriangleMesh {
  return { positions, triangles: new Uint32Array(positions.length / 3).map((_, corner) => corner) };
}
