import type { Direction, FaceFinder, Vector } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

const TOLERANCE = 1e-6;

/**
 * Lets finders recognise directions in turned shapes. Rounding makes some products of unit vectors a little larger than
 * 1, which has no arc cosine: one in twenty turns then hides the elements.
 */
export function findTurnedElements({ FaceFinder, makeDirVector }: ReplicadLibrary): void {
  const Finder3d = Object.getPrototypeOf(FaceFinder) as typeof FaceFinder;
  Object.assign(Finder3d.prototype, {
    atAngleWith(this: FaceFinder, direction: Direction = 'Z', angle = 0) {
      const wanted = makeDirVector(direction);
      return this.when(({ normal }: { normal: Vector | null }) => {
        if (!normal) return false;
        const cosine = Math.abs(normal.dot(wanted));
        const found = Math.acos(Math.abs(cosine - 1) < TOLERANCE ** 2 ? 1 : cosine);
        return Math.abs(found - (angle * Math.PI) / 180) < TOLERANCE;
      });
    },
  });
}
