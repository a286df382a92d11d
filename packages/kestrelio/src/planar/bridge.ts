import type { BrepId, CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { _crashOf, _isCrash, _isRuntimeError } from '../kernel/native-failures.ts';
import { Sketch } from '../bodies/sketch.ts';
import type { Convexity } from '../topology/convexity.ts';
import { Shape } from '../topology/shape.ts';
import { Vertex, _point } from '../topology/vertex.ts';
import { _typeName } from '../values/text.ts';
import { type PointLike, Vector } from '../values/vector.ts';
import type { Complex } from './complex.ts';
import { extent, signedArea } from './crossings.ts';
import { curveOf, segOfEdge } from './edges.ts';
import { Frame } from './frame.ts';
import { type Loop, type Region, type RegionFace, reversedLoop } from './pieces.ts';
import { type Seg, turn } from './segments.ts';

/*
 * The ways from sketches to regions of exact segments, and back.
 */

const OUTLINE_HINT = 'the outline must not cross itself';

const regions = new WeakMap<Sketch, readonly [frame: Frame, region: Region]>();

/** A sketch as a region in the coordinates of its plane. It is read once. */
export function sketchLoops(sk: Sketch): readonly [frame: Frame, region: Region] {
  return regions.getOrInsertComputed(sk, readLoops);
}

function readLoops(sk: Sketch): readonly [Frame, Region] {
  const fr = new Frame(sk.plane);
  const size = Math.max(1, sk._looseBox().diagonal);
  const region = sk.faces().flatMap((face): RegionFace[] => {
    if (face.vertices().some(({ point }) => Math.abs(fr.height(point)) > 1e-6 * size)) {
      throw new ModelingError(
        "the sketch's faces do not lie in its plane (a Polygon of 3D points?); draw it with 2D points and place it with .on(plane)",
      );
    }
    const loops = face.wires().map((wire) => wire._edges.map((edge) => segOfEdge(edge, fr)));
    const [outer, ...holes] = loops.filter((loop) => loop.length > 0);
    return outer ? [[_oriented(outer, 1), holes.map((hole) => _oriented(hole, -1))]] : [];
  });
  return [fr, region];
}

/** The loop run counterclockwise (1) or clockwise (−1). */
export const _oriented = (loop: Loop, sign: 1 | -1): Loop =>
  signedArea(loop) * sign < 0 ? reversedLoop(loop) : loop;

/** A sketch of a region. With `like`, it takes that sketch's name and colour, and it may be empty. */
export function build(
  faces: Region,
  fr: Frame,
  like: Sketch | null = null,
  name = 'sketch',
): Sketch {
  const breps: BrepId[] = [];
  try {
    for (const [outer, holes] of faces) breps.push(planarFace([outer, ...holes].flat(), fr, name));
    if (breps.length === 0) {
      if (!like) throw new ModelingError(`${name}: the result is empty`);
      return like._like(kernelCall(name, () => ext.copy_faces([])));
    }
    const brep = breps.length === 1 ? breps.pop()! : kernelCall(name, () => ext.combine(breps));
    return Sketch._wrap(brep, {
      plane: fr.plane,
      name: like?.name ?? null,
      color: like?.color,
    });
  } finally {
    for (const brep of breps) ext.delete_brep(brep);
  }
}

function planarFace(segs: readonly Seg[], fr: Frame, name: string): BrepId {
  const curves: CurveId[] = [];
  const normal = fr.plane.zDir.toArray();
  try {
    for (const s of segs) curves.push(curveOf(s, fr));
    return kernelCall(name, () => k.create_planar_faces(curves, normal), OUTLINE_HINT);
  } catch (error) {
    for (const curve of curves) ext.delete_curve(curve);
    throw error;
  }
}

/** The sketch's faces made anew from copies of their curves, or null where one can't be. The caller owns them. */
export function rebuiltBrep(sk: Sketch): BrepId | null {
  const breps: BrepId[] = [];
  try {
    for (const face of sk.faces()) {
      const curves = face.wires().flatMap((wire) => wire._copyCurves());
      try {
        breps.push(k.create_planar_faces(curves, sk.plane.zDir.toArray()));
      } catch (error) {
        for (const curve of curves) ext.delete_curve(curve);
        if (_isCrash(error) || !_isRuntimeError(error)) throw _crashOf(error);
        return null;
      }
    }
    if (breps.length === 0) return null;
    return breps.length === 1 ? breps.pop()! : ext.combine(breps);
  } finally {
    for (const brep of breps) ext.delete_brep(brep);
  }
}

/** Corners of a sketch, as a person names them. */
export type CornerSelection = Vertex | PointLike | Iterable<Vertex | PointLike>;

export function _cornerPoints(items: CornerSelection, fr: Frame, what: string): Complex[] {
  const isOne =
    items instanceof Shape ||
    items instanceof Vector ||
    (Array.isArray(items) && typeof items[0] === 'number');
  const list = (isOne ? [items] : [...(items as Iterable<Vertex | PointLike>)]) as unknown[];
  return list.map((item) => {
    if (item instanceof Shape && !(item instanceof Vertex)) {
      const type = _typeName(item);
      const article = /^[AEIOU]/.test(type) ? 'an' : 'a';
      throw new TypeError(
        `${what}: the corners are given as vertices or points, not as ${article} ${type} (use sketch.vertices() and its selectors)`,
      );
    }
    return fr.local(_point(item as Vertex | PointLike));
  });
}

/** Whether the sketch sticks out at a corner of its outline. */
export function cornerKind(sk: Sketch, point: PointLike): Convexity {
  const [fr, region] = sketchLoops(sk);
  const v = fr.local(point);
  const [loop, at] = cornerAt(region, v) ?? [];
  if (!loop || at === undefined) {
    throw new RangeError(`${fr.fp(v)} is not a corner of this sketch`);
  }
  if (loop.length === 1) return 'smooth';
  const [sn, cs] = turn(loop.at(at - 1)!, loop[at]!);
  if (Math.abs(sn) < 1e-9) return cs > 0 ? 'smooth' : 'convex';
  return sn > 0 ? 'convex' : 'concave';
}

/** The loop that has a corner at a point, and the number of the segment that starts there. */
export function cornerAt(region: Region, v: Complex): [loop: Loop, at: number] | null {
  const tol = Math.max(1e-6, 1e3 * tolOf(region));
  for (const loop of region.flatMap(([outer, holes]) => [outer, ...holes])) {
    const at = loop.findIndex((s) => s.start.sub(v).abs() <= tol);
    if (at >= 0) return [loop, at];
  }
  return null;
}

/** How close points of a region must lie to be one. */
export const tolOf = (region: Region): number => 1e-9 * extent(_allSegs(region));

export const _allSegs = (region: Region): Seg[] =>
  region.flatMap(([outer, holes]) => [outer, ...holes].flat());
