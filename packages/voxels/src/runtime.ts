import { checkSize } from './arguments.ts';
import { Body } from './body.ts';
import { GranulithError, invalid } from './error.ts';
import { MeshBuffer, type WriteMesh } from './mesh-buffer.ts';
import { meshSurface, type MeshingFigures } from './surface-nets.ts';

export interface RuntimeMemory {
  /** What the runtime holds in its own thread, also between meshes. */
  readonly heapBytes: number;
  /** The same on worker threads. */
  readonly farBytes: number;
  readonly totalBytes: number;
}

/** Meshes bodies in the thread that calls it. The same body and voxel size give the same bytes, always and everywhere. */
export class VoxelRuntime {
  #mesh: MeshBuffer | undefined = new MeshBuffer();

  get memory(): RuntimeMemory {
    const heapBytes = this.#mesh?.bytes ?? 0;
    return { heapBytes, farBytes: 0, totalBytes: heapBytes };
  }

  /** Writes nothing for a body without a surface, or one so small that it slips between the samples. */
  mesh(body: Body, { voxelSize }: { voxelSize: number }, write: WriteMesh): MeshingFigures {
    if (!this.#mesh) throw new GranulithError('GRANU_DISPOSED', 'The voxel runtime was disposed.');
    if (!(body instanceof Body)) throw invalid(`Only bodies have a mesh; received ${typeof body}.`);
    checkSize('voxelSize', voxelSize);
    const mesh = this.#mesh;
    mesh.begin(write);
    try {
      return meshSurface(body, voxelSize, mesh);
    } finally {
      mesh.begin(() => {}); // `write` may hold the whole mesh
    }
  }

  dispose(): void {
    this.#mesh = undefined;
  }
}
