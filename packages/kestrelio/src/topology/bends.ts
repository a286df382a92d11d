/*
 * Finds where edges and wires bend: the radius and place of the tightest bend, and the places
 * where an edge turns to the other side. Importing the module attaches the methods to Edge and
 * Wire. Straight edges and circles are answered directly; for other curves the kernel proposes
 * parameters, which are then compared by curvature or by the axis of bending. A wire combines the
 * answers of its edges.
 */
import type { CurveId } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { Edge } from './edge.ts';
import { Wire } from './wire.ts';

declare module './edge.ts' {
  interface Edge {
    /** The radius of the tightest bend; infinite on a straight edge. */
    readonly minRadius: number;
    /** The place of the tightest bend. */
    readonly minRadiusAt: Vector;
    /** Fractions of the length where the edge begins to bend to the other side. */
    inflections(): number[];
    _minRadius(): [radius: number, fraction: number];
  }
}
declare module './wire.ts' {
  interface Wire {
    _minRadius(): [radius: number, fraction: number];
  }
}

attachMethods(Edge, {
  get minRadius() {
    return this._minRadius()[0];
  },

  get minRadiusAt() {
    return this.pointAt(this._minRadius()[1]);
  },

  _minRadius() {
    const kind = this.geomType;
    if (kind === 'line' || this._isStraight()) return [Infinity, 0];
    if (kind === 'circle') return [this.radius, 0];
    const curve = this._curve();
    const [from, to] = this._range();
    const found = kernelCall('minRadius', () =>
      ext.curve_properties(curve, from, to, 'min_radius', 0, toleranceFor(this)),
    );
    // A find may be a stretch from t to end instead of a single place; both of its limits become
    // candidates.
    const places = found.flatMap(({ t, end }) => (end === undefined ? [t] : [t, end]));
    // Curvature −1 lies below any real one, so the first place measured replaces it. If the
    // largest curvature is 0, the radius becomes 1 / 0, which is Infinity.
    let sharpest = { curvature: -1, parameter: from };
    for (const place of [from, to, ...places]) {
      // Keeps the evaluation inside the edge's own range even if a found parameter lies slightly
      // outside.
      const parameter = Math.min(Math.max(place, from), to);
      const curvature = _vec(ext.curve_geometry(curve, parameter).curvature).length;
      if (curvature > sharpest.curvature) sharpest = { curvature, parameter };
    }
    return [1 / sharpest.curvature, this._fraction(sharpest.parameter)];
  },

  inflections() {
    if (['line', 'circle', 'ellipse'].includes(this.geomType)) return [];
    const curve = this._curve();
    const [from, to] = this._range();
    const found = kernelCall('inflections', () =>
      ext.curve_properties(curve, from, to, 'inflections', 0, toleranceFor(this)),
    );
    const fractions: number[] = [];
    for (const { t, end = t } of found) {
      // Looks outward from both limits of the find, so that a stretch without bending between them
      // doesn't hide a change of side. With t = 2 and end = 4 the reported place is at parameter
      // 3.
      const before = _binormal(curve, t, -1, from, to, to - from);
      const after = _binormal(curve, end, 1, from, to, to - from);
      if (!before || !after || before.dot(after) >= 0) continue;
      const fraction = this._fraction((t + end) / 2);
      const isNew = fractions.every((known) => Math.abs(known - fraction) > 1e-9);
      if (fraction > 0 && fraction < 1 && isNew) fractions.push(fraction);
    }
    return fractions.toSorted((one, other) => one - other);
  },
});

attachMethods(Wire, {
  _minRadius() {
    let before = 0;
    let tightest = { radius: Infinity, along: 0 };
    for (const edge of this._edges) {
      const [radius, fraction] = edge._minRadius();
      // Edges of length 2 and 6 with the tightest bend halfway along the second give 2 + 0.5 · 6 =
      // 5, hence the fraction 5 / 8 = 0.625. On equal radii the first edge wins.
      if (radius < tightest.radius) tightest = { radius, along: before + fraction * edge.length };
      before += edge.length;
    }
    return [tightest.radius, before > 0 ? tightest.along / before : 0];
  },
});

const toleranceFor = (edge: Edge) => 1e-9 * Math.max(1, edge.length);

/**
 * The axis about which a curve bends just before a parameter (`side` −1) or just after it (+1), or
 * null where it runs straight on that side.
 */
export function _binormal(
  curve: CurveId,
  parameter: number,
  side: -1 | 1,
  from: number,
  to: number,
  span: number,
): Vector | null {
  for (let step = 1e-6 * span; step <= span / 4; step *= 8) {
    const place = parameter + side * step;
    if (place <= from || place >= to) return null;
    const [, first, second] = ext.curve_eval(curve, place, 2).map(_vec);
    const axis = first!.cross(second!);
    // Multiplying by the span and comparing with the squared speed makes the test independent of
    // the curve's size and parametrisation.
    if (axis.length * span > 1e-9 * first!.length ** 2) return axis;
  }
  return null;
}
