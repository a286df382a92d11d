import type { AnyShape, Edge, EdgeFinder, Face } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { areApart, boxAround } from './shape-boxes.ts';

interface Candidate {
  readonly element: Edge | Face;
}
type Filter = (candidate: Candidate) => boolean;

/** What the library takes for no distance. */
const TOLERANCE = 1e-6;

/**
 * Lets `inBox` and `inShape` compare boxes first. The library has OpenCascade measure the exact distance to each element,
 * which takes four times as long where one corner of a plate with 200 holes is sought.
 */
export function measureOnlyNearby(library: ReplicadLibrary): void {
  const { prototype } = Object.getPrototypeOf(library.EdgeFinder) as typeof EdgeFinder;
  const { inShape } = prototype;
  Object.assign(prototype, {
    inShape(this: EdgeFinder, shape: AnyShape) {
      inShape.call(this, shape);
      const isWithin = (this as unknown as { readonly filters: Filter[] }).filters.pop()!;
      const box = boxAround(library, [shape.wrapped]);
      return this.when((candidate: Candidate) => {
        const ownBox = boxAround(library, [candidate.element.wrapped]);
        // The box of a free curve or surface is only about as large as the element.
        const margin = TOLERANCE + Math.max(...ownBox.map(([low, high]) => high - low)) / 10;
        return !areApart(ownBox, box, margin) && isWithin(candidate);
      });
    },
  });
}
