import type { BrepId, Rgb, Tag } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { _orElse } from '../kernel/fallback.ts';
import { _withMemoryFile } from '../kernel/memory-files.ts';
import { ext, k } from '../kernel/module.ts';
import { _putFaceAttrs } from '../topology/tags.ts';

/** What a body carries beside its shape: the tags of its faces and edges and, where it has any, colours and names. */
export type Mark = readonly [
  faces: readonly (readonly Tag[])[],
  edges: readonly (readonly Tag[])[],
  attributes?: readonly [colors: readonly (Rgb | null)[], names: readonly (string | null)[]],
];

/** Stands for a body in a value that goes from one kernel to another. */
export interface BodyReference {
  readonly $body: number;
}

interface Head {
  readonly value: unknown;
  readonly sizes: readonly number[];
  readonly marks?: readonly (Mark | null)[];
}

const LENGTH_BYTES = 4;

/** A value as bytes, with the bodies that it refers to: the length of a head, the head as JSON, and the bodies. */
export function _encoded(value: unknown, bodies: readonly BrepId[]): Uint8Array<ArrayBuffer> {
  const files = bodies.map(_bodyBytes);
  const sizes = files.map((file) => file.length);
  const head = new TextEncoder().encode(
    JSON.stringify({ value, sizes, marks: bodies.map(_carried) } satisfies Head),
  );
  const size = sizes.reduce((sum, one) => sum + one, LENGTH_BYTES + head.length);
  const bytes = new Uint8Array(size);
  new DataView(bytes.buffer).setUint32(0, head.length, true);
  let at = LENGTH_BYTES;
  for (const part of [head, ...files]) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}

/** The value in such bytes, its bodies read into this kernel. */
export function _decoded(bytes: Uint8Array): unknown {
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true);
  const start = LENGTH_BYTES + length;
  const head = JSON.parse(new TextDecoder().decode(bytes.subarray(LENGTH_BYTES, start))) as Head;
  const bodies = new Map<number, BrepId>();
  const read = (index: number): BrepId => {
    const from = head.sizes.slice(0, index).reduce((sum, size) => sum + size, start);
    const body = _readBody(bytes.subarray(from, from + head.sizes[index]!));
    bodies.set(index, body); // before it is marked, so that a failure there frees it
    const mark = head.marks?.[index];
    if (mark) _putMark(body, mark);
    return body;
  };
  const restore = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(restore);
    if (typeof value !== 'object' || value === null) return value;
    const { $body: index } = value as Partial<BodyReference>;
    if (typeof index === 'number') return bodies.get(index) ?? read(index);
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, restore(entry)]));
  };
  try {
    return restore(head.value);
  } catch (error) {
    for (const body of bodies.values()) ext.delete_brep(body);
    throw error;
  }
}

export function _bodyBytes(body: BrepId): Uint8Array {
  return _withMemoryFile((name) => {
    k.brep_write_to_file(body, name, false);
    return k.FS.readFile(name);
  });
}

export function _readBody(bytes: Uint8Array): BrepId {
  return _withMemoryFile((name) => {
    k.FS.writeFile(name, bytes);
    return k.read_brep_from_file(name, null, false);
  });
}

export function _carried(body: BrepId): Mark {
  const [faces, edges] = ext.topology_tags(body);
  const [colors, names] = ext.face_attrs(body);
  const isPlain = colors.every((color) => !color) && names.every((name) => !name);
  return isPlain ? [faces, edges] : [faces, edges, [colors, names]];
}

/** Where the marks don't fit the body, it goes without. */
export function _putMark(body: BrepId, [faces, edges, attributes]: Mark): void {
  const put = () => {
    ext.set_topology_tags(body, faces, edges);
    if (attributes) _putFaceAttrs(body, ...attributes);
  };
  _orElse(undefined, () => kernelCall('marks', put));
}
