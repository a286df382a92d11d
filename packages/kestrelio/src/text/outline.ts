/** A point in font units. */
export type Point = readonly [x: number, y: number];

/** A line, or a Bézier curve of degree 2 or 3: its start, its control points and its end. */
export type Segment = readonly Point[];

/** Closed: each segment begins where the one before ends, and the first where the last ends. */
export type Contour = readonly Segment[];

const TOLERANCE = 1e-6; // far below what a font can tell, and above what sums of fractions are off

export const _isSame = ([ax, ay]: Point, [bx, by]: Point, tolerance = TOLERANCE): boolean =>
  Math.abs(ax - bx) <= tolerance && Math.abs(ay - by) <= tolerance;

/** Whether a segment leads anywhere at all. */
export const _isDrawn = ([start, ...others]: Segment): boolean =>
  others.some((point) => !_isSame(point, start!));
