/*
 * Turns the entries for curves and surfaces into the kernel's own data. `readCurve` and
 * `readSurface` take a kind number and then just the tokens of that kind, calling themselves where
 * one entry holds another. Since all reads share one stream, their order is the format: moving one
 * shifts the meaning of those after it. Curves stay open as a `CurveShape` until an edge gives the
 * ends, while surfaces built on a curve take its whole range. Bézier shapes and parabolas become
 * B-splines, and kinds without a counterpart throw.
 */
import type { BsplineCurve, Curve } from '../../curves/data.ts';
import { notSupported } from '../../runtime/failures.ts';
import type { Frame, Range, Surface } from '../../surfaces/data.ts';
import { add, scaled, type Vector } from '../../vectors.ts';
import type { Tokens } from './tokens.ts';

/** A curve without ends: edges give them. */
export interface CurveShape {
  /**
   * The parameters the curve has by itself, used where no edge cuts it. `between` doesn't hold its
   * ends to them.
   */
  readonly range: Range;
  between(from: number, to: number): Curve;
}

const endless: Range = [-Infinity, Infinity];
const fullTurn: Range = [0, 2 * Math.PI];

/** Reads a curve in space, or with two dimensions one in the u and v of a surface. */
export function readCurve(tokens: Tokens, dimensions: 2 | 3): CurveShape {
  // In u and v the third coordinate is 0, so the same vectors and curves serve both cases.
  const vector = (): Vector => [
    tokens.number(),
    tokens.number(),
    dimensions === 3 ? tokens.number() : 0,
  ];
  const readFrame = () => {
    const centre = vector();
    if (dimensions === 3) vector(); // the normal follows from x and y
    return { centre, x: vector(), y: vector() };
  };
  const kind = tokens.number();
  switch (kind) {
    case 1: {
      const line = { kind: 'line', origin: vector(), direction: vector() } as const;
      return { range: endless, between: (from, to) => ({ ...line, from, to }) };
    }
    case 2: {
      // Properties are evaluated as they are written, so the frame is read before the radius. The
      // other literals here that read tokens depend on this too.
      const circle = { kind: 'circle', ...readFrame(), radius: tokens.number() } as const;
      return { range: fullTurn, between: (from, to) => ({ ...circle, from, to }) };
    }
    case 3:
    case 5: {
      const conic = {
        kind: kind === 3 ? 'ellipse' : 'hyperbola',
        ...readFrame(),
        major: tokens.number(),
        minor: tokens.number(),
      } as const;
      const range = kind === 3 ? fullTurn : endless;
      return { range, between: (from, to) => ({ ...conic, from, to }) };
    }
    case 4: {
      const parabola = { ...readFrame(), focal: tokens.number() };
      return { range: endless, between: (from, to) => pieceOfParabola(parabola, from, to) };
    }
    case 6: {
      const isRational = tokens.flag();
      const degree = tokens.number();
      const { poles, weights } = readPoles(tokens, degree + 1, isRational, vector);
      // A Bézier curve is a B-spline of one span. Degree 3 gives the knots 0, 0, 0, 0, 1, 1, 1, 1
      // and 4 poles.
      const knots = [0, 1].flatMap((knot) => Array.from({ length: degree + 1 }, () => knot));
      return piecesOf({ kind: 'bspline', degree, knots, poles, weights, periodic: false });
    }
    case 7: {
      const isRational = tokens.flag();
      const periodic = tokens.flag();
      const degree = tokens.number();
      const counts = { poles: tokens.number(), knots: tokens.number() };
      const { poles, weights } = readPoles(tokens, counts.poles, isRational, vector);
      const { knots, wrapped } = readKnots(tokens, counts.knots, degree, periodic);
      // A periodic curve gets its first `wrapped` poles again at the end, and the weights must be
      // repeated alike to stay with their poles. Without a period `wrapped` is 0 and nothing is
      // added.
      return piecesOf({
        kind: 'bspline',
        degree,
        knots,
        poles: [...poles, ...poles.slice(0, wrapped)],
        weights: weights && [...weights, ...weights.slice(0, wrapped)],
        periodic,
      });
    }
    case 8: {
      const range: Range = [tokens.number(), tokens.number()];
      // The range comes after the spread, so it replaces the one of the inner curve; `between`
      // stays that of the inner curve.
      return { ...readCurve(tokens, dimensions), range };
    }
    case 9: {
      tokens.number();
      if (dimensions === 3) vector();
      readCurve(tokens, dimensions);
      throw notSupported('a curve at a distance from another', 'turn the body into NURBS first');
    }
    default:
      throw notSupported(`a curve of kind ${kind}`, 'turn the body into NURBS first');
  }
}

function piecesOf(curve: Omit<BsplineCurve, 'from' | 'to'>): CurveShape {
  const { degree, knots } = curve;
  // The curve is defined from knot `degree` to the one as far from the end. With 0, 0, 0, 0, 1, 1,
  // 1, 1 and degree 3 these are entries 3 and 4, so 0 to 1. For a periodic curve this leaves out
  // the knots that were added around it.
  return {
    range: [knots[degree]!, knots[knots.length - 1 - degree]!],
    between: (from, to) => ({ ...curve, from, to }),
  };
}

interface Parabola {
  readonly centre: Vector;
  readonly x: Vector;
  readonly y: Vector;
  readonly focal: number;
}

/** centre + t² / (4 · focal) · x + t · y, which a B-spline of degree 2 is exactly, with the same parameter. */
function pieceOfParabola({ centre, x, y, focal }: Parabola, from: number, to: number): Curve {
  // The pole for two parameters has a · b in place of t² and their mean in place of t. With focal
  // 1, from 0 to 2, the poles lie at 0, 0 · x + 1 · y and 1 · x + 2 · y from the centre. Halfway,
  // at t = 1, the curve gives x / 4 + y, just as the formula does.
  const pole = (a: number, b: number) =>
    add(centre, add(scaled(x, (a * b) / (4 * focal)), scaled(y, (a + b) / 2)));
  return {
    kind: 'bspline',
    degree: 2,
    knots: [from, from, from, to, to, to],
    poles: [pole(from, from), pole(from, to), pole(to, to)],
    weights: null,
    periodic: false,
    from,
    to,
  };
}

/**
 * Each weight stands right behind its pole, so both are read in one go. The result has null for
 * weights where there are none, not an empty list.
 */
function readPoles(tokens: Tokens, count: number, isRational: boolean, vector: () => Vector) {
  const weights: number[] = [];
  const poles = tokens.times(count, () => {
    const pole = vector();
    if (isRational) weights.push(tokens.number());
    return pole;
  });
  return { poles, weights: isRational ? weights : null };
}

/**
 * The knots as often as their multiplicity. Those of a periodic curve go on around both of its ends, so that it can be
 * evaluated like any other once its first poles, `wrapped` of them, follow the last one again.
 */
function readKnots(tokens: Tokens, count: number, degree: number, periodic: boolean) {
  const entries = tokens.times(count, () => ({ knot: tokens.number(), times: tokens.number() }));
  const knots = entries.flatMap(({ knot, times }) => Array.from({ length: times }, () => knot));
  if (!periodic) return { knots, wrapped: 0 };
  const first = entries[0]!;
  // Degree 2 with the knots 0, 1, 2, 3, each once, has period 3, the round 0, 1, 2 and `wrapped`
  // 2. The result is -2 to 5, eight knots, which fits 3 + 2 poles. Its range, from entry 2 to
  // entry 5, is again 0 to 3.
  const period = entries.at(-1)!.knot - first.knot;
  const round = knots.slice(0, -first.times); // the last knot is the first one again
  const wrapped = degree + 1 - first.times;
  const knotAt = (index: number) => {
    // Rounding down, not towards zero, makes this work before the start as well: index -1 in a
    // round of 3 is turn -1 and entry 2, one period lower.
    const turns = Math.floor(index / round.length);
    return round[index - turns * round.length]! + turns * period;
  };
  const length = knots.length + 2 * wrapped;
  return { knots: Array.from({ length }, (_, at) => knotAt(at - wrapped)), wrapped };
}

/** Reads a surface without bounds. */
export function readSurface(tokens: Tokens): Surface {
  const vector = (): Vector => [tokens.number(), tokens.number(), tokens.number()];
  const readFrame = (): Frame => {
    // The text has the normal before the two axes.
    const [origin, z, x, y] = [vector(), vector(), vector(), vector()];
    return { origin, x, y, z };
  };
  const kind = tokens.number();
  switch (kind) {
    case 1:
      return { kind: 'plane', frame: readFrame(), u: endless, v: endless };
    case 2:
      return {
        kind: 'cylinder',
        frame: readFrame(),
        radius: tokens.number(),
        u: fullTurn,
        v: endless,
      };
    case 3:
      return {
        kind: 'cone',
        frame: readFrame(),
        radius: tokens.number(),
        halfAngle: tokens.number(),
        u: fullTurn,
        v: endless,
      };
    case 4:
      return {
        kind: 'sphere',
        frame: readFrame(),
        radius: tokens.number(),
        u: fullTurn,
        v: [-Math.PI / 2, Math.PI / 2],
      };
    case 5:
      return {
        kind: 'torus',
        frame: readFrame(),
        major: tokens.number(),
        minor: tokens.number(),
        u: fullTurn,
        v: fullTurn,
      };
    case 6: {
      const direction = vector();
      // The curve runs along u and the direction along v, which has no ends. An untrimmed line
      // comes out with infinite ends here.
      const curve = wholeOf(readCurve(tokens, 3));
      return { kind: 'extrusion', curve, direction, u: [curve.from, curve.to], v: endless };
    }
    case 7: {
      const [origin, axis] = [vector(), vector()];
      const curve = wholeOf(readCurve(tokens, 3));
      // Here it is the other way round: u is the turn about the axis, and the curve runs along v.
      return { kind: 'revolution', curve, origin, axis, u: fullTurn, v: [curve.from, curve.to] };
    }
    case 8: {
      // Both flags are read before the test. With `||` the second would stay in the stream
      // whenever the first is set.
      const isRational = [tokens.flag(), tokens.flag()].includes(true);
      const [degreeU, degreeV] = [tokens.number(), tokens.number()];
      const net = readPoles(tokens, (degreeU + 1) * (degreeV + 1), isRational, vector);
      const clamped = (degree: number) =>
        [0, 1].flatMap((knot) => Array.from({ length: degree + 1 }, () => knot));
      return {
        kind: 'bspline',
        degreeU,
        degreeV,
        knotsU: clamped(degreeU),
        knotsV: clamped(degreeV),
        ...net,
        periodicU: false,
        periodicV: false,
        u: [0, 1],
        v: [0, 1],
      };
    }
    case 9:
      return readBsplineSurface(tokens, vector);
    case 10: {
      const [u, v]: [Range, Range] = [
        [tokens.number(), tokens.number()],
        [tokens.number(), tokens.number()],
      ];
      // The bounds stand before the surface in the text, but have to follow the spread here to
      // replace its own.
      return { ...readSurface(tokens), u, v };
    }
    case 11: {
      const distance = tokens.number();
      const basis = readSurface(tokens);
      // The offset surface shares the parameters of its basis, and so its bounds, including those
      // of a trimmed one.
      return { kind: 'offset', basis, distance, u: basis.u, v: basis.v };
    }
    default:
      throw notSupported(`a surface of kind ${kind}`, 'turn the body into NURBS first');
  }
}

const wholeOf = ({ range: [from, to], between }: CurveShape): Curve => between(from, to);

function readBsplineSurface(tokens: Tokens, vector: () => Vector): Surface {
  const isRational = [tokens.flag(), tokens.flag()].includes(true);
  const [periodicU, periodicV] = [tokens.flag(), tokens.flag()];
  const [degreeU, degreeV] = [tokens.number(), tokens.number()];
  const [countU, countV] = [tokens.number(), tokens.number()];
  const [knotCountU, knotCountV] = [tokens.number(), tokens.number()];
  // Poles for both directions come before any knots, in rows along v.
  const net = readPoles(tokens, countU * countV, isRational, vector);
  const alongU = readKnots(tokens, knotCountU, degreeU, periodicU);
  const alongV = readKnots(tokens, knotCountV, degreeV, periodicV);
  // Repeats the first rows and, within each row, the first items, as the knots of both directions
  // ask for. A net of 3 by 2 with 2 and 1 to repeat takes the rows 0, 1, 2, 0, 1 with 3 items
  // each, 15 in all. Poles and weights go through the same steps and so stay paired.
  const wrap = <Item>(items: readonly Item[]): Item[] => {
    const rows = Array.from({ length: countU + alongU.wrapped }, (_, row) => {
      const start = (row % countU) * countV;
      const poles = items.slice(start, start + countV);
      return [...poles, ...poles.slice(0, alongV.wrapped)];
    });
    return rows.flat();
  };
  // The same rule as in `piecesOf`, for one direction at a time.
  const rangeOf = (knots: readonly number[], degree: number): Range => [
    knots[degree]!,
    knots[knots.length - 1 - degree]!,
  ];
  return {
    kind: 'bspline',
    degreeU,
    degreeV,
    knotsU: alongU.knots,
    knotsV: alongV.knots,
    poles: wrap(net.poles),
    weights: net.weights && wrap(net.weights),
    periodicU,
    periodicV,
    u: rangeOf(alongU.knots, degreeU),
    v: rangeOf(alongV.knots, degreeV),
  };
}
