/*
 * Turns the equation of a conic arc into a parabola, an ellipse or a hyperbola placed in space.
 * The equation is first rotated to axes without the mixed term, and the two square coefficients
 * left there help to decide the kind. Centre or tip and the ends are worked out in the plane and
 * then carried through the matrix. Equations that describe no such curve are refused.
 */
import type { CurveData, Point } from '@zorlen/nurbs-kernel';
import { NotImplementedError } from '../../kernel/errors.ts';
import type { Matrix } from '../../values/matrices.ts';
import type { Piece } from './curves.ts';
import type { Entity } from './file.ts';
import type { _Interp } from './interpreter.ts';

type Flat = readonly [x: number, y: number];

const dot = ([a, b]: Flat, [c, d]: Flat) => a * c + b * d;

/**
 * A conic arc, told as A x² + B x y + C y² + D x + E y + F = 0 in its plane, from its start to its end. Files may give
 * it at any angle.
 */
export function conic(interp: _Interp, entity: Entity, m: Matrix): Piece {
  const [a, b, c, d, e, f, height, ...ends] = interp.nums(entity, 0, 11) as [
    ...[number, number, number, number, number, number, number],
    ...number[],
  ];
  const start: Flat = [ends[0]!, ends[1]!];
  const end: Flat = [ends[2]!, ends[3]!];
  // The axes are those directions for which the mixed term vanishes.
  const angle = Math.atan2(b, a - c) / 2;
  const axes: readonly Flat[] = [
    [Math.cos(angle), Math.sin(angle)],
    [-Math.sin(angle), Math.cos(angle)],
  ];
  // Along these axes the equation is k1 u² + k2 v² plus linear terms. For x² + 4y² = 4 the angle
  // is a quarter turn, so k1 is 4 and k2 is 1.
  const [k1, k2] = axes.map(([x, y]) => a * x * x + b * x * y + c * y * y) as [number, number];
  const size = Math.max(Math.abs(k1), Math.abs(k2));
  const refuse = () =>
    new RangeError(`IGES: the conic arc at DE ${entity.de} is no ellipse, hyperbola or parabola`);
  if (!(size > 0)) throw refuse();

  const at = ([x, y]: Flat): Point => interp.P(m, [x, y, height]);
  const scale = interp.scale(m);
  const placed = (centre: Flat, [x, y]: Flat) => {
    const [zx, zy, zz] = interp.D(m, [0, 0, 1]);
    // A mirroring matrix would turn the arc the other way round, so z is flipped by the sign from
    // `handed`.
    const side = interp.handed(m);
    return {
      origin: at(centre),
      z: [side * zx, side * zy, side * zz] as const,
      x: interp.D(m, [x, y, 0]),
    };
  };
  // A closed arc gets the very same point at both ends, so that rounding can't leave a tiny gap.
  const isClosed = Math.hypot(end[0] - start[0], end[1] - start[1]) <= 1e-9 * Math.hypot(...start);
  const piece = (curve: CurveData): Piece => {
    const p0 = at(start);
    return { curve, p0, p1: isClosed ? p0 : at(end) };
  };

  const isParabola = Math.min(Math.abs(k1), Math.abs(k2)) <= 1e-12 * size;
  if (isParabola) {
    const flat = Math.abs(k1) < Math.abs(k2) ? 0 : 1;
    const [along, across, bend] = [axes[flat]!, axes[1 - flat]!, flat === 0 ? k2 : k1];
    const [slope, tilt] = [dot([d, e], along), dot([d, e], across)];
    if (!(Math.abs(slope) > 0)) throw refuse();
    // Completes the square across the axis. For x² = 4y the tip is the origin, the parabola opens
    // towards +y and `focal` is 1 times the scale.
    const aside = -tilt / (2 * bend);
    const away = -(f - tilt ** 2 / (4 * bend)) / slope;
    const side = -bend / slope > 0 ? 1 : -1;
    const tip: Flat = [away * along[0] + aside * across[0], away * along[1] + aside * across[1]];
    const focal = (scale * Math.abs(slope / bend)) / 4;
    return piece({
      kind: 'parabola',
      ...placed(tip, [side * along[0], side * along[1]]),
      focal,
    });
  }

  const determinant = 4 * a * c - b * b;
  const centre: Flat = [(b * e - 2 * c * d) / determinant, (b * d - 2 * a * e) / determinant];
  // Minus the value of the equation at the centre, so that k1 u² + k2 v² = `rest`. For x² + 4y² =
  // 4 it is 4, and the squared radii are 1 and 4.
  const rest = -(f + dot([d, e], centre) / 2);
  const squares = [rest / k1, rest / k2] as const;
  const [r1, r2] = squares.map((square) => scale * Math.sqrt(Math.abs(square))) as [number, number];
  // A radius of 0 means a single point or two crossing lines; the negated form catches NaN too.
  if (!(r1 > 0 && r2 > 0)) throw refuse();
  if (squares[0] > 0 && squares[1] > 0) {
    return piece({ kind: 'ellipse', ...placed(centre, axes[0]!), r1, r2 });
  }
  if (squares[0] < 0 && squares[1] < 0) throw refuse();
  if (isClosed) throw new NotImplementedError(`a closed hyperbola (DE ${entity.de})`);
  // The hyperbola cuts the axis whose square is positive, so `a` is measured along that one.
  const open = squares[0] > 0 ? 0 : 1;
  const axis = axes[open]!;
  // The arc lies on the branch of its start.
  const side = dot([start[0] - centre[0], start[1] - centre[1]], axis) < 0 ? -1 : 1;
  return piece({
    kind: 'hyperbola',
    ...placed(centre, [side * axis[0], side * axis[1]]),
    a: open === 0 ? r1 : r2,
    b: open === 0 ? r2 : r1,
  });
}
