import type { GLTF } from '@gltf-transform/core';
import type { Bounds } from './primitive-checks.ts';
import { RangeMemo } from './range-memo.ts';

const ARRAY_BUFFER = 34962;
const ELEMENT_ARRAY_BUFFER = 34963;
const UNSIGNED_SHORT = 5123;
const UNSIGNED_INT = 5125;
const FLOAT = 5126;

/** The chunk and file lengths of a GLB are unsigned 32-bit numbers. */
export const MAX_GLB_LENGTH = 0xffff_ffff;

/**
 * Where each array will lie in the binary data. Nothing is copied before `writeBin`, and an array that
 * is added twice is stored once; only accessors of different layouts never share a buffer view, which
 * glTF forbids without a byte stride.
 */
export class BinaryPlan {
  readonly bufferViews: GLTF.IBufferView[] = [];
  readonly accessors: GLTF.IAccessor[] = [];
  byteLength = 0;
  readonly #sources: ArrayBufferView[] = [];
  readonly #planned = new RangeMemo<number>();

  /** Plans bytes that no accessor reads, and gives the index of their buffer view. */
  addBytes(data: Uint8Array): number {
    return this.#planned.get(data, 'bytes', () => this.#addBufferView(data));
  }

  /** Plans positions and gives the index of their accessor, as the methods below do. */
  addPositions(positions: Float32Array, bounds: Bounds): number {
    return this.#planned.get(positions, 'positions', () =>
      this.#addAccessor(positions, ARRAY_BUFFER, {
        componentType: FLOAT,
        count: positions.length / 3,
        type: 'VEC3',
        min: bounds.min,
        max: bounds.max,
      }),
    );
  }

  addVectors(vectors: Float32Array, size: 2 | 3 | 4): number {
    return this.#planned.get(vectors, `vectors of ${size}`, () =>
      this.#addAccessor(vectors, ARRAY_BUFFER, {
        componentType: FLOAT,
        count: vectors.length / size,
        type: `VEC${size}`,
      }),
    );
  }

  addIndices(indices: Uint16Array | Uint32Array): number {
    const componentType = indices.BYTES_PER_ELEMENT === 2 ? UNSIGNED_SHORT : UNSIGNED_INT;
    return this.#planned.get(indices, `indices of ${componentType}`, () =>
      this.#addAccessor(indices, ELEMENT_ARRAY_BUFFER, {
        componentType,
        count: indices.length,
        type: 'SCALAR',
      }),
    );
  }

  /** Copies everything that is planned; gaps keep what the target holds. */
  writeBin(target: Uint8Array, offset: number): void {
    for (const [index, source] of this.#sources.entries()) {
      const bytes = new Uint8Array(source.buffer, source.byteOffset, source.byteLength);
      target.set(bytes, offset + (this.bufferViews[index]?.byteOffset ?? 0));
    }
  }

  #addAccessor(
    data: ArrayBufferView,
    target: number,
    accessor: Omit<GLTF.IAccessor, 'bufferView'>,
  ): number {
    return this.accessors.push({ bufferView: this.#addBufferView(data, target), ...accessor }) - 1;
  }

  #addBufferView(data: ArrayBufferView, target?: number): number {
    const end = this.byteLength + padded(data.byteLength);
    if (end > MAX_GLB_LENGTH) throw new RangeError('Binary buffer exceeds GLB uint32 capacity');
    const view: GLTF.IBufferView = {
      buffer: 0,
      byteOffset: this.byteLength,
      byteLength: data.byteLength,
    };
    if (target !== undefined) view.target = target;
    this.byteLength = end;
    this.#sources.push(data);
    return this.bufferViews.push(view) - 1;
  }
}

/** Chunks and buffer views start at multiples of four bytes. */
export function padded(byteLength: number): number {
  return Math.ceil(byteLength / 4) * 4;
}
