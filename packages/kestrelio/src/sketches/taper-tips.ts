import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext, k } from '../kernel/module.ts';
import { build, sketchLoops } from '../planar/bridge.ts';
import { type Complex, dot } from '../planar/complex.ts';
import type { Frame } from '../planar/frame.ts';
import { type Loop, type RegionFace, polygon, reversedLoop } from '../planar/pieces.ts';
import { Arc2, Line2, type Seg } from '../planar/segments.ts';
import { Part } from '../bodies/part.ts';
import type { Sketch } from '../bodies/sketch.ts';
import { Plane } from '../values/plane.ts';
import '../booleans/booleans.ts';

/*
 * Leaning walls whose arcs get so narrow on the way that their cones come to their tips. A round corner is a sharp one from
 * there on, and a circle ends.
 */

export interface Draft {
  /** How far the walls reach along the plane's normal, or against it where it is negative. */
  readonly amount: number;
  /** Degrees by which they lean inward. */
  readonly taper: number;
}

/** An extrusion beyond the tips of round corners, or up to those of circles. It fails where anything else vanishes. */
export function _extrudedPastTips(sketch: Sketch, draft: Draft): Part {
  const [fr, region] = sketchLoops(sketch);
  const inHoles = { ...draft, taper: -draft.taper };
  const [first, ...rest] = region.map(([outer, holes]) => {
    const solid = lean(outer, fr, draft);
    return holes.length === 0
      ? solid
      : solid.cut(holes.map((hole) => lean(reversedLoop(hole), fr, inHoles)));
  });
  return rest.length > 0 ? first!.fuse(rest) : first!;
}

/** A sketch with a sharp corner for each round one that the taper uses up, and the narrowest arc that is left to vanish. */
export function _withoutSpentCorners(
  sketch: Sketch,
  draft: Draft,
): { readonly sharp: Sketch; readonly narrowest: Arc2 | undefined } {
  const [fr, region] = sketchLoops(sketch);
  const sharp = region.map(([outer, holes]): RegionFace => [
    sharpened(outer, draft),
    holes.map((hole) => sharpened(hole, draft)),
  ]);
  const [narrowest] = sharp
    .flat(3)
    .filter((seg): seg is Arc2 => seg instanceof Arc2 && seg.sweep * draft.taper > 0)
    .toSorted((one, other) => one.r - other.r);
  return { sharp: build(sharp, fr), narrowest };
}

/** The solid on one outline, which runs counterclockwise. */
function lean(loop: Loop, fr: Frame, draft: Draft): Part {
  const { amount, taper } = draft;
  const [only] = loop;
  if (only instanceof Arc2 && only.closed) {
    const top = only.r - Math.abs(amount) * _slopeOf(taper);
    if (top < -1e-9 * only.r) throw new ModelingError('extrude: a circle vanishes on the way');
    return stump(only, fr, amount, top);
  }
  const section = build([[sharpened(loop, draft), []]], fr);
  const sharp = kernelCall('extrude', () => ext.draft_sweep(section._brep, amount, taper));
  return loop
    .filter((seg, at): seg is Arc2 => isSpent(loop, at, draft))
    .reduce((solid, arc) => withRoundCorner(solid, arc, fr, draft), Part._wrap(sharp));
}

export const _slopeOf = (taper: number) => Math.tan((taper * Math.PI) / 180);

/** The kernel goes on a twentieth beyond the end of each wall before it trims it, which a cone can't close to its tip. */
const OVERSHOOT = 1.05;

/** Whether an arc is a round corner between two lines that comes to its tip on the way, or nearly so. */
function isSpent(loop: Loop, at: number, { amount, taper }: Draft): boolean {
  const [before, arc, after] = [loop.at(at - 1)!, loop[at]!, loop[(at + 1) % loop.length]!];
  if (!(arc instanceof Arc2) || !(arc.sweep * taper > 0)) return false;
  if (arc.r > OVERSHOOT * Math.abs(amount * _slopeOf(taper))) return false;
  const runsOn = (one: Seg, next: Seg) => dot(one.t1, next.t0) > 1 - 1e-12;
  return (
    before instanceof Line2 &&
    after instanceof Line2 &&
    Math.abs(arc.sweep) < 0.99 * Math.PI &&
    runsOn(before, arc) &&
    runsOn(arc, after)
  );
}

/** Where the lines beside a round corner would meet. */
const cornerOf = (arc: Arc2): Complex =>
  arc.start.add(arc.t0.scale(arc.r * Math.tan(Math.abs(arc.sweep) / 2)));

function sharpened(loop: Loop, draft: Draft): Loop {
  const corners = loop.map((seg, at) => (isSpent(loop, at, draft) ? cornerOf(seg as Arc2) : null));
  return loop.flatMap((seg, at) => {
    if (corners[at]) return [];
    const [from, to] = [corners.at(at - 1), corners[(at + 1) % loop.length]];
    return from || to ? [new Line2(from ?? seg.start, to ?? seg.end)] : [seg];
  });
}

/** Takes from a sharp corner what lies outside of its cone, or fills an inner corner up to it. */
function withRoundCorner(solid: Part, arc: Arc2, fr: Frame, { amount, taper }: Draft): Part {
  const slope = Math.abs(_slopeOf(taper));
  const height = Math.min(Math.abs(amount), arc.r / slope);
  const top = arc.r - height * slope;
  const side = Math.sign(amount);
  const section = build([[polygon(arc.c, arc.start, cornerOf(arc), arc.end), []]], fr);
  const up = fr.plane.zDir.mul(side * height).toArray();
  const block = Part._wrap(kernelCall('extrude', () => ext.extrude_faces(section._brep, up)));
  const piece = block.cut(stump(arc, fr, side * height, top));
  const result = arc.sweep > 0 ? solid.cut(piece) : solid.fuse(piece);

  const half = Math.abs(arc.sweep) / 2;
  const outside = (arc.r ** 2 - top ** 3 / arc.r) * (Math.tan(half) - half) * (arc.r / slope / 3);
  const changed = solid.volume - Math.sign(arc.sweep) * outside;
  if (Math.abs(result.volume - changed) <= 1e-7 * changed) return result;
  throw new ModelingError('extrude: the kernel gave a corner another volume than it has');
}

/** A cone on a circle or an arc, cut off where it has the radius `top`. Its seam lies opposite to the arc's middle. */
function stump(arc: Arc2, fr: Frame, amount: number, top: number): Part {
  const middle = fr.world(arc.at(arc.length / 2));
  const centre = fr.world(arc.c);
  const place = new Plane(centre, centre.sub(middle), fr.plane.zDir.mul(Math.sign(amount)));
  const cone = kernelCall('extrude', () =>
    k.create_cone([0, 0, 0], arc.r, top > 1e-9 * arc.r ? top : 0, Math.abs(amount)),
  );
  return Part._wrap(cone).moved(place.location);
}
