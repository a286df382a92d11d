import type { CompoundSketch, Sketch } from 'replicad';
import { toGroup } from './drawings/areas.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

type Extrude = (this: CompoundSketch | Sketch, distance: number, ...settings: unknown[]) => unknown;

/**
 * Makes nothing of a hole or a pocket whose size is set to 0. The library says that such a circle has been deleted, and
 * OpenCascade never ends when it changes what was extruded by 0.
 */
export function allowZeroSizes(library: ReplicadLibrary): ReplicadLibrary {
  const { CompoundSketch, drawCircle, Drawing, makeCompound, Sketch, sketchCircle } = library;
  const drawNothing = () => new Drawing(toGroup(library, []));
  for (const { prototype } of [CompoundSketch, Sketch]) {
    const extrude = prototype.extrude as Extrude;
    Object.assign(prototype, {
      extrude(this: CompoundSketch | Sketch, ...[distance, ...settings]: Parameters<Extrude>) {
        if (Number(distance) !== 0) return extrude.call(this, distance, ...settings);
        this.delete();
        return makeCompound([]);
      },
    });
  }
  return {
    ...library,
    drawCircle: (radius) => (Number(radius) === 0 ? drawNothing() : drawCircle(radius)),
    sketchCircle: (radius, config = {}) =>
      Number(radius) === 0
        ? (drawNothing().sketchOnPlane(config.plane as never, config.origin) as never)
        : sketchCircle(radius, config),
  };
}
