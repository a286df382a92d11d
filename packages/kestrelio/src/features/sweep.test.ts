/*
 * Checks sweeps against volumes that can be worked out by hand, and checks that bad input is
 * refused with a telling message. Two tables drive most of it: one maps a description to a
 * function that sweeps and states the expected volume and face types, the other pairs a failing
 * call with a pattern for its message. Both hold functions, so nothing is built until its own test
 * runs. The remaining tests cover anchors, open profiles, and the piecewise variants, which are
 * called directly with axes built here.
 */
import { expect, test } from 'vitest';
import {
  CenterArc,
  Circle,
  type Edge,
  Ellipse,
  FilletPolyline,
  Helix,
  Line,
  makeFace,
  type Part,
  Plane,
  Polygon,
  Polyline,
  Rectangle,
  Slot,
  Spline,
  sweep,
  type SweepOptions,
  Wire,
} from '../index.ts';
import { _split } from './sweep-path.ts';
import { _afreshSweep, _formerSweep, _splitSweep } from './sweep-variants.ts';

const { PI } = Math;

const bent = () => FilletPolyline([0, 0, 0], [20, 0, 0], [20, 20, 0], [20, 20, 20], { radius: 5 });
/**
 * The four points lie in no common plane, and a spline is neither line nor circle, so
 * `_analyticSweep` returns null for it.
 */
const wave = () => Spline([0, 0, 0], [10, 0, 5], [20, 10, 0], [30, 0, 10]);
/** A path that is closed, and in no plane, so that a profile comes back turned. */
const crown = () =>
  Spline(
    Array.from({ length: 12 }, (_, at) => {
      // Twelve steps of 30 degrees stop at 330, so the first point isn't repeated; `closed` joins
      // the ends.
      const angle = (at * PI) / 6;
      const height = 3 * Math.sin(2 * angle) + 2 * Math.cos(3 * angle);
      return [10 * Math.cos(angle), 10 * Math.sin(angle), height];
    }),
    { closed: true },
  );
/**
 * Two legs of 10 that meet at a right angle in the plane z = 0.
 */
const corner = () => Polyline([0, 0, 0], [10, 0, 0], [10, 10, 0]);
/**
 * An L whose corner is at the origin, while the middle of its box, (1.5, 1.5), lies outside the
 * material. That tells the anchors 'origin' and 'center' apart.
 */
const bracket = () => Polygon([0, 0], [3, 0], [3, 1], [1, 1], [1, 3], [0, 3]);

/**
 * `kinds` lists the face types once each, in alphabetical order with spaces between; without it,
 * or when it is empty, the types aren't compared.
 */
type Swept = () => readonly [part: Part, volume: number, kinds?: string];
/**
 * Area times path length is the exact volume only while the profile's centroid runs on the path,
 * so this suits profiles that are centred on their anchor and keep their size.
 */
const along = (
  profile: ReturnType<typeof Circle>,
  path: Edge | Wire,
  options: SweepOptions,
  kinds = '',
): ReturnType<Swept> => [profile.sweep(path, options), profile.area * path.length, kinds];

const sweeps: Record<string, Swept> = {
  'a disc along a helix': () => along(Circle(1), Helix(4, 20, 10), {}),
  'an upright strip along a helix': () =>
    along(Rectangle(1, 2), Helix(4, 20, 10), { up: [0, 0, 1] }),
  'a strip that follows the bend of a helix': () =>
    along(Rectangle(1, 2), Helix(4, 20, 10), { up: 'frenet' }),
  'a disc against its own normal': () =>
    along(Circle(1), Line([0, 0, 5], [0, 0, -5]), {}, 'cylinder plane'),
  'a disc around a whole circle': () =>
    along(Circle(1), CenterArc([0, 0, 0], 5, 0, 360), {}, 'torus'),
  'a pipe along a rounded path': () =>
    along(makeFace(Circle(1).edges(), Circle(0.8).edges()), bent(), {}, 'cylinder plane torus'),
  'a square around a corner, with a mitre': () =>
    along(Rectangle(2, 2), corner(), { sharpCorners: true }, 'plane'),
  'a square around a frame': () =>
    along(Rectangle(2, 2), Rectangle(20, 10).faces().one().outerWire(), {}, 'plane'),
  'a square around a slot': () =>
    along(Rectangle(1, 1), Slot(20, 10).faces().one().outerWire(), {}, 'cylinder plane'),
  'a disc around an ellipse': () => along(Circle(1), Ellipse(10, 6).edges().one(), {}, 'bspline'),
  'a square around a crown': () => along(Rectangle(1, 1), crown(), {}, 'bspline'),
  'a square around a crown, with a quarter turn': () =>
    along(Rectangle(1, 1), crown(), { twist: 90 }, 'bspline'),
  'a strip with one side': () =>
    along(Rectangle(3, 1), CenterArc([0, 0, 0], 10, 0, 360), { twist: 180 }, 'bspline'),
  'a square twisted ten times': () =>
    along(Rectangle(2, 2), Line([0, 0, 0], [0, 0, 100]), { twist: 3600 }),
  'a cone': () => {
    // A frustum with radii 1 and 2 and height 10: PI * 10 / 3 * (1 + 2 + 4).
    const part = Circle(1).sweep(Line([0, 0, 0], [0, 0, 10]), { scale: [1, 2] });
    return [part, (PI * 10 * 7) / 3];
  },
  'a square along pieces that meet at a hair of an angle': () => {
    // The line rises 1e-4 over 10, so it meets the spline at about 1e-5 radians, far below the one
    // degree up to which `continues` sees no corner.
    const bend = Spline([10, 0, 0], [20, 5, 3], [30, 0, 9], { tangents: [[1, 0, 0], null] });
    return along(Rectangle(2, 1), new Wire([Line([0, 0, -1e-4], [10, 0, 0]), bend]), {});
  },
  'a disc across a gap that long edges may leave': () => {
    // The gap of 4e-5 is within what `_pathEdges` allows for edges of length 50, 1e-6 * 50 = 5e-5.
    const path = Wire._raw([Line([0, 0, 0], [50, 0, 0]), Line([50, 0, 4e-5], [100, 0, 4e-5])]);
    return along(Circle(1), path, {}, 'cylinder plane');
  },
  // The two pieces have the inside of the corner in common, and leave its outside open.
  'a square around a corner, without a mitre': () => {
    // Two bars of 2 x 2 x 10 make 80, less the 1 x 1 x 2 that they share at the corner: 78.
    const part = Rectangle(2, 2).sweep(corner(), { sharpCorners: false });
    return [part, 78, 'plane'];
  },
};

for (const [what, make] of Object.entries(sweeps)) {
  test(`sweeps ${what} with the volume that it must have`, () => {
    const [part, volume, kinds] = make();
    expect(part.check()).toEqual([]);
    expect(part.isValid()).toBe(true);
    // Dividing by the expected volume makes the tolerance relative, here 5e-6. The mesh gets 0.05,
    // since flat facets only approximate curved faces.
    expect(part.volume / volume).toBeCloseTo(1, 5);
    expect(part.mesh().volume / volume).toBeCloseTo(1, 1);
    if (!kinds) return;
    const found = part.faces().map((face) => face.geomType);
    expect([...new Set(found)].toSorted().join(' ')).toBe(kinds);
  });
}

test('a profile is put on the path by its anchor', () => {
  const arc = CenterArc([0, 0, 0], 10, 0, 90);
  // The anchor is 1 away from the square's centre, so the centre runs on a radius of 9 or 11
  // instead of 10.
  const inner = Rectangle(2, 2).sweep(arc, { anchor: [1, 0] });
  const outer = Rectangle(2, 2).sweep(arc, { anchor: [-1, 0] });
  // By the theorem of Pappus.
  const radii = [inner, outer].map((part) => part.volume / 4 / (PI / 2));
  // Sorted, so that the test doesn't depend on which side of the arc the profile's x axis points
  // to.
  expect(radii.toSorted((a, b) => a - b)).toEqual([expect.closeTo(9), expect.closeTo(11)]);
  // The corner of the L goes on the path, so the box starts at 5; anchored at the middle of its
  // box it would start at 3.5.
  const askew = bracket().sweep(Line([5, 5, 5], [5, 5, 9]), { anchor: 'origin' });
  expect(askew.bbox().min.toArray()).toEqual([5, 5, 5].map((place) => expect.closeTo(place)));
});

test('open curves sweep sheets', () => {
  // A straight profile has no plane of its own, so `_openFrame` takes the normal from the path's
  // start.
  const plain = sweep(Line([0, 0, 0], [2, 0, 0]), Line([0, 0, 0], [0, 0, 10]));
  expect(plain.area).toBeCloseTo(20, 9);
  // One face for each of the two legs of the profile.
  const twisted = sweep(Polyline([0, 0], [2, 0], [2, 2]), wave(), { twist: 45 });
  expect(twisted.faces()).toHaveLength(2);
});

/**
 * The patterns name the particular complaint, so an error raised for another reason doesn't pass.
 */
const refused: [what: string, make: () => unknown, message: RegExp][] = [
  [
    'a path with a gap',
    () =>
      Circle(1).sweep(Wire._raw([Line([0, 0, 0], [10, 0, 0]), Line([10.001, 0, 0], [20, 0, 0])])),
    /^the sweep path is not connected: a gap of 0\.001 between Edge\(line.*and Edge\(line/,
  ],
  [
    'no path',
    () => Circle(1).sweep(Circle(2) as never),
    /a sweep path is an edge or a wire, got Sketch/,
  ],
  [
    'a profile that crosses the axis of an arc',
    () => Circle(6).sweep(CenterArc([0, 0, 0], 5, 0, 90)),
    /reaches across the axis of the arc \(radius 5\)/,
  ],
  [
    'a profile that is too large for a bend',
    () => Circle(4).sweep(Spline([0, 0, 0], [3, 0, 5], [6, 10, 0], [3, 0, 10])),
    /path's curvature: the path bends with a radius of 0\.05\d+ at .* and the profile reaches 4 from the path/,
  ],
  [
    'coils that run into each other',
    () => Circle(1).sweep(Helix(1.5, 7.5, 10)),
    /run through itself/,
  ],
  [
    'a twist that does not close',
    () => Rectangle(1, 1).sweep(crown(), { twist: 45 }),
    /doesn't fit its own start after a twist of 45 degrees/,
  ],
  [
    'a scale that does not close',
    () => Circle(1).sweep(crown(), { scale: [1, 2] }),
    /the scale must end as it starts; it goes from 1 to 2/,
  ],
  [
    'a scale of 0',
    () =>
      Circle(1).sweep(wave(), {
        scale: [
          [0, 1],
          [1, 0],
        ],
      }),
    /positive along the whole path; it is 0 at 1 of/,
  ],
  [
    'a twist that jumps',
    () => Rectangle(2, 1).sweep(wave(), { twist: (s) => (s < 0.4 ? 0 : 90) }),
    /it jumps at 0\.(39|4)/,
  ],
  [
    'a twist without turning',
    () => Circle(1).sweep(wave(), { twist: 90, translational: true }),
    /they need orient true/,
  ],
  [
    'a path along up',
    () => Rectangle(1, 2).sweep(Line([0, 0, 0], [0, 0, 9]), { up: [0, 0, 1] }),
    /runs along up at \(0, 0, 0\)/,
  ],
  [
    'an anchor off the plane',
    () => Rectangle(8, 6).sweep(wave(), { anchor: [1, 1, 0.01] }),
    /lies 0\.01 off the profile's plane/,
  ],
  [
    'an unknown anchor',
    () => Circle(1).sweep(wave(), { anchor: 'middle' as never }),
    /'center', 'origin' or a point, got 'middle'/,
  ],
  [
    'an open line along its path',
    () => sweep(Line([0, 0, 0], [1, 0, 0]), Line([0, 0, 0], [9, 0, 0])),
    /makes no surface/,
  ],
  [
    'an option that is none',
    () => Circle(1).sweep(wave(), { twists: 9 } as never),
    /did you mean 'twist'/,
  ],
];

for (const [what, make, message] of refused) {
  // `make` is passed uncalled, because `toThrow` has to call it to catch the error.
  test(`refuses ${what}`, () => expect(make).toThrow(message));
}

test('pieces that are swept one by one make the same solid', () => {
  // Centred on the origin with its normal along z, the disc already stands in the frame that the
  // variants expect of `local`.
  const disc = Circle(1);
  const path = wave();
  const axesAcross = (edge: Edge) => {
    const { xDir, yDir, zDir } = new Plane([0, 0, 0], null, edge.tangentAt(0));
    return [xDir, yDir, zDir] as const;
  };
  const hint = 'the profile may be too large';
  // Null would mean that the path bends too tightly or that neither 2, 4 nor 8 pieces worked;
  // reading the volume then fails the test.
  const split = _splitSweep(disc, path, axesAcross(path), false, hint, null)!;
  expect(split.volume / (PI * path.length)).toBeCloseTo(1, 5);
  const arcs = _split(CenterArc([0, 0, 0], 10, 0, 90), 3);
  // `_formerSweep` returns null unless the anchor is the middle of the profile's box, hence this
  // point.
  const former = _formerSweep(disc, disc.bbox().center, arcs, true, false, hint)!;
  const afresh = _afreshSweep(disc, arcs, axesAcross(arcs[0]!), true, false, hint);
  // A disc of area PI along a quarter circle of radius 10, whose length is 5 * PI.
  for (const part of [former, afresh]) expect(part.volume).toBeCloseTo(PI * PI * 5, 5);
});
