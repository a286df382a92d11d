/*
 * Checks `Text` through what a caller sees of it: bounding boxes, faces, areas, warnings and
 * errors. Places are worked out by hand from a small font with simple letters, while other tests
 * use the default font or one that has shapes for other scripts. One test goes below `Text` and
 * compares the lines that `_layout` gives. The tests that replace the warning handler put
 * `console.warn` back when they finish.
 */
import { readFileSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  Align,
  Box,
  CenterArc,
  DEFAULT_FONT,
  Line,
  loadFont,
  ModelingError,
  Plane,
  type Sketch,
  setWarningHandler,
  Text,
  type TextOptions,
  Wire,
} from '../index.ts';
import { _layout } from './text.ts';

/** Capitals of 700 units: H and O move together by 50, and O and H by 60, of which the O moves 20. */
const drawn = loadFont(readFileSync(new URL('fixtures/drawn.otf', import.meta.url)));
/**
 * At size 7 a capital of 700 units is 7 mm high, so that 100 units make 1 mm. Options given later
 * win over the font set here.
 */
const write = (text: string, options?: TextOptions) => Text(text, 7, { font: drawn, ...options });

/** Expects a sketch between these places: left, bottom, right and top. */
function expectBox(sketch: Sketch, box: readonly number[]) {
  const { min, max } = sketch.bbox();
  expect([min.x, min.y, max.x, max.y]).toEqual(box.map((place) => expect.closeTo(place, 6)));
}

test('writes letters as faces with their holes', () => {
  const sketch = write('HOI', { align: null });
  expect(sketch.plane).toEqual(Plane.XY);
  expect(sketch.faces().map((face) => face.wires().length)).toEqual([1, 2, 1]);
  expectBox(sketch, [0.5, 0, 16.5, 7]);
  expect(Text('B', 7).faces()[0]!.wires()).toHaveLength(3);
});

test.for<[string, string, TextOptions, number[]]>([
  ['in its middle', 'H', {}, [-3, -3.5, 3, 3.5]],
  ['at its end', 'H', { align: [Align.MAX, Align.MIN] }, [-6.5, 0, -0.5, 7]],
  ['along one axis', 'H', { align: [Align.MIN, null] }, [0.5, 0, 6.5, 7]],
  ['in the middle of the other', 'H', { align: [Align.MIN] }, [0.5, -3.5, 6.5, 3.5]],
  ['below', 'H\r\nI', { align: [Align.MIN, Align.MAX], lineSpacing: 2 }, [0.5, -21, 6.5, 0]],
  ['on the last line', 'H\nI', { align: Align.MIN, lineSpacing: 2 }, [0.5, 0, 6.5, 21]],
  ['with a space', ' I', { align: null }, [3.5, 0, 4.5, 7]],
  ['with more between letters', 'II', { align: null, letterSpacing: 2 }, [1, 0, 7, 7]],
  ['with kerning', 'HO', { align: null }, [0.5, 0, 14, 7]],
  ['without kerning', 'HO', { align: null, kerning: false }, [0.5, 0, 14.5, 7]],
  ['with kerning that moves letters', 'OH', { align: null }, [0.3, 0, 13.9, 7]],
])('aligns and spaces text %s', ([, text, options, box]) => {
  expectBox(write(text, options), box);
});

test('writes other scripts by their rules', () => {
  // Has the shapes of Latin letters for those of other scripts, and for each form of two Arabic ones.
  const file = '../../../../libs/core/src/fonts/fixtures/forms.ttf';
  const font = loadFont(readFileSync(new URL(file, import.meta.url)));
  for (const [text, seen] of [
    ['דנ (12)', '(12) KJ'],
    ['AB דנ', 'AB KJ'],
    ['منم 12', '12 DGB'],
  ] as const) {
    // Equal lines mean the same glyphs in the same places, so the right-to-left text must come out
    // in the order in which it is seen.
    expect(_layout(font, text, 1, 3, true)).toEqual(_layout(font, seen, 1, 3, true));
  }
  // The second letter begins at 400 + 100, and has a mark that reaches from 750 to 850.
  const options = { font, letterSpacing: 100, align: null };
  // A size equal to the font's capital height makes the scale 1, and millimetres are then font
  // units.
  expectBox(Text('กก่', font.capHeight, options), [50, 0, 850, 850]);
  const path = Line([0, 0, 0], [0, 900, 0]);
  // The path runs up the y axis, which turns a point (x, y) into (-y, x): the box from 50 to 850
  // across now stands upright, left of the path.
  expectBox(Text('กก่', font.capHeight, { ...options, path }), [-850, 50, 0, 850]);
});

test('writes accents, Greek, Ukrainian and Hebrew without a font of the project', () => {
  const warn = vi.fn<(message: string) => void>();
  setWarningHandler(warn);
  // Runs after a failed assertion too, so the mock does not stay behind for other tests.
  onTestFinished(() => setWarningHandler(console.warn));
  for (const text of ['Çocuk İğne ş', 'Παιδικά βιβλία', 'Дитячі книги', '\u200fכתב']) Text(text);
  expect(warn).not.toHaveBeenCalled();
  // Both spellings become the same string under NFC, which is why the widths can be compared
  // exactly.
  expect(Text('Zoe\u0308').bbox().size.x).toBe(Text('Zo\u00eb').bbox().size.x);
});

test('writes along a path', () => {
  // Two edges of 60 and 40 mm count as one path of 100 mm, so the middle of the text is at 50.
  const alongX = new Wire([Line([0, 0, 0], [60, 0, 0]), Line([60, 0, 0], [100, 0, 0])]);
  expectBox(write('H', { path: alongX }), [50 - 3, -3.5, 50 + 3, 3.5]);
  expectBox(write('H', { path: alongX, align: Align.MIN }), [0.5, 0, 6.5, 7]);
  // From right to left, the tops point down.
  const back = Line([100, 0, 0], [0, 0, 0]);
  expectBox(write('H', { path: back, align: Align.MIN }), [93.5, -7, 99.5, 0]);
  expectBox(write('I', { path: Line([0, 0, 0], [3, 0, 0]), align: null }), [1, 0, 2, 7]);
  // A letter at the top of a circle, clockwise, stands upright.
  const top = CenterArc([0, 0, 0], 20, 120, -60);
  // The arc goes from 120 to 60 degrees, so its middle is the point (0, 20), where it runs along
  // +x.
  expectBox(write('I', { path: top, align: [Align.CENTER, Align.MIN] }), [-0.5, 20, 0.5, 27]);
});

test('joins letters that overlap, and none that stand apart', () => {
  expect(write('III', { letterSpacing: -2.5 }).area).toBeCloseTo(7 * (1 + 0.5 + 0.5), 9);
  expect(write('III', { letterSpacing: -2.5 }).faces()).toHaveLength(1);
  expect(write('III').faces()).toHaveLength(3);
  const inside = write('OI', { letterSpacing: -5.5, kerning: false }); // the I stands in the ring
  expect(inside.area).toBeGreaterThan(write('O').area);
});

test('engraves a name to the depth that it is cut', () => {
  const name = Text('Qiv', 8);
  const plate = Box(40, 20, 5);
  // The plate reaches up to z = 2.5 and the letters from 2 to 3, so only 0.5 mm of their depth
  // cuts into it.
  const engraved = plate.cut(name.on(new Plane([0, 0, 2])).extrude(1));
  expect(engraved.volume).toBeCloseTo(4000 - 0.5 * name.area, 4);
  expect(engraved.check()).toEqual([]);
});

test('warns of characters that the font lacks', () => {
  const warn = vi.fn<(message: string) => void>();
  setWarningHandler(warn);
  onTestFinished(() => setWarningHandler(console.warn));
  // The tab and the no-break space are white space and are not reported, the variation selector is
  // taken out, and the repeated letter is named once.
  write('H\tЖ\u00a0Ж\ufe0f');
  const advice = "put a font that has them into the project, and pass { font: 'file.ttf' }";
  expect(warn.mock.calls).toEqual([[`Text: Drawn lacks 'Ж'; ${advice}`]]);
});

test('refuses what it cannot write, and says why', () => {
  // Missing characters warn before the error is thrown, as with '日本', and that warning is of no
  // interest here.
  setWarningHandler(() => undefined);
  onTestFinished(() => setWarningHandler(console.warn));
  // The path is 10 mm long, too short for HH, which takes 2 × 7 = 14 mm.
  const path = Line([0, 0, 0], [10, 0, 0]);
  for (const [write, type, message] of [
    [() => Text(7 as never), TypeError, 'Text: the text must be a string, not a number'],
    [() => Text('H', NaN), RangeError, 'Text: the size must be positive'],
    [
      () => Text(' \n'),
      ModelingError,
      'Text: nothing to draw (the text has no visible characters)',
    ],
    [
      () => Text('日本'),
      ModelingError,
      'Text: nothing to draw (Open Sans Regular has none of these characters; put a font that has them',
    ],
    [
      () => Text('H', 7, { align: [] }),
      RangeError,
      'Text: align takes one value or one per axis (x, y)',
    ],
    [() => Text('H', 7, { align: 'left' as never }), TypeError, 'not "left"'],
    [
      () => Text('H\nH', 7, { path }),
      RangeError,
      'Text: a text along a path has one line; leave out the line breaks',
    ],
    [
      () => Text('H', 7, { path: Box(1, 1, 1) as never }),
      TypeError,
      'Text: path must be an Edge or a Wire, not Part',
    ],
    [
      () => Text('H', 7, { path: path.translate([0, 0, 1]) }),
      RangeError,
      'the path must lie in the XY plane',
    ],
    [
      () => Text('HH', 7, { font: drawn, path }),
      RangeError,
      'Text: the text is 14 mm long but the path only 10 mm; use a smaller size or a longer path',
    ],
    [() => Text('H', 7, { font: 'no such.ttf' }), Error, "no font file 'no such.ttf'"],
  ] as const) {
    expect(write).toThrow(type);
    // A string needs to be only a part of the message, so the table may shorten long ones.
    expect(write).toThrow(message);
  }
  expect(loadFont(DEFAULT_FONT).name).toBe('Open Sans Regular');
});
