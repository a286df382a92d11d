/*
 * Checks drawings read as regions and as wires, largely against areas, lengths and edge counts
 * that can be worked out by hand. Entities are written as group codes with values, and coordinates
 * left out stand at 0. A single warning handler gathers messages for all tests in a shared array,
 * so a test that compares them has to empty it first.
 */
import { expect, test } from 'vitest';
import { Edge, Plane, fromDxf, fromDxfWires, fromFile, setWarningHandler } from '../../index.ts';
import { _edge } from './curve-edges.ts';
import { drawing, entities } from './fixtures/drawing.ts';

const warnings: string[] = [];
setWarningHandler((warning) => warnings.push(warning));

/**
 * The corner at the lower left is (x, x). The gap lifts only the end of the first side, away from
 * where the second starts. The third side runs against the others, so joining has to reverse it.
 */
const square = (x: number, size: number, gap = 0) => [
  `LINE 10=${x} 20=${x} 11=${x + size} 21=${x + gap}`,
  `LINE 10=${x + size} 20=${x} 11=${x + size} 21=${x + size}`,
  `LINE 10=${x} 20=${x + size} 11=${x + size} 21=${x + size}`,
  `LINE 10=${x} 20=${x + size} 11=${x} 21=${x}`,
];

test('outlines in others are holes, whatever they are drawn with', () => {
  const sketch = fromDxf(
    entities(
      ...square(0, 20),
      'CIRCLE 10=5 20=5 40=2',
      'ELLIPSE 10=14 20=14 11=3 40=0.5',
      ...square(30, 5),
    ),
  );
  // The circle and the ellipse, with half axes 3 and 1.5, are cut from the first square; the
  // second square adds 25.
  expect(sketch.area).toBeCloseTo(400 - 4 * Math.PI - 4.5 * Math.PI + 25, 9);
  expect([sketch.faces().length, sketch.edges().length]).toEqual([2, 10]);
});

test('outlines that cross leave out what both cover', () => {
  // The first two squares share 2 by 2, which leaves 12 of each, and the third adds 1.
  const sketch = fromDxf(entities(...square(0, 4), ...square(2, 4), ...square(20, 1)));
  expect(sketch.area).toBeCloseTo(25, 9);
});

test('an outline that crosses itself bounds its loops, and specks of them are left out', () => {
  // The diagonals cross at (2, 2) and leave two triangles of area 4.
  const bow = ['LINE 11=4 21=4', 'LINE 10=4 20=4 11=4', 'LINE 10=4 21=4', 'LINE 20=4'];
  // The sides cross at (20, 10), which gives a square of 100 and a triangle of 0.00005 that must
  // not become a face.
  const overshot = [
    'LINE 10=10 11=20',
    'LINE 10=20 11=20 21=10.01',
    'LINE 10=20 20=10.01 11=20.01 21=10',
    'LINE 10=20.01 20=10 11=10 21=10',
    'LINE 10=10 20=10 11=10',
  ];
  const sketch = fromDxf(entities(...bow, ...overshot));
  const areas = sketch.faces().map(({ area }) => area);
  expect(areas.toSorted((a, b) => a - b)).toEqual(
    [4, 4, 100].map((area) => expect.closeTo(area, 9)),
  );
  expect(sketch.extrude(1).check()).toEqual([]);

  const knots = '40=0 40=0 40=0 40=0 40=1 40=1 40=1 40=1';
  // The middle poles lie the wrong way round, x 12 before -4, so the curve crosses itself and
  // closes a loop above the rest.
  const ribbon = `SPLINE 71=3 ${knots} 10=0 10=12 20=6 10=-4 20=6 10=8`;
  expect(fromDxf(entities(ribbon, 'LINE 10=8 11=0')).faces()).toHaveLength(2);
});

test('corners that miss each other meet halfway, and lines come to the ends of arcs', () => {
  const [corner] = fromDxfWires(entities(...square(0, 20, 0.001)));
  expect(corner!.isClosed).toBe(true);
  // The ends lay at 0 and 0.001.
  expect(corner!.edges()[1]!.start.y).toBeCloseTo(0.0005, 12);

  // The lines miss the arcs' ends by up to 0.001. The arcs stay put, so the first line has to end
  // at exactly (10, 0).
  const lines = ['LINE 10=0 20=0.0005 11=10 21=0.001', 'LINE 10=0 20=4 11=10 21=4.0005'];
  const arcs = ['ARC 10=10 20=2 40=2 50=270 51=90', 'ARC 10=0 20=2 40=2 50=90 51=270'];
  const [slot] = fromDxfWires(entities(...lines, ...arcs));
  const edges = slot!.edges();
  expect(edges.map(({ geomType }) => geomType)).toEqual(['line', 'circle', 'line', 'circle']);
  expect(edges[0]!.end.toArray()).toEqual([10, 0, 0].map((part) => expect.closeTo(part, 12)));
  expect(fromDxf(entities(...lines, ...arcs)).area).toBeCloseTo(40 + 4 * Math.PI, 9);
});

test('arcs that miss each other are bent to meet in a region', () => {
  const arcs = ['ARC 10=0 40=5 50=0 51=180', 'ARC 10=0.0005 20=-0.0005 40=5 50=180 51=0'];
  const sketch = fromDxf(entities(...arcs));
  // Compared loosely, as bending changes the area a little; both edges still have to be circles.
  expect(sketch.area).toBeCloseTo(25 * Math.PI, 1);
  expect(sketch.edges().map(({ geomType }) => geomType)).toEqual(['circle', 'circle']);
  expect(sketch.extrude(1).isValid()).toBe(true);
});

test('specks are left out, and what they joined is joined without them', () => {
  // The speck sits in the corner that has the gap. Four edges mean that it is gone and that the
  // sides meet without it.
  const speck = 'LINE 10=20 20=0 11=20 21=0.000001';
  expect(fromDxf(entities(...square(0, 20, 0.001), speck)).edges().length).toBe(4);
  // Both ends of the last line are near the corner.
  const rough = entities(...square(0, 20), 'LINE 10=20.4 20=-0.4 11=19.6 21=0.4');
  // Each end is 0.57 from the corner (20, 0), within the tolerance, though the line itself is 1.13
  // long.
  expect(fromDxf(rough, { tolerance: 0.6 }).area).toBeCloseTo(400, 9);
});

test('outlines at odds are refused, and can be read as wires', () => {
  // The flags 9 stand for closed and in space; heights of 0 and 1 in turn fit no plane.
  const twisted = entities(
    'POLYLINE 70=9',
    'VERTEX',
    'VERTEX 10=5 30=1',
    'VERTEX 10=5 20=5',
    'VERTEX 20=5 30=1',
    'SEQEND',
  );
  expect(() => fromDxf(twisted)).toThrow('fromDxf: the outlines do not lie in one plane');
  expect(fromDxfWires(twisted).map((wire) => wire.isClosed)).toEqual([true]);
});

test('what was drawn twice counts once, but not what only shares its ends', () => {
  // The second line is the first one backwards. The two half circles share their ends but not
  // their course, and with three curves at either end nothing is joined.
  const twice = entities(
    'LINE 11=4',
    'LINE 10=4 11=0',
    'ARC 10=2 40=2 50=0 51=180',
    'ARC 10=2 40=2 50=180 51=0',
  );
  expect(fromDxfWires(twice).map((wire) => wire.edges().length)).toEqual([1, 1, 1]);
});

test('outlines that share a cut stay whole, and one that was drawn twice counts once', () => {
  const panel = (x: number) =>
    `LWPOLYLINE 70=1 10=${x} 20=0 10=${x + 10} 20=0 10=${x + 10} 20=10 10=${x} 20=10`;
  // Closed by coming back to its first corner, without the flag.
  const returning = 'LWPOLYLINE 10=30 20=0 10=40 20=0 10=40 20=10 10=30 20=10 10=30 20=0';
  const nested = entities(
    panel(0),
    panel(10),
    panel(20),
    returning,
    panel(10),
    'LINE 10=10 11=10 21=10',
  );
  warnings.length = 0;
  const sketch = fromDxf(nested);
  // Four panels of 100, though one of them is drawn twice.
  expect(sketch.area).toBeCloseTo(400, 9);
  expect(fromDxfWires(nested).map((wire) => [wire.isClosed, wire.length])).toEqual([
    ...Array.from({ length: 4 }, () => [true, expect.closeTo(40, 9)]),
    [false, 10],
  ]);
  expect(warnings).toEqual(['fromDxf: left out 1 outline that is not closed']);
  // The same outline as four lines and as a polyline, in either order.
  const loose = square(0, 10);
  for (const twice of [entities(panel(0), ...loose), entities(...loose, panel(0))]) {
    expect(fromDxf(twice).area).toBeCloseTo(100, 9);
  }
});

test('curves are joined up to a branch, and closed wires come first', () => {
  // Three lines meet at the origin, so joining stops there; only the two that meet at (5, 0)
  // become one wire.
  const star = ['LINE 11=5', 'LINE 21=5', 'LINE 10=5 11=9 21=9', 'LINE 10=-5 11=0'];
  const wires = fromDxfWires(entities(...star, ...square(20, 5), 'CIRCLE 10=50 40=1'));
  expect(wires.map((wire) => [wire.isClosed, wire.edges().length])).toEqual([
    [true, 1],
    [true, 4],
    [false, 2],
    [false, 1],
    [false, 1],
  ]);
});

test('outlines that are not closed are told, with the tolerance that closes them', () => {
  const open = entities(...square(0, 20, 0.1), 'CIRCLE 10=5 20=5 40=2');
  warnings.length = 0;
  expect(fromDxf(open).area).toBeCloseTo(4 * Math.PI, 9);
  expect(warnings).toEqual([
    'fromDxf: left out 1 outline that is not closed; some ends are only 0.1 mm apart, so pass a tolerance above that to join them',
  ]);
  // The corner now lies at (20, 0.05), which takes a triangle of 0.5 off the 400.
  expect(fromDxf(open, { tolerance: 0.11 }).area).toBeCloseTo(399.5 - 4 * Math.PI, 9);
  expect(() => fromDxf(entities('LINE 11=1'))).toThrow(
    'fromDxf: nothing to draw (the outlines enclose no area)',
  );
  // NaN is among them because it would slip through a test for 0 or less.
  for (const tolerance of [0, -1, Number.NaN]) {
    expect(() => fromDxf(open, { tolerance })).toThrow('fromDxf: tolerance must be positive');
  }
});

test('a region lies where its outlines are drawn', () => {
  // The heights differ by less than the tolerance, and the region takes that of the first outline.
  const raised = fromDxf(entities('CIRCLE 40=1 30=5', 'CIRCLE 40=2 30=5.00001'));
  expect([raised.plane.origin.z, raised.area]).toEqual([5, expect.closeTo(3 * Math.PI, 9)]);
  const upright = fromDxf(entities('CIRCLE 40=2 210=1 230=0'));
  expect(upright.plane.isCoplanar(new Plane([0, 0, 0], null, [1, 0, 0]))).toBe(true);
  expect(upright.area).toBeCloseTo(4 * Math.PI, 9);
});

test('circles of stretched blocks become ellipses along their longer axis', () => {
  // The two axes are equally long but not at right angles; together they describe an ellipse with
  // half axes 3 and 1. The edge must still start at the first of them.
  const [a, b] = [Math.SQRT1_2 * 3, Math.SQRT1_2];
  const edge = _edge(
    { kind: 'conic', data: [[0, 0, 0], [a, b, 0], [-a, b, 0], 0, 1], layer: '0' },
    'fromDxf',
  );
  expect(edge.geomType).toBe('ellipse');
  expect(edge.start.toArray()).toEqual([a, b, 0].map((part) => expect.closeTo(part, 9)));
  const blocks = entities('BLOCK 2=A', 'CIRCLE 40=1', 'ENDBLK');
  // Scaled by 2 and -3, the unit circle gets half axes 2 and 3, the longer one along y.
  const stretched = drawing({ BLOCKS: blocks, ENTITIES: entities('INSERT 2=A 41=2 42=-3') });
  expect(fromDxf(stretched).area).toBeCloseTo(6 * Math.PI, 9);
  expect(fromFile(stretched, 'part.DXF').bbox().size.toArray()).toEqual(
    [4, 6, 0].map((part) => expect.closeTo(part, 9)),
  );
});

test('a spline that is closed bounds a region', () => {
  const through = 'SPLINE 70=1 11=5 21=0 11=0 21=5 11=-5 21=0 11=0 21=-5';
  const [wire] = fromDxfWires(entities(through));
  expect(wire!.edges()[0]).toBeInstanceOf(Edge);
  // The four points alone span a diamond of 50 and a circle through them 78.5, so the curve has to
  // bulge well outwards.
  expect(fromDxf(entities(through)).area).toBeGreaterThan(70);
});
