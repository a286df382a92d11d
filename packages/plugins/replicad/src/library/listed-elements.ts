import type { Edge, EdgeFinder, Face } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets finders recognise listed edges and faces by where they are. What a boolean operation leaves of its inputs is
 * partly copied, so a solid's "edges that it didn't have before" would be too many.
 */
export function findListedByPlace(library: ReplicadLibrary): void {
  const { Edge, measureShapeLinearProperties, measureShapeSurfaceProperties } = library;

  function placeOf(element: Edge | Face): string {
    const { length, centerOfMass } = measureShapeLinearProperties(element);
    return [roundAll([length, ...centerOfMass]), ...describe(element)].join(';');
  }

  function describe(element: Edge | Face): readonly string[] {
    if (element instanceof Edge) {
      const ends = [element.startPoint, element.endPoint];
      return ends.map((end) => roundAll(end.toTuple())).toSorted();
    }
    const { area, centerOfMass } = measureShapeSurfaceProperties(element);
    return [roundAll([area, ...centerOfMass])];
  }

  const Finder3d = Object.getPrototypeOf(library.EdgeFinder) as typeof EdgeFinder;
  Object.assign(Finder3d.prototype, {
    inList(this: EdgeFinder, elements: readonly (Edge | Face)[]) {
      const places = new Set(elements.map(placeOf));
      return this.when(({ element }) => places.has(placeOf(element)));
    },
  });
}

/** Rounds to a millionth of a millimetre: whatever is closer is one point to the library. */
function roundAll(values: readonly number[]): string {
  return values.map((value) => Math.round(value * 1e6)).join();
}
