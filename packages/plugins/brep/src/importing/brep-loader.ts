/*
 * Turns the bytes of a STEP, IGES or BREP file into a GLB. `parse` picks the reader for the format
 * and keeps the shapes it gives for a later meshing; `mapToGlb` then counts the faces and builds
 * the scene from the model.
 */
import { writeGlb } from '@zorlen/gltf';
import {
  ImportLoader,
  type ImportedFile,
  type ImportLoaderOptions,
} from '@zorlen/gltf/import-files';
import type { BrepFormat } from '../formats.ts';
import { createBrepScene, type BrepSceneOptions } from './brep-scene.ts';
import { isWholeWithoutFaces } from './empty-files.ts';
import type { FormatReader, ReadRequest, ReadShapes } from './format-reader.ts';
import type { ReadModel } from './load-occt-backend.ts';

export interface BrepLoaderOptions extends ImportLoaderOptions, ReadRequest {
  readonly format: BrepFormat;
  readonly scene: BrepSceneOptions;
}

/**
 * Imported on demand, so a file loads the reader of its own format alone.
 */
const readers: Readonly<Record<BrepFormat, () => Promise<FormatReader>>> = {
  step: async () => (await import('./read-step.ts')).readStep,
  iges: async () => (await import('./read-iges.ts')).readIges,
  brep: async () => (await import('./read-brep.ts')).readBrep,
};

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
  /** What the file was read to. */
  shapes: ReadShapes | undefined;

  /**
   * Stays at zero until `mapToGlb` has run.
   */
  faces: MeshedFaces = { count: 0, missing: 0 };

  protected override async parse(
    files: readonly ImportedFile[],
    { format, ...request }: BrepLoaderOptions,
  ): Promise<ReadModel> {
    const { bytes } = this.findPrimaryFile(files);
    const read = await readers[format]();
    const result = await read(bytes, request).catch(refuseCrash);
    if (result) {
      this.shapes = result.shapes;
      return result.model;
    }
    // Asked only once the reader gave nothing. A BREP file has no known ending to check, so it
    // goes on to the error.
    if (isWholeWithoutFaces(format, bytes)) return NOTHING;
    throw new Error(`The file is damaged, or no ${format.toUpperCase()} file.`);
  }

  protected override mapToGlb(model: ReadModel, { scene }: BrepLoaderOptions): Uint8Array {
    const faces = model.meshes.flatMap((mesh) => mesh.brep_faces);
    // Both ends are inclusive, so a face with `first` 12 and `last` 11 has no triangles.
    const missing = faces.filter(({ first, last }) => last < first).length;
    this.faces = { count: faces.length, missing };
    return writeGlb(createBrepScene(model, scene));
  }
}

/** OpenCascade crashes at some damaged files. What it throws then says nothing to a person, or has no message at all. */
function refuseCrash(error: unknown): never {
  // `RuntimeError` is the name of WebAssembly's traps. Other proper errors pass unchanged, while
  // traps and thrown values that are no `Error` get a readable message and stay as its cause.
  if (error instanceof Error && error.name !== 'RuntimeError') throw error;
  throw new Error('The file is damaged, or needs too much memory.', { cause: error });
}
