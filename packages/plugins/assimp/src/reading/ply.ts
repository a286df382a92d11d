import { modelingFrame, srgbToLinear } from '@zorlen/gltf';
import type { NamedFile } from '../backend/contract.ts';
import { growingIndices } from './growing-array.ts';
import { MeshScene } from './mesh-scene.ts';
import { readPlyElements, type PlyElement } from './ply-elements.ts';
import { triangulate } from './polygons.ts';
import { flipTexCoords } from './textures.ts';

type Floats = Float32Array<ArrayBuffer>;

/** PLY files tell neither unit nor axes. As programs around 3D printing do, we take millimetres and Z up. */
export function readPly(file: NamedFile): MeshScene {
  const { vertices, positions, indices } = readPlyTriangles(file);
  const scene = new MeshScene(modelingFrame);
  scene.addShape('', [
    {
      positions,
      normals: columnsOf(vertices, ['nx', 'ny', 'nz']),
      colors: colorsOf(vertices),
      texCoords: texCoordsOf(vertices),
      ...(indices.length > 0 ? { indices } : { mode: 'points' }), // a scan may have no faces yet
    },
  ]);
  return scene;
}

/** A point for each vertex, and three vertices for each triangle. */
export function readPlyTriangles({ name, bytes }: NamedFile) {
  const elements = readPlyElements(name, bytes);
  const vertices: PlyElement = elements.get('vertex') ?? new Map();
  const positions = columnsOf(vertices, ['x', 'y', 'z']) ?? new Float32Array();
  return { vertices, positions, indices: trianglesOf(elements.get('face'), positions) };
}

/** Several properties in one list, or nothing when one of them is missing. */
function columnsOf(element: PlyElement, names: readonly string[]): Floats | undefined {
  const columns = names.map((name) => element.get(name)?.values);
  if (!columns.every((values) => values !== undefined)) return undefined;
  const joined = new Float32Array(columns[0]!.length * columns.length);
  for (const [offset, values] of columns.entries()) {
    for (let row = 0; row < values.length; row += 1) {
      joined[row * columns.length + offset] = values.at(row);
    }
  }
  return joined;
}

function colorsOf(vertices: PlyElement): Floats | undefined {
  const colors =
    columnsOf(vertices, ['red', 'green', 'blue']) ??
    columnsOf(vertices, ['diffuse_red', 'diffuse_green', 'diffuse_blue']);
  const { greatest = 1 } = vertices.get('red') ?? vertices.get('diffuse_red') ?? {};
  return colors?.map((channel) => srgbToLinear(channel / greatest));
}

function texCoordsOf(vertices: PlyElement): Floats | undefined {
  const coordinates =
    columnsOf(vertices, ['s', 't']) ??
    columnsOf(vertices, ['u', 'v']) ??
    columnsOf(vertices, ['texture_u', 'texture_v']);
  return coordinates && flipTexCoords(coordinates);
}

function trianglesOf(faces: PlyElement | undefined, positions: Floats): Uint32Array<ArrayBuffer> {
  const { values, ends = [] } = faces?.get('vertex_indices') ?? faces?.get('vertex_index') ?? {};
  const indices = growingIndices();
  let start = 0;
  for (const end of ends) {
    const vertexAt = (place: number) => values!.at(start + place);
    const corners = triangulate(end - start, (place) => {
      const at = vertexAt(place) * 3;
      return [positions[at]!, positions[at + 1]!, positions[at + 2]!];
    });
    for (const place of corners) indices.add(vertexAt(place));
    start = end;
  }
  return indices.toArray();
}
