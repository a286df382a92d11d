/*
 * Thins out meshes, by a share, to a number of triangles or as far as a tolerance allows. The
 * request is first turned into one share to remove, which `thinned` reaches in repeated runs of
 * `_decimated`, each checked for collapse and for a changed border. With a tolerance, ever gentler
 * shares are tried until the result lies close enough to the original.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _isPositive } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import { Mesh } from './mesh.ts';

export interface DecimateOptions {
  /** How many triangles to leave, in place of the share to remove. */
  triangles?: number | null;
  /** How far the result may lie off the mesh. It then keeps as many triangles as that takes. */
  tolerance?: number | null;
}
// The one positional parameter is the fraction.
declareOptions<DecimateOptions>('Mesh.decimate', 1, ['triangles', 'tolerance']);

declare module './mesh.ts' {
  interface Mesh {
    /** The mesh with fewer triangles: without a share of them, from 0 to 1, or with a number that is given. */
    decimate(fraction?: number | null, options?: DecimateOptions | null): Mesh;
    _decimated(fraction: number, original?: Mesh | null, angle?: number): Mesh;
  }
}

attachMethods(Mesh, {
  decimate(fraction = null, options = null) {
    // `arguments.length` counts what the caller really passed, whatever the defaults fill in.
    _opts('Mesh.decimate', options, arguments.length);
    const { triangles = null, tolerance = null } = options ?? {};
    if (tolerance !== null && !_isPositive(tolerance)) {
      throw new RangeError('decimate: the tolerance must be positive');
    }
    const share = shareToRemove(this, fraction, triangles, tolerance);
    if (tolerance === null) return thinned(this, share);
    // Goes from the coarsest mesh to finer ones, keeping half as many triangles again each time.
    // From a share of 0.99 it tries to keep 0.01, 0.015, 0.0225 and so on up to about 0.865,
    // twelve tries at most. A share of 0 skips the loop.
    for (let left = 1 - share; left < 1; left *= 1.5) {
      const mesh = _orElse(null, () => thinned(this, 1 - left));
      // A null mesh counts like one that lies too far off, and the next try keeps more.
      if (mesh && _deviation(this, mesh) <= tolerance) return mesh;
    }
    // No share was good enough, so the kernel is asked to remove nothing. An error here reaches
    // the caller.
    return this._decimated(0);
  },

  _decimated(fraction, original = null, angle = 30) {
    if (this.length === 0) throw new RangeError('decimate: the mesh has no triangles');
    const { vertices, triangles } = kernelCall(
      'decimate',
      () => ext.decimate_triangles(this.vertices, this.triangles, fraction, angle),
      'is the mesh made of triangles with an area?',
    );
    const normals = triangles.length > 0 ? ext.crease_normals(vertices, triangles, angle) : null;
    const result = new Mesh(vertices, triangles, normals);
    // Of 1000 triangles with a fraction of 0.9, about 100 are asked, and fewer than 50 count as a
    // collapse.
    const asked = this.length * (1 - fraction);
    if (result.length < 0.5 * asked) {
      throw new ModelingError(
        `decimate: the kernel's decimation collapsed the mesh to ${result.length} triangles, where about ${Math.round(asked)} were asked (it does so with meshes of long thin triangles, such as the flat faces of a coarse mesh of a part); mesh the part with a larger tolerance instead, or decimate a finer mesh`,
      );
    }
    // In later runs, the border is held against the mesh that the person gave, not against the
    // previous run.
    const before = (original ?? this)._openEdgeCount();
    const after = result._openEdgeCount();
    if (after === before) return result;
    throw new ModelingError(
      before === 0
        ? `decimate: the decimation left the mesh open (${after} open edges); remove a smaller share`
        : `decimate: the decimation changed the border of the open mesh (${before} open edges, then ${after}): the kernel keeps a border only where the mesh has points inside it`,
    );
  },
});

/** With a tolerance alone, as many triangles go as it allows. */
const MOST = 0.99;

function shareToRemove(
  mesh: Mesh,
  fraction: number | null,
  triangles: number | null,
  tolerance: number | null,
): number {
  if (fraction !== null && triangles !== null) {
    throw new RangeError('decimate: give a fraction or triangles, not both');
  }
  if (triangles !== null) {
    // Four triangles make a tetrahedron, the smallest closed mesh with flat faces.
    if (!(Number.isInteger(triangles) && triangles >= 4)) {
      throw new RangeError('decimate: triangles must be a whole number, 4 at least');
    }
    // 250 of 1000 triangles gives 0.75. Asking for more than there are gives 0, and the divisor of
    // at least 1 lets an empty mesh through to the clearer error in `_decimated`.
    return Math.max(0, 1 - triangles / Math.max(mesh.length, 1));
  }
  // NaN fails both comparisons below, so a call that gives nothing ends in the error.
  const share = fraction ?? (tolerance === null ? Number.NaN : MOST);
  if (share >= 0 && share < 1) return share;
  throw new RangeError('decimate: give the fraction to remove, from 0 to below 1, or triangles');
}

const MAX_RUNS = 4;

/** One run may stop early, where much is locked that the next one finds free. */
function thinned(mesh: Mesh, share: number): Mesh {
  const wanted = mesh.length * (1 - share);
  let result = mesh._decimated(share);
  for (let run = 1; run < MAX_RUNS && result.length > 1.05 * wanted; run += 1) {
    // The share is worked out anew from what is left: if 100 of 1000 are wanted and the first run
    // leaves 400, the next one removes 0.75.
    const next = result._decimated(1 - wanted / result.length, mesh);
    // A run that takes away less than 1% ends the attempts, and its result is dropped.
    if (next.length > 0.99 * result.length) break;
    result = next;
  }
  return result;
}

/** The largest distance between two meshes, measured at their points and in the middle of their triangles. */
export function _deviation(a: Mesh, b: Mesh): number {
  if (a.length === 0 || b.length === 0) {
    throw new RangeError('decimate: a mesh without triangles');
  }
  // Reduced one by one, since spreading a long array into `Math.max` can exceed the limit on
  // arguments.
  const farthest = (from: Mesh, to: Mesh) =>
    ext
      .mesh_nearest_points(to.vertices, to.triangles, samplesOf(from))
      .distances.reduce((most, distance) => Math.max(most, distance), 0);
  // Measured both ways: if a peak was cut off, the points left may all lie on the original, while
  // the lost tip lies far from the result.
  return Math.max(farthest(a, b), farthest(b, a));
}

function samplesOf({ vertices, triangles }: Mesh): Float64Array {
  // `triangles` holds three entries for each triangle, just the room that one middle point takes.
  // Four points and four triangles give 24 numbers, or 8 samples.
  const samples = new Float64Array(vertices.length + triangles.length);
  samples.set(vertices);
  for (let at = 0; at < triangles.length; at += 3) {
    for (let axis = 0; axis < 3; axis += 1) {
      const sum = [0, 1, 2].reduce(
        (total, corner) => total + vertices[3 * triangles[at + corner]! + axis]!,
        0,
      );
      // `at` moves in threes, so it is also the offset of this triangle's middle point behind the
      // copied vertices.
      samples[vertices.length + at + axis] = sum / 3;
    }
  }
  return samples;
}
