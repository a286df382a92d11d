/*
 * Builds flat sketches of the common shapes from a few measures. Each function checks its options
 * and numbers first, then works out an outline around the origin or where the points lie, and does
 * the kernel work inside `scope`. Plain shapes go to the kernel as curves, while shapes with cut
 * corners go through `_polygonSketch` as complex numbers in counterclockwise order. Turning comes
 * before aligning, since the box to align is that of the turned shape. Several functions hand
 * simple cases on to others: `RoundedRectangle` to `Rectangle`, a short `Slot` to `Circle`, and
 * plain straight-edged shapes to `Polygon`.
 */
import { _arcCurve } from '../curves/arcs.ts';
import { _pointList, Line, Polyline } from '../curves/lines.ts';
import { CenterArc } from '../curves/arcs.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { type Complex, cis, cx, fmt } from '../planar/complex.ts';
import { Frame } from '../planar/frame.ts';
import { areInLine } from '../planar/path-frames.ts';
import { build } from '../planar/bridge.ts';
import { Arc2 } from '../planar/segments.ts';
import { _transformCurve } from '../topology/curves.ts';
import { Wire } from '../topology/wire.ts';
import { Align } from '../values/align.ts';
import { _radians } from '../values/angles.ts';
import { Z } from '../values/axis.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _reprValue } from '../values/text.ts';
import type { PointLike } from '../values/vector.ts';
import { type AlignOptions, _align, _aligned, _fromCurves } from './alignment.ts';
import { type CornerOptions, _cornerOptions, _polygonSketch } from './polygon-sketch.ts';
import { _fromWires } from './regions.ts';
import type { Sketch } from '../bodies/sketch.ts';

interface TurnOptions extends AlignOptions {
  /** Degrees, counterclockwise. The box that is aligned is that of the turned shape. */
  rotation?: number;
}
export interface PolygonOptions extends AlignOptions, CornerOptions {}
export interface ShapeOptions extends PolygonOptions, TurnOptions {}
export interface RegularPolygonOptions extends ShapeOptions {
  /** Whether the radius is that of the circle inside: half the width across flats. */
  inscribed?: boolean;
}
export interface TriangleOptions extends ShapeOptions {
  /** How far to the right of the base's left end the tip lies: without it, above the middle. */
  apex?: number;
}
export type { TurnOptions };

const corners = ['fillet', 'chamfer'] as const;
// The number equals the count of parameters before the options, and `Trapezoid` counts its
// optional right angle too. `Polygon` takes any number of points and so has Infinity. The names
// must match the strings that the functions pass to `_opts`.
declareOptions<AlignOptions>('Circle', 1, ['align']);
declareOptions<ShapeOptions>('Rectangle', 2, [...corners, 'rotation', 'align']);
declareOptions<AlignOptions>('RoundedRectangle', 3, ['align']);
declareOptions<TurnOptions>('Ellipse', 2, ['rotation', 'align']);
declareOptions<PolygonOptions>('Polygon', Infinity, [...corners, 'align']);
declareOptions<RegularPolygonOptions>('RegularPolygon', 2, [
  'inscribed',
  ...corners,
  'rotation',
  'align',
]);
declareOptions<TriangleOptions>('Triangle', 2, ['apex', ...corners, 'rotation', 'align']);
declareOptions<ShapeOptions>('Trapezoid', 4, [...corners, 'rotation', 'align']);
declareOptions<TurnOptions>('Slot', 2, ['rotation', 'align']);
declareOptions<TurnOptions>('ArcSlot', 3, ['rotation', 'align']);

const XY = new Frame(Plane.XY);

/** A disc. */
export function Circle(radius: number, options?: AlignOptions | null): Sketch {
  _opts('Circle', options, arguments.length);
  if (!_isPositive(radius)) throw new RangeError('radius must be positive');
  const align = _align(options);
  // A function rather than a finished list, so that the kernel arc isn't made before `scope` is
  // entered.
  const curves = () => [_arcCurve([0, 0, 0], radius, 0, 360, Plane.XY)];
  // The curves lie around the origin, so a centred circle needs no look at its box.
  return scope(() => _fromCurves('Circle', curves, align === Align.CENTER ? null : align));
}

/**
 * A plain upright rectangle comes straight from the kernel. As soon as there is a fillet, a
 * chamfer or a turn, the four corners are worked out here and go through `_polygonSketch`.
 */
export function Rectangle(width: number, height: number, options?: ShapeOptions | null): Sketch {
  _opts('Rectangle', options, arguments.length);
  const align = _align(options);
  if (!(_isPositive(width) && _isPositive(height))) {
    throw new RangeError('rectangle sides must be positive');
  }
  const { fillet = 0, chamfer = 0, rotation = 0 } = options ?? {};
  _finite('Rectangle', { rotation });
  _cornerOptions('Rectangle', fillet, chamfer);
  const limit = Math.min(width, height) / 2;
  for (const [name, value] of Object.entries({ fillet, chamfer })) {
    // The slack lets a value through that is above the limit only by rounding, such as
    // 5.000000000001 for a shorter side of 10. It grows with the limit once that is above 1.
    if (value > limit + 1e-12 * Math.max(1, limit)) {
      throw new RangeError(
        `Rectangle: ${name}: ${fmt(value)} is more than half the shorter side (${fmt(limit)})`,
      );
    }
  }
  return scope(() => {
    if (fillet === 0 && chamfer === 0 && rotation === 0) {
      // The kernel call starts from the lower left corner. Half the sides to the left and below
      // puts the middle on the origin, which is why a centred rectangle can skip the alignment.
      const corner = [-width / 2, -height / 2, 0] as const;
      const outline = () => k.create_rectangle(corner, width, height);
      return _fromCurves('Rectangle', outline, align === Align.CENTER ? null : align);
    }
    const [x, y] = [width / 2, height / 2];
    const points = [cx(-x, -y), cx(x, -y), cx(x, y), cx(-x, y)];
    // Values that passed thanks to the slack are brought down to the exact limit, so that two
    // corners never ask for more than the side between them has.
    const fitting = { fillet: Math.min(fillet, limit), chamfer: Math.min(chamfer, limit) };
    return _aligned(_polygonSketch('Rectangle', points, { ...fitting, rotation }), align);
  });
}

export function RoundedRectangle(
  width: number,
  height: number,
  radius: number,
  options?: AlignOptions | null,
): Sketch {
  _opts('RoundedRectangle', options, arguments.length);
  _finite('RoundedRectangle', { radius });
  const align = _align(options);
  // Zero and negative radii both give sharp corners. NaN doesn't get this far, as `_finite` has
  // refused it. `align` is the value already resolved, so `Rectangle` places the shape as this
  // call asked.
  if (radius <= 0) return Rectangle(width, height, { align });
  // Compares twice the radius, so whatever passes here exceeds half the side by at most 5e-13.
  // That is within the slack of `Rectangle`, which then brings it down to the limit.
  if (2 * radius > Math.min(width, height) + 1e-12) {
    throw new RangeError('corner radius is larger than half the shorter side');
  }
  return Rectangle(width, height, { fillet: radius, align });
}

export function Ellipse(xRadius: number, yRadius: number, options?: TurnOptions | null): Sketch {
  _opts('Ellipse', options, arguments.length);
  if (!(_isPositive(xRadius) && _isPositive(yRadius))) {
    throw new RangeError(
      `Ellipse: the radii must be positive (got ${String(xRadius)}, ${String(yRadius)})`,
    );
  }
  const { rotation = 0 } = options ?? {};
  _finite('Ellipse', { rotation });
  return scope(() =>
    _fromCurves(
      'Ellipse',
      () => {
        const ellipse = k.create_ellipse([0, 0, 0], xRadius, yRadius);
        // The curve itself is turned before the alignment measures it. Radii 4 and 2 turned by 90
        // degrees give a box from (-2, -4) to (2, 4).
        return [
          rotation === 0 ? ellipse : _transformCurve(ellipse, Location.about(Z, rotation)._m),
        ];
      },
      _align(options),
    ),
  );
}

/** The region within points, given one by one or as one list. They stay where they are. */
export function Polygon(...points: (PointLike | PolygonOptions)[]): Sketch;
export function Polygon(points: Iterable<PointLike>, options?: PolygonOptions): Sketch;
/**
 * Without corner options the outline is a closed 3D polyline, so the points may lie in any plane.
 * With them the work is done in 2D, which takes points at z = 0.
 */
export function Polygon(...values: unknown[]): Sketch {
  const [items, options] = _withOptions<PointLike, PolygonOptions>(values as PointLike[]);
  _opts('Polygon', options);
  // The null replaces the usual default of centring, so the shape moves only when `align` is
  // given.
  const align = _align(options, null);
  const points = _pointList(items);
  if (points.length < 3) throw new RangeError('a polygon needs at least three points');
  // Comes after the count but before the choice of path, so points on one line get the same
  // message with and without corner options. Repeated points don't help: (0, 0), (1, 1), (1, 1),
  // (0, 0) has four entries and is still refused.
  if (areInLine(points)) {
    throw new RangeError('Polygon: the points lie on one line, so the polygon has no area');
  }
  const { fillet = 0, chamfer = 0 } = options;
  // The allowance for z is relative to each point's own x and y. A point at x = 1000 may be off by
  // 1e-6, and one near the origin by 1e-9.
  const isFlat = points.every(
    ({ x, y, z }) => Math.abs(z) <= 1e-9 * Math.max(1, Math.abs(x), Math.abs(y)),
  );
  return scope(() => {
    if (fillet === 0 && chamfer === 0) {
      const outline = Polyline(points, { close: true });
      return _aligned(_fromWires([outline], isFlat ? Plane.XY : null), align);
    }
    if (!isFlat) {
      throw new RangeError(
        'Polygon: corner options need 2D points (z = 0); place the sketch with .on(plane)',
      );
    }
    // Drops z, which the check above has shown to be zero within its tolerance.
    const flat = points.map(({ x, y }) => cx(x, y));
    return _aligned(_polygonSketch('Polygon', flat, { fillet, chamfer }), align);
  });
}

/** A polygon of equal sides around the origin, with the first corner to the right. */
export function RegularPolygon(
  radius: number,
  sides: number,
  options?: RegularPolygonOptions | null,
): Sketch {
  _opts('RegularPolygon', options, arguments.length);
  if (!(Number.isInteger(sides) && sides >= 3)) {
    throw new RangeError('a polygon needs at least three sides');
  }
  if (!_isPositive(radius)) throw new RangeError('radius must be positive');
  const { inscribed = false, fillet = 0, chamfer = 0, rotation = 0 } = options ?? {};
  _finite('RegularPolygon', { rotation });
  // The corners lie farther out than the middles of the sides by 1 / cos(180° / sides). A hexagon
  // with an inner radius of 10 has its corners at 10 / cos 30° = 11.547.
  const reach = inscribed ? radius / Math.cos(Math.PI / sides) : radius;
  // The rotation goes into the corner angles here, so it must not be passed on to `straightEdged`
  // as well, or the shape would turn twice.
  const points = Array.from({ length: sides }, (_, i) =>
    cis(_radians(rotation + (360 * i) / sides)).scale(reach),
  );
  return scope(() =>
    _aligned(straightEdged('RegularPolygon', points, { fillet, chamfer }), _align(options)),
  );
}

/** A triangle on a level base. */
export function Triangle(width: number, height: number, options?: TriangleOptions | null): Sketch {
  _opts('Triangle', options, arguments.length);
  if (!(_isPositive(width) && _isPositive(height))) {
    throw new RangeError(
      `Triangle: width and height must be positive (got ${String(width)}, ${String(height)})`,
    );
  }
  const { fillet = 0, chamfer = 0, rotation = 0 } = options ?? {};
  // `??` keeps an apex of 0, which puts the tip right above the left end of the base.
  const apex = options?.apex ?? width / 2;
  _finite('Triangle', { apex, rotation });
  // The middle of the box rather than of the base, as the tip may lie beyond either end. For a
  // width of 6 and an apex of 9 the box runs from 0 to 9, so the middle is 4.5 and the corners
  // land at x = -4.5, 1.5 and 4.5.
  const middle = (Math.min(0, apex) + Math.max(width, apex)) / 2;
  const points = [
    cx(-middle, -height / 2),
    cx(width - middle, -height / 2),
    cx(apex - middle, height / 2),
  ];
  return scope(() =>
    _aligned(_polygonSketch('Triangle', points, { fillet, chamfer, rotation }), _align(options)),
  );
}

/** A trapezoid on a level base, by the angles inside the two corners of the base. */
export function Trapezoid(
  width: number,
  height: number,
  leftAngle: number,
  rightAngle?: number | ShapeOptions | null,
  options?: ShapeOptions | null,
): Sketch {
  // The right angle may be left out and the options given in its place. `typeof null` is 'object'
  // as well, so null is ruled out separately and counts as no angle.
  const isRecord = typeof rightAngle === 'object' && rightAngle !== null;
  const given = isRecord ? rightAngle : options;
  _opts('Trapezoid', given, arguments.length);
  // A missing right angle copies the left one, which makes the sides symmetric.
  const right = isRecord ? leftAngle : (rightAngle ?? leftAngle);
  for (const [name, angle] of Object.entries({ leftAngle, rightAngle: right })) {
    if (!(angle > 0 && angle < 180)) {
      throw new RangeError(
        `Trapezoid: ${name} must be between 0 and 180 degrees (got ${String(angle)})`,
      );
    }
  }
  if (!(_isPositive(width) && _isPositive(height))) {
    throw new RangeError(
      `Trapezoid: width and height must be positive (got ${String(width)}, ${String(height)})`,
    );
  }
  // How far each side leans inwards over the height. At 45 degrees and height 10 this is 10, at 90
  // degrees practically 0, and at 135 degrees -10, so that side widens the top.
  const [dl, dr] = [leftAngle, right].map((angle) => height / Math.tan(_radians(angle))) as [
    number,
    number,
  ];
  // What is left for the top is width - dl - dr. For a width of 40, a height of 15 and 30 degrees
  // the sides take 25.98 each, more than there is. A top of length zero is refused too.
  if (dl + dr >= width) throw new RangeError('the sides cross below the given height');
  const { fillet = 0, chamfer = 0, rotation = 0 } = given ?? {};
  _finite('Trapezoid', { rotation });
  const [x, y] = [width / 2, height / 2];
  // Placed around the middle of the base. An angle above 90 degrees makes the top reach past it,
  // so the alignment below may still shift the shape.
  const points = [cx(-x, -y), cx(x, -y), cx(x - dr, y), cx(-x + dl, y)];
  return scope(() =>
    _aligned(straightEdged('Trapezoid', points, { fillet, chamfer, rotation }), _align(given)),
  );
}

/** A straight slot with round ends, which count into its length. */
export function Slot(length: number, width: number, options?: TurnOptions | null): Sketch {
  _opts('Slot', options, arguments.length);
  const align = _align(options);
  const { rotation = 0 } = options ?? {};
  _finite('Slot', { length, width, rotation });
  // Without a straight part between the ends the slot is a disc of its width. A turn wouldn't
  // change a disc, so the rotation is dropped. `_finite` has to run before this, as NaN would also
  // fail the comparison and end up here.
  if (!(length > width)) return Circle(width / 2, { align });
  const r = width / 2;
  // Half the distance between the centres of the round ends. For length 10 and width 4, r is 2 and
  // a is 3, so the ends reach 5 to either side.
  const a = length / 2 - r;
  return scope(() => {
    // Counterclockwise from the lower left, each piece starting where the one before it ends: the
    // right arc runs from -90 to 90 degrees and the left one from 90 to 270.
    const outline = Wire._raw([
      Line([-a, -r], [a, -r]),
      CenterArc([a, 0], r, -90, 180),
      Line([a, r], [-a, r]),
      CenterArc([-a, 0], r, 90, 180),
    ]);
    // Null leaves the slot unaligned here, as its box is only final after the turn below.
    const slot = _fromCurves('Slot', () => outline._copyCurves(), null);
    return _aligned(turned(slot, rotation), align);
  });
}

/** A slot along an arc around the origin, from `rotation` on counterclockwise. */
export function ArcSlot(
  radius: number,
  width: number,
  angle: number,
  options?: TurnOptions | null,
): Sketch {
  _opts('ArcSlot', options, arguments.length);
  if (!(_isPositive(radius) && _isPositive(width))) {
    throw new RangeError(
      `ArcSlot: radius and width must be positive (got ${String(radius)}, ${String(width)})`,
    );
  }
  const h = width / 2;
  // The inner edge has the radius `radius - h`, which must stay above zero.
  if (h >= radius) {
    throw new RangeError(
      `ArcSlot: a slot ${fmt(width)} wide needs a centerline radius above ${fmt(h)} (the inner edge would pass the center)`,
    );
  }
  if (!(angle > 0 && angle < 360)) {
    throw new RangeError(
      `ArcSlot: the angle is between 0 and 360 degrees (got ${_reprValue(angle)})`,
    );
  }
  // Seen from the origin, each round end reaches asin(h / radius) past the end of the centerline.
  // At radius 20 and width 4 that is 5.739 degrees each, 11.478 together, so the angle must stay
  // below 348.522.
  const caps = (2 * Math.asin(h / radius) * 180) / Math.PI;
  if (angle + caps >= 360 - 1e-9) {
    throw new RangeError(
      `ArcSlot: at radius ${fmt(radius)} and width ${fmt(width)} the round ends meet for angles above ${fmt(360 - caps)}; use a smaller angle, or a ring: Circle(r + w/2).cut(Circle(r - w/2))`,
    );
  }
  const { rotation = 0 } = options ?? {};
  _finite('ArcSlot', { rotation });
  const [a0, span] = [_radians(rotation), _radians(angle)];
  const a1 = a0 + span;
  // The centres of the two round ends, at the start and the end of the centerline.
  const [c0, c1] = [a0, a1].map((at) => cis(at).scale(radius)) as [Complex, Complex];
  const origin = cx(0, 0);
  // One closed counterclockwise loop: along the outer edge, around the far end, back along the
  // inner edge with a negative sweep, and around the near end. Each half circle starts on the edge
  // just finished: the far one at the angle a1 on the outer edge, the near one opposite a0 on the
  // inner edge.
  const outline = [
    new Arc2(origin, radius + h, a0, span),
    new Arc2(c1, h, a1, Math.PI),
    new Arc2(origin, radius - h, a1, -span),
    new Arc2(c0, h, a0 + Math.PI, Math.PI),
  ];
  // Null as the default keeps the arc's centre on the origin instead of centring the box. The
  // rotation is already in the angles.
  return scope(() => _aligned(build([[outline, []]], XY, null, 'ArcSlot'), _align(options, null)));
}

/**
 * Builds the outline without aligning it; the callers do that. With no corners to cut and no turn
 * it goes through `Polygon`, so errors found there carry that name instead of `what`.
 */
function straightEdged(
  what: string,
  points: readonly Complex[],
  options: CornerOptions & { rotation?: number },
): Sketch {
  const isPlain = !options.fillet && !options.chamfer && !options.rotation;
  return isPlain
    ? Polygon(points.map(({ re, im }) => [re, im]))
    : _polygonSketch(what, points, options);
}

/** Turns the outline and leaves the plane's axes where they are. */
function turned(sketch: Sketch, degrees: number): Sketch {
  if (degrees === 0) return sketch;
  // Only the handle of the rotated sketch is used; everything else comes from the unturned one.
  return sketch._like(sketch.rotate(Z, degrees)._h);
}
