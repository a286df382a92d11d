import type { NamedFile, ResolveFile } from '../backend/contract.ts';

/** Reads one format. */
export type ModelReader = (
  file: NamedFile,
  resolve: ResolveFile,
  settings: ReadingSettings,
) => ReadModel | Promise<ReadModel>;

export interface ReadingSettings {
  /** The id of the one plate of a print project that is wanted. */
  readonly plate?: string | undefined;
}

/** A model before it is written. */
export interface ReadModel {
  /** Sentences on what a person should know of the file. */
  readonly warnings?: readonly string[];
  /** Lets triangles share the corners in which nothing tells them apart. */
  joinVertices(): void;
  /** Makes all of it so many times larger. */
  scale(factor: number): void;
  /** Writes a GLB with Y up and in metres, with all that it needs. */
  toGlb(): Uint8Array<ArrayBuffer> | Promise<Uint8Array<ArrayBuffer>>;
}
