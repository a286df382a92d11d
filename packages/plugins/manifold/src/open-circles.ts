type Reader = (...args: readonly number[]) => number | undefined;

/** Stands for a circle of which only the library knows how large it is. */
export const UNKNOWN_RADIUS = NaN;

const ROUND = 1; // the bindings' number for round corners

/** The library takes a count below 3 for none, and divides the circle by its detail. */
const unlessCounted = (segments = 0, radius = UNKNOWN_RADIUS) =>
  segments > 2 ? undefined : radius;

/** The radius of the circle that a call leaves to the library's detail, if it does, by the function's name. */
export const openRadiusReaders: Readonly<Record<string, Reader | undefined>> = {
  getCircularSegments: (radius) => radius,
  _Circle: (radius, segments) => unlessCounted(segments, radius),
  _Cylinder: (_height, low = 0, high = 0, segments) => unlessCounted(segments, Math.max(low, high)),
  _Offset: (delta, corners, _miterLimit, segments) =>
    corners === ROUND ? unlessCounted(segments, delta) : undefined,
  _Revolve: (_polygons, segments) => unlessCounted(segments),
  _Sphere: (radius, segments) => unlessCounted(segments, radius),
};
