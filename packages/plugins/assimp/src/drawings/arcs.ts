import type { DxfEntity } from '../writing/dxf.ts';
import type { Point2 } from '../writing/outlines.ts';

export interface SvgArc {
  readonly radii: Point2;
  /** How far the first radius is turned from the x axis, in radians. */
  readonly turn: number;
  readonly isLarge: boolean;
  readonly isClockwise: boolean;
}

/** Kernels round drawings to so many millimetres. */
const ROUNDING = 1e-5;

/** SVG tells the ends of an arc and its radii, and DXF its centre and angles. */
export function arcBetween(
  start: Point2,
  end: Point2,
  { radii: [rx, ry], turn, isLarge, isClockwise }: SvgArc,
): DxfEntity {
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
  // In these coordinates, the ellipse is a circle with a radius of 1.
  const toCircle = ([x, y]: Point2): Point2 => [(x * cos + y * sin) / rx, (y * cos - x * sin) / ry];
  const [a, b] = [toCircle(start), toCircle(end)];
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const halfChord = Math.hypot(dx, dy) / 2;
  // Rounded ends of half a circle would move its centre by the root of what was rounded.
  const isHalf = Math.abs(1 - halfChord) * Math.max(rx, ry) < ROUNDING;
  const size = isHalf ? 1 : Math.max(1, halfChord); // ends that lie too far apart widen the ellipse
  const height = isHalf ? 0 : Math.sqrt(Math.max(0, size ** 2 - halfChord ** 2));
  const side = (isLarge === isClockwise ? height : -height) / (2 * halfChord);
  const middle: Point2 = [(a[0] + b[0]) / 2 - dy * side, (a[1] + b[1]) / 2 + dx * side];
  const [x, y] = [middle[0] * rx, middle[1] * ry];
  const c: Point2 = [x * cos - y * sin, x * sin + y * cos];
  const angles = [a, b].map((point) => Math.atan2(point[1] - middle[1], point[0] - middle[0]));
  if (isClockwise) angles.reverse();
  const [from, to] = angles as [number, number];
  if (Math.abs(rx - ry) < ROUNDING) {
    const degrees = (angle: number) => within((angle + turn) * (180 / Math.PI), 360);
    return { kind: 'ARC', data: { c, r: rx * size, a0: degrees(from), a1: degrees(to) } };
  }
  // DXF counts from the longer axis on.
  const isAcross = ry > rx;
  const [long, short] = isAcross ? [ry, rx] : [rx, ry];
  const major: Point2 = isAcross
    ? [-sin * ry * size, cos * ry * size]
    : [cos * rx * size, sin * rx * size];
  const t0 = within(isAcross ? from - Math.PI / 2 : from, 2 * Math.PI);
  const t1 = t0 + within(to - from, 2 * Math.PI);
  return { kind: 'ELLIPSE', data: { c, major, ratio: short / long, t0, t1 } };
}

const within = (value: number, whole: number) => ((value % whole) + whole) % whole;
