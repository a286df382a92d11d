/*
 * Turns shapes into glTF scenes, as binary or as text, in memory or in a file. The writers share
 * one path: the options go to `_opts`, `sceneOf` makes a node for each shape and puts a root above
 * them, and the library turns that scene into bytes. Bodies are tessellated on the way, while
 * meshes are taken as they are; then corners are merged into indexed vertices and triangles are
 * split by colour. The kernel is needed while the scene is built inside `scope`, and the library
 * then works on plain arrays.
 */
import {
  createLineMaterial,
  createSurfaceMaterial,
  type GlbScene,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type LinearColor,
  srgbToLinear,
  writeGlb,
  writeGltfJson,
} from '@zorlen/gltf';
import type { Rgb } from '@zorlen/nurbs-kernel';
import { _Body } from '../topology/body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Mesh } from '../meshes/mesh.ts';
import { _tessellate } from '../meshes/tessellation.ts';
import { toRgb } from '../values/colours.ts';
import { _writeFile } from '../values/files.ts';
import { _uniqueRows, _unitCornerNormals } from './corner-normals.ts';
import type { FileFormat } from './file-format.ts';
import { type Writable, _items } from './items.ts';
import { MESH_OPTIONS, type MeshFileOptions } from './meshes.ts';

export interface GltfOptions extends MeshFileOptions {
  /** Whether the edges are drawn as lines. */
  edges?: boolean;
}
// The number counts the arguments before the options: the shapes, and for the exports also the
// path. The names are those that the functions hand to `_opts`.
for (const [name, positional] of [
  ['toGlb', 1],
  ['toGltf', 1],
  ['exportGlb', 2],
  ['exportGltf', 2],
] as const) {
  declareOptions<GltfOptions>(name, positional, [...MESH_OPTIONS, 'edges']);
}

/** Shapes with their colours as a binary glTF file. */
export function toGlb(shapes: Writable, options?: GltfOptions | null): Uint8Array {
  _opts('toGlb', options, arguments.length);
  return writeGlb(scope(() => sceneOf(shapes, options ?? {}, 'toGlb')));
}

/** Shapes with their colours as a glTF text, with the geometry inside. */
export function toGltf(shapes: Writable, options?: GltfOptions | null): string {
  _opts('toGltf', options, arguments.length);
  const bytes = writeGltfJson(scope(() => sceneOf(shapes, options ?? {}, 'toGltf')));
  return new TextDecoder().decode(bytes);
}

export function exportGlb(shapes: Writable, path: string, options?: GltfOptions | null): void {
  _opts('exportGlb', options, arguments.length);
  const scene = scope(() => sceneOf(shapes, options ?? {}, 'exportGlb'));
  // Scene and bytes are both finished before `_writeFile` is called, so shapes that can't be
  // written leave a file at that path untouched.
  _writeFile(path, writeGlb(scene), 'exportGlb');
}

export function exportGltf(shapes: Writable, path: string, options?: GltfOptions | null): void {
  _opts('exportGltf', options, arguments.length);
  const scene = scope(() => sceneOf(shapes, options ?? {}, 'exportGltf'));
  _writeFile(path, writeGltfJson(scene), 'exportGltf');
}

export const glbFormat: FileFormat = {
  writes: {
    extensions: ['.glb'],
    // The arrow drops the third argument, the extension, because `toGlb` passes its
    // `arguments.length` to `_opts`; `exportGlb` already takes exactly what `toPath` gets.
    toContents: (shapes, options) => toGlb(shapes, options),
    toPath: exportGlb,
  },
};

export const gltfFormat: FileFormat = {
  writes: {
    extensions: ['.gltf'],
    toContents: (shapes, options) => toGltf(shapes, options),
    toPath: exportGltf,
  },
};

/** The parts of a document below a root that turns their +Z up into +Y up, in files also millimetres into metres. */
export function _zUp(nodes: readonly GlbSceneNode[], meters = false): GlbScene {
  const size = meters ? 0.001 : 1;
  // x stays, y goes to -z and z goes to y: the point (1, 2, 3) in millimetres lands at (0.001,
  // 0.003, -0.002).
  const matrix = [size, 0, 0, 0, 0, 0, -size, 0, 0, size, 0, 0, 0, 0, 0, 1]; // column by column
  const name = meters ? 'z-up, mm' : 'z-up';
  // The root goes last, so that the other nodes keep their indices and `nodes.keys()` names them
  // as its children.
  return { nodes: [...nodes, { name, primitives: [], matrix, children: [...nodes.keys()] }] };
}

const sceneOf = (shapes: unknown, options: GltfOptions, what: string): GlbScene =>
  _zUp(_shapeNodes(shapes, options, what), true);

/** A node for each shape, with its name, its triangles by colour, and its edges where they are asked for. */
export function _shapeNodes(shapes: unknown, options: GltfOptions, what: string): GlbSceneNode[] {
  const items = _items(shapes, false, what);
  if (items.length === 0) throw new RangeError(`${what}: nothing to write`);
  return items.map((item, index): GlbSceneNode => {
    const lines = options.edges ? _edgePolylines(item) : [];
    return {
      name: item.name || `part_${index + 1}`,
      primitives: [...surfacesOf(item, options), ...(lines.length > 0 ? [linesOf(lines)] : [])],
    };
  });
}

/** One primitive for each colour. */
function surfacesOf(item: _Body | Mesh, options: GltfOptions): GlbScenePrimitive[] {
  const { tolerance = null, angle = 15, maxEdge = null } = options;
  const mesh = item instanceof Mesh ? item : _tessellate(item, tolerance, angle, true, maxEdge);
  const own = item.color ? toRgb(item.color as string) : null;
  // The colours are looked up through `mesh._poly`, so this comes before `dispose`. A mesh that
  // the caller gave is not disposed, since `item` and `mesh` are then the same object.
  const colors = item instanceof Mesh ? null : triangleColors(item, mesh);
  if (item !== mesh) mesh.dispose();
  const [points, normals, indices] = _indexedCorners(mesh);
  const isClosed = mesh.isClosed();
  // The primitive of each colour carries the points of the whole item and picks its own by
  // indices; triangle 2 takes the indices 6 to 8.
  return _colorGroups(colors, mesh.length, own).map(([color, triangles]) => ({
    mode: 4,
    positions: Float32Array.from(points),
    normals,
    indices: Uint32Array.from(triangles.flatMap((at) => [...indices.subarray(3 * at, 3 * at + 3)])),
    material: createSurfaceMaterial({ color: linearOf(color), isClosed }),
  }));
}

function linearOf(color: Rgb | null): LinearColor | undefined {
  return color
    ? [srgbToLinear(color[0]), srgbToLinear(color[1]), srgbToLinear(color[2]), 1]
    : undefined;
}

function triangleColors(body: _Body, mesh: Mesh): (Rgb | null)[] | null {
  const [ofFaces] = ext.face_attrs(body._brep);
  // Null sends the whole item to its own colour in `_colorGroups`; a null for a single triangle
  // does the same for that one.
  if (!ofFaces.some(Boolean) || !mesh._poly) return null;
  const faces = k.poly_face_indices(mesh._poly.pointer, body._brep);
  return Array.from(faces, (face) => ofFaces[face] ?? null);
}

function linesOf(polylines: readonly (readonly (readonly number[])[])[]): GlbScenePrimitive {
  // Mode 1 draws separate segments, so inner points are repeated: a, b, c becomes a b, b c.
  // `slice(1)` shifts the list by one, which makes `points[at]` the point before `point`.
  const segments = polylines.flatMap((points) =>
    points.slice(1).flatMap((point, at) => [...points[at]!, ...point]),
  );
  return { mode: 1, positions: Float32Array.from(segments), material: createLineMaterial() };
}

/** A vertex for each point and normal that occur together, and three of them for each triangle. */
export function _indexedCorners(
  mesh: Mesh,
): readonly [points: Float64Array, normals: Float32Array, indices: Uint32Array] {
  const { triangles, vertices } = mesh;
  const [distinct, normalOf] = _uniqueRows(_unitCornerNormals(mesh), 3);
  const pairs = new Uint32Array(2 * triangles.length);
  for (let corner = 0; corner < triangles.length; corner += 1) {
    pairs[2 * corner] = triangles[corner]!;
    pairs[2 * corner + 1] = normalOf[corner]!;
  }
  // A vertex that meets two different normals becomes two points, which keeps a sharp edge sharp,
  // while corners that agree in both share one.
  const [rows, indices] = _uniqueRows(pairs, 2);
  const points = new Float64Array((3 * rows.length) / 2);
  const normals = new Float32Array(points.length);
  for (let row = 0; row < rows.length; row += 2) {
    // `row` steps through pairs but `at` through triples: the third pair has `row` 4 and is
    // written at 6.
    const [vertex, normal, at] = [3 * rows[row]!, 3 * rows[row + 1]!, (3 * row) / 2];
    for (let axis = 0; axis < 3; axis += 1) {
      points[at + axis] = vertices[vertex + axis]!;
      normals[at + axis] = distinct[normal + axis]!;
    }
  }
  return [points, normals, indices];
}

/** The triangles of each colour, in the order in which the colours first occur. */
export function _colorGroups<Fallback>(
  colors: readonly (Rgb | null)[] | null,
  count: number,
  fallback: Fallback,
): (readonly [color: Rgb | Fallback, triangles: number[]])[] {
  const triangles = Array.from({ length: count }, (_, at) => at);
  if (!colors) return [[fallback, triangles]];
  // Colours that agree to six decimals fall together, and a triangle without one gets `-`. With
  // red, none, red the groups are red with 0 and 2, then the fallback with 1.
  const keyOf = (at: number) => colors[at]?.map((part) => part.toFixed(6)).join() ?? '-';
  return Array.from(Map.groupBy(triangles, keyOf).values(), (group) => [
    colors[group[0]!] ?? fallback,
    group,
  ]);
}

/**
 * The edges of a body as lines, without those where a closed surface meets itself. `isWanted` chooses among them by their
 * numbers in the kernel.
 */
export function _edgePolylines(
  item: unknown,
  angle = 5,
  isWanted: (edge: number) => boolean = () => true,
): (readonly number[])[][] {
  if (!(item instanceof _Body)) return [];
  return kernelCall('edge tessellation', () => {
    const options = { angle_tolerance_deg: angle };
    const [points, counts] = k.tessellate_boundaries(item._brep, options as never);
    const seams = new Set(ext.seam_edges(item._brep));
    let next = 0;
    return counts.flatMap((count, edge) => {
      const start = next;
      // Advances before any edge is skipped, because its points still lie in the shared array:
      // after counts of 2 and 1, the third edge starts at point 3.
      next += count;
      if (count < 2 || seams.has(edge) || !isWanted(edge)) return [];
      return [
        Array.from({ length: count }, (_, at) => [
          ...points.subarray(3 * (start + at), 3 * (start + at) + 3),
        ]),
      ];
    });
  });
}
