/*
 * Gives shapes' methods a second form as free functions, which find out at run time what they were
 * given and hand the work to a method of it. Loading the module also puts `offset` on Edge and
 * Face, and the `offset` function relies on that for both. Fillet and chamfer choose their target
 * by ownership: corners lead to the sketch that owns them, anything else to the part that owns the
 * first edge. Options that a target has no use for still go through `_opts`, under names declared
 * here with empty lists.
 */
import type { BodySelection } from '../bodies/operands.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import '../parts/merge.ts';
import { Part } from '../bodies/part.ts';
import '../parts/rounds.ts';
import type { ChamferOptions, FilletOptions } from '../parts/rounds.ts';
import { type EdgeSelection, _flattenEdges } from '../bodies/selection.ts';
import { Shell } from '../bodies/shell.ts';
import { type ThickenOptions } from '../sheets/thickening.ts';
import { type OffsetOptions } from '../sketches/offset.ts';
import { Sketch } from '../bodies/sketch.ts';
import { type WireOffsetOptions } from '../sketches/wire-offset.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Vertex } from '../topology/vertex.ts';
import { Wire } from '../topology/wire.ts';
import { _isIterable } from '../values/checks.ts';
import { _typeName } from '../values/text.ts';
import { type PartOffsetOptions } from './face-offset.ts';

/*
 * Methods of shapes as functions.
 */

declareOptions<object>('Shell.offset', 1, []);
declareOptions<object>('Sketch.fillet', 2, []);
declareOptions<object>('Sketch.chamfer', 2, []);
declareOptions<ThickenOptions>('thicken', 2, ['both']);

/**
 * Types only: the bodies come from `attachMethods` below, and the two must be kept in step.
 */
declare module '../topology/edge.ts' {
  interface Edge {
    /** The flat edge moved to its left, or a closed one outward. */
    offset(distance: number, options?: WireOffsetOptions | null): Wire;
  }
}
declare module '../topology/face.ts' {
  interface Face {
    /** A sheet of the face, moved along its normals. */
    offset(distance: number): Shell;
  }
}

attachMethods(Edge, {
  // An edge is offset as a wire of one edge, so the result is a Wire even for a single edge.
  offset(distance, options) {
    return new Wire([this]).offset(distance, options);
  },
});

attachMethods(Face, {
  offset(distance) {
    // The sheet is only a step on the way, so it is made inside the scope, and the moved sheet is
    // what the scope returns.
    return scope(() => this.toShell().offset(distance));
  },
});

/** A shape moved along its normals, or to its side: grown where the distance is positive. */
export function offset(shape: Part, distance: number, options?: PartOffsetOptions | null): Part;
export function offset(shape: Sketch, distance: number, options?: OffsetOptions | null): Sketch;
export function offset(
  shape: Wire | Edge,
  distance: number,
  options?: WireOffsetOptions | null,
): Wire;
export function offset(shape: Shell | Face, distance: number): Shell;
export function offset(
  shape: Part | Sketch | Wire | Edge | Shell | Face,
  distance: number,
  options?: WireOffsetOptions | null,
): Part | Sketch | Wire | Shell {
  // Sketch comes before Shell because a sketch counts as a sheet, too, as the message in `thicken`
  // says. In the Shell branch its options would never reach its own method.
  if (shape instanceof Sketch) return shape.offset(distance, options);
  if (shape instanceof Part) return shape.offset(distance, options as PartOffsetOptions);
  if (shape instanceof Wire || shape instanceof Edge) return shape.offset(distance, options);
  if (shape instanceof Shell || shape instanceof Face) {
    // The overload for sheets and faces has no options, but untyped callers may pass some. They go
    // to `_opts` here, since the call below leaves them out.
    _opts('Shell.offset', options);
    return shape.offset(distance);
  }
  throw new TypeError(
    `offset takes a part, a sketch, a sheet (Shell), a face, a wire or an edge, not a ${_typeName(shape)}`,
  );
}

/** Parts as one part of cells that share the faces between them. */
export function merge(...parts: (Part | Iterable<Part>)[]): Part {
  // A part is kept whole before anything is asked about iterating, and what can't be iterated
  // stays as it is, to be refused later. So `merge(a, [b, c])` gives three items.
  const items = parts.flatMap((item): unknown[] =>
    item instanceof Part || !_isIterable(item) ? [item] : [...item],
  );
  // Counted after flattening: `merge([a, b])` passes, while `merge([a])` is refused with "got 1".
  if (items.length < 2) {
    throw new RangeError(`merge needs two or more parts, got ${items.length}`);
  }
  const [first, ...others] = items;
  // Only the first item is checked here, because the method is called on it. The others go on
  // unchecked to `Part.merge`.
  if (!(first instanceof Part)) throw new TypeError(`merge takes parts, not a ${_typeName(first)}`);
  return first.merge(...(others as BodySelection[]));
}

/** A face or a sheet made a solid, as thick as told along its normals. */
export function thicken(
  surface: Face | Shell,
  thickness: number,
  options?: ThickenOptions | null,
): Part {
  _opts('thicken', options, arguments.length);
  if (!(surface instanceof Shell || surface instanceof Face)) {
    throw new TypeError(
      `thicken takes a face or a sheet (Shell, Sketch), not a ${_typeName(surface)}; use shell() or offset() for parts`,
    );
  }
  return scope(() => {
    const sheet = surface instanceof Face ? surface.toShell() : surface;
    // Options that are null or left out mean the same as `both: false`.
    return sheet.thicken(thickness, { both: options?.both ?? false });
  });
}

/** Rounds corners of a sketch, given as its vertices, or edges of a part. */
export function fillet(corners: Vertex | readonly Vertex[], radius: number): Sketch;
/**
 * Only this overload has options; the one for corners of a sketch takes none.
 */
export function fillet(edges: EdgeSelection, radius: number, options?: FilletOptions | null): Part;
export function fillet(
  items: Vertex | readonly Vertex[] | EdgeSelection,
  radius: number,
  options?: FilletOptions | null,
): Sketch | Part {
  // Corners are tried first. Null means that the items are to be read as edges, while corners of
  // mixed or foreign owners throw before any edge is looked for.
  const sketch = _ownerSketch(items);
  if (!sketch) return ownerPart(items, 'fillet').fillet(items as EdgeSelection, radius, options);
  _opts('Sketch.fillet', options);
  return sketch.fillet(radius, items as Vertex[]);
}

/** Cuts off corners of a sketch, given as its vertices, or edges of a part. */
export function chamfer(corners: Vertex | readonly Vertex[], length: number): Sketch;
export function chamfer(
  edges: EdgeSelection,
  length: number,
  options?: ChamferOptions | null,
): Part;
export function chamfer(
  items: Vertex | readonly Vertex[] | EdgeSelection,
  length: number,
  options?: ChamferOptions | null,
): Sketch | Part {
  const sketch = _ownerSketch(items);
  // An empty array ends up here as well, since it names no sketch.
  if (!sketch) return ownerPart(items, 'chamfer').chamfer(items as EdgeSelection, length, options);
  _opts('Sketch.chamfer', options);
  return sketch.chamfer(length, items as Vertex[]);
}

/**
 * Judges by the first edge alone and leaves the rest of the selection to the part's own method.
 * With no first edge the owner is undefined, which ends in the same TypeError as an owner of
 * another kind.
 */
function ownerPart(edges: unknown, what: string): Part {
  const owner = _flattenEdges(edges)[0]?._owner;
  if (owner instanceof Part) return owner;
  throw new TypeError(`${what} takes edges of a part, or vertices of a sketch`);
}

/** The sketch that corners belong to, or null for what are no corners. */
export function _ownerSketch(items: unknown): Sketch | null {
  // Only a single vertex or a true array can be corners; any other iterable gives an empty list
  // here, and so null.
  const vertices = items instanceof Vertex ? [items] : Array.isArray(items) ? [...items] : [];
  // One item that is no vertex makes the whole list count as no corners. The test for length is
  // needed because `every` holds for an empty list.
  if (vertices.length === 0 || !vertices.every((item) => item instanceof Vertex)) return null;
  const [owner, ...others] = vertices.map(({ _owner }) => _owner);
  // Owners are compared by identity, so corners of two equal but separate sketches are refused.
  // Vertices of a part throw, too, rather than giving null.
  if (owner instanceof Sketch && others.every((other) => other === owner)) return owner;
  throw new RangeError(
    'these vertices do not all belong to one sketch; call sketch.fillet(radius, vertices) or sketch.chamfer(length, vertices)',
  );
}
