/*
 * Reads short milling programs and checks the path that comes out: where moves end, how long the
 * cuts are, the extents, the bits and what is named as not drawn. The last tests ask whether a
 * program feeds filament, which tells printer programs from milling ones.
 */
import { expect, test } from 'vitest';
import { readMillingPath, type MillingPath } from './milling-path.ts';
import { feedsFilament } from './program.ts';

const read = (program: string) => readMillingPath(program, new AbortController().signal);

/** Where each move ends, those without cutting in brackets. */
const endsOf = ({ moves, pieces }: MillingPath) =>
  moves.map(({ pieceEnd }) => {
    // A move that ends with piece 1 has its end in numbers 3 to 5.
    const end = pieces.positions.subarray(pieceEnd * 6 - 3, pieceEnd * 6);
    const place = Array.from(end, (at) => Math.round(at * 1000) / 1000 || 0).join(' ');
    // The last piece alone decides, so a drilled hole stands in brackets: it ends with the rapid
    // way out.
    return pieces.areRapid[pieceEnd - 1] ? `(${place})` : place;
  });

const lengthOf = ({ pieces: { positions, areRapid } }: MillingPath) =>
  areRapid.reduce((sum, isRapid, piece) => {
    // The view runs on to the end of the array, but only its first six numbers are taken.
    const [x0 = 0, y0 = 0, z0 = 0, x1 = 0, y1 = 0, z1 = 0] = positions.subarray(piece * 6);
    return isRapid ? sum : sum + Math.hypot(x1 - x0, y1 - y0, z1 - z0);
  }, 0);

/**
 * Opening lines often give no end: while an absolute place is unknown, the way to it has no
 * length, so the first program has five lines but three ends. In the last one, R-8 from a height
 * of 10 begins the holes at 2, Z-4 ends them at -2, and three steps of 5 lead to 15 as a single
 * move.
 */
const programs: readonly (readonly [name: string, program: string, ends: string[]])[] = [
  [
    'lines that go on with the last motion, and words without blanks',
    'G0X0Y0S12000M3\nG0Z1\nG1Z-2F100\nX20.981\nY5',
    ['0 0 -2', '20.981 0 -2', '20.981 5 -2'],
  ],
  [
    'inches and relative moves',
    'G20G91\nG1X1F9\nY1\nG0Z1',
    ['25.4 0 0', '25.4 25.4 0', '(25.4 25.4 25.4)'],
  ],
  ['a moved zero', 'G0X0Y0Z0\nG1X10F9\nG92X0\nX5\nG92.1\nX0', ['10 0 0', '15 0 0', '0 0 0']],
  [
    'ways at the top of the machine above all others',
    'G0X0Y0Z5\nG1Z-1F9\nG53G0Z0\nG0X50\nG0Z5\nG1Z-1',
    ['0 0 -1', '(50 0 5)', '50 0 -1'],
  ],
  [
    'holes of a drilling cycle',
    'G0X0Y0Z10\nG99G81X5Z-4R2F9\nX9\nG80\nG0Z10',
    ['(5 0 2)', '(9 0 2)', '(9 0 10)'],
  ],
  [
    'relative holes in a row',
    'G0X0Y0Z10\nG91G81X5Z-4R-8L3F9\nG80\nG0X1',
    ['(15 0 10)', '(16 0 10)'],
  ],
];
test.for(programs)('a milling program is followed with %s', async ([, program, ends]) => {
  expect(endsOf(await read(program))).toEqual(ends);
});

test('a program tells its extent, its depth and the bits in order, also where only an arc reaches farther', async () => {
  const program = `%
(T9 is no bit of this program)
T1 M6
G0 X0 Y0
G0 Z5
G1 Z-1 F200
T2 M6
G0 Z5
G0 X70 Y30
G1 Z-3 F200
G2 X70 Y30 I-20 J0 F1200
G0 Z5
T1 M6
G1 X0
`;
  const path = await read(program);
  expect(path).toMatchObject({
    extents: { x: { min: 0, max: 70 }, y: { min: 0, max: 50 }, z: { min: -3, max: 5 } },
    lowestCut: -3,
    lineCount: 14,
  });
  // Going back to bit 1 counts as another entry.
  expect(path.bits.map(({ number }) => number)).toEqual([1, 2, 1]);
  expect(path.moves.map(({ line }) => line)).toEqual([6, 8, 9, 10, 11, 12, 14]);
  // Down from 5 to -1, down from 5 to -3, the full circle of radius 20, and back from X70 to X0.
  const cut = 6 + 8 + 2 * Math.PI * 20 + 70;
  expect(lengthOf(path) / cut).closeTo(1, 0.001);
});

test('half circles are drawn where their radius is short by rounding, and what else can’t be drawn is named', async () => {
  // The ends are 17.609 apart but twice the radius is 17.608, so the circle misses by a
  // thousandth. The plunge adds no length, as the height before it is unknown.
  const half = await read('G0X-7.296Y0\nG1Z-1F90\nG2X10.313R8.804');
  expect(lengthOf(half) / (Math.PI * 8.804)).closeTo(1, 0.01);
  expect(half.extents.y?.max).closeTo(8.8, 0.01);
  expect(half.unseen).toEqual([]);
  expect(lengthOf(await read('G0X0Y0\nG2I5F90')) / (10 * Math.PI)).closeTo(1, 0.01);
  // With G90.1 the centre is the zero itself, so the clockwise half circle from X10 passes through
  // Y-10.
  const placed = await read('G90.1\nG0X10Y0\nG2X-10Y0I0J0F90');
  expect(placed).toMatchObject({ unseen: [], extents: { y: { min: -10, max: 0 } } });

  const parts = async (program: string) =>
    (await read(program)).unseen.map(({ name, line, count }) => `${name} ${line} ${count}`);
  // Ends that are 10 apart need a radius of at least 5.
  expect(await parts('G0X0Y0\nG2X10R4F90')).toEqual(['the arc 2 1']);
  expect(await parts('O1001\nG0X1\nM98P2000\nG1X2A90F9\nX3A91\nG41D1')).toEqual([
    'M98 3 1',
    'the A axis 4 2',
    'G41 6 1',
  ]);
  expect(await parts('#1=5\nG1X[#1+2]F9\nWHILE[#1LT9]DO1\nO100 sub')).toEqual([
    'variables 1 3',
    'subprograms and loops 4 1',
  ]);
});

test('a program that places its zero in the machine is drawn from there', async () => {
  // The second G10 puts the zero 20 farther to the right, but the drawing goes on counting from
  // the first, so X0 ends at 20.
  const path = await read('G10L2P1X-200Z-50\nG0X0Y0Z5\nG1Z-1F90\nG10L2P1X-180\nG0Z5\nX0');
  expect(endsOf(path)).toEqual(['0 0 -1', '(0 0 5)', '(20 0 5)']);
});

test('a drilled hole is as deep as it is told', async () => {
  const path = await read('G0X0Y0Z10\nG98G83X5Z-4R2Q1F9\nX9\nG80');
  expect(path.lowestCut).toBe(-4);
  // Two holes, each cut from 2 down to -4 in one stroke: the Q of G83 adds no strokes.
  expect(lengthOf(path)).toBe(12);
  expect(endsOf(path).at(-1)).toBe('(9 0 10)');
});

// An E counts on a move, but not in a G92 or within a comment.
test.for([
  ['M104 S200\nG1 X1 E0.5', true],
  ['N10 g01 x1 y2 e.5', true],
  ['G92 E0\nG28', false],
  ['(G1 E5)\nG10 L2 P1 X0\n; G1 X1 E1\nG1 X5 F100 (END)', false],
] as const)('whether %j is for a printer', ([program, isForPrinter]) => {
  expect(feedsFilament(program)).toBe(isForPrinter);
});

test('a program with a million empty lines is read', () => {
  expect(feedsFilament(`${'\n'.repeat(1_000_000)}G1 X1 E1`)).toBe(true);
});
