import { doBoxesMeet, signedVolumeOf } from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import type { GeometryKernel } from '../geometry/kernel.ts';
import { createFileMesh } from '../geometry/meshes.ts';
import { settleFile } from '../geometry/settled-bodies.ts';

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
    const solids = this.#loaded.get(format)!(file);
    if (solids.length === 0) return kernel.Manifold.union([]);
    const positions = new Float32Array(solids.reduce((sum, { length }) => sum + length, 0));
    const triangles = new Uint32Array(positions.length / 3).map((_, corner) => corner);
    let start = 0;
    for (const solid of solids) {
      positions.set(solid, start);
      const own = triangles.subarray(start / 3, (start + solid.length) / 3);
      if (signedVolumeOf(positions, own) < 0) own.reverse(); // inside out, it would count as a hollow of one around it
      start += solid.length;
    }
    return settleFile(kernel, createFileMesh(kernel, { positions, triangles }), doBoxesMeet);
  }
}
