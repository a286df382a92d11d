/*
 * Wraps the revolve methods of both kinds of sketch. The library's own method runs first, and only
 * when it throws are the outline's points measured against the axis. If they lie on both sides, a
 * clearer error takes over and keeps the first as its cause; otherwise the first is thrown on.
 */
import type { CompoundSketch, Direction, Point, Shape3D, Sketch } from 'replicad';
import { pointsOf } from './outline-points.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

interface Turn {
  readonly origin?: Point;
  readonly angle?: number;
}
type Revolve = (this: CompoundSketch | Sketch, axis?: Direction, turn?: Turn) => Shape3D;

/** Names the fault where a whole profile is turned in place of its half. OpenCascade only has no result. */
export function explainCrossedAxes({
  CompoundSketch,
  makeDirection,
  Sketch,
  Vector,
}: ReplicadLibrary): void {
  function liesOnBothSides(sketch: Sketch, axis: Direction = 'Z', { origin }: Turn = {}): boolean {
    // Lies in the sketch's plane and square to the axis, so the dot products below are signed
    // distances, up to scale. An outline 20 wide and centred on the axis gives -10 to 10.
    const aside = sketch.defaultDirection.cross(new Vector(makeDirection(axis)));
    const start = new Vector(origin ?? sketch.defaultOrigin);
    const sides = pointsOf(sketch.wire).map((point) => point.sub(start).dot(aside));
    // The margin lets an outline touch the axis: distances from 0 to 20 are on one side.
    return Math.min(...sides) < -1e-6 && Math.max(...sides) > 1e-6;
  }

  for (const { prototype } of [CompoundSketch, Sketch]) {
    const revolve = prototype.revolve as Revolve;
    Object.assign(prototype, {
      revolve(this: CompoundSketch | Sketch, ...turn: Parameters<Revolve>) {
        try {
          return revolve.apply(this, turn);
        } catch (error) {
          // Holes lie within the outer outline, so that one tells enough.
          const outline = this instanceof Sketch ? this : this.outerSketch;
          if (!liesOnBothSides(outline, ...turn)) throw error;
          throw new Error(
            'The outline lies on both sides of the axis that it is turned around. Draw only the half on one side.',
            { cause: error },
          );
        }
      },
    });
  }
}
