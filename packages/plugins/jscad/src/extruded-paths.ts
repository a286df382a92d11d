import type { Modeling } from './modeling.ts';

type Extrude = (options: object, ...shapes: readonly unknown[]) => unknown;

/**
 * The library with solids that are the right way round whichever way a closed path runs. Many outlines in SVG drawings run
 * clockwise, and the library's own solids of those are inside out: no hole can be cut into them. It turns no paths at all
 * into round solids and threads, and no lists, as a drawing gives them.
 */
export function withSoundExtrusions(library: Modeling): Modeling {
  const { geom2, path2 } = library.geometries;
  const { extrudeLinear, extrudeRotate, extrudeHelical } = library.extrusions as unknown as Record<
    string,
    Extrude
  >;
  const counterClockwise = (shape: unknown): unknown => {
    if (Array.isArray(shape)) return shape.map(counterClockwise);
    if (!path2.isA(shape)) return shape;
    const isClockwise = library.maths.utils.area(path2.toPoints(shape)) < 0;
    return isClockwise ? path2.reverse(shape) : shape;
  };
  const areaOf = (shape: unknown): unknown => {
    if (!path2.isA(shape)) return shape;
    if (!shape.isClosed) throw new Error('extruded path must be closed');
    return geom2.fromPoints(path2.toPoints(counterClockwise(shape) as typeof shape));
  };
  const turnEach =
    (turn: Extrude): Extrude =>
    (options, shape) => {
      const shapes = [shape].flat(Infinity);
      if (shapes.length === 0) throw new Error('the given geometry cannot be empty');
      const solids = shapes.map((one) => turn(options, areaOf(one)));
      return solids.length === 1 ? solids[0] : solids;
    };
  const extrusions = {
    ...library.extrusions,
    extrudeLinear: (options: object, ...shapes: readonly unknown[]) =>
      extrudeLinear!(options, ...shapes.map(counterClockwise)),
    extrudeRotate: turnEach(extrudeRotate!),
    extrudeHelical: turnEach(extrudeHelical!),
  };
  return { ...library, extrusions: extrusions as unknown as Modeling['extrusions'] };
}
