/*
 * Writes a model as OBJ text, shape by shape, with a material library beside it only if some
 * surface has a material that isn't plain. One surface writer serves the whole file, because its
 * counters have to run on from surface to surface. Within a surface, the vectors come before the
 * faces that refer to them.
 */
import { formatShapeName, weld } from '@zorlen/gltf';
import { isPlain } from './colors.ts';
import type { ModelWriter } from './contract.ts';
import { withFaceMaterials } from './face-colors.ts';
import { MtlWriter } from './mtl.ts';
import {
  normalsOf,
  partsOf,
  texCoordsOf,
  type CoordinateSystem,
  type PartSurface,
} from './parts.ts';
import { formatCoordinate, TextWriter } from './text-writer.ts';

/** Shapes by their names and, where they have colours, a material library with its pictures. */
export const writeObj: ModelWriter = ({ document, name, options }) => {
  const parts = withFaceMaterials(
    partsOf(document, options['coordinateSystem'] as CoordinateSystem),
  );
  const surfaces = parts.flatMap((part) => part.surfaces);
  const library = surfaces.every(({ material }) => isPlain(material))
    ? undefined
    : new MtlWriter(name);
  const text = new TextWriter();
  text.write('# In millimetres\n');
  if (library) text.write(`mtllib ${name}.mtl\n`);
  const write = createSurfaceWriter(text);
  for (const [index, part] of parts.entries()) {
    text.write(`o ${part.name || formatShapeName(index)}\n`);
    for (const surface of part.surfaces) {
      if (library) text.write(`usemtl ${library.nameOf(surface.material)}\n`);
      write(surface);
    }
  }
  // The library is read after the loop, since the calls of nameOf there fill it.
  return [{ name: `${name}.obj`, bytes: text.toBytes() }, ...(library?.files ?? [])];
};

/** Corners name their positions, texture coordinates and normals by the places of these in the whole file. */
function createSurfaceWriter(text: TextWriter): (surface: PartSurface) => void {
  // OBJ numbers each kind of vector on its own, so there are three counters.
  const written = { v: 0, vt: 0, vn: 0 };
  /** Writes each distinct vector once, and gives the place of each. */
  const writeVectors = (keyword: 'v' | 'vt' | 'vn', vectors: Float32Array | undefined) => {
    if (!vectors) return undefined;
    const { positions: distinct, ids } = weld([vectors]);
    for (let at = 0; at < distinct.length; at += 3) {
      const [x, y, z] = [distinct[at]!, distinct[at + 1]!, distinct[at + 2]!].map(formatCoordinate);
      // Texture coordinates arrive with a third value of 0, which gives them the same stride as
      // the other vectors; it is dropped here.
      text.write(keyword === 'vt' ? `vt ${x} ${y}\n` : `${keyword} ${x} ${y} ${z}\n`);
    }
    // OBJ counts from 1. After 8 positions of earlier surfaces, first is 9, and id 0 of this
    // surface becomes 9.
    const first = written[keyword] + 1;
    written[keyword] += distinct.length / 3;
    return ids[0]!.map((id) => id + first);
  };

  return (surface) => {
    const v = writeVectors('v', surface.positions)!;
    const vt = writeVectors('vt', texCoordsOf(surface));
    const vn = writeVectors('vn', normalsOf(surface));
    const { triangles } = surface;
    const corner = (at: number): string => {
      const vertex = triangles[at]!;
      // The forms are v, v/vt, v//vn and v/vt/vn. With normals alone both slashes must stay, or
      // the normal would be read as a texture coordinate.
      if (!vn) return vt ? `${v[vertex]}/${vt[vertex]}` : `${v[vertex]}`;
      return `${v[vertex]}/${vt?.[vertex] ?? ''}/${vn[vertex]}`;
    };
    for (let at = 0; at < triangles.length; at += 3) {
      text.write(`f ${corner(at)} ${corner(at + 1)} ${corner(at + 2)}\n`);
    }
  };
}
