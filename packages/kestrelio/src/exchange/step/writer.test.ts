/*
 * Checks the STEP output mostly by searching the written text for entities, since their number and
 * values show what was shared, split, named or converted. A few tests call the helpers for
 * literals, items and loops directly. The warning handler is state shared by the tests, so it is
 * set back after each one.
 */
import { afterEach, expect, test } from 'vitest';
import {
  Axis,
  Box,
  Cylinder,
  Line,
  makeFace,
  Plane,
  setWarningHandler,
  Sphere,
  Spline,
  StepFrame,
  StepModel,
  toFile,
  toStep,
  Vector,
} from '../../index.ts';
import { _simpleLoops } from './body-writer.ts';
import { _stepItems } from './file-writer.ts';
import { _r, _s } from './literals.ts';

afterEach(() => setWarningHandler((warning) => console.warn(warning)));

/**
 * Gives the text between the parentheses of each entity of one type. The equals sign and the
 * parenthesis bound the name, so PRODUCT does not also find PRODUCT_DEFINITION. It relies on each
 * entity standing on a line of its own.
 */
const entities = (text: string, type: string) =>
  Array.from(text.matchAll(new RegExp(`=${type}\\((.*)\\);`, 'g')), ([, values]) => values!);

test('numbers and texts have the forms that the standard gives them', () => {
  // Keys of an object are strings, so each is turned back into a number before it is formatted.
  const numbers = { 0: '0.', 0.0001: '0.0001', 0.00001: '1.E-5', 123: '123.0', 1e16: '1.E16' };
  for (const [value, text] of Object.entries(numbers)) expect(_r(Number(value))).toBe(text);
  // These pin the edges: the sign of -0 is dropped, and 1e15 is still written in plain digits
  // where 1e16 gets an exponent.
  expect([-0, 1.5e16, -2.5e-7, 1e15].map(_r)).toEqual([
    '0.',
    '1.5E16',
    '-2.5E-7',
    '1000000000000000.0',
  ]);
  expect(() => _r(Number.NaN)).toThrow('non-finite number in STEP output');
  expect(["it's", 'a\\b', '\t', null].map(_s)).toEqual([
    "'it''s'",
    String.raw`'a\\b'`,
    String.raw`'\X2\0009\X0\'`,
    "''",
  ]);
  // Characters up to four hex digits go into an X2 run and the emoji, which needs more, into an X4
  // run of eight digits. Plain letters stay outside the runs.
  expect(_s('aé\u{1f600}b')).toBe(String.raw`'a\X2\00E9\X0\\X4\0001F600\X0\b'`);
});

test('what faces share is written once', () => {
  const text = toStep(Box(2, 3, 4));
  const counts = [
    'VERTEX_POINT',
    'EDGE_CURVE',
    'ADVANCED_FACE',
    'DIRECTION',
    'MANIFOLD_SOLID_BREP',
  ];
  // The six faces have 24 corners and 24 sides between them, yet 8 vertices and 12 edges are
  // written, and three directions do for the whole box.
  expect(counts.map((type) => entities(text, type).length)).toEqual([8, 12, 6, 3, 1]);
});

test('a drilled ball is told by the rims of its holes, since other programs misread seams between them', () => {
  // The hole goes right through: at 8 from the centre the ball is still about 18 thick to either
  // side, and the cylinder is 60 long. That leaves two rims.
  const text = toStep(Sphere(20).cut(Cylinder(3, 60).translate([8, 0, 0])));
  const loopOf = new Map(
    text.matchAll(/(#\d+)=EDGE_LOOP\('',\((.*)\)\);/g).map(([, id, edges]) => [id, edges!]),
  );
  const edgeOf = new Map(
    text.matchAll(/(#\d+)=ORIENTED_EDGE\('',\*,\*,(#\d+)/g).map(([, id, edge]) => [id, edge]),
  );
  const rims = entities(text, 'FACE_BOUND').map((bound) => loopOf.get(bound.split(',')[1]!)!);
  expect(rims).toHaveLength(2);
  // A seam would be used twice, once each way, so finding each edge only once shows that no bound
  // contains one.
  const edges = rims.flatMap((rim) => rim.split(',').map((use) => edgeOf.get(use)));
  expect(new Set(edges).size).toBe(edges.length);
});

// The boxes are 4 wide and 2 apart, so they overlap by half. That makes three cells: only bolt,
// both, and only nut.
test('a merged part is written cell by cell, each named after the parts that it lies in', () => {
  const bolt = Box(4, 4, 4).named('bolt').colored('red');
  const nut = Box(4, 4, 4).translate([2, 0, 0]).named('nut').colored('blue');
  const text = toStep(bolt.merge(nut));
  const names = entities(text, 'MANIFOLD_SOLID_BREP').map((values) => values.split(',')[0]);
  expect(names.toSorted()).toEqual(["'bolt&nut'", "'bolt'", "'nut'"]);
  expect(entities(text, 'STYLED_ITEM')).toHaveLength(3);
});

test('parts of one name are told apart by their ids', () => {
  const text = toStep([Box(1, 1, 1).named('bolt'), Box(2, 2, 2).named('bolt')]);
  const products = entities(text, 'PRODUCT').map((values) => values.split(',').slice(0, 2));
  expect(products).toEqual([
    ["'bolt'", "'bolt'"],
    ["'bolt-2'", "'bolt'"],
  ]);
  // Both products refer to one shared context.
  expect(entities(text, 'PRODUCT_DEFINITION_CONTEXT')).toHaveLength(1);
});

test('a face that STEP has no surface for is written as NURBS, and the person is told', () => {
  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  // The profile is closed by a line on the y axis, which is also the axis of the turn, so the body
  // is solid and only the spline sweeps out a face.
  const half = makeFace([Spline([0, 0], [3, 2], [0, 6]), Line([0, 6], [0, 0])]);
  const text = toStep(half.revolve(new Axis([0, 0, 0], [0, 1, 0])).named('drop'));
  expect(warnings).toEqual([
    "export STEP: 'drop' has 1 face on a surface of kind 'revolution', which STEP cannot hold as the kernel does: the body is written converted to NURBS (toNurbs), which approximates them",
  ]);
  expect(entities(text, 'MANIFOLD_SOLID_BREP')).toHaveLength(1);
});

test('curves, points and coordinate systems are written too', () => {
  const line = Line([0, 0], [3, 4]);
  const items = _stepItems([Box(1, 1, 1), [line, Plane.XY], new Vector(1, 2, 3)]);
  // The box comes first and is skipped. The nested list is flattened in order, and the plane
  // becomes a frame.
  expect(items.slice(1).map(String)).toEqual([
    "StepCurve('', product='', Edge(line, length=5, center=(1.5, 2, 0)))",
    "StepFrame('', product='', Plane(origin=(0, 0, 0), normal=(0, 0, 1)))",
    "StepPoint('', product='', Vector(1, 2, 3))",
  ]);
  const text = toFile(
    new StepModel([], [new StepFrame('MCS', Plane.XZ, 'Tool')]) as never,
    'a.STP',
  );
  expect(entities(text as string, 'AXIS2_PLACEMENT_3D').at(-1)).toMatch(/^'MCS',/);
  expect(entities(text as string, 'PRODUCT')[0]).toMatch(/^'Tool','Tool'/);
  expect(() => toStep([Box(1, 1, 1), 5 as never])).toThrow('not a number');
  expect(() => toStep(Cylinder(1, 1), { unit: 'm' })).toThrow("unexpected option 'unit'");
});

test('a loop that passes a corner twice is written as two', () => {
  // Each pair names the start and end corner of an edge, and the code points of the letters serve
  // as vertex numbers. The path comes back to A after three edges, so it splits into ABC and ADE.
  const corners = ['AB', 'BC', 'CA', 'AD', 'DE', 'EA'];
  const edges = corners.map(([from, to]) => ({
    v0: from!.codePointAt(0)!,
    v1: to!.codePointAt(0)!,
  }));
  const loop = corners.map((_, edge) => [edge, true] as const);
  expect(_simpleLoops(loop, edges)).toEqual([loop.slice(0, 3), loop.slice(3)]);
  // A loop that meets its start only at the end stays whole.
  expect(_simpleLoops(loop.slice(0, 3), edges)).toEqual([loop.slice(0, 3)]);
});
