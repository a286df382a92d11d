import { writeGlb } from '@zorlen/gltf';
import {
  ImportLoader,
  type ImportedFile,
  type ImportLoaderOptions,
} from '@zorlen/gltf/import-files';
import type { BrepFormat } from '../formats.ts';
import { createBrepScene, type BrepSceneOptions } from './brep-scene.ts';
import {
  loadOcctBackend,
  type MeshSettings,
  type OcctBackend,
  type OcctModel,
} from './load-occt-backend.ts';

export interface BrepLoaderOptions extends ImportLoaderOptions {
  readonly format: BrepFormat;
  readonly mesh: MeshSettings;
  readonly scene: BrepSceneOptions;
  readonly compiledImporter?: WebAssembly.Module | undefined;
}

const readers = {
  step: 'ReadStepFile',
  iges: 'ReadIgesFile',
  brep: 'ReadBrepFile',
} as const satisfies Record<BrepFormat, keyof OcctBackend>;

type ReadModel = Extract<OcctModel, { success: true }>;

/** Meshes the exact shapes of a file. */
export class BrepLoader extends ImportLoader<ReadModel, BrepLoaderOptions> {
  protected override async parse(
    files: readonly ImportedFile[],
    { format, mesh, compiledImporter }: BrepLoaderOptions,
  ): Promise<ReadModel> {
    const { bytes } = this.findPrimaryFile(files);
    const backend = await loadOcctBackend(compiledImporter);
    const model = backend[readers[format]](bytes, mesh);
    if (model.success) return model;
    throw new Error(`The file is damaged, or no ${format.toUpperCase()} file.`);
  }

  protected override mapToGlb(model: ReadModel, { scene }: BrepLoaderOptions): Uint8Array {
    return writeGlb(createBrepScene(model, scene));
  }
}
