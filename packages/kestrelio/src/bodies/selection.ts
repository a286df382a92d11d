import type { KernelEdge, KernelFace } from '@zorlen/nurbs-kernel';
import { _Body } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { KernelError } from '../kernel/errors.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { k } from '../kernel/module.ts';
import { _angleKind, _outerAngles } from '../topology/convexity.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { _descendants } from '../topology/tags.ts';
import { Wire } from '../topology/wire.ts';
import { _kindOf, _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _isIterable } from '../values/checks.ts';
import { Part } from './part.ts';

/** Edges, the edges of faces and wires, or any nesting of lists of them. */
export type EdgeSelection = Edge | Face | Wire | Iterable<EdgeSelection>;
/** Faces, or any nesting of lists of them. */
export type FaceSelection = Face | Iterable<FaceSelection>;

/*
 * Faces and edges are picked on one version of a body and used on another. Those of this body stand
 * for themselves, those of an earlier version for what became of them, and those of an unrelated body
 * for whatever lies in their place.
 */
declare module '../topology/body.ts' {
  interface _Body {
    /** This body's edges for a selection, each once. Refuses an empty one. */
    _ownEdges(edges: EdgeSelection): KernelEdge[];
    /** This body's faces for a selection, each once. */
    _ownFaces(faces: FaceSelection): KernelFace[];
    /** The selection as edges of this body; an edge that became several hands its size to each. */
    _resolved<Sizes>(edges: EdgeSelection, sizes?: Sizes): [edges: ShapeList<Edge>, sizes: Sizes];
  }
}

attachMethods(_Body, {
  _ownEdges(selection) {
    const edges = _flattenEdges(selection);
    const isOwn = (edge: Edge) => edge._e !== null && edge._owner?._h === this._h;
    const foreign = edges.filter((edge) => !isOwn(edge));
    const descendants = new Map(
      _descendants(this, foreign, false).map((found, at) => [foreign[at]!, found]),
    );
    let places: PlacedEdge[] | undefined;
    const found = edges.flatMap((edge): readonly KernelEdge[] => {
      if (isOwn(edge)) return [edge._e!];
      const heirs = descendants.get(edge)!;
      if (heirs.length > 0) return heirs;
      places ??= k.brep_edges(this._brep).map((item) => placeOf(Edge._of(this, item)));
      const wanted = placeOf(edge);
      const match = places.find((place) => areInOnePlace(place, wanted, toleranceOf(this)));
      if (!match) throw new RangeError(`${edge} is not an edge of this part`);
      return [match.edge._e!];
    });
    if (found.length === 0) throw new RangeError('no edges selected');
    return [...new Set(found)];
  },

  _ownFaces(selection) {
    const faces = _flattenFaces(selection);
    const isOwn = (face: Face) => face._owner._h === this._h;
    const foreign = faces.filter((face) => !isOwn(face));
    const descendants = new Map(
      _descendants(this, foreign, true).map((found, at) => [foreign[at]!, found]),
    );
    const found = faces.flatMap((face): readonly KernelFace[] => {
      if (isOwn(face)) return [face._f];
      const heirs = descendants.get(face)!;
      if (heirs.length > 0) return heirs;
      const match = faceInPlace(this, face);
      if (!match) throw new RangeError(`${face} is not a face of this part`);
      return [match._f];
    });
    return [...new Set(found)];
  },

  _resolved<Sizes>(selection: EdgeSelection, sizes?: Sizes) {
    const edges = _flattenEdges(selection);
    if (edges.every((edge) => edge._e !== null && edge._owner?._h === this._h)) {
      return [_list(edges), sizes as Sizes];
    }
    const own = edges.map((edge) => this._ownEdges(edge).map((item) => Edge._of(this, item)));
    const isOneEach = Array.isArray(sizes) && sizes.length === edges.length;
    const spread = isOneEach ? own.flatMap((heirs, at) => heirs.map(() => sizes[at])) : sizes;
    return [_list(own.flat()), spread as Sizes];
  },
});

/** The face of a body that lies where a face of another one does, and is as large. */
function faceInPlace(body: _Body, face: Face): Face | undefined {
  const inside = face.interiorPoint();
  const tolerance = toleranceOf(body);
  return body
    .faces()
    .find(
      (one) =>
        one.distanceTo(inside) <= tolerance &&
        Math.abs(one.area - face.area) <= 1e-6 * Math.max(1, face.area),
    );
}

/** The body's own face for one that may have been picked on an earlier version of it. */
export function _ownFace(body: _Body, face: Face, what: string): Face {
  if (!(face instanceof Face)) {
    throw new TypeError(`${what}: face must be a Face, got ${_kindOf(face)}`);
  }
  if (face._owner._h === body._h) return face;
  const heirs = _descendants(body, [face], true)[0]!;
  const match = heirs.length === 1 ? new Face(body, heirs[0]!) : faceInPlace(body, face);
  if (match) return match;
  const kind = body instanceof Part ? 'part' : 'shell';
  throw new RangeError(`${what}: ${face} is not a face of this ${kind}`);
}

interface PlacedEdge {
  readonly edge: Edge;
  readonly center: Vector;
  readonly start: Vector;
  readonly end: Vector;
}

function placeOf(edge: Edge): PlacedEdge {
  return { edge, center: edge.center(), start: edge.start, end: edge.end };
}

/** Whether two edges lie in one place, whichever way they run. */
function areInOnePlace(one: PlacedEdge, other: PlacedEdge, tolerance: number): boolean {
  const meets = (a: Vector, b: Vector) => a.isClose(b, tolerance);
  return (
    meets(one.center, other.center) &&
    ((meets(one.start, other.start) && meets(one.end, other.end)) ||
      (meets(one.start, other.end) && meets(one.end, other.start)))
  );
}

const toleranceOf = (body: _Body) => 1e-6 * Math.max(1, body.bbox().diagonal);

/** The selected edges without seams and smooth ones, which can't be rounded. */
export function _sharpEdges(selection: EdgeSelection, operation: string): ShapeList<Edge> {
  const edges = _flattenEdges(selection).filter((edge) => !edge.isSeam);
  const angles = _outerAngles(edges);
  const sharp = edges.filter((edge, at) => {
    const angle = angles[at]!;
    return angle === null ? !joinsSmoothly(edge) : _angleKind(angle) !== 'smooth';
  });
  if (sharp.length === 0) {
    throw new RangeError(
      `${operation}: the selection holds only seam or smooth edges, nothing to ${operation}`,
    );
  }
  return _list(sharp);
}

/** Whether an edge's faces join smoothly, judged by their normals at its middle, where the kernel can't tell the angle. */
function joinsSmoothly(edge: Edge): boolean {
  const [one, other, ...rest] = edge.faces();
  if (!one || !other || rest.length > 0) return false;
  try {
    const middle = edge.center();
    return one.normalAt(middle).angleTo(other.normalAt(middle)) < 0.5;
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof KernelError || error instanceof RangeError) return false;
    throw error;
  }
}

export function _flattenEdges(selection: unknown): Edge[] {
  if (selection instanceof Edge) return [selection];
  if (selection instanceof Face || selection instanceof Wire) return [...selection.edges()];
  return membersOf(selection, 'edges').flatMap(_flattenEdges);
}

export function _flattenFaces(selection: unknown): Face[] {
  if (selection instanceof Face) return [selection];
  return membersOf(selection, 'faces').flatMap(_flattenFaces);
}

function membersOf(selection: unknown, what: string): unknown[] {
  if (_isIterable(selection)) {
    return [...(selection as Iterable<unknown>)];
  }
  throw new TypeError(`expected ${what} or a list of them, got ${_typeName(selection)}`);
}
