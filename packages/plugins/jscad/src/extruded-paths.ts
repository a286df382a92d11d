import type { Modeling } from './modeling.ts';

/**
 * The library with solids that are the right way round whichever way a closed path runs. Many outlines in SVG drawings run
 * clockwise, and the library's own solids of those are inside out: no hole can be cut into them.
 */
export function withSoundExtrusions(library: Modeling): Modeling {
  const { path2 } = library.geometries;
  const { extrudeLinear } = library.extrusions;
  const counterClockwise = (shape: unknown): unknown => {
    if (Array.isArray(shape)) return shape.map(counterClockwise);
    if (!path2.isA(shape)) return shape;
    const isClockwise = library.maths.utils.area(path2.toPoints(shape)) < 0;
    return isClockwise ? path2.reverse(shape) : shape;
  };
  const extrude = (options: object, ...shapes: readonly unknown[]) =>
    (extrudeLinear as (...args: readonly unknown[]) => unknown)(
      options,
      ...shapes.map(counterClockwise),
    );
  const extrusions = { ...library.extrusions, extrudeLinear: extrude as typeof extrudeLinear };
  return { ...library, extrusions };
}
