import type { Document } from '@gltf-transform/core';
import { isFlatMesh } from '@zorlen/gltf';
import { partsOf, type CoordinateSystem, type Part } from './parts.ts';

/** Programs that print would take the file and find nothing in it. */
export class FlatModelError extends Error {
  constructor() {
    super('This model is flat. Give it a thickness.');
  }
}

/** The parts of a model for a format that is there for printing. */
export function solidPartsOf(document: Document, coordinateSystem?: CoordinateSystem): Part[] {
  const parts = partsOf(document, coordinateSystem);
  const surfaces = parts.flatMap((part) => part.surfaces);
  if (isFlatMesh(surfaces.map(({ positions }) => positions))) throw new FlatModelError();
  return parts;
}
