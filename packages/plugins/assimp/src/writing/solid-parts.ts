import type { Document } from '@gltf-transform/core';
import { isFlatMesh } from '@zorlen/gltf';
import { findLines, findParts, partsOf, type CoordinateSystem, type Part } from './parts.ts';

/** Programs that print would take the file and find nothing in it. */
export class FlatModelError extends Error {
  constructor() {
    super('This model is flat. Export it as SVG or DXF, or give it a thickness.');
  }
}

/** The parts of a model for a format that is there for printing. */
export function solidPartsOf(document: Document, coordinateSystem?: CoordinateSystem): Part[] {
  const parts = findParts(document, coordinateSystem);
  const surfaces = parts.flatMap((part) => part.surfaces);
  const shapes = (surfaces.length > 0 ? surfaces : findLines(document)).map(
    ({ positions }) => positions,
  );
  if (shapes.length > 0 && isFlatMesh(shapes)) throw new FlatModelError();
  return parts.length > 0 ? parts : partsOf(document);
}
