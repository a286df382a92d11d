import { checkSize, told } from './arguments.ts';
import { Body } from './body.ts';
import { GranulithError, invalid } from './error.ts';
import { MeshBuffer, type WriteMesh } from './mesh-buffer.ts';
import { type Layout, layOut } from './surface-blocks.ts';
import { meshLayers, type MeshingFigures } from './surface-nets.ts';

export interface MeshingOptions {
  readonly voxelSize: number;
  /**
   * How far, in voxels, the surface may move where its triangles are made larger: from 0, which leaves them as small as
   * the voxels, to below 1.
   */
  readonly adaptivity?: number | undefined;
}

/** The most that a mesh has needed so far. Engines give memory back late, if at all. */
export interface RuntimeMemory {
  /** Memory in the thread that asked for the mesh. */
  readonly heapBytes: number;
  /** Memory in the runtime's own threads. */
  readonly farBytes: number;
  readonly totalBytes: number;
}

/** What both runtimes offer. */
export interface VoxelMesher {
  readonly memory: RuntimeMemory;
  mesh(
    body: Body,
    options: MeshingOptions,
    write: WriteMesh,
    signal?: AbortSignal,
  ): MeshingFigures | Promise<MeshingFigures>;
  dispose(): void | Promise<void>;
}

/** Meshes bodies in the thread that calls it. The same body and options give the same bytes, always and everywhere. */
export class VoxelRuntime implements VoxelMesher {
  #mesh: MeshBuffer | undefined = new MeshBuffer();
  #heapBytes = 0;

  get memory(): RuntimeMemory {
    return { heapBytes: this.#heapBytes, farBytes: 0, totalBytes: this.#heapBytes };
  }

  /** Writes nothing for a body without a surface, or one so small that it slips between the samples. */
  mesh(body: Body, options: MeshingOptions, write: WriteMesh): MeshingFigures {
    const mesh = this.#mesh;
    if (!mesh) throw disposed();
    const { layout, adaptivity } = prepareMeshing(body, options);
    mesh.begin(write);
    try {
      const layers = { from: 0, to: layout.counts[2] };
      const { activeVoxels, memoryBytes } = meshLayers(layout, layers, mesh, adaptivity);
      this.#heapBytes = Math.max(this.#heapBytes, memoryBytes);
      return { activeVoxels, memoryBytes };
    } finally {
      mesh.begin(() => {}); // `write` may hold the whole mesh
    }
  }

  dispose(): void {
    this.#mesh = undefined;
    this.#heapBytes = 0;
  }
}

export function prepareMeshing(
  body: Body,
  { voxelSize, adaptivity = 0 }: MeshingOptions,
): { readonly layout: Layout; readonly adaptivity: number } {
  if (!(body instanceof Body)) throw invalid(`Only bodies have a mesh; received ${told(body)}.`);
  checkSize('voxelSize', voxelSize);
  if (!(adaptivity >= 0 && adaptivity < 1)) {
    throw invalid(`adaptivity must be from 0 to below 1; received ${told(adaptivity)}.`);
  }
  return { layout: layOut(body, voxelSize), adaptivity };
}

export function disposed(): GranulithError {
  return new GranulithError('GRANU_DISPOSED', 'The voxel runtime was disposed.');
}
