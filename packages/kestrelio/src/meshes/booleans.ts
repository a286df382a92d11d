/*
 * Gives `Mesh` its Boolean operations as the module loads. Each public method hands its operation
 * to `_bool`, which has the kernel work on temporary copies of both meshes and reads the outcome
 * back as a new mesh. That mesh then gets its normals and is returned only if it is closed and its
 * volume is possible for the operation; otherwise a `ModelingError` points to the exact parts.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { Mesh } from './mesh.ts';
import { _fromPoly } from './tessellation.ts';

declare module './mesh.ts' {
  interface Mesh {
    /** The mesh around what either encloses. */
    fuse(other: Mesh): Mesh;
    /** The mesh without what the other encloses. */
    cut(other: Mesh): Mesh;
    /** The mesh around what both enclose. */
    intersect(other: Mesh): Mesh;
    /** A new mesh of the kernel, which the caller frees. */
    _kernelMesh(): number;
    /**
     * The name must match `op`: it selects the volume limits and the method that the messages
     * recommend.
     */
    _bool(other: Mesh, op: number, name: keyof typeof METHODS): Mesh;
  }
}

/** What the operations are called on exact parts. */
const METHODS = { union: 'fuse', difference: 'cut', intersection: 'intersect' } as const;

attachMethods(Mesh, {
  fuse(other) {
    return this._bool(other, k.PolyBooleanOp.UNION, 'union');
  },

  cut(other) {
    return this._bool(other, k.PolyBooleanOp.DIFFERENCE, 'difference');
  },

  intersect(other) {
    return this._bool(other, k.PolyBooleanOp.INTERSECTION, 'intersection');
  },

  _kernelMesh() {
    // The kept kernel mesh serves only while the arrays still have the fingerprint from when they
    // were read; after a write to them, it would give the old shape. It is copied because `_bool`
    // deletes its operands.
    if (this._poly?.alive && this._key === this._fingerprint()) {
      return k.poly_copy(this._poly.pointer);
    }
    if (this.length === 0) {
      throw new RangeError('mesh Booleans need triangles: this mesh has none');
    }
    return kernelCall(
      'mesh',
      () => ext.poly_from_triangles(this.vertices, this.triangles),
      'the mesh may have no triangle with an area',
    );
  },

  _bool(other, op, name) {
    // The declared type doesn't hold back callers in plain JavaScript, who may pass an exact part
    // here.
    if (!(other instanceof Mesh)) {
      throw new TypeError(
        `cannot ${METHODS[name]} a mesh with a ${_typeName(other)} value; take the mesh of a part, part.mesh(), or make a part of this one, mesh.toPart()`,
      );
    }
    const operation = `mesh ${name}`;
    const result = kernelCall(
      operation,
      () => {
        // Filled one at a time, so that if the second mesh can't be converted, the first is still
        // freed in `finally`. A mesh combined with itself gets two separate copies.
        const operands: number[] = [];
        try {
          for (const mesh of [this, other]) operands.push(mesh._kernelMesh());
          return _fromPoly(k.poly_boolean(operands[0]!, operands[1]!, op), false);
        } finally {
          for (const operand of operands) ext.delete_polybrep(operand);
        }
      },
      'both meshes must be closed: mesh.repaired() closes them',
    );
    // Must come before `problemOf`, whose limits hold only for volumes that aren't negative.
    if (this.volume < 0 || other.volume < 0) {
      throw new ModelingError(
        `${operation}: a mesh is inside out; mesh.repaired() turns its triangles outward`,
      );
    }
    result.normals = _transferredNormals(result, [this, other]);
    const problem = problemOf(result, this, other, name);
    if (problem === null) return result;
    throw new ModelingError(
      `${operation}: the kernel's mesh Boolean returned ${problem}; do the Boolean on the exact parts and tessellate the result: partA.${METHODS[name]}(partB).mesh()`,
    );
  },
});

/** Degrees between two triangles that still look smooth. */
const SMOOTH = 30;

/** The normals of a result: smooth ones if an operand has any. Cuts turn sharply, and so stay sharp. */
export function _transferredNormals(result: Mesh, operands: readonly Mesh[]): Float32Array | null {
  // One operand with normals is enough. The normals are computed anew from the result's triangles,
  // not copied from the operands.
  if (result.length === 0 || operands.every(({ normals }) => !normals)) return null;
  return ext.crease_normals(result.vertices, result.triangles, SMOOTH);
}

/** Holds the result against the volumes that it may have. */
function problemOf(
  result: Mesh,
  mesh: Mesh,
  other: Mesh,
  name: keyof typeof METHODS,
): string | null {
  const [a, b, volume] = [mesh.volume, other.volume, result.volume];
  // For volumes of 8 and 1, a union may have 8 to 9, a difference 7 to 8 and an intersection 0 to
  // 1.
  const [low, high] = {
    union: [Math.max(a, b), a + b],
    difference: [Math.max(0, a - b), a],
    intersection: [0, Math.min(a, b)],
  }[name] as [number, number];
  // Relative to the size of the operands: volumes of 8 and 1 allow 0.000009 beyond either limit.
  const slack = 1e-6 * (Math.abs(a) + Math.abs(b));
  const openEdges = result._openEdgeCount();
  // Tested first, since the volume of an open mesh tells nothing. An empty result has no open
  // edges and a volume of 0, so the intersection of meshes that lie apart passes.
  if (openEdges > 0) return `an open mesh (${openEdges} open edges)`;
  if (volume >= low - slack && volume <= high + slack) return null;
  return `a volume of ${_formatG(volume)}, where ${_formatG(low)} to ${_formatG(high)} is possible`;
}
