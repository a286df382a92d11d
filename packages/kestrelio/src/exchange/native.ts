/*
 * Turns shapes into the bytes of .smb and .smp files and back, through the kernel. An .smb file
 * passes through a memory file and holds one body; an .smp file is a list of flat tuples handed to
 * the kernel directly, in which a wire is spread over one tuple for each edge. The public
 * functions check options or contents first and do the kernel work inside a scope. `_smb` and
 * `_smp` open none themselves, so whoever calls them has to.
 */
import type { BrepId, CurveId, PartItem } from '@zorlen/nurbs-kernel';
import { _Body } from '../topology/body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { _withMemoryFile } from '../kernel/memory-files.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Mesh } from '../meshes/mesh.ts';
import { type FoldRecord, Part } from '../bodies/part.ts';
import type { Shell } from '../bodies/shell.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import type { Shape } from '../topology/shape.ts';
import { Vertex } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { toRgb } from '../values/colours.ts';
import { _asBytes } from '../values/files.ts';
import { _typeName } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import { type Writable, _isList, _items, _withArticle } from './items.ts';
import { _body } from './read-body.ts';

export interface NativeOptions {
  /** Text instead of bytes that are quicker to read. */
  ascii?: boolean;
}
// The 1 is the index of `options` among the arguments.
declareOptions<NativeOptions>('toSmb', 1, ['ascii']);
declareOptions<NativeOptions>('toSmp', 1, ['ascii']);

/** One body with its exact geometry, as the bytes of an .smb file. */
export function toSmb(shapes: Writable, options?: NativeOptions | null): Uint8Array {
  _opts('toSmb', options, arguments.length);
  return scope(() => _smb(shapes, options?.ascii ?? false, 'toSmb'));
}

/** The body in an .smb file. */
export function fromSmb(contents: unknown): Part | Shell {
  return _fromSmb(_bytes(contents, 'fromSmb'), 'fromSmb');
}

/** Bodies, edges and wires with their names and colours, as the bytes of an .smp file. */
export function toSmp(shapes: Writable, options?: NativeOptions | null): Uint8Array {
  _opts('toSmp', options, arguments.length);
  return scope(() => _smp(shapes, options?.ascii ?? false, 'toSmp'));
}

/** What an .smp file holds: one shape, or a list of several. */
export function fromSmp(contents: unknown): Shape | ShapeList<Shape> {
  const bytes = _bytes(contents, 'fromSmp');
  return scope(() => {
    const items = kernelCall('fromSmp', () => ext.part_items(bytes));
    const shapes = toShapes(items);
    if (shapes.length === 0) throw new RangeError('the .smp file holds no bodies or curves');
    // A list of one shape therefore comes back as the bare shape, not as a list.
    return shapes.length === 1 ? shapes[0]! : _list(shapes);
  });
}

export function _smb(shapes: Writable, ascii: boolean, what: string): Uint8Array {
  // Refusals come from here, before a memory file is asked for.
  const body = _oneBody(shapes, what);
  return _withMemoryFile((name) => {
    kernelCall(what, () => k.brep_write_to_file(body._brep, name, ascii));
    return k.FS.readFile(name);
  });
}

export function _fromSmb(bytes: Uint8Array, what: string): Part | Shell {
  return scope(() => {
    const brep = _withMemoryFile((name) => {
      k.FS.writeFile(name, bytes);
      return kernelCall(what, () => k.read_brep_from_file(name, null, false));
    });
    // The body is built from the kernel's id alone, once the memory file has been read.
    return _body(brep, null, null, what);
  });
}

/** The single body to write. */
export function _oneBody(shapes: unknown, what: string): _Body {
  // Nested lists are flattened first, so [[box]] is one body. An empty list fails the count below
  // just as two bodies do.
  const items = _items(shapes, false, what);
  if (items.length !== 1) {
    throw new RangeError(
      'an .smb file holds one body; fuse the parts, save them separately, or save them to an .smp file (which holds several, with their names and colors)',
    );
  }
  const [item] = items as [_Body | Mesh];
  if (item instanceof _Body) return item;
  // A mesh counts as an item, so a single one gets past the count and is refused here.
  throw new TypeError(`an .smb file holds an exact body, not a ${_typeName(item)}`);
}

/** The bytes of a part file. Its curves are copies, which the kernel frees afterwards. */
export function _smp(shapes: unknown, ascii: boolean, what: string): Uint8Array {
  // Each copy is noted as soon as it is made, so the `finally` below frees it even if a later
  // shape is refused or the kernel call fails.
  const copies: CurveId[] = [];
  let wires = 0;
  const curveItem = (edge: Edge, wire: number): PartItem => {
    const copy = edge._copyCurve();
    copies.push(copy);
    // The places are body, curve, name, colour, wire number and folds. Exactly one of the first
    // two is set, and wire number -1 marks an edge that stands alone.
    return [null, copy, null, null, wire, null];
  };
  const itemsOf = (shape: unknown): PartItem[] => {
    if (shape instanceof Face) return [bodyItem(shape.toShell())];
    if (shape instanceof _Body) return [bodyItem(shape)];
    if (shape instanceof Edge) return [curveItem(shape, -1)];
    if (shape instanceof Wire) {
      wires += 1;
      // The count was raised before the edges are gone through, so they all share one number. A
      // wire of two edges, a lone edge and another wire of one edge give 0, 0, -1, 1.
      return shape._edges.map((edge) => curveItem(edge, wires - 1));
    }
    if (_isList(shape)) return Array.from(shape).flatMap(itemsOf);
    throw new TypeError(refusalOf(shape, what));
  };
  try {
    const items = itemsOf(shapes);
    if (items.length === 0) throw new RangeError(`${what}: nothing to write`);
    return kernelCall(what, () => ext.part_bytes(items, ascii));
  } finally {
    // Only the curve copies are freed; the bodies went in by their own ids and still belong to
    // their shapes.
    for (const copy of copies) ext.delete_curve(copy);
  }
}

/**
 * Describes a body by its own kernel id, without a copy. Folds are flattened two levels into one
 * run of numbers, eight for each fold, which `toFolds` cuts up again: two folds become 16 numbers.
 * An empty name or no folds is written as null.
 */
function bodyItem(body: _Body): PartItem {
  const { name, color } = body;
  const folds = body instanceof Part ? body._folds : [];
  return [
    body._brep,
    null,
    name || null,
    color ? toRgb(color as Parameters<typeof toRgb>[0]) : null,
    -1,
    folds.length > 0 ? folds.flat(2) : null,
  ];
}

function refusalOf(item: unknown, what: string): string {
  if (item instanceof Mesh) {
    return `${what}: an .smp file holds exact bodies and curves, not a Mesh: write meshes with exportStl, exportObj or exportGlb`;
  }
  const hint = item instanceof Vertex || item instanceof Vector ? ': exportStep writes points' : '';
  return `${what}: an .smp file holds parts, sheets, faces, edges and wires, not ${_withArticle(_typeName(item))}${hint}`;
}

/** A wire stands where its first edge does. */
function toShapes(items: readonly PartItem[]): Shape[] {
  const wires = new Map<number, Edge[]>();
  // A wire is held as a plain array until all items are read, since its later edges may come after
  // other shapes. Wire numbers 0, -1, 0 give two places: the array of the first and third edge,
  // then the lone edge.
  const places = items.flatMap(([brep, curve, name, color, wire, folds]): (Shape | Edge[])[] => {
    if (brep !== null) return [toBody(brep, name, color, folds)];
    const edge = Edge._fromCurve(curve!);
    if (wire < 0) return [edge];
    const known = wires.get(wire);
    if (known) {
      known.push(edge);
      return [];
    }
    wires.set(wire, [edge]);
    // The array is wrapped in another because `flatMap` removes one level. It must be the very
    // array in the map, so that edges pushed later reach this place too.
    return [wires.get(wire)!];
  });
  return places.map((place) => (Array.isArray(place) ? Wire._raw(place) : place));
}

function toBody(
  brep: BrepId,
  name: string | null,
  color: unknown,
  folds: readonly number[] | null,
): Part | Shell {
  const body = _body(brep, name || null, color, 'fromSmp');
  // Folds belong to parts only; for a shell they are dropped. The part with folds is made on the
  // same handle.
  return folds && body instanceof Part ? body._like(body._h, { _folds: toFolds(folds) }) : body;
}

/**
 * Two triples and two single numbers; this must match what `bodyItem` flattens.
 */
const FOLD_SIZE = 8;

function toFolds(numbers: readonly number[]): FoldRecord[] {
  // Numbers left over after the last full group are ignored: 17 numbers give two folds.
  return Array.from({ length: Math.floor(numbers.length / FOLD_SIZE) }, (_, index) => {
    const fold = numbers.slice(index * FOLD_SIZE, (index + 1) * FOLD_SIZE);
    return [fold.slice(0, 3), fold.slice(3, 6), fold[6]!, fold[7]!];
  });
}

/** The contents of a file, which may also be given as text. */
export function _bytes(contents: unknown, what: string): Uint8Array {
  // Text is encoded as UTF-8. Empty contents still give an array, which is truthy, so they pass
  // here and are left to the reader.
  const bytes =
    typeof contents === 'string' ? new TextEncoder().encode(contents) : _asBytes(contents);
  if (bytes) return bytes;
  throw new TypeError(
    `${what} reads the contents of a file, as bytes or text, not ${_withArticle(_typeName(contents))}`,
  );
}
