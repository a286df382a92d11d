/*
 * Writes a model as one binary PLY: a text header, then the vertices of all meshes, then all
 * faces. Surfaces first become meshes with their final vertices and colours, because the header
 * needs the counts before any data. Vertices and faces are written in the same order of meshes,
 * which lets each face find its vertices by a running offset.
 */
import { concatBytes } from '@zorlen/core';
import { weld } from '@zorlen/gltf';
import { colorOf, isPlain, toSrgb } from './colors.ts';
import type { ModelWriter } from './contract.ts';
import { floatsOf, partsOf, type CoordinateSystem, type PartSurface } from './parts.ts';

/** All shapes in one binary file, with the colours of their materials or vertices. */
export const writePly: ModelWriter = ({ document, name, options }) => {
  const parts = partsOf(document, options['coordinateSystem'] as CoordinateSystem);
  const surfaces = parts.flatMap((part) => part.surfaces);
  // The header declares one vertex layout for the whole file, so a single coloured surface makes
  // all the others write colours too.
  const hasColors = surfaces.some(
    ({ material, primitive }) => !isPlain(material) || primitive.getAttribute('COLOR_0'),
  );
  const meshes = surfaces.map((surface) => meshOf(surface, hasColors));
  const vertexCount = meshes.reduce((sum, { positions }) => sum + positions.length / 3, 0);
  const triangleCount = meshes.reduce((sum, { triangles }) => sum + triangles.length / 3, 0);
  const header = [
    'ply',
    'format binary_little_endian 1.0',
    'comment in millimetres',
    `element vertex ${vertexCount}`,
    ...['x', 'y', 'z'].map((axis) => `property float ${axis}`),
    ...(hasColors ? ['red', 'green', 'blue'].map((channel) => `property uchar ${channel}`) : []),
    `element face ${triangleCount}`,
    'property list uchar int vertex_indices',
    'end_header\n',
  ];
  const vertices = meshes.map(writeVertices);
  // Faces refer to vertices by their place in the whole file, from 0. If the first mesh has 4
  // vertices, corner 0 of the second is written as 4.
  let start = 0;
  const faces = meshes.map(({ positions, triangles }) => {
    const bytes = writeFaces(triangles, start);
    start += positions.length / 3;
    return bytes;
  });
  const bytes = concatBytes([new TextEncoder().encode(header.join('\n')), ...vertices, ...faces]);
  return [{ name: `${name}.ply`, bytes }];
};

interface ColoredMesh {
  readonly positions: Float32Array;
  readonly triangles: Uint32Array;
  /** Red, green, blue for each vertex, from 0 to 255. */
  readonly colors: Uint8Array | undefined;
}

function meshOf(
  { positions, triangles, material, primitive, vertices }: PartSurface,
  hasColors: boolean,
): ColoredMesh {
  const color = colorOf(material);
  const ofVertices = primitive.getAttribute('COLOR_0');
  if (ofVertices) {
    // Colours may have three or four channels, and a fourth is skipped. With size 4, at = 4 reads
    // channel 5, the green of the second vertex. The material's colour is multiplied in before the
    // conversion to sRGB.
    const size = ofVertices.getElementSize();
    const channels = floatsOf(ofVertices, vertices);
    const colors = Uint8Array.from({ length: positions.length }, (_, at) =>
      toSrgb(channels[Math.floor(at / 3) * size + (at % 3)]! * color[at % 3]!),
    );
    return { positions, triangles, colors };
  }
  // Only surfaces without vertex colours are welded: vertices at one place could differ in colour,
  // and joining them would lose that. The corners are renumbered to the joined vertices.
  const { positions: joined, ids } = weld([positions]);
  return {
    positions: joined,
    triangles: triangles.map((corner) => ids[0]![corner]!),
    colors: hasColors
      ? Uint8Array.from({ length: joined.length }, (_, at) => toSrgb(color[at % 3]!))
      : undefined,
  };
}

function writeVertices({ positions, colors }: ColoredMesh): Uint8Array {
  // Without colours, the floats already lie as the file needs them, so their own memory is given
  // as bytes. This relies on a little-endian machine, as the header names that order.
  if (!colors) return new Uint8Array(positions.buffer, positions.byteOffset, positions.byteLength);
  // Three floats of 4 bytes and three colour bytes, without padding.
  const length = 15;
  const bytes = new Uint8Array((positions.length / 3) * length);
  const words = new DataView(bytes.buffer);
  for (let from = 0, at = 0; from < positions.length; from += 3, at += length) {
    words.setFloat32(at, positions[from]!, true);
    words.setFloat32(at + 4, positions[from + 1]!, true);
    words.setFloat32(at + 8, positions[from + 2]!, true);
    bytes.set(colors.subarray(from, from + 3), at + 12);
  }
  return bytes;
}

function writeFaces(triangles: Uint32Array, start: number): Uint8Array {
  // One byte for the number of corners, then three integers of 4 bytes at offsets 1, 5 and 9.
  // DataView can write at such unaligned places, which an Int32Array can't.
  const length = 13;
  const bytes = new Uint8Array((triangles.length / 3) * length);
  const words = new DataView(bytes.buffer);
  for (let from = 0, at = 0; from < triangles.length; from += 3, at += length) {
    bytes[at] = 3;
    for (let corner = 0; corner < 3; corner += 1) {
      words.setInt32(at + 1 + corner * 4, triangles[from + corner]! + start, true);
    }
  }
  return bytes;
}
