import { TRIANGLES, type GlbScenePrimitive } from '@zorlen/gltf';
import type { NamedFile } from '../backend/contract.ts';
import { placeObjects, type ObjectsTaker } from './3mf.ts';
import { isMirror, transformPoints, type Matrix } from './matrices.ts';

/** Reads the objects of a package for those who compute with them: corners of triangles, in millimetres. */
export function read3mfSolids(file: NamedFile): readonly Float32Array[] {
  return placeObjects(file, (metersPerUnit) => new SolidsTaker(metersPerUnit * 1000)).solids;
}

class SolidsTaker implements ObjectsTaker {
  readonly solids: Float32Array[] = [];
  readonly #scale: number;

  constructor(scale: number) {
    this.#scale = scale;
  }

  add(_name: string, surfaces: readonly GlbScenePrimitive[], placement?: Matrix): void {
    // An object has one surface for each material, and only all of them together are closed.
    const parts = surfaces.filter(({ mode }) => mode === TRIANGLES).map((one) => one.positions);
    if (parts.length === 0) return;
    const corners = new Float32Array(parts.reduce((length, part) => length + part.length, 0));
    let at = 0;
    for (const part of parts) {
      corners.set(part, at);
      at += part.length;
    }
    const placed = placement ? transformPoints(corners, placement) : corners;
    if (placement && isMirror(placement)) turnTrianglesOver(placed);
    this.solids.push(placed.map((value) => value * this.#scale));
  }
}

function turnTrianglesOver(corners: Float32Array): void {
  for (let at = 0; at < corners.length; at += 9) {
    const second = corners.slice(at + 3, at + 6);
    corners.copyWithin(at + 3, at + 6, at + 9);
    corners.set(second, at + 6);
  }
}
