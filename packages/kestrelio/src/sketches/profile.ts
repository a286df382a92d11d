/*
 * Lets an outline be drawn with a pen and turns it into a region or an open path. Each step works
 * out one line or arc from the pen's place and heading and appends it through `#add`, which
 * returns a new `Profile` whose heading is the direction in which that segment ends. Nothing
 * reaches the kernel until `close()` or `wire()`. `close()` adds a closing line if needed, looks
 * for crossings and an empty area, cuts the corners and only then builds the face. Each segment
 * carries a label with the call that drew it, so that errors can name it.
 */
import { scope } from '../kernel/handles.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { build } from '../planar/bridge.ts';
import { type Complex, J, cis, cross, cx, dot, fmt, fmtPt } from '../planar/complex.ts';
import { allCorners, assemble } from '../planar/corners.ts';
import { firstCrossing, signedArea, simplify } from '../planar/crossings.ts';
import { edgesOf } from '../planar/edges.ts';
import { Frame } from '../planar/frame.ts';
import { GeometryError } from '../planar/geometry-error.ts';
import { orientCcw } from '../planar/pieces.ts';
import { Arc2, Line2, type Seg } from '../planar/segments.ts';
import { Wire } from '../topology/wire.ts';
import { _degrees, _radians } from '../values/angles.ts';
import { _finite } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { type CornerOptions, _cornerOptions } from './polygon-sketch.ts';
import { Sketch } from '../bodies/sketch.ts';

export interface ProfileOptions {
  /** Where the pen points to, in degrees from +X. */
  heading?: number;
}
/** One coordinate, or both. */
export interface CoordinateOptions {
  x?: number;
  y?: number;
}
export interface ArcToOptions {
  /** A point that the arc passes, instead of leaving along the heading. */
  through?: PointLike;
}
declareOptions<ProfileOptions>('Profile', 1, ['heading']);
declareOptions<CoordinateOptions>('Profile.lineTo', Infinity, ['x', 'y']);
declareOptions<CoordinateOptions>('Profile.forward', 1, ['x', 'y']);
declareOptions<ArcToOptions>('Profile.arcTo', Infinity, ['through']);
declareOptions<CornerOptions>('Profile.close', 0, ['fillet', 'chamfer']);

const TURN = 2 * Math.PI;
const XY = new Frame(Plane.XY);

/** What was drawn so far. */
interface Drawing {
  /**
   * Where the pen stands while there are no segments, and where `close()` leads back to.
   */
  readonly start: Complex;
  /**
   * Each segment starts where the one before it ends, because the steps start at the pen.
   */
  readonly segs: readonly Seg[];
  /**
   * One for each segment, in the same order. Both lists must grow together, or errors would name
   * the wrong step.
   */
  readonly labels: readonly string[];
  /** In radians. */
  readonly heading: number;
}

/**
 * A pen that draws an outline step by step. Each step returns a longer drawing and leaves the one it was
 * called on as it is; `close()` makes the region of it.
 */
export class Profile {
  #drawing: Drawing;

  constructor(start?: PointLike | ProfileOptions | null, options?: ProfileOptions | null) {
    // Only a `Vector` or an array counts as a point. Any other object in first place is read as
    // the options, and the start is then the origin.
    const isPoint = start instanceof Vector || Array.isArray(start);
    const given = isPoint ? options : ((start as ProfileOptions | null | undefined) ?? options);
    _opts('Profile', given, arguments.length);
    const heading = given?.heading ?? 0;
    _finite('Profile', { heading });
    // Needed before anyone can read a member of the new drawing. Only the first call does any
    // work.
    guardShapeMembers();
    this.#drawing = {
      start: isPoint ? readPoint(start as PointLike, 'Profile') : cx(0, 0),
      segs: [],
      labels: [],
      heading: _radians(heading),
    };
  }

  /** The pen's direction in degrees from +X, counterclockwise. */
  get heading(): number {
    return _degrees(this.#drawing.heading);
  }

  /** Turns the pen by degrees, to the left where they are positive. */
  turn(angle: number): Profile {
    _finite('turn', { angle });
    // Adds no segment. The turn counts for the next step only if that follows the heading, as each
    // segment sets a new one.
    return this.#with({ heading: _radians(this.heading + angle) });
  }

  /** A straight line to a point, or with `x` or `y` alone a level or upright one to that coordinate. */
  lineTo(x: number, y: number): Profile;
  lineTo(point: PointLike): Profile;
  lineTo(to: CoordinateOptions): Profile;
  lineTo(...values: unknown[]): Profile {
    // Splits a trailing options record from the values, so that `lineTo({ x: 0 })` arrives with no
    // items.
    const [items, options] = _withOptions<unknown, CoordinateOptions>(values);
    _opts('Profile.lineTo', options);
    const { x, y } = options;
    const hasCoordinate = x !== undefined || y !== undefined;
    if (items.length > 0) {
      if (hasCoordinate) {
        throw new TypeError('lineTo: give a point, or { x: ... } and/or { y: ... }, not both');
      }
      const target = Profile._point(items, 'lineTo');
      return this.#add(new Line2(this.#pen, target), `lineTo${fmtPt(target)}`);
    }
    if (!hasCoordinate) {
      throw new TypeError(
        'lineTo: give a point, lineTo(x, y), or one coordinate, lineTo({ x: ... }) or lineTo({ y: ... })',
      );
    }
    // Filters by undefined and not by truth, so that a coordinate of 0 counts as given.
    const given = Object.entries({ x, y }).filter(([, value]) => value !== undefined);
    _finite('lineTo', Object.fromEntries(given));
    // The coordinate that wasn't given stays that of the pen, which makes the line level or
    // upright. With both given it is an ordinary point.
    const target = cx(x ?? this.#pen.re, y ?? this.#pen.im);
    const call = given.map(([name, value]) => `${name}: ${fmt(value!)}`).join(', ');
    return this.#add(new Line2(this.#pen, target), `lineTo({ ${call} })`);
  }

  /** A straight line along the heading: of a length, or until it reaches `x` or `y`. */
  forward(length: number | CoordinateOptions, options?: CoordinateOptions | null): Profile {
    const isRecord = typeof length === 'object' && length !== null;
    const given = isRecord ? length : options;
    _opts('Profile.forward', given, arguments.length);
    // Length and coordinates go into one record, so counting what is left finds both too little
    // and too much: `forward(5, { x: 1 })` leaves two entries and is refused.
    const wanted = Object.entries({ length: isRecord ? undefined : length, ...given }).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    if (wanted.length !== 1) {
      throw new TypeError('forward: give exactly one of length, { x: ... } or { y: ... }');
    }
    const [[name, value]] = wanted as [[string, number]];
    _finite('forward', { [name]: value });
    const direction = cis(this.#drawing.heading);
    if (name === 'length') {
      if (!(value > 0)) {
        throw new RangeError(
          `forward: the length must be positive (got ${fmt(value)}); turn(180) to go back`,
        );
      }
      return this.#add(this.#ahead(value), `forward(${fmt(value)})`);
    }
    const call = `forward({ ${name}: ${fmt(value)} })`;
    // The share of the heading along the wanted axis, and where the pen is on that axis now.
    const [component, now] =
      name === 'x' ? [direction.re, this.#pen.re] : [direction.im, this.#pen.im];
    // A tolerance rather than zero, since the cosine of 90 degrees comes out near 6e-17. Dividing
    // by that would give an enormous line.
    if (Math.abs(component) < 1e-12) {
      const other = name === 'x' ? 'Y' : 'X';
      throw new ModelingError(
        `${call}: the heading ${fmt(this.heading)} degrees runs parallel to the ${other} axis, so ${name} never changes; turn first, or use lineTo({ ${name}: ... })`,
      );
    }
    // The distance along the heading, not along the axis. At 60 degrees the pen gains 0.5 in x per
    // unit, so from x = 0 to x = 4 it needs a length of 8.
    const s = (value - now) / component;
    // Also refuses a coordinate that the pen is already at, where s is zero.
    if (s <= 1e-12 * this.#scale()) {
      throw new ModelingError(
        `${call}: ${name} = ${fmt(value)} lies behind the pen (it is at ${name} = ${fmt(now)}, heading ${fmt(this.heading)} degrees); turn first, or use lineTo`,
      );
    }
    return this.#add(this.#ahead(s), call);
  }

  /** An arc that leaves along the heading and turns it by degrees: to the left where they are positive. */
  arc(radius: number, angle: number): Profile {
    _finite('arc', { radius, angle });
    const call = `arc(${fmt(radius)}, ${fmt(angle)})`;
    if (!(radius > 0)) {
      throw new RangeError(
        `${call}: the radius must be positive; the sign of the angle sets the direction`,
      );
    }
    // A full 360 is allowed either way and draws a whole circle that brings the pen back to its
    // place.
    if (angle === 0 || Math.abs(angle) > 360) {
      throw new RangeError(`${call}: the angle must be between -360 and 360 and not 0`);
    }
    // From the pen to the centre: the heading turned left by 90 degrees, or right for a negative
    // angle. For heading 0 and `arc(2, 180)` at (6, 0) this is (0, 2), so the centre is (6, 2).
    // The arc starts at the opposite direction, -90 degrees, and ends at (6, 4).
    const aside = J.mul(cis(this.#drawing.heading)).scale(Math.sign(angle) * radius);
    const centre = this.#pen.add(aside);
    return this.#add(new Arc2(centre, radius, aside.neg().phase(), _radians(angle)), call);
  }

  /** An arc to a point. It leaves along the heading, unless it is to pass another point. */
  arcTo(x: number, y: number, options?: ArcToOptions): Profile;
  arcTo(point: PointLike, options?: ArcToOptions): Profile;
  arcTo(...values: unknown[]): Profile {
    const [items, options] = _withOptions<unknown, ArcToOptions>(values);
    _opts('Profile.arcTo', options);
    const end = Profile._point(items, 'arcTo');
    const { through } = options;
    if (through === undefined) return this.#tangentArcTo(end);
    const middle = readPoint(through, 'arcTo');
    const place = `through: [${fmt(middle.re)}, ${fmt(middle.im)}]`;
    const call = `arcTo(${fmt(end.re)}, ${fmt(end.im)}, { ${place} })`;
    // Both are taken relative to the pen, so that the circle through the three points becomes one
    // through the origin.
    const [b, c] = [middle.sub(this.#pen), end.sub(this.#pen)];
    const den = 2 * cross(b, c);
    // The cross product vanishes when the three points lie on one line or two coincide, and there
    // is no centre then.
    if (Math.abs(den) <= 1e-12 * Math.max(1, b.abs() * c.abs())) {
      throw new ModelingError(
        `${call}: the pen, the through point and the end lie on one line (or two of them coincide), so there is no arc; use lineTo`,
      );
    }
    const [bb, cc] = [dot(b, b), dot(c, c)];
    // The centre of the circle through the origin, b and c. For b = (5, -5) and c = (10, 0), den
    // is 100, bb is 50 and cc is 100, which gives (500, 0) / 100 = (5, 0).
    const toCentre = cx(c.im * bb - b.im * cc, b.re * cc - c.re * bb).divs(den);
    // Whether the path bends left or right at the through point decides which of the two arcs to
    // the end is the one that passes it.
    const side = cross(b, end.sub(middle)) > 0 ? 1 : -1;
    return this.#add(this.#arcAround(this.#pen.add(toCentre), end, side), call);
  }

  #tangentArcTo(end: Complex): Profile {
    const call = `arcTo${fmtPt(end)}`;
    const d = end.sub(this.#pen);
    if (d.abs() <= 1e-12 * this.#scale(end)) {
      throw new RangeError(`${call}: the end point is where the pen is`);
    }
    const t = cis(this.#drawing.heading);
    // How far the end lies to the left of the line along the heading; negative means to the right.
    const aside = cross(t, d);
    // On that line no circle touches the heading and passes the end, and the division below would
    // fail. The sign of the dot product tells ahead from behind.
    if (Math.abs(aside) <= 1e-12 * d.abs()) {
      const heading = fmt(this.heading);
      throw new ModelingError(
        dot(t, d) > 0
          ? `${call}: the point lies straight ahead on the heading ${heading} degrees, so the tangent arc would be a straight line; use lineTo, or arcTo(..., { through: ... })`
          : `${call}: the point lies straight behind the pen (heading ${heading} degrees); no arc that leaves along the heading reaches it. turn first, or give { through: ... }`,
      );
    }
    // The centre lies on the normal to the heading, as far from the pen as from the end, which
    // gives |d|² = 2 * s * aside. For heading 0 and an end at (2, 2), s = 8 / 4 = 2. A negative s
    // puts the centre on the right.
    const s = dot(d, d) / (2 * aside);
    const centre = this.#pen.add(J.mul(t).scale(s));
    return this.#add(this.#arcAround(centre, end, s > 0 ? 1 : -1), call);
  }

  /**
   * Expects an end that lies on the circle through the pen; both callers choose the centre so.
   * `side` is 1 for counterclockwise and -1 for clockwise.
   */
  #arcAround(centre: Complex, end: Complex, side: 1 | -1): Arc2 {
    const from = this.#pen.sub(centre);
    const phase = end.sub(centre).div(from).phase();
    // `phase` gives the shorter way round, at most half a turn. If that runs against `side`, a
    // full turn is added. From (0, 0) around (0, 2) to (-2, 2) the phase is -90 degrees, so the
    // counterclockwise sweep is 270.
    const sweep = phase * side > 0 ? phase : phase + side * TURN;
    return new Arc2(centre, from.abs(), from.phase(), sweep);
  }

  /**
   * The region that the drawing encloses. A straight line leads back to the start where the pen isn't
   * there yet. All corners can be rounded or cut off.
   */
  close(options?: CornerOptions | null): Sketch {
    _opts('Profile.close', options, arguments.length);
    const corner = _cornerOptions('close', options?.fillet ?? 0, options?.chamfer ?? 0);
    const { start, segs, labels } = this.#drawing;
    if (segs.length === 0) throw new ModelingError('close: nothing is drawn yet');
    // Grows with the drawing: 1e-9 near the origin, 1e-6 for one that reaches out to 1000.
    const tol = 1e-9 * this.#scale();
    const isBack = this.#pen.sub(start).abs() <= tol;
    // From here on `names` belongs to the simplified loop, not to the drawing, and its indices are
    // those of `loop`.
    const [loop, names] = simplify(
      isBack ? segs : [...segs, new Line2(this.#pen, start)],
      isBack ? labels : [...labels, 'the closing line'],
      true,
      tol,
    );
    // Comes before the area check, so a line drawn out and closed straight back is reported as
    // touching itself and not as having no area.
    const crossing = firstCrossing(loop, true, tol);
    if (crossing) {
      const [i, j, point] = crossing;
      throw new ModelingError(
        `close: the outline crosses or touches itself at ${fmtPt(point)}: ${names[i]!} and ${names[j]!}`,
      );
    }
    // A length tolerance times a length gives one for an area. The negated comparison also refuses
    // NaN.
    if (!(Math.abs(signedArea(loop)) > tol * this.#scale())) {
      throw new ModelingError('close: the drawing encloses no area');
    }
    // The same corner for every place that `allCorners` finds. Without a fillet or chamfer the map
    // is empty.
    const corners = new Map(corner ? allCorners(loop).map((i) => [i, corner] as const) : []);
    try {
      const [made, madeNames] = assemble(loop, names, corners, true, tol, (i) => names[i]!);
      // Cutting the corners brings in new pieces, so the loop is simplified once more before it is
      // built.
      const [outline] = simplify(made, madeNames, true, tol);
      // The drawing may run either way; turning it counterclockwise makes the face look along +Z.
      return scope(() => build([[orientCcw(outline), []]], XY, null, 'close'));
    } catch (error) {
      // Only geometry errors get the prefix and become a `ModelingError`, with the first error
      // kept as the cause. Others pass through unchanged.
      if (!(error instanceof GeometryError)) throw error;
      throw new ModelingError(`close: ${error.message}`, { cause: error });
    }
  }

  /** The open path. */
  wire(): Wire {
    const { segs } = this.#drawing;
    if (segs.length === 0) throw new ModelingError('wire: nothing is drawn yet');
    // The segments go in as drawn: no closing line, no simplifying and no check for crossings.
    return scope(() => Wire._raw(edgesOf(segs, XY)));
  }

  toString(): string {
    return `Profile(${this.#drawing.segs.length} segments, pen at ${fmtPt(this.#pen)})`;
  }

  /** Reads an end point: two numbers, or one point. */
  static _point(values: readonly unknown[], name: string): Complex {
    // Tells the forms apart by count and type. A single number matches neither form, and the
    // message then shows how to write the call.
    const [first, second] = values;
    if (values.length === 2 && typeof first === 'number' && typeof second === 'number') {
      return readPoint([first, second], name);
    }
    if (values.length === 1 && typeof first !== 'number') {
      return readPoint(first as PointLike, name);
    }
    const instead =
      name === 'lineTo'
        ? '; for a line to one coordinate use lineTo({ x: ... }) or lineTo({ y: ... })'
        : '';
    throw new TypeError(`${name}: give the point as ${name}(x, y) or ${name}([x, y])${instead}`);
  }

  get #pen(): Complex {
    const { segs, start } = this.#drawing;
    // Worked out from the last segment instead of being stored, so it can't drift from what was
    // drawn.
    return segs.at(-1)?.end ?? start;
  }

  /** How large the drawing is with another point, for tolerances. */
  #scale(...points: readonly Complex[]): number {
    // The largest distance of a segment end from the origin, but at least 1, so tolerances don't
    // shrink to nothing for small drawings. How far an arc bulges out between its ends isn't
    // counted.
    const { start, segs } = this.#drawing;
    const all = [start, ...segs.map(({ end }) => end), ...points];
    return Math.max(1, ...all.map((point) => point.abs()));
  }

  #ahead(length: number): Line2 {
    return new Line2(this.#pen, this.#pen.add(cis(this.#drawing.heading).scale(length)));
  }

  #add(segment: Seg, call: string): Profile {
    // Goes by the length along the segment, not by the distance between its ends, so a whole
    // circle passes.
    if (segment.length <= 1e-12 * Math.max(1, segment.start.abs(), segment.end.abs())) {
      throw new RangeError(
        `${call}: the segment has no length (the pen is already at ${fmtPt(this.#pen)})`,
      );
    }
    const { segs, labels } = this.#drawing;
    return this.#with({
      segs: [...segs, segment],
      labels: [...labels, `segment ${segs.length + 1}, ${call}`],
      heading: segment.t1.phase(),
    });
  }

  #with(changes: Partial<Drawing>): Profile {
    // The arrays of the old drawing may be shared with the new one. That works because no step
    // changes them in place: `#add` makes longer copies.
    const next = new Profile();
    next.#drawing = { ...this.#drawing, ...changes };
    return next;
  }
}

function readPoint(value: PointLike, name: string): Complex {
  const { x, y, z } = _vec(value);
  // Compared with exactly zero, with no tolerance. NaN is refused here as well.
  if (z !== 0) {
    throw new RangeError(`${name}: a profile is drawn in 2D; place the sketch with .on(plane)`);
  }
  _finite(name, { x, y });
  return cx(x, y);
}

let isGuarded = false;

/** Whoever asks a drawing for what sketches and wires have is told what to do. */
function guardShapeMembers(): void {
  if (isGuarded) return;
  // The getters can't be defined a second time, so the flag keeps later drawings from trying.
  isGuarded = true;
  // Names that keep their meaning: the members of `Profile` itself, plus two that are left alone
  // although shapes may have them.
  const own = new Set([...Object.getOwnPropertyNames(Profile.prototype), 'constructor', 'equals']);
  for (const name of [Sketch, Wire].flatMap(({ prototype }) => memberNames(prototype))) {
    if (name.startsWith('_') || own.has(name) || name in Object.prototype) continue;
    // `Sketch` and `Wire` may share names. Redefining a getter that isn't configurable would
    // throw, so each name is taken once.
    own.add(name);
    Object.defineProperty(Profile.prototype, name, {
      // Throws on reading, so a method call fails with this message before the call itself
      // happens.
      get() {
        throw new TypeError(
          `'Profile' object has no attribute '${name}': a Profile is a drawing in progress. Call .close() for the region (a Sketch) or .wire() for the open path, and use .${name} on that`,
        );
      },
    });
  }
}

function memberNames(prototype: object): string[] {
  const names: string[] = [];
  let level: object | null = prototype;
  // Walks up through the base classes, as inherited members aren't among a prototype's own names.
  // It stops before `Object.prototype`, whose members each object has. An overridden name can turn
  // up more than once.
  while (level && level !== Object.prototype) {
    names.push(...Object.getOwnPropertyNames(level));
    level = Object.getPrototypeOf(level) as object | null;
  }
  return names;
}
