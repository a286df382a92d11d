/*
 * Sorts out what can be drawn and in which plane. Shapes of various kinds, also in nested lists,
 * are first reduced to loops of edges with a layer and, where known, a plane; kinds that can't be
 * drawn fail with a message naming the operation. The frame is then chosen by sampling points on
 * those loops and testing candidate planes against them.
 */
import { DrawingView } from '../../drawings/view.ts';
import { k } from '../../kernel/module.ts';
import { Mesh } from '../../meshes/mesh.ts';
import { Part } from '../../bodies/part.ts';
import { Sketch } from '../../bodies/sketch.ts';
import { Edge } from '../../topology/edge.ts';
import { Face } from '../../topology/face.ts';
import { _asPlane } from '../../topology/as-plane.ts';
import { Shape } from '../../topology/shape.ts';
import { Vertex } from '../../topology/vertex.ts';
import { Wire } from '../../topology/wire.ts';
import { Plane } from '../../values/plane.ts';
import { _typeName } from '../../values/text.ts';
import { type Vector, _vec } from '../../values/vector.ts';
import { _isList } from '../items.ts';

/** What a drawing shows on one layer. */
export interface Drawable {
  readonly layer: string;
  readonly loops: readonly (readonly Edge[])[];
  /** Where it lies, if it knows. */
  readonly plane: Plane | null;
  readonly linetype?: 'DASHED';
}

export function _drawable(shapes: unknown, what: string): Drawable[] {
  // A view without hidden edges, for instance, would otherwise leave an entry with nothing to
  // draw.
  return drawablesIn(shapes, what).filter(({ loops }) => loops.length > 0);
}

function drawablesIn(shapes: unknown, what: string): Drawable[] {
  if (shapes instanceof DrawingView) {
    // Each edge of a view becomes a loop of its own, so no connection between them is implied.
    const loopsOf = (edges: readonly Edge[]) => edges.map((edge) => [edge]);
    return [
      { layer: 'VISIBLE', loops: loopsOf(shapes.visible), plane: Plane.XY },
      { layer: 'HIDDEN', loops: loopsOf(shapes.hidden), plane: Plane.XY, linetype: 'DASHED' },
    ];
  }
  if (shapes instanceof Part) {
    throw new TypeError(
      `${what} writes 2D shapes, not a Part; write part.section(plane) for a cross-section or the edges of part.outline(plane) for a view`,
    );
  }
  if (shapes instanceof Mesh) throw new TypeError(`${what} cannot write a Mesh`);
  if (shapes instanceof Vertex) throw new TypeError(`${what} writes curves; a Vertex has none`);
  if (shapes instanceof Shape && shapes._isBody()) {
    const faces = shapes.faces();
    if (!faces.every((face) => face.isPlanar)) {
      throw new TypeError(`${what} writes planar shapes; this surface is curved`);
    }
    // Without faces the planarity test above passes and the plane can be null; such a body has no
    // loops either, so `_drawable` drops it.
    const plane = shapes instanceof Sketch ? shapes.plane : (faces[0]?.plane ?? null);
    return [{ layer: layerOf(shapes.name), loops: faces.flatMap(loopsOf), plane }];
  }
  if (shapes instanceof Face) {
    if (!shapes.isPlanar) {
      throw new TypeError(`${what} writes planar faces; this face is curved`);
    }
    const { name } = shapes.owner;
    return [{ layer: layerOf(name), loops: loopsOf(shapes), plane: shapes.plane }];
  }
  if (shapes instanceof Wire) return [{ layer: '0', loops: [shapes._edges], plane: null }];
  if (shapes instanceof Edge) return [{ layer: '0', loops: [[shapes]], plane: null }];
  if (_isList(shapes)) return Array.from(shapes).flatMap((shape) => drawablesIn(shape, what));
  throw new TypeError(`${what} cannot write a ${_typeName(shapes)}`);
}

const loopsOf = (face: Face) => face.wires().map((wire) => wire._edges);

/** Some characters can't stand in the names of layers. */
function layerOf(name: string | null): string {
  // A name like "a/b" becomes "a_b". Layer "0" takes over when the name is null or only blanks.
  const allowed = (name ?? '')
    .trim()
    .replaceAll(/[<>/\\":;?*|=`,\p{Cc}]/gu, '_')
    .slice(0, 255);
  return allowed === '' ? '0' : allowed;
}

const SAMPLES = 16;

/** The plane to draw in. All loops are parallel to it, but may lie at different heights. */
export function _frame(items: readonly Drawable[], given: unknown, what: string): Plane {
  // Points stay grouped by loop, because flatness is tested for each loop alone: squares at z = 0
  // and z = 5 both fit XY, though together they spread over 5.
  const loops = items.flatMap((item) => item.loops.map((loop) => loop.flatMap(samplesOf)));
  const extent = (axis: 'x' | 'y' | 'z') => spreadOf(loops.flat().map((point) => point[axis]));
  // Grows with the size of the drawing, so an extent of 5000 allows 5e-6. The 1 keeps it from
  // shrinking for small shapes, and from becoming −Infinity when there are no points.
  const tolerance = 1e-9 * Math.max(1, extent('x'), extent('y'), extent('z'));
  const fits = ({ zDir }: Plane) =>
    loops.every((points) => spreadOf(points.map((point) => point.dot(zDir))) <= tolerance);
  // A given plane is tested like the others, but there is no falling back to another one if it
  // doesn't fit.
  if (given !== null && given !== undefined) {
    const plane = _asPlane(given);
    if (fits(plane)) return plane;
    throw new RangeError(
      `${what}: the shapes are not parallel to the drawing plane; pass the plane they lie in`,
    );
  }
  // XY comes first and wins whenever it fits, even if a sketch brings its own parallel plane.
  // After it, the items' planes are tried in their order.
  const plane = [Plane.XY, ...items.flatMap((item) => item.plane ?? [])].find(fits);
  if (plane) return plane;
  throw new RangeError(
    `${what}: the shapes are neither in planes parallel to XY nor in one sketch's plane; pass plane: ...`,
  );
}

/**
 * Gives −Infinity for an empty list, which passes any tolerance. Looping instead of spreading the
 * values into one call avoids the limit on arguments for long lists.
 */
function spreadOf(values: readonly number[]): number {
  let [low, high] = [Infinity, -Infinity];
  for (const value of values) {
    low = Math.min(low, value);
    high = Math.max(high, value);
  }
  return high - low;
}

function samplesOf(edge: Edge): Vector[] {
  const [from, to] = edge._range();
  // The two ends settle a straight line. Other curves get 15 steps and so 16 points, both ends
  // included.
  const steps = edge.geomType === 'line' ? 1 : SAMPLES - 1;
  return Array.from({ length: steps + 1 }, (_, at) =>
    _vec(k.curve_evaluate(edge._curve(), from + ((to - from) * at) / steps)),
  );
}
