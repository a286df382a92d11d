import type { NamedFile, ResolveFile } from '../backend/contract.ts';

/** Reads one format. */
export type ModelReader = (file: NamedFile, resolve: ResolveFile) => ReadModel | Promise<ReadModel>;

/** A model before it is written. */
export interface ReadModel {
  /** Lets triangles share the corners in which nothing tells them apart. */
  joinVertices(): void;
  /** Makes all of it so many times larger. */
  scale(factor: number): void;
  /** Writes a GLB with Y up and in metres, with all that it needs. */
  toGlb(): Uint8Array<ArrayBuffer> | Promise<Uint8Array<ArrayBuffer>>;
}
