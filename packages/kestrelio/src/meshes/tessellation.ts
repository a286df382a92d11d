import type { BrepId, KernelFace, PolyId, TessellationOptions } from '@zorlen/nurbs-kernel';
import { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { PolyHandle } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _warn } from '../kernel/warnings.ts';
import { Face } from '../topology/face.ts';
import { ShapeList } from '../topology/shape-list.ts';
import { _formatG, _repr, _typeName } from '../values/text.ts';
import { Mesh, merge } from './mesh.ts';

/** What triangles are made of. */
export type Tessellatable = _Body | Face | ShapeList<_Body | Face>;

export interface TessellateOptions {
  /** The longest side of a triangle, in millimetres. */
  maxEdge?: number | null;
}
declareOptions<TessellateOptions>('tessellate', 3, ['maxEdge']);

declare module '../topology/body.ts' {
  interface _Body {
    /** Its triangles, as `tessellate` makes them. */
    mesh(tolerance?: number | null, angle?: number, options?: TessellateOptions | null): Mesh;
  }
}

attachMethods(_Body, {
  mesh(tolerance = null, angle = ANGLE, options = null) {
    return tessellate(this, tolerance, angle, options);
  },
});

// Degrees between neighbouring normals.
const ANGLE = 15;

/**
 * The triangles of a shape. They lie within `tolerance` of it, by default a thousandth of its size, and
 * turn by at most `angle` degrees from one to the next.
 */
export function tessellate(
  shape: Tessellatable,
  tolerance: number | null = null,
  angle = ANGLE,
  options?: TessellateOptions | null,
): Mesh {
  _opts('tessellate', options, arguments.length);
  return _tessellate(shape, tolerance, angle, false, options?.maxEdge ?? null);
}

/** One mesh for each face of a body, in the order of its `faces()`. */
export function faceMeshes(shape: _Body, tolerance: number | null = null, angle = ANGLE): Mesh[] {
  using mesh = _tessellate(shape, tolerance, angle, true);
  return _faceMeshes(shape, mesh);
}

/** With `keep`, the mesh keeps the kernel's own, which knows the face of each triangle. Dispose it. */
export function _tessellate(
  shape: Tessellatable,
  tolerance: number | null,
  angle: number,
  keep: boolean,
  maxEdge: number | null = null,
): Mesh {
  if (maxEdge !== null && !(typeof maxEdge === 'number' && maxEdge > 0)) {
    throw new RangeError('tessellate: maxEdge must be a positive length');
  }
  if (shape instanceof ShapeList) {
    return merge(Array.from(shape, (one) => tessellate(one, tolerance, angle, { maxEdge })));
  }
  if (!(shape instanceof Face)) return tessellateBody(shape, tolerance, angle, keep, maxEdge);
  const sheet = shape.toShell();
  try {
    return tessellateBody(sheet, tolerance, angle, keep, maxEdge); // faces the way the face did
  } finally {
    // A kept mesh is read together with the surfaces that it was made from.
    if (!keep) sheet.dispose();
  }
}

function tessellateBody(
  body: _Body,
  tolerance: number | null,
  angle: number,
  keep: boolean,
  maxEdge: number | null,
): Mesh {
  if (!(body instanceof _Body)) throw new TypeError(`cannot tessellate a ${_typeName(body)}`);
  if (k.brep_face_count(body._brep) === 0) {
    const name = body.name ? ` ${_repr(body.name)}` : '';
    throw new RangeError(
      `tessellate: the ${_typeName(body)}${name} is empty: it has no faces to mesh (a Boolean that left nothing?)`,
    );
  }
  const chordHeight = tolerance ?? Math.max(0.001 * body.bbox().diagonal, 1e-6);
  if (!(chordHeight > 0 && angle > 0)) {
    throw new RangeError('tessellate: tolerance and angle must be positive');
  }
  const poly = kernelCall('tessellate', () =>
    ext.tessellate(body._brep, {
      chord_height_tolerance: chordHeight,
      curve_angle_tolerance_deg: angle,
      surface_angle_tolerance_deg: angle,
      max_edge_length: maxEdge ?? 0,
    }),
  );
  if (maxEdge !== null) _gridNote(body, chordHeight, angle, maxEdge);
  return _fromPoly(poly, true, keep, body._brep);
}

/** Warns where the grid that `maxEdge` forces lies too far off a twisted face. */
export function _gridNote(body: _Body, tolerance: number, angle: number, maxEdge: number): void {
  const options: TessellationOptions = {
    chord_height_tolerance: tolerance,
    surface_angle_tolerance_deg: angle,
  };
  const worst = kernelCall('tessellate', () => {
    if (ext.tessellation_algorithm(body._brep, options) !== 'halving') return 0;
    const deviationOf = (face: KernelFace) =>
      ext.grid_deviation(face, { ...options, max_edge_length: maxEdge });
    return Math.max(...k.brep_faces(body._brep).map(deviationOf));
  });
  if (worst <= 2 * tolerance) return;
  _warn(
    `tessellate: with maxEdge the kernel's grid meshes every face, and a twisted face of this body (straight one way and twisted along it: the side of a twisted bar, a ruled loft) gets triangles about ${_formatG(worst, 3)} off it, for a tolerance of ${_formatG(tolerance, 3)}; give a smaller maxEdge, or leave it out`,
  );
}

/** Reads a mesh of the kernel, which it takes over. */
export function _fromPoly(
  poly: PolyId,
  wantsNormals = true,
  keep = false,
  brep: BrepId | null = null,
): Mesh {
  const handle = new PolyHandle(poly);
  let isKept = false;
  try {
    const { points, faces, normals } = ext.poly_arrays(poly, wantsNormals, brep);
    const [triangles, corners] = _triangulate(faces);
    const cornerNormals = normals && normalsAt(corners, normals);
    const mesh = new Mesh(points, triangles, cornerNormals, keep ? handle : null);
    isKept = keep;
    return mesh;
  } finally {
    if (!isKept) handle.dispose();
  }
}

/** The normals of the corners, or null where the kernel's aren't one for each. */
function normalsAt(corners: Uint32Array, normals: Float32Array): Float32Array | null {
  const found = new Float32Array(corners.length * 3);
  let last = -1;
  for (let at = 0; at < corners.length; at += 1) {
    const corner = corners[at]!;
    if (corner > last) last = corner;
    found[at * 3] = normals[corner * 3]!;
    found[at * 3 + 1] = normals[corner * 3 + 1]!;
    found[at * 3 + 2] = normals[corner * 3 + 2]!;
  }
  return normals.length === (last + 1) * 3 ? found : null;
}

/**
 * The triangles of a polygon list, in which each polygon is its count of corners followed by them. Also
 * tells for each triangle's corner which of all polygons' corners it is.
 */
export function _triangulate(faces: Uint32Array): [triangles: Uint32Array, corners: Uint32Array] {
  if (areAllTriangles(faces)) {
    const triangles = new Uint32Array((faces.length / 4) * 3);
    for (let from = 1, at = 0; from < faces.length; from += 4, at += 3) {
      triangles[at] = faces[from]!;
      triangles[at + 1] = faces[from + 1]!;
      triangles[at + 2] = faces[from + 2]!;
    }
    return [triangles, triangles.map((_, corner) => corner)];
  }
  const sizes = polygonSizes(faces);
  const count = sizes.reduce((sum, size) => sum + Math.max(size - 2, 0), 0);
  const triangles = new Uint32Array(count * 3);
  const corners = new Uint32Array(count * 3);
  let [at, from, corner] = [0, 1, 0];
  for (const size of sizes) {
    for (let next = 1; next < size - 1; next += 1) {
      for (const place of [0, next, next + 1]) {
        triangles[at] = faces[from + place]!;
        corners[at] = corner + place;
        at += 1;
      }
    }
    from += size + 1;
    corner += size;
  }
  return [triangles, corners];
}

function areAllTriangles(faces: Uint32Array): boolean {
  if (faces.length % 4 !== 0) return false;
  for (let at = 0; at < faces.length; at += 4) if (faces[at] !== 3) return false;
  return true;
}

function polygonSizes(faces: Uint32Array): number[] {
  const sizes: number[] = [];
  for (let at = 0; at < faces.length; at += faces[at]! + 1) sizes.push(faces[at]!);
  return sizes;
}

/** A shape's mesh, and a colour for each triangle: null where no face has one of its own. */
export function _coloredMesh(
  shape: Tessellatable,
  tolerance: number | null = null,
  angle = ANGLE,
  maxEdge: number | null = null,
): [mesh: Mesh, colors: Float64Array | null] {
  if (!(shape instanceof _Body) || ext.face_attrs(shape._brep)[0].every((color) => !color)) {
    return [tessellate(shape, tolerance, angle, { maxEdge }), null];
  }
  using mesh = _tessellate(shape, tolerance, angle, true, maxEdge);
  return [mesh, _triangleColors(shape, mesh)];
}

/** Red, green and blue of each triangle, no numbers where its face has no colour of its own. */
export function _triangleColors(shape: _Body, mesh: Mesh): Float64Array | null {
  const [colors] = ext.face_attrs(shape._brep);
  if (colors.every((color) => !color)) return null;
  const owners = _triangleFaces(shape, mesh);
  const found = new Float64Array(owners.length * 3).fill(Number.NaN);
  for (const [triangle, face] of owners.entries()) {
    const color = colors[face];
    if (color) found.set(color, triangle * 3);
  }
  return found;
}

/** The index of each triangle's face; none for a mesh that doesn't keep the kernel's own. */
export function _triangleFaces(shape: _Body, mesh: Mesh): number[] {
  const poly = mesh._poly?.pointer;
  if (!poly) return [];
  if (!(shape instanceof _Body)) {
    throw new TypeError(
      `faceMeshes: a ${_typeName(shape)} has no body of its own; give a part, shell or sketch`,
    );
  }
  const faces = Array.from(ext.poly_face_indices(poly, shape._brep));
  const polygons = ext.poly_arrays(poly, false).faces;
  if (faces.length === mesh.length && areAllTriangles(polygons)) return faces;
  const sizes = polygonSizes(polygons);
  if (sizes.length !== faces.length && sizes.length !== 1) {
    throw new RangeError(
      `operands could not be broadcast together with shape (${faces.length},) (${sizes.length},)`,
    );
  }
  const owners = faces.flatMap((face, polygon) => {
    const size = sizes.length === 1 ? sizes[0]! : sizes[polygon]!;
    return Array.from({ length: Math.max(size - 2, 0) }, () => face);
  });
  if (owners.length !== mesh.length) {
    throw new ModelingError(
      'tessellate: the mesh does not say which face each triangle belongs to',
    );
  }
  return owners;
}

/** The mesh in one piece for each face. Those without triangles get an empty one. */
export function _faceMeshes(shape: _Body, mesh: Mesh): Mesh[] {
  const triangles: number[][] = Array.from({ length: k.brep_face_count(shape._brep) }, () => []);
  const owners = _triangleFaces(shape, mesh);
  for (let triangle = 0; triangle < owners.length; triangle += 1) {
    triangles[owners[triangle]!]?.push(triangle);
  }
  const normals = mesh._poly?.alive ? mesh.normals : null;
  const numbers = new Uint32Array(mesh.vertices.length / 3);
  return triangles.map((own) => pieceOf(mesh, own, normals, numbers));
}

/** `numbers` has a place for each point of the mesh, and is all 0 before and after. */
function pieceOf(
  mesh: Mesh,
  own: readonly number[],
  normals: Float32Array | null,
  numbers: Uint32Array,
): Mesh {
  const corners = new Uint32Array(own.length * 3);
  const ownNormals = normals && new Float32Array(own.length * 9);
  let [first, last, count] = [numbers.length, -1, 0];
  for (let at = 0; at < own.length; at += 1) {
    const triangle = own[at]!;
    for (let corner = 0; corner < 3; corner += 1) {
      const point = mesh.triangles[triangle * 3 + corner]!;
      corners[at * 3 + corner] = point;
      if (numbers[point] !== 0) continue;
      numbers[point] = 1; // used
      count += 1;
      if (point < first) first = point;
      if (point > last) last = point;
    }
    if (!normals || !ownNormals) continue;
    for (let part = 0; part < 9; part += 1) {
      ownNormals[at * 9 + part] = normals[triangle * 9 + part]!;
    }
  }
  const vertices = new Float64Array(count * 3);
  for (let point = first, at = 0; point <= last; point += 1) {
    if (numbers[point] === 0) continue;
    numbers[point] = at;
    for (let axis = 0; axis < 3; axis += 1) {
      vertices[at * 3 + axis] = mesh.vertices[point * 3 + axis]!;
    }
    at += 1;
  }
  const triangles = corners.map((point) => numbers[point]!);
  numbers.fill(0, first, last + 1);
  return new Mesh(vertices, triangles, ownNormals);
}
