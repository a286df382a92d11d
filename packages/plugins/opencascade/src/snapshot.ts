/*
 * Turns a handle into a snapshot of plain data and back. Each shape becomes B-rep bytes, and its
 * name and looks go beside them as metadata. Reading checks the header before it touches an entry,
 * then rebuilds the shapes in their order. They are adopted together at the end, so a failure
 * halfway leaves no handle behind.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { formatShapeName } from '@zorlen/gltf';
import { readBrep, writeBrep, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import type { OpencascadeContext } from './context.ts';
import {
  presentationOf,
  releaseShapeEntries,
  retainShapeEntries,
  type OpencascadeHandle,
  type ShapeEntry,
} from './shapes.ts';

/**
 * These four values are written into each snapshot and compared exactly on reading, so a change to
 * one of them refuses the snapshots written before.
 */
const KIND = 'opencascade-native-handle';
const VERSION = 2;
const FORMAT = 'bintools';
const OCCT_FORMAT_VERSION = 'BinTools_FormatVersion_CURRENT';

/** Writes the shapes as binary B-rep, without their meshes. */
export function serializeHandle(
  { handle }: { readonly handle: OpencascadeHandle },
  _runtime: KernelRuntime,
  { occt }: OpencascadeContext,
): NativeHandleSnapshot {
  return {
    kind: KIND,
    version: VERSION,
    format: FORMAT,
    occtFormatVersion: OCCT_FORMAT_VERSION,
    entries: handle.map(({ shape, ...metadata }, index) => {
      // One shape that can't be written fails the whole snapshot, rather than being missing from
      // it unnoticed.
      const brep = writeBrep(occt, shape);
      if (brep) return { brep, metadata };
      throw new Error(`OpenCascade native-handle snapshot write failed for shape ${index}.`);
    }),
  };
}

export function deserializeHandle(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  _runtime: KernelRuntime,
  { occt }: OpencascadeContext,
): OpencascadeHandle {
  // Declared outside of the try block, since the catch block needs the shapes read before the
  // failure.
  const entries: ShapeEntry[] = [];
  try {
    for (const entry of readSerializedEntries(serialized)) {
      // The length before the push is the index of this entry.
      entries.push(deserializeShapeEntry(occt, entry, entries.length));
    }
  } catch (error) {
    releaseShapeEntries(entries);
    throw error;
  }
  return retainShapeEntries(entries);
}

function readSerializedEntries(value: NativeHandleSnapshot): readonly unknown[] {
  if (!isPlainRecord(value)) {
    throw new TypeError('Invalid OpenCascade native-handle snapshot: expected an object.');
  }
  const { kind, version, format, occtFormatVersion, entries }: PlainRecord = value;
  if (kind !== KIND || version !== VERSION) {
    throw new Error(`Unsupported OpenCascade native-handle snapshot schema: ${kind}/${version}`);
  }
  if (format !== FORMAT || occtFormatVersion !== OCCT_FORMAT_VERSION || !Array.isArray(entries)) {
    throw new Error(
      `Unsupported OpenCascade native-handle snapshot format: ${format}/${occtFormatVersion}`,
    );
  }
  return entries;
}

function deserializeShapeEntry(oc: OpenCascadeInstance, entry: unknown, index: number): ShapeEntry {
  // An entry that is no record counts as an empty one, and so ends in the read error below with
  // its index.
  const { brep, metadata }: PlainRecord = isPlainRecord(entry) ? entry : {};
  const shape = brep instanceof Uint8Array ? readBrep(oc, brep) : undefined;
  if (!shape) {
    throw new Error(`OpenCascade native-handle snapshot read failed for shape ${index}.`);
  }
  // Object() turns missing metadata into an empty object. The name then follows from the index.
  const presentation = presentationOf(Object(metadata));
  return { ...presentation, name: presentation.name ?? formatShapeName(index), shape };
}
