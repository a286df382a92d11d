/*
 * Checks extending edges, turning them into lines and arcs, and matching their ends to given
 * points and directions. The cases measure geometry (lengths, distances, tangents, angles between
 * neighbours) within small tolerances instead of comparing stored curves, and run over lines,
 * arcs, ellipses and splines, some of them reversed. `wave` and `ellipse` build a new edge per
 * call, so the tests share no state.
 */
import { describe, expect, test } from 'vitest';
import {
  Bezier,
  CenterArc,
  type Edge,
  EllipticalArc,
  Line,
  Plane,
  Polyline,
  Spline,
  type Vector,
  type Wire,
} from '../index.ts';

const wave = () => Spline([0, 0], [10, 8], [20, 0], [32, 9, 4], { tangents: [[1, 1], null] });
const ellipse = (from = 20, to = 130) => EllipticalArc([1, 2], 10, 4, from, to, Plane.XZ);

/**
 * Estimates the curvature as a vector: the change of the unit tangent divided by the length it
 * takes. The window is 2e-5 wide inside the edge and half that at an end, where clamping keeps `t`
 * within 0 to 1; the divisor is clamped alike.
 */
const bendAt = (edge: Edge, t: number): Vector => {
  const [a, b] = [edge.tangentAt(Math.max(0, t - 1e-5)), edge.tangentAt(Math.min(1, t + 1e-5))];
  return b.sub(a).div(edge.length * (Math.min(1, t + 1e-5) - Math.max(0, t - 1e-5)));
};

describe('extend', () => {
  test('adds exactly the distance at each end, and keeps what was there', () => {
    for (const edge of [
      Line([0, 0], [3, 4]),
      CenterArc([0, 0], 10, 0, 180),
      CenterArc([0, 0], 10, 30, -100),
      ellipse(),
      ellipse().reversed(),
      wave(),
      wave().reversed(),
    ]) {
      for (const continuity of ['G1', 'G2', 'natural'] as const) {
        // The number is how many ends grow, and so how often 5 is added to the length.
        for (const [end, ends] of [
          ['start', 1],
          ['end', 1],
          ['both', 2],
        ] as const) {
          const longer = edge.extend(5, { end, continuity });
          expect(longer.length).toBeCloseTo(edge.length + 5 * ends, 6);
          for (const t of [0, 0.4, 1])
            expect(longer.distanceTo(edge.pointAt(t))).toBeLessThan(1e-7);
          expect(longer.geomType).toBe(edge.geomType);
          // Picks the end that should not have moved. With 'both' there is none, so the check
          // below is skipped.
          const [kept, other] = end === 'end' ? [longer.start, edge.start] : [longer.end, edge.end];
          if (ends === 1) expect(kept.distanceTo(other)).toBeLessThan(1e-9);
        }
      }
    }
  });

  test('goes on straight, with the same bend, or as the curve does', () => {
    const edge = wave();
    const bend = bendAt(edge, 1);
    // The old end's place on the longer edge, as a share of its length; just past it the added
    // part begins, where the 'G2' bend is measured.
    const joint = edge.length / (edge.length + 5);
    const [straight, bent] = [edge.extend(5), edge.extend(5, { continuity: 'G2' })];
    // A straight continuation keeps its direction up to its far end, so the tangents there agree.
    expect(straight.tangentAt(1).distanceTo(edge.tangentAt(1))).toBeLessThan(1e-9);
    expect(bendAt(bent, joint + 0.01).length).toBeCloseTo(bend.length, 3);
    // A parabola goes on as itself.
    const parabola = Bezier([0, 0], [1, 0], [2, 4]).extend(20, { continuity: 'natural' });
    const { x, y } = parabola.end;
    // The control points give x = 2t and y = 4t², so y = x² must also hold past t = 1.
    expect(y).toBeCloseTo(x * x, 8);
  });

  test('says what is wrong', () => {
    // Ten degrees are left open, about 1.75 of length at radius 10, so growing by 5 cannot fit.
    const arc = CenterArc([0, 0], 10, 0, 350);
    for (const [make, message] of [
      [
        () => arc.extend(5),
        'extend: the arc would reach around its whole circle (it is 61.0865 long)',
      ],
      [() => arc.extend(-1), 'extend: the distance must be positive, got -1 (use trim to'],
      [() => arc.extend(NaN), 'extend: the distance must be positive, got NaN'],
      [
        () => arc.extend(1, { continuity: 'G3' as never }),
        "must be 'G1', 'G2' or 'natural', got 'G3'",
      ],
      [() => CenterArc([0, 0], 1, 0, 360).extend(1), 'extend: a closed edge has no ends to extend'],
    ] as const) {
      expect(make).toThrow(message);
    }
  });
});

describe('toArcs', () => {
  // The angles in degrees where neighbouring edges meet. `slice(1)` shifts the index, so `at`
  // names the edge before: the second edge's start is compared with the first one's end.
  const corners = (wire: Wire) =>
    wire
      .edges()
      .slice(1)
      .map((edge, at) => edge.tangentAt(0).angleTo(wire.edges()[at]!.tangentAt(1)));

  test('follows splines and ellipses within the tolerance, smoothly', () => {
    for (const edge of [wave(), ellipse(), EllipticalArc([0, 0], 10, 4), wave().reversed()]) {
      for (const [tolerance, most] of [
        [0.1, 12],
        [0.001, 60],
      ] as const) {
        const wire = edge.toArcs(tolerance);
        const places = Array.from({ length: 101 }, (_, at) => at / 100);
        expect(wire.start.distanceTo(edge.start)).toBeLessThan(1e-9);
        expect(wire.end.distanceTo(edge.end)).toBeLessThan(1e-9);
        for (const t of places) {
          // Distances are taken both ways: this one finds parts of the edge that the wire leaves
          // out, the next one finds places where the wire strays.
          expect(wire.distanceTo(edge.pointAt(t))).toBeLessThanOrEqual(tolerance);
          expect(edge.distanceTo(wire.pointAt(t))).toBeLessThanOrEqual(tolerance);
        }
        expect(Math.max(...corners(wire))).toBeLessThan(1e-4);
        expect(wire.edges().length).toBeLessThanOrEqual(most);
      }
    }
  });

  test('keeps lines, arcs and corners', () => {
    const line = Line([0, 0], [5, 5]);
    expect(line.toArcs().edges()[0]).toBe(line);
    expect(Bezier([0, 0], [1, 1], [5, 5]).toArcs().edges()[0]!.geomType).toBe('line');
    const path = Polyline([0, 0], [10, 0], [10, 10]).toEdge().toArcs();
    // A single edge with a corner in it must come apart there, with both sides at full length.
    expect(path.edges().map((edge) => edge.length)).toEqual([10, 10]);
    const spike = Bezier([0, 0], [10, 10], [0, 10], [10, 0]); // stands still in its middle and goes back
    const arcs = spike.toArcs(0.001);
    expect(arcs.distanceTo(spike.pointAt(0.5))).toBeLessThan(1e-9);
    // The tip lies at (5, 7.5), where the path turns back by nearly 180 degrees. Exactly one such
    // corner must remain, since smoothing it would cut the tip off.
    expect(corners(arcs).filter((angle) => angle > 179)).toHaveLength(1);
    expect(arcs.length).toBeCloseTo(spike.length, 2);
    expect(() => wave().toArcs(0)).toThrow('toArcs: the tolerance must be positive, got 0');
    // This tolerance is positive and passes the first check; the error comes from comparing the
    // deviation reached.
    expect(() => wave().toArcs(1e-14)).toThrow('toArcs: the lines and arcs come no closer than');
  });
});

describe('match', () => {
  test('moves and turns the ends, and leaves the edge alone', () => {
    for (const edge of [wave(), Line([0, 0], [20, 0]), CenterArc([0, 0], 10, 0, 250), ellipse()]) {
      const before = edge.end;
      // The end tangent has length 2 on purpose: only its direction counts, as the unit tangent
      // expected below shows.
      const matched = edge.match({ end: [40, 3, 1], endTangent: [0, 0, 2], startTangent: [0, 1] });
      expect(matched.end.toArray()).toEqual([40, 3, 1]);
      expect(matched.start.distanceTo(edge.start)).toBeLessThan(1e-9);
      expect(matched.tangentAt(1).distanceTo([0, 0, 1])).toBeLessThan(1e-9);
      expect(matched.tangentAt(0).distanceTo([0, 1, 0])).toBeLessThan(1e-9);
      expect(edge.end.distanceTo(before)).toBe(0);
      // Without a reason to change, it stays where it was.
      const same = edge.match({ start: edge.start });
      for (const t of [0.2, 0.5, 0.9]) expect(edge.distanceTo(same.pointAt(t))).toBeLessThan(1e-9);
    }
  });

  test('says what is wrong', () => {
    expect(() => wave().match({})).toThrow('match: give start, end, startTangent or endTangent');
    expect(() => wave().match({ startTangent: [0, 0] })).toThrow(
      'match: startTangent must be a direction (not zero)',
    );
    expect(() => wave().match({ end: [Infinity, 0] })).toThrow('match: end must be finite');
  });
});
