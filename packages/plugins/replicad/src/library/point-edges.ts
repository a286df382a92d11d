import type { Edge } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets finders pass over edges that are a single point, as a fillet leaves them where its end closes. They have no
 * direction, so the library would write an error for each, though nothing is wrong with the model.
 */
export function passOverPointEdges({ EdgeFinder, getOC }: ReplicadLibrary): void {
  const { shouldKeep } = EdgeFinder.prototype;
  Object.assign(EdgeFinder.prototype, {
    shouldKeep(this: typeof EdgeFinder.prototype, edge: Edge) {
      return !getOC().BRep_Tool.Degenerated(edge.wrapped) && shouldKeep.call(this, edge);
    },
  });
}
