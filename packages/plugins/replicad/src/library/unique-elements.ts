import type { AnyShape, Face, FaceFinder } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Lets finders tell how much they have found where exactly one element is wanted. The library only says that there
 * isn't one, and prints what it found together with all of OpenCascade.
 */
export function countFoundElements({ FaceFinder }: ReplicadLibrary): void {
  const Finder3d = Object.getPrototypeOf(FaceFinder) as typeof FaceFinder;
  const Finder = Object.getPrototypeOf(Finder3d) as typeof FaceFinder;
  const { find } = Finder.prototype;
  Object.assign(Finder.prototype, {
    find(this: FaceFinder, shape: AnyShape, { unique = false } = {}) {
      const found = Reflect.apply(find, this, [shape]) as Face[];
      if (!unique) return found;
      if (found.length === 1) return found[0];
      throw new Error(
        `The finder must find exactly one edge or face here, but it finds ${found.length}.`,
      );
    },
  });
}
