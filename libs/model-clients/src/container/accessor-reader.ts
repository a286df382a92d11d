/*
 * Gives access to the numbers of a glTF accessor without copying them out of the binary chunk.
 * accessorReader checks the records and the byte range once, then returns a read function that
 * computes each position on demand.
 */
import type { GlbChunks } from '@zorlen/gltf';
import { recordAt } from './glb-records.ts';

/** The elements of one accessor. */
export interface AccessorReader {
  readonly count: number;
  readonly read: (element: number, component: number) => number;
}

type ReadNumber = (view: DataView, offset: number) => number;

/**
 * Keyed by unknown so that unchecked JSON values can be looked up directly. The true in the wider
 * types selects little-endian, the byte order of glTF.
 */
const componentTypes = new Map<unknown, { readonly size: number; readonly read: ReadNumber }>([
  [5120, { size: 1, read: (view, offset) => view.getInt8(offset) }],
  [5121, { size: 1, read: (view, offset) => view.getUint8(offset) }],
  [5122, { size: 2, read: (view, offset) => view.getInt16(offset, true) }],
  [5123, { size: 2, read: (view, offset) => view.getUint16(offset, true) }],
  [5125, { size: 4, read: (view, offset) => view.getUint32(offset, true) }],
  [5126, { size: 4, read: (view, offset) => view.getFloat32(offset, true) }],
]);

/** Reads numbers where they lie in the binary chunk. Returns nothing when they lie elsewhere. */
export function accessorReader(
  { json, bin }: GlbChunks,
  index: unknown,
  components: number,
): AccessorReader | undefined {
  const accessor = recordAt(json['accessors'], index);
  const view = recordAt(json['bufferViews'], accessor?.['bufferView']);
  const type = componentTypes.get(accessor?.['componentType']);
  const count = accessor?.['count'];
  // A sparse accessor is turned down because some of its values are stored apart from the buffer
  // view.
  if (!accessor || !view || !bin || !type || accessor['sparse'] !== undefined) return undefined;
  if (typeof count !== 'number' || !Number.isInteger(count)) return undefined;

  const { size, read } = type;
  const start = numberOr(view['byteOffset'], 0) + numberOr(accessor['byteOffset'], 0);
  // Without a stated stride the elements are packed: three floats take 12 bytes.
  const stride = numberOr(view['byteStride'], size * components);
  // The last element needs only its own bytes, not a full stride. Three elements of 12 bytes at
  // stride 16 end at 32 + 12 = 44, not 48. An empty accessor reads nothing and skips the range
  // check.
  const end = start + stride * (count - 1) + size * components;
  if (count > 0 && (start < 0 || stride < 0 || end > bin.length)) return undefined;
  const bytes = new DataView(bin.buffer, bin.byteOffset, bin.byteLength);
  return {
    count,
    // Neither index is checked here, so callers must stay below count and components. Integers
    // come back as stored, without scaling.
    read: (element, component) => read(bytes, start + element * stride + component * size),
  };
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' ? value : fallback;
}
