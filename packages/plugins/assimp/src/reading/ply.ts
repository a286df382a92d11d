/*
 * Turns a PLY file into a scene with one shape, either indexed triangles or bare points. The
 * parsed elements hold one column per property, so vertex properties are first woven into flat
 * arrays, and optional ones that are incomplete are left out. Faces and triangle strips then go
 * into one shared, growing index list. Positions must be joined before the faces are read, because
 * splitting a polygon depends on where its corners lie.
 */
import { modelingFrame, srgbToLinear } from '@zorlen/gltf';
import type { NamedFile } from '../backend/contract.ts';
import { growingIndices } from './growing-array.ts';
import { MeshScene } from './mesh-scene.ts';
import { readPlyElements, type PlyColumn, type PlyElement } from './ply-elements.ts';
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
  // Without vertices, the empty map makes every column lookup fail, so positions end up empty
  // rather than undefined.
  const vertices: PlyElement = elements.get('vertex') ?? new Map();
  const positions = columnsOf(vertices, ['x', 'y', 'z']) ?? new Float32Array();
  return { vertices, positions, indices: trianglesOf(elements, positions) };
}

/** Several properties in one list, or nothing when one of them is missing. */
function columnsOf(element: PlyElement, names: readonly string[]): Floats | undefined {
  const columns = names.map((name) => element.get(name)?.values);
  if (!columns.every((values) => values !== undefined)) return undefined;
  const joined = new Float32Array(columns[0]!.length * columns.length);
  for (const [offset, values] of columns.entries()) {
    for (let row = 0; row < values.length; row += 1) {
      // Rows are interleaved: with x, y and z, the y of row 2 lands at 2 * 3 + 1 = 7.
      joined[row * columns.length + offset] = values.at(row);
    }
  }
  return joined;
}

function colorsOf(vertices: PlyElement): Floats | undefined {
  const colors =
    columnsOf(vertices, ['red', 'green', 'blue']) ??
    columnsOf(vertices, ['diffuse_red', 'diffuse_green', 'diffuse_blue']);
  // The scale of the red column serves green and blue too. With a greatest of 255, a channel of 51
  // becomes 0.2 before it is made linear.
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

function trianglesOf(
  elements: ReadonlyMap<string, PlyElement>,
  positions: Floats,
): Uint32Array<ArrayBuffer> {
  const indices = growingIndices();
  addFaces(elements.get('face'), positions, indices);
  addStrips(elements.get('tristrips'), indices);
  return indices.toArray();
}

type Indices = ReturnType<typeof growingIndices>;

function addFaces(faces: PlyElement | undefined, positions: Floats, indices: Indices): void {
  // The ends are running totals over one flat list: ends of 3 and 7 mean a triangle at 0 to 2 and
  // a quadrilateral at 3 to 6.
  const { values, ends = [] } = verticesOf(faces);
  let start = 0;
  for (const end of ends) {
    const vertexAt = (place: number) => values!.at(start + place);
    const corners = triangulate(end - start, (place) => {
      const at = vertexAt(place) * 3;
      return [positions[at]!, positions[at + 1]!, positions[at + 2]!];
    });
    // Triangulation gives places within the polygon, not vertex numbers, so they are looked up
    // once more from this face's start.
    for (const place of corners) indices.add(vertexAt(place));
    start = end;
  }
}

/** Each vertex makes a triangle with the two before it, in turns to the right and to the left. Below zero, a strip ends. */
function addStrips(strips: PlyElement | undefined, indices: Indices): void {
  const { values, ends = [] } = verticesOf(strips);
  let at = 0;
  for (const end of ends) {
    for (let start = at; at < end; at += 1) {
      const last = values!.at(at);
      // Moving the start makes the next triangle wait for three new vertices and restarts the
      // alternation of sides.
      if (last < 0) start = at + 1;
      if (at < start + 2) continue;
      const [first, second] = [values!.at(at - 2), values!.at(at - 1)];
      const isLine = first === second || second === last || first === last; // where a strip bends
      if (isLine) continue;
      // The strip 0 1 2 3 gives 0 1 2, then 2 1 3, which keeps both facing the same way. Skipped
      // lines still count towards the turn.
      if ((at - start) % 2 === 0) indices.push(first, second, last);
      else indices.push(second, first, last);
    }
  }
}

/**
 * Either spelling of the list is accepted. With neither, callers fall back to no ends, so their
 * loops never touch the missing values.
 */
function verticesOf(element: PlyElement | undefined): Partial<PlyColumn> {
  return element?.get('vertex_indices') ?? element?.get('vertex_index') ?? {};
}
