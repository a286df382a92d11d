import type { CompoundSketch, Direction, Shape3D, Sketch } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

type Revolve = (this: CompoundSketch | Sketch, axis?: Direction, ...settings: unknown[]) => Shape3D;

/**
 * Warns of sketches that are turned within their own plane. The library's usual plane and its usual axis don't go
 * together: `sketchOnPlane().revolve()` makes a disc without a thickness, and a hole of that shape isn't cut.
 */
export function warnOfFlatTurns({
  CompoundSketch,
  makeDirection,
  measureVolume,
  Sketch,
  Vector,
}: ReplicadLibrary): void {
  for (const { prototype } of [CompoundSketch, Sketch]) {
    const revolve = prototype.revolve as Revolve;
    Object.assign(prototype, {
      revolve(this: CompoundSketch | Sketch, ...[axis, ...settings]: Parameters<Revolve>) {
        const { defaultDirection } = this instanceof Sketch ? this : this.outerSketch;
        const direction = defaultDirection.toTuple(); // the sketch is used up
        const solid = revolve.call(this, axis, ...settings);
        const along = new Vector(makeDirection(axis ?? 'Z'));
        const isAlong = along.cross(new Vector(direction)).Length < 1e-9;
        // Sketches of bare wires say "upwards" wherever they lie.
        if (isAlong && Math.abs(measureVolume(solid)) < 1e-9) {
          warnOfModel(
            'This sketch was turned within its own plane, so the result is flat. ' +
              "To turn it around z, write sketchOnPlane('XZ').",
          );
        }
        return solid;
      },
    });
  }
}
