import { writeGlb } from '@zorlen/gltf';
import {
  ImportLoader,
  type ImportedFile,
  type ImportLoaderOptions,
} from '@zorlen/gltf/import-files';
import type { BrepFormat } from '../formats.ts';
import { createBrepScene, type BrepSceneOptions } from './brep-scene.ts';
import { isWholeWithoutFaces } from './empty-files.ts';
import { withLooksOf } from './iges-looks.ts';
import { loadOcctBackend, type MeshSettings, type ReadModel } from './load-occt-backend.ts';
import { readStep } from './read-step.ts';

export interface BrepLoaderOptions extends ImportLoaderOptions {
  readonly format: BrepFormat;
  readonly mesh: MeshSettings;
  readonly scene: BrepSceneOptions;
  readonly compiledImporter?: WebAssembly.Module | undefined;
  /** What `solids` of the loader was after the same IGES file was read before. */
  readonly solids?: Uint8Array | undefined;
}

const readers = {
  step: readStep,
  iges: (backend, bytes, settings) => backend.ReadIgesFile(bytes, settings),
  brep: (backend, bytes, settings) => backend.ReadBrepFile(bytes, settings),
} satisfies Record<BrepFormat, typeof readStep>;

/** The mesher gives up on some faces, and doesn't tell. */
export interface MeshedFaces {
  readonly count: number;
  /** Those without triangles. */
  readonly missing: number;
}

const NOTHING: ReadModel = {
  success: true,
  root: { name: '', meshes: [], children: [] },
  meshes: [],
};

/** Meshes the exact shapes of a file. */
export class BrepLoader extends ImportLoader<ReadModel, BrepLoaderOptions> {
  /** The solids of an IGES file, as a BREP file. */
  solids: Uint8Array | undefined;

  faces: MeshedFaces = { count: 0, missing: 0 };

  protected override async parse(
    files: readonly ImportedFile[],
    { format, mesh, compiledImporter, solids }: BrepLoaderOptions,
  ): Promise<ReadModel> {
    const { bytes } = this.findPrimaryFile(files);
    const backend = await loadOcctBackend(compiledImporter);
    const model = readers[format](backend, bytes, mesh);
    if (!model.success) {
      if (format === 'step' && isWholeWithoutFaces(bytes)) return NOTHING;
      throw new Error(`The file is damaged, or no ${format.toUpperCase()} file.`);
    }
    if (format !== 'iges' || model.meshes.length === 0) return model;
    // Faces that were read one by one are meshed one by one, with gaps between them.
    this.solids = solids ?? (await joinFaces(bytes));
    const whole = backend.ReadBrepFile(this.solids, mesh);
    return whole.success ? withLooksOf(whole, model) : model;
  }

  protected override mapToGlb(model: ReadModel, { scene }: BrepLoaderOptions): Uint8Array {
    const faces = model.meshes.flatMap((mesh) => mesh.brep_faces);
    const missing = faces.filter(({ first, last }) => last < first).length;
    this.faces = { count: faces.length, missing };
    return writeGlb(createBrepScene(model, scene));
  }
}

async function joinFaces(iges: Uint8Array): Promise<Uint8Array> {
  const { convertIgesToBrep } = await import('@zorlen/opencascade');
  return new TextEncoder().encode(await convertIgesToBrep(iges));
}
