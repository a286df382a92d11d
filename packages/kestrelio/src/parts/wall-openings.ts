import type { KernelFace } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import '../sketches/solids.ts';
import type { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import '../booleans/booleans.ts';
import type { Part } from '../bodies/part.ts';

/*
 * The kernel leaves a gap where the rim of an opening runs smoothly into its neighbours, as on a box with rounded edges.
 * Such a part is hollowed closed, and the wall over the opening is cut out afterwards.
 */

/** The openings to cut out afterwards, or none where the kernel is to open them all. */
export function _openingsToCut(
  part: Part,
  openings: readonly KernelFace[],
  thickness: number,
  outward: boolean,
): Face[] {
  const judged = openings.map((item) => judge(new Face(part, item), openings, thickness, outward));
  const smooth = judged.filter(({ isSmooth }) => isSmooth);
  const cut = new Set(smooth.map(({ face }) => face._f));
  const isPossible = smooth.every(({ fits, meets }) => fits && !meets.some((one) => cut.has(one)));
  return isPossible ? smooth.map(({ face }) => face) : [];
}

function judge(
  face: Face,
  openings: readonly KernelFace[],
  thickness: number,
  outward: boolean,
): { face: Face; isSmooth: boolean; fits: boolean; meets: KernelFace[] } {
  const rim = [...face.edges()];
  const smooth = new Set(rim.filter((edge) => edge.convexity === 'smooth'));
  const meets: KernelFace[] = [];
  const fits =
    face.isPlanar &&
    rim.every((edge) => {
      const [other, ...more] = edge.faces().filter(({ _f }) => _f !== face._f);
      if (!other || more.length > 0) return false;
      if (openings.includes(other._f)) {
        meets.push(other._f);
        return true;
      }
      if (smooth.has(edge)) return true;
      return !outward && _straightWall(edge, other, face.normalAt(), thickness);
    });
  return { face, isSmooth: smooth.size > 0, fits, meets };
}

/** Whether a wall stands square to an opening along an edge of its rim, and goes on so to a depth. */
export function _straightWall(edge: Edge, wall: Face, normal: Vector, depth: number): boolean {
  return _orElse(false, () =>
    [0.25, 0.5, 0.75].every((at) => {
      const point = edge.pointAt(at);
      const side = wall.normalAt(point);
      const below = point.sub(normal.mul(depth));
      return (
        Math.abs(side.dot(normal)) <= 1e-6 &&
        wall.distanceTo(below) <= 1e-6 * Math.max(depth, 1) &&
        wall.normalAt(below).angleTo(side) <= 0.001
      );
    }),
  );
}

/** The part that was hollowed closed, with the walls over the openings cut out. */
export function _cutOpenings(
  closed: Part,
  openings: readonly Face[],
  thickness: number,
  outward: boolean,
): Part {
  return openings.reduce((shell, opening) => cutOut(shell, opening, thickness, outward), closed);
}

function cutOut(shell: Part, opening: Face, thickness: number, outward: boolean): Part {
  const normal = opening.normalAt();
  const depth = outward ? 0 : thickness;
  const below = opening.interiorPoint().sub(normal.mul(depth));
  const tolerance = 1e-6 * Math.max(shell._extent(), 1);
  const place = _fmtPoint(opening.center());
  const caps = shell
    .faces()
    .filter(
      (face) =>
        face.isPlanar &&
        face.normalAt().dot(normal) < -0.999999999 &&
        face.distanceTo(below) <= tolerance,
    );
  const [cap] = caps;
  if (!cap || caps.length > 1) {
    throw new ModelingError(
      `shell: the part shelled closed has no single face under the opening at ${place} to cut it out from`,
    );
  }
  const isWithin =
    cap.area <= opening.area * 1.000000001 + tolerance &&
    cap
      .vertices()
      .every(({ point }) => opening.distanceTo(point.add(normal.mul(depth))) <= tolerance);
  if (!isWithin) {
    throw new ModelingError(
      `shell: the face under the opening at ${place} reaches past the opening`,
    );
  }
  const sketch = cap.toSketch();
  const length = 1.5 * thickness * (sketch.plane.zDir.dot(normal) > 0 ? 1 : -1);
  const before = shell._props(1e-6).volume;
  const cut = kernelCall(
    'shell',
    () => shell.cut(sketch.extrude(length)),
    'the opening could not be cut out of the part shelled closed',
  );
  const removed = before - cut._props(1e-6).volume;
  const expected = cap.area * thickness;
  if (Math.abs(removed - expected) <= 1e-6 * before + 1e-4 * expected) return cut;
  throw new ModelingError(
    `shell: cutting the opening at ${place} out of the part shelled closed took ${_formatG(removed, 10)} instead of the wall over it, ${_formatG(expected, 10)} (the part reaches over the opening)`,
  );
}
