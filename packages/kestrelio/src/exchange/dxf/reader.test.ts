/*
 * Spells small drawings in a shorthand of an entity's kind and its code=value pairs, and checks
 * what the reader makes of them. Most cases go through `_read` and compare curves by points along
 * them, so they don't depend on how a curve is stored. Layer choice builds on a drawing already
 * read, while code pages are tested on raw bytes, a step before any entity is parsed.
 */
import { expect, test } from 'vitest';
import { setWarningHandler } from '../../index.ts';
import { type _Curve, _deBoor, endOf, isWhole, startOf } from './curve-record.ts';
import { _cp1252 } from './decode.ts';
import { drawing, entities } from './fixtures/drawing.ts';
import { _layered, _read } from './reader.ts';
import { _clamped } from './spline-curves.ts';
import { _text } from './text.ts';
import { _middle } from './twins.ts';

const read = (text: string, unit?: string) => _read(text, unit, 'fromDxf');
const curvesOf = (...lines: string[]) => read(entities(...lines)).curves;
const close = (...point: number[]) => point.map((part) => expect.closeTo(part, 9));
/**
 * The middle is what tells an arc from its chord and from the arc on the other side, as all of
 * them share both ends.
 */
const course = (curve: _Curve) => [startOf(curve), _middle(curve), endOf(curve)];

// A bulge (code 42) is the tangent of a quarter of the arc's angle, and bulge times half the chord
// is the arc's height. So 2.414 = tan(67.5°) stands for 270°, and over a chord of 2 the middle
// lies 2.414 below it. The arc from 350° to 10° must pass through 0°, not go the long way round.
test.each([
  [
    'LINE 10=1 20=2 11=3 21=4 31=5',
    [
      [1, 2, 0],
      [2, 3, 2.5],
      [3, 4, 5],
    ],
  ],
  [
    'ARC 10=1 40=2 50=350 51=10',
    [
      [2.969615506, -0.347296355, 0],
      [3, 0, 0],
      [2.969615506, 0.347296355, 0],
    ],
  ],
  // Seen from behind, its x axis points to −X.
  [
    'ARC 10=1 40=2 50=0 51=180 230=-1',
    [
      [-3, 0, 0],
      [-1, 2, 0],
      [1, 0, 0],
    ],
  ],
  [
    'ELLIPSE 10=0 11=0 21=4 40=0.5 41=0 42=3.141592653589793',
    [
      [0, 4, 0],
      [-2, 0, 0],
      [0, -4, 0],
    ],
  ],
  [
    'LWPOLYLINE 38=7 10=0 20=0 42=1 10=2 20=0',
    [
      [0, 0, 7],
      [1, -1, 7],
      [2, 0, 7],
    ],
  ],
  [
    'LWPOLYLINE 10=0 20=0 42=-1 10=2 20=0',
    [
      [0, 0, 0],
      [1, 1, 0],
      [2, 0, 0],
    ],
  ],
  // Three quarters of a circle
  [
    'LWPOLYLINE 10=0 20=0 42=2.414213562373095 10=2 20=0',
    [
      [0, 0, 0],
      [1, -2.414213562, 0],
      [2, 0, 0],
    ],
  ],
  [
    'SPLINE 71=2 40=0 40=0 40=0 40=1 40=1 40=1 10=0 20=0 10=1 20=2 10=2 20=0',
    [
      [0, 0, 0],
      [1, 1, 0],
      [2, 0, 0],
    ],
  ],
  [
    'SPLINE 11=0 21=0 11=1 21=0 11=2 21=0',
    [
      [0, 0, 0],
      [1, 0, 0],
      [2, 0, 0],
    ],
  ],
] as const)('%s', (line, [start, middle, end]) => {
  const [curve] = curvesOf(line);
  expect(course(curve!)).toEqual([close(...start), close(...middle), close(...end)]);
});

// An entity without extent yields an empty list, which the collector still takes for curves, so it
// isn't counted as skipped. The closed polyline repeats its first corner, so its closing side has
// no length and three of four sides remain.
test.each([
  ['LINE 10=1 11=1', 0],
  ['CIRCLE 40=0', 0],
  ['SPLINE 11=5', 0],
  ['ELLIPSE 11=0', 0],
  ['LWPOLYLINE 70=1 10=0 20=0 10=4 20=0 10=4 20=4 10=0 20=0', 3],
])('%s has curves: %i, and is not told as left out', (line, count) => {
  const { curves, skipped } = read(entities(line));
  expect([curves.length, skipped.size]).toEqual([count, 0]);
});

// Equal start and end angles mean a full turn, not an empty arc, and an ellipse that stops about
// 2e-10 short of a full turn counts as whole too.
test.each(['CIRCLE 40=1', 'ARC 40=1 50=30 51=30', 'ELLIPSE 11=2 40=0.5 41=0 42=6.283185307'])(
  '%s is whole',
  (line) => expect(curvesOf(line).map(isWhole)).toEqual([true]),
);

// The corner with flag 16 must not become a point of the line, and a flat polyline takes its
// height from its own code 30, so the 9 on the last corner is ignored.
test('old polylines take their corners from the entities after them', () => {
  const corners = ['VERTEX 10=0 20=0', 'VERTEX 10=9 20=9 70=16', 'VERTEX 10=3 20=0 30=9'];
  const flat = curvesOf('POLYLINE 30=2', ...corners, 'SEQEND', 'LINE 11=1');
  expect(flat.map(endOf)).toEqual([
    [3, 0, 2],
    [1, 0, 0],
  ]);
  // Flag 8 makes the corners spatial, so here their own heights count.
  const upright = curvesOf('POLYLINE 70=8', 'VERTEX 30=1', 'VERTEX 30=4', 'SEQEND');
  expect(upright.map(endOf)).toEqual([[0, 0, 4]]);
  // A mesh is counted as one skipped entity, without its corners.
  expect(read(entities('POLYLINE 70=64', 'VERTEX', 'SEQEND')).skipped).toEqual(
    new Map([['POLYLINE', 1]]),
  );
});

test('blocks are placed in columns and rows, turned and stretched, with the layer of their insert', () => {
  const blocks = entities(
    'BLOCK 2=Peg 10=1',
    'LINE 10=1 11=2 8=0',
    'LINE 10=1 21=1 11=1 8=own',
    'ENDBLK',
  );
  const insert = 'INSERT 2=PEG 8=placed 10=10 41=2 50=90 70=3 71=2 44=5 45=7';
  const { curves, layers } = read(
    drawing({ BLOCKS: blocks, ENTITIES: entities(insert, 'INSERT 2=nowhere', 'LINE 11=9 67=1') }),
  );
  expect(curves.length).toBe(12);
  // The line's end (2, 0) less the base point (1, 0) is (1, 0), stretched to (2, 0), turned to (0,
  // 2) and moved to (10, 2). Columns then step by 5 along the turned x axis, which is up, and rows
  // by 7 to the left. The steps themselves are not stretched.
  expect(curves.filter(({ layer }) => layer === 'placed').map(endOf)).toEqual(
    [
      [10, 2],
      [3, 2],
      [10, 7],
      [3, 7],
      [10, 12],
      [3, 12],
    ].map(([x, y]) => close(x!, y!, 0)),
  );
  // Layer 0 comes from the insert of the missing block, whose layer is noted before the block is
  // looked up. The line on paper is passed over before that.
  expect([...layers]).toEqual(['placed', 'own', '0']);
});

// The grid is counted before anything is placed, so 30000 × 30000 fails at once, even for an empty
// block.
test.each([
  [
    'itself',
    ['BLOCK 2=A', 'INSERT 2=A', 'ENDBLK'],
    'INSERT 2=A',
    'fromDxf: blocks nested more than 16 deep (a block that inserts itself?)',
  ],
  [
    'endless rows',
    ['BLOCK 2=A', 'LINE 11=1', 'ENDBLK'],
    'INSERT 2=A 70=30000 71=30000',
    'fromDxf: the drawing has more than 1000000 curves',
  ],
  [
    'endless rows of nothing',
    ['BLOCK 2=A', 'ENDBLK'],
    'INSERT 2=A 70=30000 71=30000',
    'fromDxf: the drawing has more than 1000000 curves',
  ],
])('a block with %s is refused', (_, blocks, insert, message) => {
  const text = drawing({ BLOCKS: entities(...blocks), ENTITIES: entities(insert) });
  expect(() => read(text)).toThrow(message);
});

test('lengths are in the unit of the drawing, or in the given one', () => {
  const inUnit = (code: number) =>
    drawing({ HEADER: `9\n$InsUnits\n70\n${code}\n`, ENTITIES: entities('LINE 11=1') });
  const lengthOf = (text: string, unit?: string) => endOf(read(text, unit).curves[0]!)[0];
  // A code without a known unit, such as 99, leaves lengths as they are.
  expect([1, 5, 99].map((code) => lengthOf(inUnit(code)))).toEqual([25.4, 10, 1]);
  expect(lengthOf(inUnit(1), 'cm')).toBe(10);
  expect(() => lengthOf(inUnit(1), 'ell')).toThrow(
    "unknown unit 'ell'; use mm, cm, m, inch, in or ft",
  );
});

test('splines whose ends float are given ends, and run as before', () => {
  const poles = [
    [0, 0, 0],
    [1, 3, 0],
    [3, 3, 0],
    [4, 0, 0],
    [6, 1, 0],
  ] as [number, number, number][];
  // Nine knots for five poles of degree 3 leave the curve running from knot 3 to knot 5, so
  // clamping repeats 3 and 5 four times each.
  const knots = [0, 1, 2, 3, 4, 5, 6, 7, 8];
  const weights = [1, 2, 1, 0.5, 1];
  for (const own of [null, weights]) {
    const clamped = _clamped(poles, knots, 3, own);
    expect(clamped[1]).toEqual([3, 3, 3, 3, 4, 5, 5, 5, 5]);
    for (const u of [3, 3.3, 4, 4.9]) {
      expect(_deBoor(clamped, u)).toEqual(close(..._deBoor([3, knots, poles, own], u)));
    }
  }
  // Equal weights cancel out, so the spline is kept as one without weights.
  const [flat] = curvesOf('SPLINE 71=1 40=0 40=0 40=1 40=1 10=0 10=5 41=3 41=3');
  expect(flat!.data[3]).toBeNull();
});

test('lines may end and numbers stand as each program likes', () => {
  // The blank group code is dropped together with its value, and so is the last code, which has no
  // value.
  const text = '\uFEFF  0\r\nLINE\r\n\r\ndropped\r\n 10 \r\n 1.5E0 \r\n11\r\n-2\r\n  0';
  expect(read(text).curves.map(({ data }) => data)).toEqual([
    [
      [1.5, 0, 0],
      [-2, 0, 0],
    ],
  ]);
  expect(read(text.replaceAll('\r\n', '\r')).curves.length).toBe(1);
});

test.each([
  ['0\nLINE\nten\n5\n', "not a DXF file (line 3: 'ten' is not a group code)"],
  ['0\nLINE\n10\n5,5\n', "not a DXF file ('5,5' is not a number)"],
  [entities('SPLINE 71=3 40=0 40=1 10=0'), 'a SPLINE has 2 knots for 1 control points of degree 3'],
])('%j is refused', (text, message) => expect(() => read(text)).toThrow(message));

test('layers are chosen by name, and what is no curve is told', () => {
  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  const plan = read(
    entities('LINE 8=Cut 11=1', 'LINE 8=fold 11=2', 'TEXT', 'HATCH', 'TEXT', 'VIEWPORT'),
  );
  expect(_layered(plan, ['CUT'], 'fromDxf').map(({ layer }) => layer)).toEqual(['Cut']);
  // This must come before the request for layer 0 below, which warns again before it throws.
  expect(warnings).toEqual(['fromDxf: left out what is not a curve: 1 HATCH, 2 TEXT']);
  expect(() => _layered(plan, ['fold', 'b', 'a'], 'fromDxf')).toThrow(
    "fromDxf: the drawing has no layer 'A', 'B'; its layers are '0', 'Cut', 'fold'",
  );
  // Layer 0 is known through the texts and the hatch, but holds no curve, so the message differs
  // from that for an unknown layer.
  expect(() => _layered(plan, '0', 'fromDxf')).toThrow(
    'fromDxf: the drawing has no curves on these layers (',
  );
  expect(() => _layered(read('1\nx\n'), null, 'fromDxf')).toThrow(
    'fromDxf: the drawing has no curves (lines,',
  );
});

test('old drawings are read in their code page', () => {
  // Each character below 256 becomes the one byte of that value.
  const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
  const inPage = (page: string, layer: string) =>
    _text(bytes(`9\r\n$DWGCODEPAGE\r\n  3\r\n${page}\r\n8\r\n${layer}`), 'fromDxf')
      .split('\r\n')
      .at(-1);
  expect(inPage('ANSI_1252', 'Ma\xDFe \x80')).toBe('Maße €');
  expect(inPage('ANSI_1251', '\xCF\xEB\xE0\xED')).toBe('План');
  expect(inPage('ANSI_932', '\x90\x7D')).toBe('図');
  expect(inPage('ANSI_77', 'Ma\xDFe')).toBe('Maße');
  // New ones are UTF-8, where programs that break up long texts have cut a letter.
  const cut = [...new TextEncoder().encode('8\nMaße\n1\nHöhe\n1\n'), 0xc3];
  expect(_text(Uint8Array.from(cut), 'fromDxf')).toContain('Maße');
  // Some letters of old code pages look like UTF-8, and may be most of a drawing.
  const walls = '8\n\xC7\xBD\n'.repeat(9);
  // The bytes C7 BD are also valid UTF-8, but C3 C5 are not. Nine valid pairs against one broken
  // one must still not outweigh the code page.
  const old = `9\n$ACADVER\n1\nAC1015\n9\n$DWGCODEPAGE\n3\nANSI_936\n${walls}8\n\xC3\xC5\n`;
  expect(_text(bytes(old), 'fromDxf')).toContain('墙\n8\n门');
  expect(_cp1252(Uint8Array.of(0x41, 0x81))).toBeNull();
  for (const data of ['AutoCAD Binary DXF\r\n', bytes('AutoCAD Binary DXF\r\n\x1A\0')]) {
    expect(() => _text(data, 'fromDxf')).toThrow(
      'fromDxf: a binary DXF; save the drawing as ASCII DXF',
    );
  }
  expect(() => _text(42, 'fromDxf')).toThrow('not a number');
});
