import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * Makes a cylinder whose height is below 0 lead the other way, as an extrusion does. OpenCascade makes one that is seen
 * there, but can't be cut out of anything.
 */
export function makeDownwardCylinders(library: ReplicadLibrary): ReplicadLibrary {
  const { makeCylinder, makeDirVector } = library;
  return {
    ...library,
    makeCylinder: (radius, height, location, direction = [0, 0, 1]) =>
      height < 0
        ? makeCylinder(radius, -height, location, makeDirVector(direction).multiply(-1))
        : makeCylinder(radius, height, location, direction),
  };
}
