/*
 * Measures binary STL meshes in the plane of the plate and shifts them there. Both exported
 * functions walk the same corner offsets and treat X and Y as little-endian floats, while Z, the
 * normals and the header stay as they are. moveStl works on a copy, so the mesh it is given keeps
 * its coordinates.
 */
import type { PlateRect } from './plate-geometry.ts';

/**
 * An 80-byte header and a 4-byte facet count come first. The count isn't read.
 */
const FIRST_FACET = 84;
const FACET_BYTES = 50;
/** Behind the normal, three corners of three numbers each. */
const CORNERS = [12, 24, 36];

/** What a binary STL covers of the plate. */
export function stlFootprint(stl: Uint8Array): PlateRect {
  // Without a facet the infinities stay, so minX is then larger than maxX.
  const rect = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  const view = viewOf(stl);
  for (const offset of cornerOffsets(stl)) {
    const x = view.getFloat32(offset, true);
    const y = view.getFloat32(offset + 4, true);
    rect.minX = Math.min(rect.minX, x);
    rect.minY = Math.min(rect.minY, y);
    rect.maxX = Math.max(rect.maxX, x);
    rect.maxY = Math.max(rect.maxY, y);
  }
  return rect;
}

export function moveStl(stl: Uint8Array, dx: number, dy: number): Uint8Array<ArrayBuffer> {
  const moved = new Uint8Array(stl);
  const view = viewOf(moved);
  for (const offset of cornerOffsets(moved)) {
    view.setFloat32(offset, view.getFloat32(offset, true) + dx, true);
    view.setFloat32(offset + 4, view.getFloat32(offset + 4, true) + dy, true);
  }
  return moved;
}

function* cornerOffsets(stl: Uint8Array): Generator<number> {
  // The length of the data sets the end, and an incomplete last facet is left out. 134 bytes hold
  // one facet, with corners at 96, 108 and 120.
  for (let facet = FIRST_FACET; facet + FACET_BYTES <= stl.length; facet += FACET_BYTES) {
    for (const corner of CORNERS) yield facet + corner;
  }
}

function viewOf(bytes: Uint8Array): DataView {
  // The bytes may be a window on a larger buffer, so the view needs their offset and length.
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
