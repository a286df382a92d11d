/*
 * Tests the readers of glyph outlines on tables and charstrings that are built by hand, number by
 * number, so that expected points can be worked out on paper. Small builders turn lists of numbers
 * into bytes: one lays out glyphs with their offsets, another encodes charstring steps. The
 * outlines read from them are compared as segments, or only as segment starts or ends where that
 * is enough. Broken input is checked by the text of its error.
 */
import { expect, test } from 'vitest';
import { _cffDict, _cffIndex, _fdSelect, _STANDARD_ENCODING } from './cff.ts';
import { _Type2 } from './charstring.ts';
import { FontError } from './font-error.ts';
import { TableView } from './table-view.ts';
import { _Writer } from './table-writer.ts';
import { _quadraticContour, truetypeOutlines } from './truetype.ts';

const view = (...bytes: number[]) => new TableView(Uint8Array.from(bytes));

test('adds the points that TrueType contours leave out', () => {
  const corners = [
    [0, 0],
    [2, 0],
    [2, 2],
    [0, 2],
  ] as const;
  // With no point on the curve, the contour starts halfway between the last and the first: [0, 2]
  // and [0, 0] give [0, 1].
  expect(_quadraticContour(corners, [false, false, false, false])).toEqual([
    [
      [0, 1],
      [0, 0],
      [1, 0],
    ],
    [
      [1, 0],
      [2, 0],
      [2, 1],
    ],
    [
      [2, 1],
      [2, 2],
      [1, 2],
    ],
    [
      [1, 2],
      [0, 2],
      [0, 1],
    ],
  ]);
  // Two points on the curve give a line out and a line back; a single point gives no segment.
  expect(_quadraticContour(corners.slice(0, 2), [true, true])).toEqual([
    [
      [0, 0],
      [2, 0],
    ],
    [
      [2, 0],
      [0, 0],
    ],
  ]);
  expect(_quadraticContour(corners.slice(0, 1), [true])).toEqual([]);
});

/** A glyf table of one square, and glyphs that are made of others. */
function composites(...glyphs: (readonly number[])[]) {
  const glyf = new _Writer();
  const loca = new _Writer();
  for (const numbers of [square, ...glyphs]) {
    // Each offset is noted before its glyph is written, and one more after the loop, since a glyph
    // ends where the next one begins. The square comes first, so the glyphs passed in are numbered
    // from 1.
    loca.u32(glyf.length);
    for (const number of numbers) glyf.u16(number);
  }
  loca.u32(glyf.length);
  return truetypeOutlines(new TableView(glyf.done()), new TableView(loca.done()), true);
}
const box = [0, 0, 10, 10];
// One contour of four points, whose flags are one that is repeated more often than there are points.
const square = [1, ...box, 3, 0, 0x0909, 0, 10, 0, 0xfff6, 0, 0, 10, 0];

test('places the parts of composite glyphs, and refuses those made of themselves', () => {
  const corners = (glyph: number, outlines: ReturnType<typeof composites>) =>
    outlines(glyph).map((contour) => contour.map(([start]) => start));
  const outlines = composites(
    // flags (numbers of 16 bits, offsets, one scale, more), glyph, x, y, scale; then by points
    [0xffff, ...box, 0x002b, 0, 100, 50, 0x2000, 0x0001, 0, 2, 0],
    [0xffff, ...box, 0x0003, 2, 0, 0],
    Array.from({ length: 20 }, () => [0x0023, 2, 0, 0]).flat(),
  );
  expect(corners(0, outlines)).toEqual([
    [
      [0, 0],
      [10, 0],
      [10, 10],
      [0, 10],
    ],
  ]);
  // The first part is halved and moved by (100, 50), which takes (10, 10) to (105, 55). The second
  // is placed by points: its point 0 must land on point 2 of what is there already, so it moves by
  // (105, 55) at full size.
  expect(corners(1, outlines)).toEqual([
    [
      [100, 50],
      [105, 50],
      [105, 55],
      [100, 55],
    ],
    [
      [105, 55],
      [115, 55],
      [115, 65],
      [105, 65],
    ],
  ]);
  expect(() => outlines(2)).toThrow(/glyph 2 is made of itself/);
  expect(outlines(9)).toEqual([]);
});

/** A charstring: numbers as they are, and operators as texts. */
function program(...steps: (number | `op${number}`)[]): Uint8Array {
  return Uint8Array.from(
    steps.flatMap((step) => {
      // Negative numbers work because storing into bytes wraps: -107 >> 8 is -1, kept as 255, and
      // -107 & 255 is 149.
      if (typeof step === 'number') return [28, step >> 8, step & 255];
      const operator = Number(step.slice(2));
      return operator >= 1200 ? [12, operator - 1200] : [operator];
    }),
  );
}
const [rmoveto, rlineto, hlineto, endchar] = ['op21', 'op5', 'op6', 'op14'] as const;
const run = (code: Uint8Array, subroutines: Uint8Array[] = []) =>
  new _Type2([], subroutines).run(code);
/**
 * The closing line back to the start is a segment too, hence the final [0, 0] in the expected
 * ends.
 */
const ends = (...steps: Parameters<typeof program>) =>
  run(program(0, 0, rmoveto, ...steps, endchar))[0]!.map((segment) => segment.at(-1));

test('draws charstrings', () => {
  // The width, stems with the bytes of their mask, lines along the axes, and the way back to the start.
  const code = [500, 10, 20, 'op18', 30, 40, 'op19'] as const;
  // The mask byte has to be joined in raw, as `program` would encode it as a number. The odd count
  // before op18 makes 500 the width; 30 and 40 are a second stem, so the mask takes one byte.
  const masked = Uint8Array.from([
    ...program(...code),
    0xc0,
    ...program(5, 5, rmoveto, 10, 20, -10, hlineto, endchar),
  ]);
  expect(run(masked)).toEqual([
    [
      [
        [5, 5],
        [15, 5],
      ],
      [
        [15, 5],
        [15, 25],
      ],
      [
        [15, 25],
        [5, 25],
      ],
      [
        [5, 25],
        [5, 5],
      ],
    ],
  ]);
  expect(ends(1, 2, 3, 4, 5, 6, 7, 8, 'op24')).toEqual([
    [9, 12],
    [16, 20],
    [0, 0],
  ]); // rcurveline
  expect(ends(7, 8, 1, 2, 3, 4, 5, 6, 'op25')).toEqual([
    [7, 8],
    [16, 20],
    [0, 0],
  ]); // rlinecurve
  expect(ends(9, 1, 2, 3, 4, 'op26')).toEqual([
    [11, 8],
    [0, 0],
  ]); // vvcurveto
  expect(ends(9, 1, 2, 3, 4, 'op27')).toEqual([
    [7, 12],
    [0, 0],
  ]); // hhcurveto
  expect(ends(1, 2, 3, 4, 1, 2, 3, 4, 9, 'op31')).toEqual([
    [3, 7],
    [9, 20],
    [0, 0],
  ]); // hvcurveto
  expect(ends(1, 2, 3, 4, 5, 'op30')).toEqual([
    [6, 9],
    [0, 0],
  ]); // vhcurveto
  expect(ends(1, 2, 9, 3, 4, 5, 6, 'op1234').slice(0, 2)).toEqual([
    [6, 9],
    [21, 0],
  ]); // hflex
  // The steps add up to 17 across and 5 up. Across is larger, so the last number goes there, 17 +
  // 7 = 24, and y returns to 0.
  expect(ends(9, 1, 2, 1, 2, 1, 2, 1, 2, 1, 7, 'op1237').at(1)).toEqual([24, 0]); // flex1
  // 6 / 2 = 3, times 3 is 9, negated -9: the x of the line.
  expect(ends(6, 2, 'op1212', 3, 'op1224', 'op1214', 4, rlineto)).toEqual([
    [-9, 4],
    [0, 0],
  ]);
});

test('refuses charstrings that are wrong or never end', () => {
  for (const [steps, message] of [
    [[4, 'op1226'], 'charstring operator 12 26 is not supported'],
    [[4, 'op1235'], 'charstring operator 12 35 has too few arguments'],
    [[4, 'op8'], 'a charstring curve has too few arguments'],
    [[1, 0, 'op1212'], 'float division by zero'],
    [['op1210'], 'a charstring takes a value that is not there'],
    [[5, 'op10'], 'a charstring calls a subroutine that is not there'],
  ] as const) {
    expect(() => ends(...steps)).toThrow(message);
  }
  // Each of ten subroutines calls the next one a hundred times.
  const nested = Array.from({ length: 10 }, (_, at) =>
    program(...Array.from({ length: 100 }, () => [at + 1 - 107, 'op10'] as const).flat()),
  );
  // Subroutine numbers are stored less 107, so at + 1 - 107 calls number at + 1. Nesting stays
  // within the depth limit here, and only a bound on the total work can stop it; below, -106 makes
  // subroutine 1 call itself.
  expect(() => run(nested[0]!, [...nested, program()])).toThrow('a charstring that does not end');
  expect(() => run(nested[0]!, [nested[0]!, program(-106, 'op10')])).toThrow('10 levels deep');
});

test('reads the parts of a CFF table', () => {
  expect(_cffIndex(view(0, 0, 9), 0, false)).toEqual([[], 2]);
  expect(_cffIndex(view(0, 0, 0, 0), 0, true)).toEqual([[], 4]);
  // Offsets count from the byte before the data: 1, 2 and 4 bound items of one and two bytes, and
  // the list ends at 9.
  expect(_cffIndex(view(0, 2, 1, 1, 2, 4, 7, 8, 9), 0, false)).toEqual([
    [Uint8Array.of(7), Uint8Array.of(8, 9)],
    9,
  ]);
  // Items without offsets would cost nothing to claim.
  expect(() => _cffIndex(view(255, 255, 255, 255, 0), 0, true)).toThrow('a list in its CFF table');
  const dict = _cffDict(
    Uint8Array.of(0x8b, 0xf7, 0, 0xfb, 0, 0x1e, 0xe2, 0xa2, 0x5f, 5, 29, 255, 255, 255, 254, 12, 7),
  );
  expect([...dict]).toEqual([
    [5, [0, 108, -108, -2.25]],
    [1207, [-2]],
  ]);
  // 10 and 20 vary over two regions
  const varying = Uint8Array.of(149, 159, 140, 140, 140, 140, 141, 23, 6);
  // Two defaults, two deltas for each, then the count 2: blending keeps just the defaults.
  expect([..._cffDict(varying, [2])]).toEqual([[6, [10, 20]]]);
  expect(() => _cffDict(Uint8Array.of(141, 23), [2])).toThrow('a blend without its operands');

  expect([..._fdSelect(view(0, 3, 1, 2), 0, 3)]).toEqual([3, 1, 2]);
  expect([..._fdSelect(view(3, 0, 1, 0, 0, 1, 0, 4), 0, 4)]).toEqual([1, 1, 1, 1]);
  // The only range starts at glyph 1, so glyph 0 stays 0, and its end at 9 is cut to the three
  // glyphs asked for.
  expect([..._fdSelect(view(4, 0, 0, 0, 1, 0, 0, 0, 1, 0, 7, 0, 0, 0, 9), 0, 3)]).toEqual([
    0, 7, 7,
  ]);
  expect(() => _fdSelect(view(9), 0, 1)).toThrow(new FontError('unknown FDSelect format 9'));
  expect([65, 251, 127].map((code) => _STANDARD_ENCODING.get(code))).toEqual([34, 149, undefined]);
});
