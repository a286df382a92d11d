/*
 * Writes meshes of shapes as STL and reads STL back into a mesh. Writing gathers all triangles
 * into two flat arrays, of normals and of corners, from which either the text or the bytes are
 * made. Reading tells the two forms apart, takes just the corners and welds them, since STL
 * repeats each corner for each triangle that uses it. Normals in a file are ignored.
 */
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Mesh } from '../meshes/mesh.ts';
import { _asBytes, _readFile, _writeFile } from '../values/files.ts';
import { _exponentText, _float } from '../values/numbers.ts';
import type { FileFormat } from './file-format.ts';
import { _argsortQuick } from './index-sort.ts';
import type { Writable } from './items.ts';
import { MESH_OPTIONS, type MeshFileOptions, _meshes } from './meshes.ts';

export interface StlOptions extends MeshFileOptions {
  /** Text instead of bytes. */
  ascii?: boolean;
}
declareOptions<StlOptions>('toStl', 1, [...MESH_OPTIONS, 'ascii']);
declareOptions<StlOptions>('exportStl', 2, [...MESH_OPTIONS, 'ascii']);

/** The triangles of shapes as an STL file, for 3-D printers. */
export function toStl(shapes: Writable, options?: StlOptions | null): Uint8Array {
  _opts('toStl', options, arguments.length);
  return scope(() => _stl(shapes, options ?? {}, 'toStl'));
}

export function exportStl(shapes: Writable, path: string, options?: StlOptions | null): void {
  _opts('exportStl', options, arguments.length);
  const bytes = scope(() => _stl(shapes, options ?? {}, 'exportStl'));
  _writeFile(path, bytes, 'exportStl');
}

/** The mesh in an STL file, of bytes or of text. */
export function fromStl(contents: unknown): Mesh {
  // A string is turned into bytes, so that contents of both kinds take the same way through the
  // reader.
  const bytes =
    typeof contents === 'string' ? new TextEncoder().encode(contents) : _asBytes(contents);
  if (!bytes) {
    throw new TypeError(
      "fromStl takes the file's contents: a string or bytes (Uint8Array or ArrayBuffer)",
    );
  }
  return _readStl(bytes);
}

export function importStl(path: string): Mesh {
  return _readStl(_readFile(path, 'importStl'), path);
}

export const stlFormat: FileFormat = {
  writes: {
    extensions: ['.stl'],
    toContents: (shapes, options) => toStl(shapes, options),
    toPath: exportStl,
  },
  reads: { extensions: ['.stl'], fromContents: fromStl, fromPath: importStl },
};

const HEADER_BYTES = 80;
/**
 * The triangles start after the header and a count of four bytes, at byte 84.
 */
const START = HEADER_BYTES + 4;
/**
 * Twelve floats of four bytes, three for the normal and nine for the corners, and two more bytes:
 * 48 + 2.
 */
const TRIANGLE_BYTES = 50;

export function _stl(shapes: unknown, options: StlOptions, what: string): Uint8Array {
  const meshes = _meshes(shapes, options, what).map(({ mesh }) => mesh);
  const count = meshes.reduce((sum, mesh) => sum + mesh.length, 0);
  const normals = new Float32Array(3 * count);
  // Single precision is what the binary form holds. The text is made from the same arrays, so both
  // forms carry equally rounded numbers.
  const corners = new Float32Array(9 * count);
  let triangle = 0;
  for (const mesh of meshes) {
    const { vertices, triangles } = mesh;
    normals.set(mesh.triangleNormals, 3 * triangle);
    // `at` counts corners within this mesh and `triangle` counts the triangles of the meshes
    // before it. After a mesh of 12 triangles, corner 4 of the next goes to 9 * 12 + 3 * 4 = 120.
    for (const [at, vertex] of triangles.entries()) {
      corners.set(vertices.subarray(3 * vertex, 3 * vertex + 3), 9 * triangle + 3 * at);
    }
    triangle += mesh.length;
  }
  return options.ascii ? textOf(normals, corners) : bytesOf(normals, corners);
}

function textOf(normals: Float32Array, corners: Float32Array): Uint8Array {
  const triple = (numbers: Float32Array, at: number) =>
    Array.from(numbers.subarray(at, at + 3), (value) => _exponentText(value)).join(' ');
  const lines = ['solid kestrelio'];
  for (let at = 0; at < normals.length; at += 3) {
    lines.push(`facet normal ${triple(normals, at)}`, ' outer loop');
    // `at` is three times the triangle's number and its corners start at nine times that number,
    // hence `3 * at`. Each corner is three numbers further.
    for (const corner of [0, 3, 6]) lines.push(`  vertex ${triple(corners, 3 * at + corner)}`);
    lines.push(' endloop', 'endfacet');
  }
  return new TextEncoder().encode([...lines, 'endsolid kestrelio', ''].join('\n'));
}

function bytesOf(normals: Float32Array, corners: Float32Array): Uint8Array {
  const count = normals.length / 3;
  const bytes = new Uint8Array(START + TRIANGLE_BYTES * count);
  // The rest of the header is filled with spaces. It must stay within 80 bytes, or the count would
  // overwrite its end.
  bytes.set(new TextEncoder().encode('kestrelio binary STL'.padEnd(HEADER_BYTES)));
  const view = new DataView(bytes.buffer);
  // `true` asks for little-endian order, which STL uses whatever the machine.
  view.setUint32(HEADER_BYTES, count, true);
  for (let triangle = 0; triangle < count; triangle += 1) {
    const start = START + TRIANGLE_BYTES * triangle;
    for (let at = 0; at < 3; at += 1) {
      view.setFloat32(start + 4 * at, normals[3 * triangle + at]!, true);
    }
    for (let at = 0; at < 9; at += 1) {
      // The corners follow the 12 bytes of the normal. The last two bytes of the record are left
      // at zero.
      view.setFloat32(start + 12 + 4 * at, corners[9 * triangle + at]!, true);
    }
  }
  return bytes;
}

/**
 * The count in the header foretells the exact length of a binary file: two triangles make 84 + 2 *
 * 50 = 184 bytes. A file with that count but another length is read as text.
 */
export function _readStl(bytes: Uint8Array, path: string | null = null): Mesh {
  // The bytes may be a window into a larger buffer, so the view needs their offset as well as the
  // buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const count = bytes.length >= START ? view.getUint32(HEADER_BYTES, true) : -1;
  // Some files of bytes begin with "solid" too, so the length tells.
  const isBinary = bytes.length === START + TRIANGLE_BYTES * count;
  return _weld(isBinary ? cornersOfBytes(view, count) : cornersOfText(bytes, path));
}

function cornersOfBytes(view: DataView, count: number): Float64Array {
  const corners = new Float64Array(9 * count);
  for (let at = 0; at < corners.length; at += 1) {
    const triangle = Math.floor(at / 9);
    // The added 12 jumps over the normal of the triangle.
    const start = START + TRIANGLE_BYTES * triangle + 12;
    corners[at] = view.getFloat32(start + 4 * (at % 9), true);
  }
  return corners;
}

/**
 * Looks only at lines whose first word is `vertex` and takes their first three numbers, so the
 * nesting of facets and loops is not checked. It refuses text without a vertex, a vertex with
 * fewer than three numbers, and a count of numbers that doesn't fill whole triangles of nine.
 */
function cornersOfText(bytes: Uint8Array, path: string | null): Float64Array {
  const refusal = () =>
    new RangeError(`not an STL file, or a truncated one${path === null ? '' : `: ${path}`}`);
  const corners: number[] = [];
  for (const line of new TextDecoder().decode(bytes).split(/\r\n?|\n/)) {
    const [first, ...numbers] = line.split(/\s+/).filter((word) => word !== '');
    if (first !== 'vertex') continue;
    if (numbers.length < 3) throw refusal();
    corners.push(...numbers.slice(0, 3).map(_float));
  }
  if (corners.length === 0 || corners.length % 9 !== 0) throw refusal();
  return Float64Array.from(corners);
}

/** Joins the corners that lie in one place. The points come out sorted by x, y and z. */
export function _weld(corners: ArrayLike<number>): Mesh {
  // Rounding to nine decimals comes first so that corners apart only by noise become equal:
  // 0.30000000000000004 turns into 0.3.
  const rounded = Float64Array.from(corners, (value) => _rint(value * 1e9) / 1e9);
  // Sorts the numbers of the corners, not the corners themselves. Equal corners end up side by
  // side, so the loop below need compare each only with the last point kept.
  const order = _argsortQuick(rounded.length / 3, (a, b) => {
    for (let axis = 0; axis < 3; axis += 1) {
      const difference = _compareDouble(rounded[3 * a + axis]!, rounded[3 * b + axis]!);
      if (difference !== 0) return difference;
    }
    return 0;
  });
  const points: number[] = [];
  const triangles = new Uint32Array(order.length);
  for (const corner of order) {
    const point = rounded.subarray(3 * corner, 3 * corner + 3);
    const last = points.length - 3;
    const isNew = last < 0 || point.some((value, axis) => value !== points[last + axis]);
    if (isNew) points.push(...point);
    // The slot is that of the original corner, so triangles keep their order and winding while the
    // points are sorted. Two triangles with a common edge bring six corners and leave four points.
    triangles[corner] = points.length / 3 - 1;
  }
  return new Mesh(points, triangles);
}

/** Rounds to the nearest whole number, and from the middle to the even one. */
export function _rint(value: number): number {
  // `Math.round` takes a half upwards, so an odd result from a half is one too high: 2.5 gives 3
  // and then 2, while 3.5 gives 4 and stays.
  const nearest = Math.round(value);
  return Math.abs(value % 1) === 0.5 && nearest % 2 !== 0 ? nearest - 1 : nearest;
}

/** What is no number comes last. */
export function _compareDouble(a: number, b: number): number {
  if (a < b) return -1;
  if (a > b) return 1;
  // Reached when the two are equal or one is NaN. A lone NaN counts as the greater, and two count
  // as equal, which keeps the order consistent for sorting.
  return Number(Number.isNaN(a)) - Number(Number.isNaN(b));
}
