/*
 * Reads whole IGES files through the public fromIges and fromFile and checks the parts and shells
 * that come out by volume, area, place and warnings. Some files are fixtures from disk, others are
 * written in the test from a list of entities. In such lists an entity's DE number is twice its
 * position from 0, plus 1, and all pointers are written for that order. Tests that expect
 * warnings, or none, collect them before they read.
 */
import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { Part, Shell, type ShapeList, fromFile, fromIges, setWarningHandler } from '../../index.ts';
import { igesText, type WrittenEntity } from './fixtures/iges-text.ts';

// A box of 10 × 8 × 6 with a hole of radius 2, as OpenCascade writes it.
const read = (name: string) =>
  readFileSync(new URL(`fixtures/${name}.igs`, import.meta.url), 'latin1');
const volume = 480 - 24 * Math.PI;

/**
 * Must be called inside a running test, since onTestFinished puts console.warn back when that test
 * ends. The list it returns fills up later, so it is compared after the file is read.
 */
function collectWarnings(): string[] {
  const warnings: string[] = [];
  setWarningHandler((warning) => warnings.push(warning));
  onTestFinished(() => setWarningHandler(console.warn));
  return warnings;
}

for (const [name, what] of [
  ['drilled-solid', 'a solid'],
  ['drilled-faces', 'loose faces that close around a volume'],
] as const) {
  test(`${what} become a part with round faces, in inches too`, () => {
    const warnings = collectWarnings();
    const text = read(name);
    const part = fromFile(text, 'a.IGS') as Part;
    expect(part).toBeInstanceOf(Part);
    expect(part.volume).toBeCloseTo(volume, 5);
    // Six sides and the wall of the hole.
    expect(part.faces()).toHaveLength(7);
    expect(part.isValid()).toBe(true);
    // Both texts have six characters, so no column of the file shifts. The numbers stay and only
    // the unit changes, which multiplies the volume by 25.4³.
    const inches = fromIges(text.replace('2,2HMM', '1,2HIN')) as Part;
    expect(inches.volume / volume).toBeCloseTo(25.4 ** 3, 2);
    expect(warnings).toEqual([]);
  });
}

// Loose faces as OpenCascade writes them, with closed curves for borders.
for (const [name, wanted] of [
  ['elliptic-bar', 1200 * Math.PI],
  ['elliptic-ring', 720 * Math.PI ** 2], // its border consists of seams alone, which don't follow each other
  ['notched-ring', 1696.1216005], // the seams lead to the notch and back, which is not the face
  ['hollow-ball', (28000 * Math.PI) / 3],
] as const) {
  test(`round faces close around a volume: ${name}`, () => {
    const warnings = collectWarnings();
    const part = fromIges(read(name)) as Part;
    expect(part).toBeInstanceOf(Part);
    // Compared as a ratio, so the tolerance is relative to the size of each body.
    expect(part.volume / wanted).toBeCloseTo(1, 6);
    expect(warnings).toEqual([]);
  });
}

type Corner = readonly [x: number, y: number, z: number];

/** The planes of a box from the origin with a boundary of lines around each: six entities a side. */
function boxFaces([a, b, c]: Corner, transform = 0, first = 1): WrittenEntity[] {
  const sides: readonly (readonly Corner[])[] = [
    [
      [0, 0, 0],
      [a, 0, 0],
      [a, b, 0],
      [0, b, 0],
    ], // seen from inside: which way faces look is for the reader
    [
      [0, 0, c],
      [a, 0, c],
      [a, b, c],
      [0, b, c],
    ],
    [
      [0, 0, 0],
      [a, 0, 0],
      [a, 0, c],
      [0, 0, c],
    ],
    [
      [0, b, 0],
      [a, b, 0],
      [a, b, c],
      [0, b, c],
    ],
    [
      [0, 0, 0],
      [0, b, 0],
      [0, b, c],
      [0, 0, c],
    ],
    [
      [a, 0, 0],
      [a, b, 0],
      [a, b, c],
      [a, 0, c],
    ],
  ];
  return sides.flatMap((corners, side) => {
    // Six entities take 12 DE numbers: with first = 1, the second side starts at 13, its plane is
    // 15, its boundary 17, the composite curve 19 and the path 21.
    const de = first + 2 * 6 * side;
    const axis = [2, 2, 1, 1, 0, 0][side]!;
    const normal = [0, 1, 2].map((at) => (at === axis ? 1 : 0));
    // The first corner is repeated to close the path, which makes the five points that the entity
    // announces.
    const path = [...corners, corners[0]!].flat();
    // Only the face carries the transform; the plane and the boundary that it points to must
    // follow it. The plane's last number is its place along the axis, taken from any corner, as
    // all four share it.
    return [
      { type: 144, params: `${de + 2},1,0,${de + 4}`, transform },
      { type: 108, params: `${normal.join()},${corners[0]![axis]}` },
      { type: 142, params: `0,${de + 2},0,${de + 6},2` },
      { type: 102, params: `1,${de + 8}` },
      { type: 106, form: 12, params: `2,5,${path.join()}` },
      { type: 116, params: '0.,0.,0.' },
    ];
  });
}

/**
 * They take DE 1 and 3, so the faces after them start at 5. The first moves by 5 along x; the
 * second also doubles the size and mirrors x.
 */
const placements: WrittenEntity[] = [
  { type: 124, params: '1,0,0,5,0,1,0,0,0,0,1,0' },
  { type: 124, params: '-2,0,0,5,0,2,0,0,0,0,2,0' },
];

test('faces close whichever way their boundaries run, also where they are moved, mirrored and scaled', () => {
  const moved = fromIges(igesText([...placements, ...boxFaces([1, 2, 3], 1, 5)])) as Part;
  expect(moved.volume).toBeCloseTo(6, 9);
  expect(moved.bbox().min.toArray()).toEqual([5, 0, 0]);
  const mirrored = fromIges(igesText([...placements, ...boxFaces([1, 2, 3], 3, 5)])) as Part;
  // 1 · 2 · 3 · 2³ = 48. The mirrored box reaches from 5 down to 5 − 2 · 1 = 3.
  expect(mirrored.volume).toBeCloseTo(48, 9);
  expect(mirrored.bbox().min.toArray().map(Math.round)).toEqual([3, 0, 0]);
});

test('faces that leave a gap are read as a shell, which is told', () => {
  const warnings = collectWarnings();
  // Without the last side, which measures 2 × 3, the area is 22 − 6 = 16.
  const open = fromIges(igesText(boxFaces([1, 2, 3]).slice(0, -6))) as Shell;
  expect(open.area).toBeCloseTo(16, 9);
  expect(warnings).toEqual(['import IGES: 5 faces do not close up: they are read as a Shell']);
});

test('a subfigure stands wherever the file places it, and hidden ones nowhere', () => {
  const warnings = collectWarnings();
  // Four entities stand before the faces, so the faces start at DE 9 and the definition is DE 7.
  const faces = boxFaces([1, 1, 1], 0, 9);
  const members = faces.flatMap(({ type }, at) => (type === 144 ? [9 + 2 * at] : []));
  // An instance names the definition, its place and its scale: the second stands at x = 20 with 2³
  // = 8 times the volume. In the status of the third, the first two digits 01 mean hidden. The
  // faces themselves must not turn up again at the origin, so two parts are all there is.
  const shapes = fromIges(
    igesText([
      { type: 408, params: '7,10.,0.,0.,1.' },
      { type: 408, params: '7,20.,0.,0.,2.' },
      { type: 408, params: '7,30.,0.,0.,1.', status: '01000000' },
      { type: 308, params: `0,4Hcube,6,${members.join()}` },
      ...faces,
    ]),
  ) as ShapeList<Part>;
  expect(shapes.map((part) => Math.round(part.volume))).toEqual([1, 8]);
  expect(shapes.map((part) => Math.round(part.bbox().min.x))).toEqual([10, 20]);
  expect(warnings).toEqual(['import IGES: left out DE 5: the file hides it']);
});

/** A flat square of 4 × 4 as a spline surface from 0 to 1 along u and v, of which the file uses a part. */
const spline = (range: string): WrittenEntity => ({
  type: 128,
  params: `1,1,1,1,0,0,1,0,0,0,0,1,1,0,0,1,1,1,1,1,1,0,0,0,4,0,0,0,4,0,4,4,0,${range}`,
});

test('a boundary may be told in u and v alone, and a whole surface has none', () => {
  // A square from 0.25 to 0.75 in u and v, which is 2 × 2 on the surface.
  const hole = { type: 106, form: 11, params: '1,5,0,.25,.25,.75,.25,.75,.75,.25,.75,.25,.25' };
  // The 0 after the surface says that the outer border is that of the surface itself, and one hole
  // follows. The boundary at DE 5 has a curve in u and v but 0 for the one in space. What is left
  // is 16 − 4 = 12.
  const trimmed = fromIges(
    igesText([
      { type: 144, params: '3,0,1,0,5' },
      spline('0,1,0,1'),
      { type: 142, params: '0,3,7,0,1' },
      hole,
    ]),
  ) as Shell;
  expect(trimmed).toBeInstanceOf(Shell);
  expect(trimmed.area).toBeCloseTo(12, 6);
  // No face refers to the surface here, and its range ends at u = 0.5, so 2 × 4 of the square
  // remains.
  const part = fromIges(igesText([spline('0,.5,0,1')])) as Shell;
  expect(part.area).toBeCloseTo(8, 9);
  expect(part.bbox().max.toArray().map(Math.round)).toEqual([2, 4, 0]);
});

test('a bounded surface looks to the side from which its boundary runs counterclockwise', () => {
  // The border is a half circle over the x axis and the line that closes it. With sense 1 both run
  // as written, counterclockwise seen from +z. With sense 2 both are reversed and the border runs
  // clockwise, so the face looks to −z.
  const normalOf = (sense: number) => {
    const sheet = fromIges(
      igesText([
        { type: 143, params: '0,3,1,5' },
        { type: 108, params: '0,0,1,0' },
        { type: 141, params: `0,1,3,2,7,${sense},0,9,${sense},0` },
        { type: sense === 1 ? 100 : 110, params: sense === 1 ? '0,0,0,1,0,-1,0' : '-1,0,0,1,0,0' },
        { type: sense === 1 ? 110 : 100, params: sense === 1 ? '-1,0,0,1,0,0' : '0,0,0,1,0,-1,0' },
      ]),
    ) as Shell;
    expect(sheet.area).toBeCloseTo(Math.PI / 2, 6);
    return Math.round(sheet.faces()[0]!.normalAt().z);
  };
  expect([normalOf(1), normalOf(2)]).toEqual([1, -1]);
});

for (const [way, height, turn] of [
  ['like its border', 4, '0,0,1,0,1,0,0,0,0,1,0,0'],
  ['against its border', -4, '0,0,-1,0,1,0,0,0,0,-1,0,0'],
] as const) {
  // Both borders are circles of radius 3 at distance 4 from the centre, as 3² + 4² = 5². The outer
  // one is turned over to z = 4; the hole lies at x = 4 in both cases and only its direction
  // differs. The area is 100π less two caps of 10π.
  test(`the hole of a ball may run ${way}`, () => {
    const ball = fromIges(
      igesText([
        { type: 144, params: '3,1,1,5,7' },
        { type: 196, params: '9,5' },
        { type: 142, params: '0,3,0,11,2' },
        { type: 142, params: '0,3,0,13,2' },
        { type: 116, params: '0.,0.,0.' },
        { type: 100, params: '-4,0,0,3,0,3,0', transform: 15 },
        { type: 100, params: `${height},0,0,3,0,3,0`, transform: 17 },
        { type: 124, params: '1,0,0,0,0,-1,0,0,0,0,-1,0' },
        { type: 124, params: turn },
      ]),
    ) as Shell;
    expect(ball.area).toBeCloseTo(80 * Math.PI, 6); // a ball of radius 5 without two caps of height 1
  });
}

// The border climbs from (5, 0, 0) to the pole (0, 0, 5), comes down the same meridian and then
// goes round the equator in two halves. The second arc is off by 1e-9, so its ends meet the others
// only within a tolerance. The face is the upper half of the ball, 2π · 5² = 50π.
test('a border may begin with a seam, whose two pieces meet at both ends', () => {
  const warnings = collectWarnings();
  const half = fromIges(
    igesText([
      { type: 144, params: '3,1,0,5' },
      { type: 196, params: '17,5' },
      { type: 142, params: '0,3,0,7,2' },
      { type: 102, params: '4,9,11,13,15' },
      { type: 100, params: '0,0,0,5,0,0,5', transform: 19 },
      { type: 100, params: '0,0,0,5.000000001,0,0,5', transform: 21 },
      { type: 100, params: '0,0,0,5,0,-5,0' },
      { type: 100, params: '0,0,0,-5,0,5,0' },
      { type: 116, params: '0,0,0' },
      { type: 124, params: '1,0,0,0,0,0,-1,0,0,1,0,0' },
      { type: 124, params: '0,1,0,-0.000000001,0,0,1,0,1,0,0,0' }, // rounded
    ]),
  ) as Shell;
  expect(half.area).toBeCloseTo(50 * Math.PI, 5);
  expect(warnings).toEqual([]);
});

test('borders that do not close or enclose nothing are told', () => {
  const warnings = collectWarnings();
  // Four entities take 8 DE numbers, so the second face starts at 9.
  const bordered = (path: string, de: number): WrittenEntity[] => [
    { type: 144, params: `${de + 2},1,0,${de + 4}` },
    { type: 108, params: '0,0,1,0' },
    { type: 142, params: `0,${de + 2},0,${de + 6},2` },
    { type: 106, form: 12, params: path },
  ];
  // The first path stops at its fourth corner, and closing it leaves a triangle of 4 · 4 / 2 = 8.
  // The points of the second all lie on the x axis.
  const sheet = fromIges(
    igesText([
      ...bordered('2,4,0,0,0,4,0,0,4,4,0,0,4,0', 1),
      ...bordered('2,4,0,0,0,4,0,0,9,0,0,0,0,0', 9),
    ]),
  ) as Shell;
  expect(sheet.area).toBeCloseTo(8, 9); // the last side ends where the first starts
  expect(warnings).toEqual([
    'import IGES: left out DE 9: its border encloses no area',
    'import IGES: DE 1: its border does not close, so the face may be wrong',
  ]);
});

test('faces that cannot be read are left out, each reason once', () => {
  const warnings = collectWarnings();
  // Both faces share one boundary, which has a curve in the parameters of the plane and 0 for the
  // one in space. They fail for the same reason, so one warning names DE 1 and 3 together.
  const bad: WrittenEntity[] = [
    { type: 144, params: '5,1,0,7' },
    { type: 144, params: '5,1,0,7' },
    { type: 108, params: '0,0,1,0' },
    { type: 142, params: '0,5,9,0,1' },
    { type: 110, params: '0,0,0,1,0,0' },
  ];
  const reason =
    'DE 1, 3: a boundary given in the parameters of a plane only (no model-space curve)';
  const part = fromIges(igesText([...bad, ...boxFaces([1, 1, 1], 0, 11)])) as Part;
  expect(part.volume).toBeCloseTo(1, 9);
  expect(warnings).toEqual([`import IGES: left out ${reason}`]);
  // With nothing else to read, the same reason becomes an error instead of a warning.
  expect(() => fromIges(igesText(bad))).toThrow(
    `the IGES file holds no solids or faces that can be read: ${reason}`,
  );
});
