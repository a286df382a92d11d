/*
 * Turns loosely typed options into the strict values that drawing works with, or throws an error
 * that quotes what was given. The readers for zebra, curvature, section and frame return null for
 * an absent option, and the one for markers an empty list. Otherwise they tell the accepted forms
 * apart by type, convert the numbers and check the ranges. Positions and directions all go through
 * `_vec3`, so they accept the same forms and fail with the same message. Nothing is kept between
 * calls.
 */
import { isPlainRecord } from '@zorlen/core';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { BoundBox } from '../values/box.ts';
import { _isIterable } from '../values/checks.ts';
import { toRgb } from '../values/colours.ts';
import { Plane } from '../values/plane.ts';
import { _reprValue } from '../values/text.ts';
import { type PointLike, Vector } from '../values/vector.ts';
import type { Color } from './bitmap-text.ts';
import { type Triple, _Cut } from './mesh-cuts.ts';
import { MARKER } from './palette.ts';
import { type Frame, Picture } from './picture.ts';

/*
 * Reads what `render` is told. Models hand in anything, so each reader takes any value.
 */

/** Something that stands for a point: a box or a shape stands for its middle. */
export type Place = PointLike | BoundBox | Shape;

export function _vec3(place: unknown): Triple {
  if (place instanceof Vector) return place.toArray();
  if (place instanceof BoundBox || place instanceof Shape) {
    return (place instanceof Shape ? place.center() : place.center).toArray();
  }
  // What isn't a list becomes an empty one and so ends in the same error as a list of the wrong
  // length. `Number` also lets numeric strings pass.
  const numbers = isNumberList(place) ? Array.from(place, Number) : [];
  if (numbers.length === 3 && numbers.every(Number.isFinite)) return numbers as unknown as Triple;
  throw new RangeError(`expected a point [x, y, z], got ${_reprValue(place)}`);
}

/**
 * Strings have a length too but are left out, so '123' isn't read as three digits. The test for
 * `length` excludes a `DataView`.
 */
const isNumberList = (value: unknown): value is ArrayLike<unknown> =>
  Array.isArray(value) || (ArrayBuffer.isView(value) && 'length' in value);

/** Whether a value is one point and not a list of them. */
export function _isPlace(value: unknown): boolean {
  // The first entry decides for lists: three points in a list also have length 3, but their first
  // entry is no number.
  return (
    value instanceof Vector ||
    value instanceof BoundBox ||
    value instanceof Shape ||
    (isNumberList(value) && value.length === 3 && typeof value[0] === 'number')
  );
}

export interface ZebraOptions {
  /** How many there are around the model: 16, unless given. */
  stripes?: number;
  /** The dark share of a stripe: a half, unless given. */
  width?: number;
  /** How the lights run whose reflections are seen: up in the picture, unless given. */
  direction?: 'vertical' | 'horizontal' | PointLike;
}

/**
 * The options once checked: `stripes` is a whole number from 1, `width` lies strictly between 0
 * and 1, and a vector has a length that isn't 0, though not necessarily 1.
 */
export interface Zebra {
  readonly stripes: number;
  readonly width: number;
  readonly direction: 'vertical' | 'horizontal' | Triple;
}

export function _zebraSpec(zebra: unknown): Zebra | null {
  if (isAbsent(zebra)) return null;
  const known = ['stripes', 'width', 'direction'];
  const given = zebra === true ? {} : zebra;
  // Unknown keys are refused, so that a misspelt option doesn't silently leave the default in
  // place.
  if (!isPlainRecord(given) || Object.keys(given).some((key) => !known.includes(key))) {
    throw new RangeError(
      `zebra takes true or an object of stripes, width and direction, got ${_reprValue(zebra)}`,
    );
  }
  // Truncation comes before the check: 7.9 gives 7, and 0.5 gives 0, which is refused.
  const stripes = Math.trunc(Number(given.stripes ?? 16));
  const width = Number(given.width ?? 0.5);
  // Written as a negation because every comparison with NaN is false; `stripes < 1` would let NaN
  // through.
  if (!(stripes >= 1)) throw new RangeError(`zebra: stripes must be at least 1, got ${stripes}`);
  if (!(width > 0 && width < 1)) {
    throw new RangeError(
      `zebra: width is the black share of a stripe, between 0 and 1, got ${width}`,
    );
  }
  return { stripes, width, direction: zebraDirection(given.direction ?? 'vertical') };
}

/**
 * Other strings are caught before `_vec3`, whose message would ask for a point and not mention the
 * two words.
 */
function zebraDirection(direction: unknown): Zebra['direction'] {
  if (direction === 'vertical' || direction === 'horizontal') return direction;
  if (typeof direction === 'string') {
    throw new RangeError(
      `zebra: direction is 'vertical', 'horizontal' or a vector, got ${_reprValue(direction)}`,
    );
  }
  const vector = _vec3(direction);
  if (Math.hypot(...vector) < 1e-12) throw new RangeError('zebra: the direction has no length');
  return vector;
}

/**
 * One list serves as the type, the check at run time and the text of the error.
 */
const KINDS = ['mean', 'gaussian', 'max', 'min'] as const;
export type CurvatureKind = (typeof KINDS)[number];

export interface CurvatureOptions {
  kind?: CurvatureKind;
  /** The values that the colours end at, or the farthest from 0. Without it they end at those of the model. */
  range?: number | readonly [low: number, high: number] | null;
}

export type NumberRange = readonly [low: number, high: number];

export function _curvatureSpec(
  curvature: unknown,
): readonly [kind: CurvatureKind, range: NumberRange | null] | null {
  if (isAbsent(curvature)) return null;
  // A bare string is short for an object with only `kind`. Unlike zebra, `true` is refused here.
  const given = typeof curvature === 'string' ? { kind: curvature } : curvature;
  if (!isPlainRecord(given)) {
    throw new RangeError(
      `curvature takes 'mean', 'gaussian', 'max', 'min' or an object, got ${_reprValue(curvature)}`,
    );
  }
  const name = String(given.kind ?? 'mean').toLowerCase();
  const kind = KINDS.find((one) => one === name);
  if (!kind) {
    throw new RangeError(`curvature: the kinds are ${KINDS.join(', ')}, got ${_reprValue(name)}`);
  }
  return [kind, curvatureRange(given.range ?? null)];
}

function curvatureRange(range: unknown): NumberRange | null {
  if (range === null) return null;
  // A single number spans both sides of 0, whatever its sign: −0.2 gives [−0.2, 0.2]. 0 is refused
  // below, since its ends coincide.
  const size = typeof range === 'number' ? Math.abs(range) : null;
  const ends =
    size === null ? (isNumberList(range) ? Array.from(range, Number) : []) : [-size, size];
  const [low = NaN, high = NaN] = ends;
  if (ends.length !== 2 || !(high > low)) {
    throw new RangeError(`curvature: the range must be [low, high], got ${_reprValue(range)}`);
  }
  return [low, high];
}

export interface SectionPlane {
  origin: Place;
  /** The direction towards what is cut away. */
  normal: PointLike;
  /**
   * Takes precedence over the `cap` passed to `_section`, which applies only where this is null or
   * undefined.
   */
  cap?: boolean;
}
/** A plane, or what tells one. What lies on the side of its normal is cut away. */
export type Section = Plane | Face | readonly [origin: Place, normal: PointLike] | SectionPlane;

export function _section(section: unknown, cap: unknown): _Cut | null {
  if (isAbsent(section)) return null;
  // Has to come before the test for a pair, or two faces would be read as origin and normal. The
  // length is tested because `every` holds for an empty list, whose missing first entry would then
  // count as no section at all.
  if (
    Array.isArray(section) &&
    section.length > 0 &&
    section.every((one) => one instanceof Shape)
  ) {
    if (section.length > 1) {
      throw new TypeError(`section takes one planar face, got ${section.length} shapes`);
    }
    return _section(section[0], cap);
  }
  // Goes round once more with the plane of the face, which then takes the next branch.
  if (section instanceof Face) return _section(section.plane, cap);
  if (section instanceof Plane) return cutAt(section.origin, section.zDir, cap);
  if (isPlainRecord(section)) {
    if (!('origin' in section && 'normal' in section)) {
      throw new RangeError(
        `section: an object needs origin and normal, got ${_reprValue(section)}`,
      );
    }
    return cutAt(section.origin, section.normal, section.cap ?? cap);
  }
  if (Array.isArray(section) && section.length === 2) return cutAt(section[0], section[1], cap);
  throw new TypeError(
    `section takes a Plane, a planar Face, [origin, normal] or {origin, normal}, got ${_reprValue(section)}`,
  );
}

/**
 * Scales the direction to length 1, so that `_Cut` measures true distances: [0, 0, 9] becomes [0,
 * 0, 1].
 */
function cutAt(origin: unknown, direction: unknown, cap: unknown): _Cut {
  const normal = _vec3(direction);
  const length = Math.hypot(...normal);
  if (length < 1e-12) throw new RangeError('section: the normal has no length');
  const [x, y, z] = normal;
  return new _Cut(_vec3(origin), [x / length, y / length, z / length], Boolean(cap));
}

export interface MarkerOptions {
  position: Place;
  label?: string;
  color?: string | readonly number[];
}
export type MarkerLike =
  | Place
  | MarkerOptions
  | readonly [position: Place, label: string, color?: string | readonly number[]];

export type Marker = readonly [point: Triple, label: string, color: Color];

/**
 * A single point is iterable too, so it is recognised before the list is walked. A labelled array
 * must itself stand in a list, since its entries would otherwise be read as separate markers.
 */
export function _markers(markers: unknown): Marker[] {
  if (markers === null || markers === undefined) return [];
  if (isPlainRecord(markers) || _isPlace(markers)) return [markerOf(markers)];
  if (!_isIterable(markers)) return [markerOf(markers)]; // which tells what it should be
  return Array.from(markers, markerOf);
}

/**
 * The first entry tells [[1, 2, 3], 'A'] from the point [1, 2, 3]: only a bare point starts with a
 * number.
 */
function markerOf(marker: unknown): Marker {
  if (isPlainRecord(marker)) return markerAt(marker.position, marker.label, marker.color);
  const isLabelled =
    Array.isArray(marker) &&
    (marker.length === 2 || marker.length === 3) &&
    typeof marker[0] !== 'number';
  return isLabelled ? markerAt(marker[0], marker[1], marker[2]) : markerAt(marker);
}

/**
 * A label of 7 becomes '7', and a missing one an empty text. An empty colour counts as missing and
 * gets `MARKER`.
 */
function markerAt(position: unknown, label?: unknown, color?: unknown): Marker {
  return [_vec3(position), String(label ?? ''), color ? toRgb(color as string) : MARKER];
}

export function _zoom(zoom: number = 1): number {
  // NaN fails this comparison and is refused along with 0 and negative numbers; only undefined
  // gets the default.
  if (zoom > 0) return zoom;
  throw new RangeError(`zoom must be positive, got ${_reprValue(zoom)}`);
}

export type FrameLike =
  | Picture
  | Frame
  | readonly [scale: number, midX: number, midY: number]
  | { readonly scale: number; readonly mid_x: number; readonly mid_y: number };

export function _frame(frame: unknown): Frame | null {
  if (frame === null || frame === undefined) return null;
  if (frame instanceof Picture) {
    if (frame.frame) return frame.frame;
    throw new RangeError('frame: this picture has no frame (sheets and drawings have none)');
  }
  // Both spellings of the middle are read, and the order scale, x, y matches that of the list
  // form.
  const given = isPlainRecord(frame)
    ? [frame.scale, frame.midX ?? frame.mid_x, frame.midY ?? frame.mid_y]
    : isNumberList(frame)
      ? Array.from(frame)
      : [];
  // `Number(null)` would be 0 and pass as a valid middle, so null is turned into NaN first.
  const [scale = NaN, midX = NaN, midY = NaN] = given.map((value) => Number(value ?? NaN));
  // The length is checked as well, because the destructuring above drops whatever follows the
  // third number.
  if (given.length !== 3 || ![scale, midX, midY].every(Number.isFinite)) {
    throw new RangeError(`frame needs scale, midX and midY, got ${_reprValue(frame)}`);
  }
  if (!(scale > 0)) throw new RangeError(`frame: the scale must be positive, got ${scale}`);
  return { scale, midX, midY };
}

/**
 * 0 and an empty string don't count as absent and go on to the checks. Markers and frames don't
 * use this test, so `false` is refused there.
 */
const isAbsent = (value: unknown) => value === null || value === undefined || value === false;
