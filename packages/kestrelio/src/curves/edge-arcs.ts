/*
 * Adds two edits to edges: growing an open edge by a length, and following an edge with lines and
 * arcs. `extend` checks its input and calls `extendAt` once per end that grows; that function
 * rebuilds lines from their points, sends circles and ellipses to `extendRound` and leaves other
 * curves to the kernel. `extendRound` works in angles around the centre and asks
 * `_ellipseAngleForLength` how much angle the added length takes. `toArcs` goes to the kernel only
 * for curves that are neither arcs nor straight.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { _isPositive } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { type Vector, _vec } from '../values/vector.ts';
import { EllipticalArc, ThreePointArc } from './arcs.ts';
import { Line } from './lines.ts';

/*
 * Edits of edges that make lines and arcs.
 */

export interface ExtendOptions {
  /** Where it grows: at its end, unless given. */
  end?: 'start' | 'end' | 'both';
  /** How it goes on: straight ("G1", unless given), with the bend at its end ("G2"), or as the curve itself goes on. */
  continuity?: 'G1' | 'G2' | 'natural';
}
declareOptions<ExtendOptions>('Edge.extend', 1, ['end', 'continuity']);

declare module '../topology/edge.ts' {
  interface Edge {
    /** The edge made longer by a distance. Lines stay lines, and arcs arcs. */
    extend(distance: number, options?: ExtendOptions | null): Edge;
    /** Lines and arcs that follow the edge within a tolerance, for machines that take no others. */
    toArcs(tolerance?: number): Wire;
  }
}

const MODES = { natural: 0, G1: 1, G2: 2 } as const;

attachMethods(Edge, {
  extend(distance, options) {
    _opts('Edge.extend', options, arguments.length);
    const { end = 'end', continuity = 'G1' } = options ?? {};
    if (!_isPositive(distance)) {
      throw new RangeError(
        `extend: the distance must be positive, got ${distance} (use trim to shorten an edge)`,
      );
    }
    if (!['start', 'end', 'both'].includes(end)) {
      throw new RangeError(`extend: end must be 'start', 'end' or 'both', got '${end}'`);
    }
    if (!Object.hasOwn(MODES, continuity)) {
      throw new RangeError(
        `extend: continuity must be 'G1', 'G2' or 'natural', got '${continuity}'`,
      );
    }
    if (this.isClosed) throw new RangeError('extend: a closed edge has no ends to extend');
    return scope(() => {
      // With 'both', the start grows first and the result then grows at its end, so an edge 10
      // long extended by 5 becomes 20 long.
      const longer = end === 'end' ? this : extendAt(this, distance, true, MODES[continuity]);
      return end === 'start' ? longer : extendAt(longer, distance, false, MODES[continuity]);
    });
  },

  toArcs(tolerance = 0.01) {
    if (!_isPositive(tolerance)) {
      throw new RangeError(`toArcs: the tolerance must be positive, got ${tolerance}`);
    }
    const kind = this.geomType;
    // These come back as the same edge in a wire of one, whatever the tolerance.
    if (kind === 'line' || kind === 'circle') return Wire._raw([this]);
    if (this._isStraight()) return Wire._raw([Line(this.start, this.end)]);
    const { pieces, deviation } = kernelCall('toArcs', () =>
      _freed([this._copyCurve()], ([copy]) => ext.lines_and_arcs(copy!, tolerance)),
    );
    // The negated `<=` makes a deviation of NaN fail too.
    if (pieces.length === 0 || !(deviation <= tolerance)) {
      throw new ModelingError(
        `toArcs: the lines and arcs come no closer than ${_formatG(deviation, 3)} to the ${kind}, more than the tolerance ${_formatG(tolerance)}; use a larger tolerance`,
      );
    }
    return scope(() =>
      Wire._raw(
        pieces.map((piece) =>
          piece.kind === 'line'
            ? Line(piece.start, piece.end)
            : ThreePointArc(piece.start, piece.mid, piece.end),
        ),
      ),
    );
  },
});

function extendAt(edge: Edge, distance: number, atStart: boolean, mode: number): Edge {
  const kind = edge.geomType;
  if (kind === 'line') {
    const { start, end, direction } = edge;
    const way = direction.mul(distance);
    return atStart ? Line(start.sub(way), end) : Line(start, end.add(way));
  }
  // The mode is dropped here, so an arc goes on around its centre even where 'G1' would mean
  // straight.
  if (kind === 'circle' || kind === 'ellipse') return extendRound(edge, distance, atStart);
  const curve = kernelCall(
    'extend',
    () => _freed([edge._copyCurve()], ([copy]) => ext.extend_curve(copy!, distance, atStart, mode)),
    "the curve cannot be extended that far with this continuity; extend it less, or with continuity: 'G1'",
  );
  return Edge._fromCurve(curve);
}

const TURN = 2 * Math.PI;

/** Arcs of circles and ellipses go on around their centre. */
function extendRound(edge: Edge, distance: number, atStart: boolean): Edge {
  const data = ext.curve_data(edge._curve());
  if (data.kind !== 'circle' && data.kind !== 'ellipse')
    throw new Error(`a ${data.kind} is no arc`);
  const [r1, r2] =
    data.kind === 'circle' ? [data.radius, data.radius] : [data.radius1, data.radius2];
  const centre = _vec(data.placement.origin);
  const x = _vec(data.placement.x_dir);
  const normal = _vec(data.placement.z_dir);
  const y = normal.cross(x);
  // Gives the ellipse's parameter, not the angle seen from the centre: dividing by the radii maps
  // the ellipse to a unit circle. With radii 10 and 4, the offset (0, 4) becomes (0, 1), a quarter
  // turn.
  const angleOf = (point: Vector) => {
    const offset = point.sub(centre);
    return Math.atan2(offset.dot(y) / r2, offset.dot(x) / r1);
  };
  const { start, end } = edge;
  // The edge may run against the placement's normal, so its own tangent decides: 1 is
  // counterclockwise about the normal, -1 clockwise.
  const sense = start.sub(centre).cross(edge.tangentAt(0)).dot(normal) > 0 ? 1 : -1;
  const [from, to] = [angleOf(start), angleOf(end)];
  // `%` keeps the sign of its left side, so a turn is added and the remainder taken again. From 3
  // to -3 with sense 1, -6 becomes about 0.283.
  const between = (((sense * (to - from)) % TURN) + TURN) % TURN;
  const span = between === 0 ? TURN : between;
  const added = atStart
    ? _ellipseAngleForLength(r1, r2, from, distance, -sense)
    : _ellipseAngleForLength(r1, r2, to, distance, sense);
  const total = span + added;
  // At a whole turn the ends would coincide, and three such points fix no circle. Radius 10 over
  // 350° spans 6.109; a length of 5 adds 0.5, and 6.609 is past 6.283.
  if (total >= TURN - 1e-9) {
    throw new RangeError(
      `extend: the arc would reach around its whole ${data.kind} (it is ${_formatG(edge.length)} long); extend it less`,
    );
  }
  const first = atStart ? from - sense * added : from;
  const last = first + sense * total;
  const plane = new Plane(centre, x, normal);
  if (data.kind === 'circle') {
    const at = (angle: number) => plane.fromLocal([r1 * Math.cos(angle), r1 * Math.sin(angle)]);
    return ThreePointArc(at(first), at((first + last) / 2), at(last));
  }
  // The angles go in as degrees in rising order, so a clockwise arc is built from its far end and
  // then reversed.
  const [low, high] = [first, last].toSorted((a, b) => a - b).map((angle) => (angle * 360) / TURN);
  const arc = EllipticalArc([0, 0], r1, r2, low, high, plane);
  return sense > 0 ? arc : arc.reversed();
}

/** How far the parameter goes from `start` along an ellipse, in one sense or the other, for an arc of a length. */
export function _ellipseAngleForLength(
  r1: number,
  r2: number,
  start: number,
  length: number,
  sense: number,
): number {
  const speed = (angle: number) =>
    Math.hypot(r1 * Math.sin(start + sense * angle), r2 * Math.cos(start + sense * angle));
  const lengthOver = (angle: number) => {
    // Simpson's rule needs an even count, which the doubling ensures; longer arcs get more steps.
    const count = Math.max(64, 2 * Math.ceil((512 * angle) / Math.PI));
    const step = angle / count;
    let sum = speed(0) + speed(angle);
    for (let i = 1; i < count; i += 1) sum += (i % 2 === 1 ? 4 : 2) * speed(i * step);
    return (sum * step) / 3;
  };
  // The speed isn't below the smaller radius, so this guess isn't too short unless the cap of one
  // turn cuts it. Radii 10 and 4 with length 5 give 1.25.
  let angle = Math.min(length / Math.max(Math.min(r1, r2), 1e-300), TURN);
  for (let round = 0; round < 50; round += 1) {
    const step = (lengthOver(angle) - length) / speed(angle);
    const next = angle - step;
    // A Newton step may land below zero; halving keeps the angle positive.
    angle = next < 0 ? angle / 2 : next;
    if (Math.abs(step) <= 1e-15 * Math.max(1, angle)) break;
  }
  return angle;
}
