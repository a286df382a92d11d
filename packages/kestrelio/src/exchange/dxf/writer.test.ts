/*
 * Checks the DXF export at three depths: the entity chosen for a single edge, the writer's own
 * text and box, and whole drawings. Whole drawings are mostly checked by a round trip: `toDxf`
 * writes them, and either the DXF readers make shapes of the text again or its pairs are looked at
 * directly. Shapes are compared by area, length and distance, since a curve may come back in
 * another form than it had. The last tables and cases cover refused input and writing by file
 * name.
 */
import { expect, test } from 'vitest';
import {
  Bezier,
  Box,
  Circle,
  Cylinder,
  type Edge,
  Ellipse,
  EllipticalArc,
  Line,
  Mesh,
  Plane,
  Pos,
  Rectangle,
  Rot,
  Spline,
  ThreePointArc,
  Vertex,
  Y,
  drawingViews,
  fromDxf,
  fromDxfWires,
  toDxf,
  toFile,
} from '../../index.ts';
import { DrawingView } from '../../drawings/view.ts';
import type { Writable } from '../items.ts';
import { _entity } from './entities.ts';
import { _mergeArcs } from './merge-arcs.ts';
import { _entities, _pairs, _sections } from './structure.ts';
import { _Writer } from './writer.ts';

/**
 * The projection just drops z, so the edges given here have to lie in planes parallel to XY.
 */
const entityOf = (edge: Edge) =>
  _entity(edge, (point) => [...point].slice(0, 2) as [number, number], [0, 0, 1], 1);
const entitiesIn = (text: string) => _entities(_sections(_pairs(text)).get('ENTITIES')!);
const kindsIn = (text: string) => entitiesIn(text).map(({ kind }) => kind);
/**
 * The cosine of 45°: with this weight in the middle, a quadratic Bezier over a right-angled corner
 * is exactly a quarter circle.
 */
const half = Math.SQRT1_2;

// The near misses matter most here. A weight that is off by 1e-8 must not pass for an arc. The
// Bezier over 0, 4 and 3 has x = 8t - 5t², which reaches 3.2 at t = 0.8 and then comes back to 3,
// so a line between its ends would lose the overshoot.
test.each<[name: string, kind: string, edge: Edge]>([
  ['a line', 'LINE', Line([0, 0], [2, 0])],
  ['an arc', 'ARC', ThreePointArc([1, 0], [0, 1], [-1, 0])],
  ['an exact arc as a B-spline', 'ARC', Bezier([1, 0], [1, 1], [0, 1], { weights: [1, half, 1] })],
  ['nearly an arc', 'SPLINE', Bezier([1, 0], [1, 1], [0, 1], { weights: [1, half + 1e-8, 1] })],
  ['a straight B-spline', 'LINE', Bezier([0, 0], [1, 1], [3, 3])],
  ['one that turns back', 'SPLINE', Bezier([0, 0], [4, 4], [3, 3])],
  ['an elliptical arc', 'ELLIPSE', EllipticalArc([0, 0], 1, 3, 0, 90)],
  ['a spline', 'SPLINE', Spline([0, 0], [1, 1], [2, 0])],
])('%s is written as %s', (_, kind, edge) => expect(entityOf(edge).kind).toBe(kind));

test('arcs are written counterclockwise, whichever way the edge runs', () => {
  // It runs counterclockwise from 270° through 0° to 90°. Reversing it, or turning it over about
  // the x axis, swaps the ends but covers the same points, so the same angles are expected for all
  // three.
  const arc = ThreePointArc([0, -2], [2, 0], [0, 2]);
  const expected = { c: [0, 0], r: 2, a0: 270, a1: 90 };
  for (const edge of [arc, arc.reversed(), arc.moved(Rot(180, 0, 0))]) {
    const { data } = entityOf(edge);
    expect(data).toEqual({
      ...expected,
      c: [0, 0].map((part) => expect.closeTo(part, 9)),
      r: expect.closeTo(2),
      a0: expect.closeTo(270),
      a1: expect.closeTo(90),
    });
  }
});

test('ellipses keep their course when they are turned or reversed', () => {
  const arc = EllipticalArc([1, 2], 2, 5, 20, 130);
  // Turning about the x axis also moves the centre, from (1, 2) to (1, -2), so the points are
  // measured against each edge itself and not against fixed numbers.
  const images = [arc, arc.reversed(), arc.moved(Rot(180, 0, 0))];
  for (const edge of images) {
    const { data } = entityOf(edge) as Extract<ReturnType<typeof entityOf>, { kind: 'ELLIPSE' }>;
    const { c, major, ratio, t0, t1 } = data;
    const at = (t: number) =>
      [0, 1].map((axis) => {
        // The major axis turned by 90° counterclockwise; scaled by `ratio`, it is the minor axis.
        // With a wrong sign in the data, the points would fall off the edge.
        const across = [-major[1], major[0]][axis]!;
        return c[axis]! + major[axis]! * Math.cos(t) + across * ratio * Math.sin(t);
      });
    for (const t of [t0, (t0 + t1) / 2, t1])
      expect(edge.distanceTo(at(t) as [number, number])).toBeLessThan(1e-9);
    // The radii are 2 and 5, so the ratio is 2 / 5, and the sweep from 20° to 130° is 110°,
    // whichever way the edge runs.
    expect(ratio).toBeCloseTo(0.4, 12);
    expect(t1 - t0).toBeCloseTo((110 * Math.PI) / 180, 9);
  }
});

test('arcs that continue each other become one, also around the start of a loop', () => {
  const arc = (a0: number, a1: number, r = 1) =>
    ({ kind: 'ARC', data: { c: [0, 0], r, a0, a1 } }) as const;
  // The row starts at 90°, so the full circle is only found if the last arc is also joined to the
  // first, and if an end at 0 counts as meeting a start at 0.
  const quarters = [arc(90, 180), arc(180, 270), arc(270, 0), arc(0, 90)];
  expect(_mergeArcs(quarters)).toEqual([{ kind: 'CIRCLE', data: { c: [0, 0], r: 1 } }]);
  expect(_mergeArcs(quarters.toReversed()).length).toBe(1);
  const line = { kind: 'LINE', data: { a: [0, 1], b: [1, 0] } } as const;
  // The line between doesn't keep the arcs apart, and the merged arc takes the place of the first.
  expect(_mergeArcs([arc(90, 180), line, arc(0, 90)])).toEqual([arc(0, 180), line]);
  // The angles continue each other, but the radii differ, so nothing may be joined.
  expect(_mergeArcs([arc(0, 90), arc(90, 180, 2)]).length).toBe(2);
});

test('a region is read back as it was, in every unit and from every plane', () => {
  // The area is 60 · 40 - 25π - 18π, about 2264.9, and the edges are four sides, a circle and an
  // ellipse: the 6 that are expected below.
  const region = Rectangle(60, 40).cut(Circle(5), Ellipse(3, 6).moved(Pos([20, 0, 0])));
  const upright = region.on(Plane.XZ);
  for (const [shape, options] of [
    [region, {}],
    [region, { unit: 'inch' }],
    [region.moved(Pos([0, 0, 5])), {}],
    [upright, {}],
    [[upright.edges()], { plane: Plane.XZ }],
  ] as const) {
    // No unit is given for reading, so the area only matches if the drawing names its unit and the
    // reader converts it back.
    const read = fromDxf(toDxf(shape as Writable, options));
    expect([read.area, read.edges().length]).toEqual([expect.closeTo(region.area, 6), 6]);
  }
  // The ellipse now consists of arcs within the tolerance, so the area is compared to one decimal
  // only.
  const arcs = toDxf(region, { curves: 'arcs', tolerance: 0.001 });
  expect(new Set(kindsIn(arcs))).toEqual(new Set(['LINE', 'CIRCLE', 'ARC']));
  expect(fromDxf(arcs).area).toBeCloseTo(region.area, 1);
});

test('the curves of holes that cross are plain cubic splines, or arcs that no program leaves out', () => {
  // The smaller hole runs along x and is longer than the block, so it crosses the upright one on
  // both sides of the axis.
  const block = Box(60, 40, 20).cut(Cylinder(6, 30)).cut(Cylinder(4, 80).rotate(Y, 90));
  const front = drawingViews(block).find(({ name }) => name === 'front')!;
  for (const [curves, kind] of [
    ['exact', 'SPLINE'],
    ['arcs', 'ARC'],
  ] as const) {
    const text = toDxf(front, { curves });
    const curved = entitiesIn(text).filter((entity) => entity.kind !== 'LINE');
    for (const entity of curved) {
      expect(entity.kind).toBe(kind);
      // Code 71 is the degree, and without code 41 the spline has no weights.
      if (kind === 'SPLINE') expect([entity.get(71), entity.get(41)]).toEqual(['3', undefined]);
      else expect(entity.get(6)).toBe('Continuous'); // LibreCAD leaves out short arcs that are dashed
    }
    // From the front, the two walls meet in the hyperbola x² - z² = 6² - 4², which is drawn once on each side.
    const edges = fromDxfWires(text)
      .flatMap((wire) => [...wire.edges()])
      .filter((edge) => edge.geomType !== 'line');
    // The drawing's y is the model's z here, so the points must have |x| = √(y² + 20).
    for (const { x, y } of edges.flatMap((edge) => [0, 0.3, 0.8].map((at) => edge.pointAt(at)))) {
      expect(Math.abs(Math.abs(x) - Math.hypot(y, Math.sqrt(20)))).toBeLessThan(0.014);
    }
    // Curves at the front and back of the block coincide in this view. If both were written, the
    // sum would be twice as large.
    expect(edges.reduce((sum, edge) => sum + edge.length, 0)).toBeCloseTo(2 * 8.69, 2);
  }
});

test('curves with weights are written without, as they run', () => {
  const edge = Bezier([0, 0], [5, 10], [10, 0], { weights: [1, 4, 1] });
  const [read] = fromDxfWires(toDxf(edge)).flatMap((wire) => [...wire.edges()]);
  // Measured both ways: one direction alone would miss a curve that covers only a part of the
  // other.
  for (const at of [0, 0.2, 0.5, 0.9, 1]) {
    expect(edge.distanceTo(read!.pointAt(at))).toBeLessThan(2e-4);
    expect(read!.distanceTo(edge.pointAt(at))).toBeLessThan(2e-4);
  }
  expect(entitiesIn(toDxf(edge))[0]!.get(41)).toBeUndefined();
});

test('shapes are on the layers of their names, and hidden lines are dashed', () => {
  const sketch = Circle(2).named('Cut: 3 mm');
  const view = new DrawingView(
    'front',
    Plane.XY.zDir,
    [Line([0, 0], [9, 0])],
    [Line([0, 1], [9, 1])],
  );
  // The colon of the name becomes an underscore, and the face taken from the sketch lands on the
  // same layer.
  const text = toDxf([sketch, sketch.faces()[0]!, view], { unit: 'm' });
  expect(entitiesIn(text).map(({ layer }) => layer)).toEqual([
    'Cut_ 3 mm',
    'Cut_ 3 mm',
    'VISIBLE',
    'HIDDEN',
  ]);
  const tables = _entities(_sections(_pairs(text)).get('TABLES')!);
  const layers = tables.filter(({ kind, tags }) => kind === 'LAYER' && tags.length > 2);
  expect(layers.map((layer) => [layer.get(2), layer.get(6)])).toContainEqual(['HIDDEN', 'DASHED']);
  const dashed = tables.find((entity) => entity.get(2) === 'DASHED');
  // Lengths are in the unit of the drawing: dashes of 3 mm are 0.003 m. The gap of 1.5 mm is
  // negative.
  expect(dashed!.tags.filter(([code]) => code === 49)).toEqual([
    [49, '0.003'],
    [49, '-0.0015'],
  ]);
});

test('entities have the form and the numbers that other programs read', () => {
  const writer = new _Writer();
  const arc = { kind: 'ARC', data: { c: [0.00001, 0.0001], r: 2, a0: 0, a1: 90 } } as const;
  writer.entity('0', arc);
  // The first handle is 0xff + 1, written as 100 in hexadecimal. Small numbers take the form
  // 1e-05, and whole ones keep their .0.
  expect(writer.entities[0]).toBe(
    '0\nARC\n5\n100\n330\n1A\n100\nAcDbEntity\n8\n0\n100\nAcDbCircle\n10\n1e-05\n20\n0.0001\n40\n2.0\n100\nAcDbArc\n50\n0.0\n51\n90.0',
  );
  for (let at = 0; at < 10; at += 1)
    writer.entity('0', { kind: 'LINE', data: { a: [0, 0], b: [9, 5] } });
  // Ten lines later the handle is 0x100 + 10, which is 10A.
  expect(writer.entities.at(-1)).toContain('\n5\n10A\n');
  // The full circle would reach to about -2; the quarter that is drawn does not, so the lines
  // alone set this box.
  expect([writer.lo, writer.hi]).toEqual([
    [0, 0],
    [9, 5],
  ]);
  // This arc passes 180°, so its leftmost point, 0.00001 - 2, lies between its ends, while the
  // lowest is its end at 225°.
  writer.entity('0', { ...arc, data: { ...arc.data, a0: 135, a1: 225 } });
  expect(writer.lo).toEqual([-1.99999, expect.closeTo(0.0001 - Math.SQRT2, 12)]);
});

const box = Box(1, 1, 1);
// `toThrow` looks for the text within the message, so a row may hold just a part of it.
test.each<[message: string, shapes: unknown, options?: object]>([
  [
    'toDxf writes 2D shapes, not a Part; write part.section(plane) for a cross-section or the edges of part.outline(plane) for a view',
    box,
  ],
  ['toDxf writes 2D shapes, not a Part', [[box]]],
  ['toDxf cannot write a Mesh', new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0], [0, 1, 2])],
  ['toDxf writes curves; a Vertex has none', new Vertex([0, 0])],
  [
    'toDxf writes planar faces; this face is curved',
    Cylinder(1, 1)
      .faces()
      .find((face) => !face.isPlanar),
  ],
  ['toDxf writes planar shapes; this surface is curved', Cylinder(1, 1).shells()[0]],
  ['toDxf cannot write a number', 7],
  ['toDxf: nothing to write', []],
  ["unknown unit 'ell'; use ", Circle(1), { unit: 'ell' }],
  ["toDxf: curves is 'exact' or 'arcs', not 'lines'", Circle(1), { curves: 'lines' }],
  ['toDxf: the tolerance must be positive, got 0', Circle(1), { tolerance: 0 }],
  [
    'toDxf: the shapes are not parallel to the drawing plane; pass the plane they lie in',
    Circle(1),
    { plane: Plane.XZ },
  ],
  [
    "toDxf: the shapes are neither in planes parallel to XY nor in one sketch's plane; pass plane: ...",
    Line([0, 0], [1, 0, 1]),
  ],
])('%s', (message, shapes, options) => {
  expect(() => toDxf(shapes as Writable, options)).toThrow(message);
});

test('files are written by their extension', () => {
  expect(toFile(Circle(1), 'part.dxf')).toBe(toDxf(Circle(1)));
});
