/*
 * Turns a handle's named shapes, and the program they may come with, into a snapshot of plain
 * records and bytes, and back. Writing tags each shape with its type, which selects the reader on
 * the way back. The program's code is made portable when written and bound to the bundler again
 * when restored. Malformed parts throw a `TypeError` that names the entry.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { resolveShapeName } from '@zorlen/gltf';
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import { bindKernelModuleCode, portableKernelModuleCode } from '@zorlen/runtime/kernel-services';
import type { SegmentedModeling } from './default-segments.ts';
import type { Modeling, Shape } from './modeling.ts';
import type { JscadHandle, JscadPart, JscadProgram } from './parts.ts';

/**
 * Writes a list of the parts, each as the library's compact binary of 32-bit floats, or a record of that list and
 * the program.
 */
export function serializeHandle(
  { handle: { parts, program } }: { readonly handle: JscadHandle },
  { bundler }: KernelRuntime,
  { modeling }: SegmentedModeling,
): NativeHandleSnapshot {
  const entries = parts.map(({ shape, name }) => ({ ...toCompactBinary(modeling, shape), name }));
  // Without a program the snapshot is the bare array, so `deserializeHandle` has to accept both
  // forms.
  if (!program) return entries;
  const code = portableKernelModuleCode(program.code, bundler);
  return { parts: entries, program: { ...program, code } };
}

function toCompactBinary({ geometries: { geom2, geom3, path2 } }: Modeling, shape: Shape) {
  if (geom3.isA(shape)) return { type: 'geom3', data: bytesOf(geom3.toCompactBinary(shape)) };
  if (geom2.isA(shape)) return { type: 'geom2', data: bytesOf(geom2.toCompactBinary(shape)) };
  // Whatever is neither geom3 nor geom2 is taken for a path2, without a check.
  return { type: 'path2', data: bytesOf(path2.toCompactBinary(shape)) };
}

function bytesOf({ buffer, byteOffset, byteLength }: Float32Array): Uint8Array {
  // A view, not a copy: the bytes share memory with the floats. Offset and length matter where the
  // floats fill only part of their buffer.
  return new Uint8Array(buffer, byteOffset, byteLength);
}

export function deserializeHandle(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  { bundler }: KernelRuntime,
  { modeling }: SegmentedModeling,
): JscadHandle {
  const { parts: entries, program }: PlainRecord = isPlainRecord(serialized)
    ? serialized
    : { parts: serialized, program: undefined };
  // Also catches a record without `parts` and a snapshot that is null, as both leave `entries`
  // without an array.
  if (!Array.isArray(entries)) {
    throw new TypeError(
      'Invalid JSCAD serialized handle: expected an array of compact-binary entries.',
    );
  }
  const parts = entries.map((entry, index) => restorePart(modeling, entry, index));
  // A program with a missing or mistyped field is left out without an error, and the handle has
  // its parts alone.
  if (!isProgram(program)) return { parts };
  return { parts, program: { ...program, code: bindKernelModuleCode(program.code, bundler) } };
}

function isProgram(value: unknown): value is JscadProgram {
  return (
    isPlainRecord(value) &&
    typeof value['code'] === 'string' &&
    isPlainRecord(value['parameters']) &&
    typeof value['followsDetail'] === 'boolean'
  );
}

function restorePart({ geometries }: Modeling, entry: unknown, index: number): JscadPart {
  const place = `Invalid JSCAD serialized handle entry ${index}`;
  if (!isPlainRecord(entry)) throw new TypeError(`${place}: expected an object.`);
  const { type, data, name: given } = entry;
  // Must come before the type is used as a key of `geometries` below, which has exactly these
  // readers for it.
  if (type !== 'geom2' && type !== 'geom3' && type !== 'path2') {
    throw new TypeError(
      `${place}: unsupported type ${JSON.stringify(type)}; expected geom2, geom3, or path2.`,
    );
  }
  const name = resolveShapeName({
    index,
    name: typeof given === 'string' ? given : undefined,
    source: 'authored',
  });
  // Sizes and kinds of data are checked in `floatsOf`, so the library's reader gets nothing but a
  // `Float32Array`.
  const shape = geometries[type].fromCompactBinary(floatsOf(data, `entry ${index} (${type})`));
  if (geometries.geom3.isA(shape)) {
    // Slivers became lines in single precision, and would be told as faults of the model.
    shape.polygons = shape.polygons.filter((face) => geometries.poly3.measureArea(face) > 0);
  }
  // The name is written onto the restored shape itself as well as into the part, so both agree.
  return { shape: Object.assign(shape, { name }), name, index, sourceName: name };
}

/** Bytes are copied, since a view of them may begin between two floats. */
function floatsOf(data: unknown, place: string): Float32Array {
  // Returned as it is, so the caller's array is shared here, unlike the bytes below.
  if (data instanceof Float32Array) return data;
  const fault = `Invalid JSCAD serialized handle compact binary at ${place}:`;
  const bytes = data instanceof ArrayBuffer ? new Uint8Array(data) : data;
  if (!ArrayBuffer.isView(bytes)) {
    // `typeof` says "object" for null and for arrays, which would tell the reader of the message
    // nothing.
    const found = data === null ? 'null' : Array.isArray(data) ? 'an array' : typeof data;
    throw new TypeError(
      `${fault} expected a Float32Array, an ArrayBuffer or a view over one, but found ${found}.`,
    );
  }
  const { buffer, byteOffset, byteLength } = bytes;
  // A float takes four bytes: 12 bytes make three floats, while 10 are refused here rather than by
  // the constructor's less telling `RangeError`.
  if (byteLength % 4 !== 0) {
    throw new TypeError(`${fault} byte length ${byteLength} is not divisible by 4.`);
  }
  // A `Float32Array` can only begin at a multiple of four. Eight bytes at offset 5 are cut out as
  // bytes 5 to 13 of a new buffer, where they begin at 0 and make two floats.
  return new Float32Array(buffer.slice(byteOffset, byteOffset + byteLength) as ArrayBuffer);
}
