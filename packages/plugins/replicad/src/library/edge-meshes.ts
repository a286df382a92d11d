import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets the lines of a shape's edges be as fine as the model asks for. The library takes those of a finer mesh that is
 * there already, also one that an earlier build of the model has left on a kept solid.
 */
export function meshEdgesAnew({ getOC, Shape }: ReplicadLibrary): void {
  const { meshEdges } = Shape.prototype;
  Object.assign(Shape.prototype, {
    meshEdges(this: AnyShape, ...options: Parameters<typeof meshEdges>) {
      getOC().BRepTools.Clean(this.wrapped, true);
      return meshEdges.apply(this, options);
    },
  });
}
