import type { Modeling } from './modeling.ts';

type Combine = (...shapes: readonly unknown[]) => unknown;

/**
 * The library whose Booleans refuse lines, such as the outlines of a drawing. Its own give the first line back as if the
 * others weren't there, so that a foot loses its toes without a word.
 */
export function withSoundBooleans(library: Modeling): Modeling {
  const { path2 } = library.geometries;
  const refuseLines =
    (combine: Combine): Combine =>
    (...shapes) => {
      const all = shapes.flat(Infinity);
      if (all.length > 1 && all.some((shape) => path2.isA(shape))) {
        throw new TypeError(
          "Lines can't be joined or cut, and the outlines of a drawing are lines. Extrude them first.",
        );
      }
      return combine(...shapes);
    };
  const { union, subtract, intersect } = library.booleans as unknown as Record<string, Combine>;
  const booleans = {
    ...library.booleans,
    union: refuseLines(union!),
    subtract: refuseLines(subtract!),
    intersect: refuseLines(intersect!),
  };
  return { ...library, booleans: booleans as unknown as Modeling['booleans'] };
}
