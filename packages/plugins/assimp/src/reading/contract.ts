import type { NamedFile, ResolveFile } from '../backend/contract.ts';

/** Reads one format. */
export type ModelReader = (file: NamedFile, resolve: ResolveFile) => ReadModel | Promise<ReadModel>;

/** A model before it is written. */
export interface ReadModel {
  /** Gives each triangle of surfaces without normals one of its own, so that light shows the facets as they are. */
  generateNormals(): void;
  /** Y up and in metres, with all that it needs. */
  toGlb(): Uint8Array<ArrayBuffer> | Promise<Uint8Array<ArrayBuffer>>;
}
