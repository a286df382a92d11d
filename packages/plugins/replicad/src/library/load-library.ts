import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { shareMovedGeometry } from './rigid-moves.ts';

/** The library that models are written with. */
export type ReplicadLibrary = typeof import('replicad');

/** Loads the library and lets it work on this instance, until it is given another one. */
export async function loadReplicadLibrary(oc: OpenCascadeInstance): Promise<ReplicadLibrary> {
  const library = await import('replicad');
  library.setOC(oc);
  shareMovedGeometry(library);
  return library;
}
