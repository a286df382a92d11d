/*
 * Turns a glyph's number into contours, with loca telling where its data lies in glyf. The reader
 * that `truetypeOutlines` returns first flattens the glyph: a simple one is decoded into lists of
 * points, curve flags and contour ends, and a composite one joins the lists of its components
 * after scaling and moving them. Only then are the lists cut into contours and turned into lines
 * and quadratic curves. Depth and number of parts are limited, so that a glyph that contains
 * itself ends in an error.
 */
import { FontError } from './font-error.ts';
import { _isDrawn, type Contour, type Point, type Segment } from './outline.ts';
import { _ON_CURVE, _REPEAT, _X_SAME, _X_SHORT, _Y_SAME, _Y_SHORT } from './point-flags.ts';
import type { TableView } from './table-view.ts';

/*
 * Outlines of the glyf table: quadratic curves, whose points on the curve may be left out.
 */

/** Gives a glyph's contours by its number. */
export type OutlineReader = (glyph: number) => Contour[];

/** Points, whether each is on the curve, and the last point of each contour. */
export type SimpleGlyph = readonly [points: Point[], onCurve: boolean[], ends: number[]];

export function truetypeOutlines(
  glyf: TableView,
  loca: TableView,
  hasLongOffsets: boolean,
): OutlineReader {
  // Short offsets are stored halved: 300 means byte 600.
  const offsetOf = (glyph: number) =>
    hasLongOffsets ? loca.u32(4 * glyph) : 2 * loca.u16(2 * glyph);
  // The table has one offset more than there are glyphs, as the end of the last: 12 bytes of short
  // offsets serve 5 glyphs.
  const glyphCount = loca.length / (hasLongOffsets ? 4 : 2) - 1;

  return (glyph) => {
    // Counts over the whole glyph, as depth alone is no bound on the work: two components at each
    // of 16 levels would make 65,536 parts at the last.
    let parts = 0;
    const read = (index: number, depth: number): SimpleGlyph => {
      // Equal offsets mark a glyph without an outline, such as a space.
      if (index >= glyphCount || offsetOf(index) >= offsetOf(index + 1)) return [[], [], []];
      parts += 1;
      if (depth > MAX_DEPTH || parts > MAX_PARTS) {
        throw new FontError(
          `a damaged font: glyph ${glyph} is made of itself or of too many parts`,
        );
      }
      const offset = offsetOf(index);
      const contours = glyf.i16(offset);
      return contours >= 0
        ? _simpleGlyph(glyf, offset, contours)
        : compositeGlyph(glyf, offset, (component) => read(component, depth + 1));
    };
    const [points, onCurve, ends] = read(glyph, 0);
    return ends.map((end, contour) => {
      // With ends 3 and 7, the second contour takes points 4 to 7.
      const first = (ends[contour - 1] ?? -1) + 1;
      return _quadraticContour(points.slice(first, end + 1), onCurve.slice(first, end + 1));
    });
  };
}

const MAX_DEPTH = 16; // real fonts nest glyphs three deep
const MAX_PARTS = 1_000;

export function _simpleGlyph(glyf: TableView, offset: number, contourCount: number): SimpleGlyph {
  if (contourCount === 0) return [[], [], []];
  // The ends follow ten bytes: the contour count and four 16-bit sides of the box.
  const ends = Array.from({ length: contourCount }, (_, at) => glyf.u16(offset + 10 + 2 * at));
  const count = ends.at(-1)! + 1;
  const instructions = offset + 10 + 2 * contourCount;
  const flags: number[] = [];
  let at = instructions + 2 + glyf.u16(instructions);
  while (flags.length < count) {
    const flag = glyf.u8(at);
    at += 1;
    flags.push(flag);
    if ((flag & _REPEAT) === 0) continue;
    // The byte tells how many more points share the flag. The second condition keeps a run from
    // going past the last point.
    for (let more = glyf.u8(at); more > 0 && flags.length < count; more -= 1) flags.push(flag);
    at += 1;
  }
  const readAxis = (short: number, same: number) => {
    let place = 0;
    return flags.map((flag) => {
      // The `same` bit has two meanings: for a one-byte step it is the plus sign, and otherwise it
      // says that the coordinate stays and takes no bytes.
      if ((flag & short) !== 0) {
        const step = glyf.u8(at);
        at += 1;
        place += (flag & same) === 0 ? -step : step;
      } else if ((flag & same) === 0) {
        place += glyf.i16(at);
        at += 2;
      }
      return place;
    });
  };
  // `at` is shared by both calls, and the x steps lie before the y steps, so this order must stay.
  const xs = readAxis(_X_SHORT, _X_SAME);
  const ys = readAxis(_Y_SHORT, _Y_SAME);
  return [
    xs.map((x, point): Point => [x, ys[point]!]),
    flags.map((flag) => (flag & _ON_CURVE) !== 0),
    ends,
  ];
}

/** Flags of a component. */
const WORDS = 0x0001;
const OFFSETS = 0x0002; // else points that are laid onto each other
const SCALE = 0x0008;
const MORE = 0x0020;
const TWO_SCALES = 0x0040;
const MATRIX = 0x0080;
const SCALED_OFFSET = 0x0800;

/** A glyph made of others, each scaled and placed. */
function compositeGlyph(
  glyf: TableView,
  offset: number,
  read: (glyph: number) => SimpleGlyph,
): SimpleGlyph {
  const [points, onCurve, ends]: SimpleGlyph = [[], [], []];
  let at = offset + 10;
  let flags = MORE;
  while ((flags & MORE) !== 0) {
    flags = glyf.u16(at);
    const [own, ownOnCurve, ownEnds] = read(glyf.u16(at + 2));
    const hasWords = (flags & WORDS) !== 0;
    const isOffset = (flags & OFFSETS) !== 0;
    const argument = (index: number) => {
      const value = hasWords ? glyf.u16(at + 4 + 2 * index) : glyf.u8(at + 4 + index);
      if (!isOffset) return value;
      // The shifts carry the sign up, so 0xfffe becomes -2. Point numbers, returned above, stay
      // unsigned.
      return hasWords ? (value << 16) >> 16 : (value << 24) >> 24;
    };
    const [first, second] = [argument(0), argument(1)];
    at += hasWords ? 8 : 6;

    // 16,384 stands for 1, so 8,192 is read as 0.5. Each call moves on, which makes the order of
    // calls that of the file.
    const fraction = () => glyf.i16((at += 2) - 2) / 16_384;
    let [xx, yx, xy, yy] = [1, 0, 0, 1];
    if ((flags & SCALE) !== 0) xx = yy = fraction();
    else if ((flags & TWO_SCALES) !== 0) [xx, yy] = [fraction(), fraction()];
    else if ((flags & MATRIX) !== 0) {
      [xx, yx, xy, yy] = [fraction(), fraction(), fraction(), fraction()];
    }
    const scaled = own.map(([x, y]): Point => [xx * x + xy * y, yx * x + yy * y]);
    let [dx, dy] = [first, second];
    if (!isOffset) {
      // The first number counts the points gathered so far, the second those of this component.
      const [target, anchor] = [points[first], scaled[second]];
      if (!target || !anchor) throw new FontError('a damaged font: a glyph lacks an anchor point');
      [dx, dy] = [target[0] - anchor[0], target[1] - anchor[1]];
    } else if ((flags & SCALED_OFFSET) !== 0) {
      [dx, dy] = [first * Math.hypot(xx, yx), second * Math.hypot(xy, yy)];
    }
    // Must come before the points are added: with 4 points there, an end of 3 becomes 7.
    ends.push(...ownEnds.map((end) => points.length + end));
    for (const [x, y] of scaled) points.push([x + dx, y + dy]);
    onCurve.push(...ownOnCurve);
  }
  return [points, onCurve, ends];
}

const middle = ([ax, ay]: Point, [bx, by]: Point): Point => [(ax + bx) / 2, (ay + by) / 2];

/** Between two control points, the point on the curve lies halfway. */
export function _quadraticContour(
  points: readonly Point[],
  onCurve: readonly boolean[],
): Segment[] {
  if (points.length < 2) return [];
  const first = onCurve.indexOf(true);
  const start = first < 0 ? middle(points.at(-1)!, points[0]!) : points[first]!;
  // Starts after the first point on the curve and ends with it, which closes the contour: if that
  // is point 1 of 4, the order is 2, 3, 0, 1.
  const order = points.map((_, at) => (at + first + 1) % points.length);
  const segments: Segment[] = [];
  let current = start;
  let control: Point | null = null;
  const arriveAt = (point: Point) => {
    segments.push(control ? [current, control, point] : [current, point]);
    current = point;
    control = null;
  };
  for (const at of order) {
    const point = points[at]!;
    if (onCurve[at]) {
      arriveAt(point);
      continue;
    }
    if (control) arriveAt(middle(control, point));
    control = point;
  }
  // Without any point on the curve, the last control point still waits for its end.
  if (first < 0) arriveAt(start);
  return segments.filter(_isDrawn);
}
