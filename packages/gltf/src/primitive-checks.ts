/*
 * Refuses matrices and geometry that can't be written as valid glTF, by throwing a TypeError at
 * the first rule that is broken. A primitive's positions are checked first, since their count is
 * what normals, colors, indices, texture coordinates and tangents are measured against. Results
 * are kept per range of memory and per primitive, so one PrimitiveChecks can meet the same arrays
 * many times and scan them once. This holds only as long as nobody changes an array between two
 * calls.
 */
import type { GlbScenePrimitive } from './glb-scene.ts';
import { RangeMemo } from './range-memo.ts';
import { dot, normalize, type Vector } from './vectors.ts';

export interface Bounds {
  readonly min: number[];
  readonly max: number[];
}

const AXIS_TOLERANCE = 1e-6; // the dot product of two axes that still count as perpendicular
const UNIT_TOLERANCE = 1e-3; // how far the length of a tangent may be from 1

/** Whether that many corners make whole elements, by the numbers that glTF gives its modes. */
const IS_COMPLETE: readonly ((corners: number) => boolean)[] = [
  () => true, // points
  (corners) => corners % 2 === 0, // lines
  (corners) => corners >= 2, // line loop
  (corners) => corners >= 2, // line strip
  (corners) => corners % 3 === 0, // triangles
  (corners) => corners >= 3, // triangle strip
  (corners) => corners >= 3, // triangle fan
];

/** Refuses a placement that glTF can't express as translation, rotation and scale. Mirrors pass. */
export function validateMatrix(matrix: readonly number[]): void {
  // In column-major order these four are the bottom row, which is 0 0 0 1 for an affine matrix.
  if (
    matrix.length !== 16 ||
    !matrix.every(Number.isFinite) ||
    matrix[3] !== 0 ||
    matrix[7] !== 0 ||
    matrix[11] !== 0 ||
    matrix[15] !== 1
  ) {
    throw new TypeError('Node matrix must be a finite column-major affine SpatialMatrix');
  }
  const columns = [0, 4, 8].map((at): Vector => [matrix[at]!, matrix[at + 1]!, matrix[at + 2]!]);
  const lengths = columns.map((column) => Math.hypot(...column));
  // Finite numbers can still overflow to an infinite length, and a column of length 0 has no
  // direction to normalize.
  if (!lengths.every((length) => length > 0 && length < Infinity)) {
    throw new TypeError('Node matrix must be TRS-decomposable with nonzero scale columns');
  }
  const [x, y, z] = columns.map(normalize) as [Vector, Vector, Vector];
  // Only the angles between the axes count here, not their handedness, which is why mirrors get
  // through.
  if ([dot(x, y), dot(x, z), dot(y, z)].some((lean) => Math.abs(lean) > AXIS_TOLERANCE)) {
    throw new TypeError('Node matrix must be TRS-decomposable without shear');
  }
}

/** The checks of one write. They remember what they have read: arrays are often shared and large. */
export class PrimitiveChecks {
  /**
   * Known by identity: a primitive that was changed after it passed isn't looked at again.
   */
  readonly #passed = new Set<GlbScenePrimitive>();
  readonly #bounds = new RangeMemo<Bounds>();
  readonly #finite = new RangeMemo<void>();
  readonly #greatestIndex = new RangeMemo<number>();

  /** Refuses geometry that a viewer couldn't draw, and gives the bounds of the positions. */
  validatePrimitive(primitive: GlbScenePrimitive): Bounds {
    const { positions, normals, indices } = primitive;
    const bounds = this.#boundsOf(positions);
    // The bounds are needed even for a known primitive, and by now they come from the memo.
    if (this.#passed.has(primitive)) return bounds;

    const vertexCount = positions.length / 3;
    // Empty normals count as none here, though tangents still ask for a full set.
    if (normals !== undefined && normals.length > 0) {
      if (normals.length !== positions.length) {
        throw new TypeError('NORMAL count must match POSITION');
      }
      this.#validateVectors(normals, 3);
    }
    if (indices !== undefined) this.#validateIndices(indices, vertexCount);
    // Without indices, or with an empty array of them, the vertices themselves are the corners: 4
    // vertices drawn as triangles fail, since 4 % 3 is 1, but with 6 indices they pass. A mode
    // outside the table gives undefined and is refused, too.
    if (!IS_COMPLETE[primitive.mode]?.(indices?.length || vertexCount)) {
      throw new TypeError('Primitive mode requires complete topology elements');
    }
    this.#validateTexCoords(primitive, vertexCount);
    this.#validateTangents(primitive, vertexCount);
    if (primitive.colors !== undefined) {
      if (primitive.colors.length !== positions.length) throw countMismatch('COLOR_0');
      this.#validateVectors(primitive.colors, 3);
    }
    this.#passed.add(primitive);
    return bounds;
  }

  #boundsOf(positions: Float32Array): Bounds {
    if (!isWholeVectors(positions, 3)) {
      throw new TypeError('POSITION requires complete nonempty FLOAT vectors');
    }
    return this.#bounds.get(positions, '', () => {
      const bounds = computeMinMax(positions);
      // Reached only if computeMinMax didn't throw, so the positions are known to be finite and
      // needn't be scanned again as normals or colors.
      this.#finite.get(positions, '', () => undefined); // normals may be the same array
      return bounds;
    });
  }

  #validateVectors(vectors: Float32Array, size: number): void {
    assertWholeVectors(vectors, size);
    // The memo stores nothing when this throws, so a bad array is refused each time it turns up.
    this.#finite.get(vectors, '', () => {
      if (!areFinite(vectors)) throw new TypeError('Attribute must contain finite components');
    });
  }

  #validateIndices(indices: Uint16Array | Uint32Array, vertexCount: number): void {
    if (!(indices instanceof Uint16Array || indices instanceof Uint32Array)) {
      throw new TypeError('Indices must use Uint16Array or Uint32Array');
    }
    if (indices.length === 0) return;
    const width = indices.BYTES_PER_ELEMENT;
    // The width is part of the key because the same bytes may be seen as 16-bit and as 32-bit
    // numbers, with different greatest values.
    const greatest = this.#greatestIndex.get(indices, `${width}`, () => greatestOf(indices));
    // The highest number of the type, 65535 for 16 bits, restarts a primitive in glTF. It is
    // refused even where there are enough vertices for it.
    if (greatest === 2 ** (8 * width) - 1) {
      throw new TypeError('Indices must not contain the primitive restart sentinel');
    }
    if (greatest >= vertexCount) throw new TypeError('Index must be less than POSITION count');
  }

  #validateTexCoords(primitive: GlbScenePrimitive, vertexCount: number): void {
    for (const [set, texCoords] of (primitive.texCoords ?? []).entries()) {
      if (texCoords.length !== vertexCount * 2) throw countMismatch(`TEXCOORD_${set}`);
      this.#validateVectors(texCoords, 2);
    }
  }

  #validateTangents(
    { tangents, normals, positions }: GlbScenePrimitive,
    vertexCount: number,
  ): void {
    if (tangents === undefined) return;
    if (tangents.length !== vertexCount * 4) throw countMismatch('TANGENT');
    assertWholeVectors(tangents, 4);
    if (normals?.length !== positions.length) {
      throw new TypeError('TANGENT requires matching NORMAL attributes');
    }
    // A purpose of its own, since an array that is merely finite may still have vectors of the
    // wrong length.
    this.#finite.get(tangents, 'tangents', () => {
      if (!areTangents(tangents)) {
        throw new TypeError('TANGENT must contain unit XYZ vectors and W of -1 or 1');
      }
    });
  }
}

function countMismatch(semantic: string): TypeError {
  return new TypeError(`${semantic} count must match POSITION and contain finite components`);
}

/** The least and the greatest position on each axis. */
export function computeMinMax(positions: ArrayLike<number>): Bounds {
  let [minX, minY, minZ] = [Infinity, Infinity, Infinity];
  let [maxX, maxY, maxZ] = [-Infinity, -Infinity, -Infinity];
  let defect = 0; // turns into NaN with the first component that isn't finite
  // An incomplete vector at the end is passed over, and an empty array gives infinite bounds.
  // #boundsOf lets neither get this far.
  for (let index = 0; index + 2 < positions.length; index += 3) {
    const x = positions[index]!;
    const y = positions[index + 1]!;
    const z = positions[index + 2]!;
    // A finite number minus itself is 0, but for NaN and the infinities the result is NaN, which
    // no later sum removes. Adding up the components themselves could overflow although each one
    // is finite.
    defect += x - x + (y - y) + (z - z);
    if (x < minX) minX = x;
    if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    if (y > maxY) maxY = y;
    if (z < minZ) minZ = z;
    if (z > maxZ) maxZ = z;
  }
  // NaN differs from 0 as well, so one comparison after the loop is enough.
  if (defect !== 0) throw new TypeError('POSITION must contain finite components');
  return { min: [minX, minY, minZ], max: [maxX, maxY, maxZ] };
}

function assertWholeVectors(vectors: unknown, size: number): void {
  if (isWholeVectors(vectors, size)) return;
  throw new TypeError('Attribute requires complete nonempty FLOAT vectors');
}

function isWholeVectors(vectors: unknown, size: number): boolean {
  return vectors instanceof Float32Array && vectors.length > 0 && vectors.length % size === 0;
}

function areFinite(values: Float32Array): boolean {
  let defect = 0;
  // The same sum as in computeMinMax: it stays 0 unless a value isn't finite.
  for (let index = 0; index < values.length; index += 1) defect += values[index]! - values[index]!;
  return defect === 0;
}

function greatestOf(indices: Uint16Array | Uint32Array): number {
  // 0 is also the answer for no indices at all, but #validateIndices returns before it asks.
  let greatest = 0;
  for (let place = 0; place < indices.length; place += 1) {
    if (indices[place]! > greatest) greatest = indices[place]!;
  }
  return greatest;
}

function areTangents(tangents: Float32Array): boolean {
  for (let index = 0; index < tangents.length; index += 4) {
    const length = Math.hypot(tangents[index]!, tangents[index + 1]!, tangents[index + 2]!);
    const handedness = tangents[index + 3]!;
    // The comparison is written so that a length of NaN fails.
    if (!(Math.abs(length - 1) <= UNIT_TOLERANCE) || Math.abs(handedness) !== 1) return false;
  }
  return true;
}
