/*
 * Checks curve builders by building edges and wires from small inputs and comparing them with
 * places, lengths and edge counts worked out by hand. Most cases sit in tables whose rows hold a
 * function instead of a finished edge, so the kernel runs inside the test and an error there fails
 * that row alone. Edges are measured at start, middle and end; the conics are also read back as
 * poles and weights, since points on a curve don't show those. The last table pins the exact
 * messages of refused input.
 */
import assert from 'node:assert/strict';
import { describe, expect, test } from 'vitest';
import {
  CenterArc,
  ConicArc,
  type Edge,
  EllipticalArc,
  FilletPolyline,
  HyperbolicArc,
  Line,
  ParabolicArc,
  Plane,
  Polyline,
  RadiusArc,
  TangentArc,
  ThreePointArc,
  Vector,
} from '../index.ts';
import { ext } from '../kernel/module.ts';

type Points = readonly (readonly number[])[];

/** Start, middle and end. */
const placesOf = (edge: Edge) => [edge.start, edge.pointAt(0.5), edge.end];

/**
 * Expected places may leave out z, which then counts as 0. The index goes into the failure
 * message: 0 is the start, 1 the middle, 2 the end.
 */
function assertPlaces(edge: Edge, expected: Points): void {
  for (const [at, place] of placesOf(edge).entries()) {
    const [x, y, z = 0] = expected[at]!;
    expect(place.distanceTo([x!, y!, z]), `${place} at ${at}`).toBeLessThan(1e-9);
  }
}

/**
 * Both the cosine and the sine of 45°, so the middle of a quarter circle of radius 10 is at (10 *
 * half, 10 * half), up to signs.
 */
const half = Math.SQRT1_2;

describe('arcs', () => {
  // The size of 400 is cut to 360, hence a length of 20π. For the tangent (-1, -1), the centre
  // comes out at (-1, 1) with radius √2; the near point (-1 + √2, 1) lies against the tangent and
  // the far one along it, so the arc takes the far side and covers 270°, which is 1.5π√2 long.
  for (const [name, make, places, length] of [
    [
      'a whole circle starts on the x axis',
      () => CenterArc([0, 0], 10, 0, 360),
      [
        [10, 0],
        [-10, 0],
        [10, 0],
      ],
      20 * Math.PI,
    ],
    [
      'a whole circle starts at its angle',
      () => CenterArc([1, 2], 10, 90, 400),
      [
        [1, 12],
        [1, -8],
        [1, 12],
      ],
      20 * Math.PI,
    ],
    [
      'a negative size runs clockwise',
      () => CenterArc([0, 0], 10, 0, -90),
      [
        [10, 0],
        [10 * half, -10 * half],
        [0, -10],
      ],
      5 * Math.PI,
    ],
    [
      'an arc may cross the x axis',
      () => CenterArc([0, 0, 1], 2, 330, 60),
      [
        [Math.sqrt(3), -1, 1],
        [2, 0, 1],
        [Math.sqrt(3), 1, 1],
      ],
      (2 * Math.PI) / 3,
    ],
    [
      'an arc lies in its plane',
      () => CenterArc([0, 0], 5, 0, 90, Plane.XZ),
      [
        [5, 0, 0],
        [5 * half, 0, 5 * half],
        [0, 0, 5],
      ],
      2.5 * Math.PI,
    ],
    [
      'three points',
      () => ThreePointArc([0, 0], [1, 1], [2, 0]),
      [
        [0, 0],
        [1, 1],
        [2, 0],
      ],
      Math.PI,
    ],
    [
      'a radius bows out to the left',
      () => RadiusArc([0, 0], [2, 0], 1),
      [
        [0, 0],
        [1, 1],
        [2, 0],
      ],
      Math.PI,
    ],
    [
      'a negative radius bows out to the right',
      () => RadiusArc([0, 0], [2, 0], -1),
      [
        [0, 0],
        [1, -1],
        [2, 0],
      ],
      Math.PI,
    ],
    [
      'a tangent square to the chord gives a half circle',
      () => TangentArc([0, 0], [2, 0], [0, 3]),
      [
        [0, 0],
        [1, 1],
        [2, 0],
      ],
      Math.PI,
    ],
    [
      'a tangent away from the end gives the longer arc',
      () => TangentArc([0, 0], [0, 2], [-1, -1]),
      [
        [0, 0],
        [-1 - Math.SQRT2, 1],
        [0, 2],
      ],
      1.5 * Math.PI * Math.SQRT2,
    ],
    [
      'a tangent along the chord gives a line',
      () => TangentArc([0, 0], [2, 0], [-1, 0]),
      [
        [0, 0],
        [1, 0],
        [2, 0],
      ],
      2,
    ],
  ] as const) {
    test(name, () => {
      const arc = make();
      assertPlaces(arc, places);
      expect(arc.length).toBeCloseTo(length, 9);
    });
  }

  // From (10, 0, 3) the chords are (-10, 10, 0) and (-20, 0, 0). Their cross product points up z,
  // and the way to the centre comes out as (-10, 0, 0), hence (0, 0, 3).
  test('are exact circles', () => {
    const arc = ThreePointArc([10, 0, 3], [0, 10, 3], [-10, 0, 3]);
    assert.equal(arc.geomType, 'circle');
    expect(arc.radius).toBeCloseTo(10, 12);
    expect(arc.arcCenter.distanceTo([0, 0, 3])).toBeLessThan(1e-12);
  });

  test('that are tiny stay tiny, and only nearly whole ones become circles', () => {
    expect(CenterArc([0, 0], 1, 0, 1e-9).length).toBeLessThan(1e-10);
    // The missing 0.001° is a gap of about 0.017 at radius 1000, far more than the 1e-9 degrees
    // within which a size counts as whole.
    assert.ok(!CenterArc([0, 0], 1000, 0, 359.999).isClosed);
    // Only 1e-10 degrees are missing here, so the untrimmed circle is used.
    assert.ok(CenterArc([0, 0], 1, 0, 359.9999999999).isClosed);
  });
});

describe('ellipses', () => {
  // Equal angles leave a span of 0, which gives the whole ellipse, and that starts on the x axis
  // whatever the angle, not at 90°. From 300 to 60 the span is 120; as 300 + 120 passes 360, the
  // arc is cut from -60 to 60 instead.
  for (const [name, angles, places] of [
    [
      'whole ones',
      [],
      [
        [20, 0],
        [-20, 0],
        [20, 0],
      ],
    ],
    [
      'equal angles are a whole one',
      [90, 90],
      [
        [20, 0],
        [-20, 0],
        [20, 0],
      ],
    ],
    [
      'arcs across the x axis',
      [300, 60],
      [
        [10, -5 * Math.sqrt(3)],
        [20, 0],
        [10, 5 * Math.sqrt(3)],
      ],
    ],
  ] as const) {
    // The rows have none or two angles. The cast only quiets the type checker: the spread still
    // passes what is there, and the defaults 0 and 360 fill in the rest.
    test(name, () => assertPlaces(EllipticalArc([0, 0], 20, 10, ...(angles as [])), places));
  }

  test('may be higher than wide', () => {
    const ellipse = EllipticalArc([1, 1], 10, 20, 0, 90);
    expect(ellipse.start.distanceTo([11, 1])).toBeLessThan(1e-9);
    expect(ellipse.end.distanceTo([1, 21])).toBeLessThan(1e-9);
  });

  // EllipticalArc itself checks only its angles, so a bad radius gets as far as the kernel call,
  // whose name the error has to carry as its operation.
  for (const radius of [0, -1, Number.NaN, 'wide']) {
    test(`are refused with a radius of ${radius}`, () => {
      assert.throws(() => EllipticalArc([0, 0], radius as number, 10), {
        operation: 'EllipticalArc',
      });
    });
  }
});

describe('conics', () => {
  const formOf = (edge: Edge) => ext.curve_data(edge._curve(), true);

  test('parabolas', () => {
    const arc = ParabolicArc([0, 0], 10, -20, 20);
    assertPlaces(arc, [
      [-20, 10],
      [0, 0],
      [20, 10],
    ]);
    // The middle pole is where the end tangents meet, at -20 * 20 / (4 * 10) = -10. It isn't on
    // the curve, which passes through (0, 0).
    assert.deepEqual(formOf(arc).poles[1], [0, -10, 0]);
  });

  test('hyperbolas', () => {
    // The ends are at t = ±asinh(1.5), so the middle weight is cosh(asinh(1.5)) = √3.25 ≈ 1.803
    // and the middle pole has x = 10 / 1.803 ≈ 5.547. Poles are thus read back as plain places,
    // not multiplied by their weights.
    const { poles, weights } = formOf(HyperbolicArc([0, 0], 10, 20, -30, 30));
    const expected = [
      [18.0278, -30],
      [5.547, 0],
      [18.0278, 30],
    ];
    for (const [at, [x, y]] of expected.entries()) {
      // The expected x values are rounded to four decimals, so they can't be compared more
      // closely.
      expect(poles[at]![0]).toBeCloseTo(x!, 4);
      expect(poles[at]![1]).toBeCloseTo(y!, 9);
    }
    expect(weights![1]).toBeCloseTo(Math.sqrt(3.25), 12);
  });

  test('a quarter circle is one of them', () => {
    // This rho gives the weight rho / (1 - rho) = √½, the cosine of half the 90° turn, which makes
    // the conic a circle around (0, 10).
    const arc = ConicArc([0, 0], [10, 0], [10, 10], Math.SQRT2 - 1);
    for (const t of [0.1, 0.3, 0.7]) {
      expect(arc.pointAt(t).distanceTo([0, 10])).toBeCloseTo(10, 9);
    }
    // Without a rho the weight is 1, a parabola: its middle is a quarter of each end plus half the
    // apex, (7.5, 2.5).
    assertPlaces(ConicArc([0, 0], [10, 0], [10, 10]), [
      [0, 0],
      [7.5, 2.5],
      [10, 10],
    ]);
  });
});

describe('polylines', () => {
  // The number is the count of edges. Four points that already return to the start give three, so
  // closing them must not add an edge without length.
  for (const [name, make, count] of [
    ['points one by one', () => Polyline([0, 0], [1, 0], [1, 1]), 2],
    ['one list of points', () => Polyline([[0, 0], [1, 0], new Vector(1, 1, 0)]), 2],
    ['repeated points give no edge', () => Polyline([0, 0], [0, 0], [10, 0]), 1],
    ['closed ones return', () => Polyline([0, 0], [1, 0], [1, 1], { close: true }), 3],
    [
      'those that are closed already stay so',
      () =>
        Polyline(
          [
            [0, 0],
            [1, 0],
            [1, 1],
            [0, 0],
          ],
          { close: true },
        ),
      3,
    ],
  ] as const) {
    test(name, () => assert.equal(make().edges().length, count));
  }
});

describe('rounded polylines', () => {
  const corner = [
    [0, 0],
    [10, 0],
    [10, 10],
  ];
  const quarter = (radius: number) => (radius * Math.PI) / 2;

  // Radius 2 takes 2 off both sides of 10, leaving 8 + 8 and a quarter circle. Radius 5 uses up
  // the sides of the closed square, so only four arcs remain and no empty lines between them.
  for (const [name, make, length, count] of [
    ['round the corner between', () => FilletPolyline(corner, { radius: 2 }), 16 + quarter(2), 3],
    [
      'round all when closed',
      () => FilletPolyline([...corner, [0, 10]], { radius: 5, close: true }),
      4 * quarter(5),
      4,
    ],
    [
      'leave straight corners alone',
      () => FilletPolyline([0, 0], [5, 0], [9, 0], { radius: 5 }),
      9,
      2,
    ],
  ] as const) {
    test(name, () => {
      const wire = make();
      expect(wire.length).toBeCloseTo(length, 9);
      assert.equal(wire.edges().length, count);
      // After the slice, index 0 is the second edge, so `at` points to the edge before the one in
      // hand.
      for (const [at, edge] of wire._edges.slice(1).entries()) {
        expect(edge.start.distanceTo(wire._edges[at]!.end)).toBeLessThan(1e-9);
      }
    });
  }

  test('refuse a radius that doesn’t fit', () => {
    // A right-angled corner takes as much off a side as its radius, and 11 is more than the side's
    // 10.
    assert.throws(() => FilletPolyline(corner, { radius: 11 }), {
      message: 'FilletPolyline: radius 11 is too large for the side from (0, 0, 0) to (10, 0, 0)',
    });
    assert.throws(() => FilletPolyline(corner, { radius: Number.NaN }), { name: 'RangeError' });
  });
});

describe('refusals', () => {
  // NaN has to fail the same checks as zero. The cast to object lets the misspelt option past the
  // type checker, so that the check at run time is reached.
  for (const [make, message] of [
    [() => CenterArc([0, 0], 0, 0, 90), 'radius must be positive'],
    [() => CenterArc([0, 0], Number.NaN, 0, 90), 'radius must be positive'],
    [
      () => CenterArc([0, 0], 1, 0, 0),
      'CenterArc: arcSize must not be zero (360 is a full circle)',
    ],
    [
      () => CenterArc([0, 0], 1, 0, Number.NaN),
      'CenterArc: arcSize must not be zero (360 is a full circle)',
    ],
    [() => ThreePointArc([0, 0], [1, 1], [2, 2]), 'the three points are collinear'],
    [() => RadiusArc([0, 0], [4, 0], 1.5), 'radius 1.5 is too small for points 4 apart'],
    [() => ParabolicArc([0, 0], 0, 0, 1), 'ParabolicArc: the focal length must not be zero'],
    [() => ParabolicArc([0, 0], 1, 2, 2), 'ParabolicArc: start and end must differ'],
    [
      () => ParabolicArc([0, 0], Infinity, 0, 1),
      'ParabolicArc: focalLength must be a finite number, got inf',
    ],
    [
      () => HyperbolicArc([0, 0], 1, -1, 0, 1),
      'HyperbolicArc: xRadius and yRadius must be positive',
    ],
    [
      () => ConicArc([0, 0], [1, 0], [1, 1], 1),
      'ConicArc: rho is between 0 and 1 (0.5: a parabola), got 1',
    ],
    [
      () => ConicArc([0, 0], [1, 0], [2, 0]),
      'ConicArc: start, apex and end must not lie on one line',
    ],
    [() => Polyline([[0, 0]]), 'a polyline needs at least two points'],
    [
      () => Polyline([0, 0], [1, 0], { closed: true } as object),
      "Polyline() got an unexpected option 'closed'; did you mean 'close'?",
    ],
    [() => Line([1, 1], [1, 1]), 'Line: start and end are the same point'],
  ] as const) {
    test(message, () => {
      // A string here must equal the whole message, so rewording an error means changing its row,
      // which also names the test.
      assert.throws(make, { message });
    });
  }
});
