import type { Document } from '@gltf-transform/core';
import type { NamedFile } from '../backend/contract.ts';

export interface WriteRequest {
  readonly document: Document;
  /** What the files are called, without an extension. */
  readonly name: string;
  /** The format's own settings, as they were described to the caller. */
  readonly options: Readonly<Record<string, unknown>>;
}

/** Writes one format. The first file is the model. */
export type ModelWriter = (request: WriteRequest) => readonly NamedFile[];
