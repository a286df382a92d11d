/*
 * Checks how texts become outlines: how overlaps and holes are filled, which characters reach the
 * font, in which order scripts run, and what is told of missing letters. Handmade fonts with
 * square letters give areas that can be worked out by hand, while the cases about the order of
 * scripts load a font from a file.
 */
import { readFileSync } from 'node:fs';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { Drawing, type Shape3D } from 'replicad';
import { expect, test, vi } from 'vitest';
import { drawLetters } from './letters.ts';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);

type Corner = readonly [x: number, y: number];
/**
 * Names the corners in one direction of turning. Cases use toReversed() for the other direction,
 * which makes a hole of a square that lies in another.
 */
const square = (x: number, y: number, size: number): Corner[] => [
  [x, y],
  [x + size, y],
  [x + size, y + size],
  [x, y + size],
];

/** A font of one letter, whose outlines have these corners. */
function createFont(outlines: readonly (readonly Corner[])[]) {
  // A square becomes M, L, L, L and Z. Its fourth side has no command of its own, as Z closes the
  // outline.
  const commands = outlines.flatMap((corners) => [
    ...corners.map(([x, y], index) => ({ type: index === 0 ? 'M' : 'L', x, y }) as const),
    { type: 'Z' } as const,
  ]);
  return {
    file: new Uint8Array(),
    unitsPerEm: 1000,
    getPath: vi.fn((_text: string) => ({ commands })),
    glyphs: { get: () => ({ getPath: () => ({ commands }) }) },
    // Index 0 is what drawLetters takes for a letter that the font lacks.
    charToGlyphIndex: (letter: string) => (letter === '?' ? 0 : 1),
  };
}

/**
 * The height is 1, so the volume of the solid is the area of the letter.
 */
function measureText(font: ReturnType<typeof createFont>, text = 'a') {
  const drawing = new Drawing(drawLetters(library, font, text));
  const solid = (drawing.sketchOnPlane() as { extrude(height: number): Shape3D }).extrude(1);
  return { area: library.measureVolume(solid), outlines: drawing.toSVGPaths().flat().length };
}

// The numbers are the filled area and the count of outlines. Two squares of 16 that share 2 × 2
// fill 28, and two holes of 4 in a square of 81 leave 73. The outline that crosses itself covers
// 36 + 8 + 4 = 48, with its overlap counted once. The island gives 81 - 49 + 4 = 36.
test.for<[string, Corner[][], number, number]>([
  ['a single point', [square(0, 0, 4), [[9, 9]]], 16, 1],
  ['a stroke over another', [square(0, 0, 4), square(2, 2, 4)], 28, 1],
  [
    'holes before their outline',
    [square(1, 1, 2).toReversed(), square(5, 5, 2).toReversed(), square(0, 0, 9)],
    73,
    3,
  ],
  [
    'an outline that crosses itself',
    [
      [
        [0, 0],
        [8, 0],
        [8, 4],
        [4, 4],
        [4, -2],
        [6, -2],
        [6, 6],
        [0, 6],
      ],
    ],
    48,
    1,
  ],
  ['an island in a hole', [square(0, 0, 9), square(1, 1, 7).toReversed(), square(3, 3, 2)], 36, 3],
])('letters are filled as their font has them: %s', ([, outlines, area, count]) => {
  const measured = measureText(createFont(outlines));
  expect(measured.area).toBeCloseTo(area, 6);
  expect(measured.outlines).toBe(count);
});

test('accents stand on their letters, and a heart from a phone has no box beside it', () => {
  const font = createFont([square(0, 0, 4)]);
  drawLetters(library, font, 'Zoe\u0308 ❤\ufe0f');
  expect(font.getPath.mock.calls.map(([text]) => text)).toEqual(['Zo\u00eb ❤']);
});

// The second text names the Latin letters with the same shapes, from left to right. A line that
// begins in Hebrew runs from the right, so its number ends up on the left; one that begins with AB
// keeps AB in front.
test.for<[text: string, seen: string]>([
  ['דנ (12)', '(12) KJ'],
  ['AB דנ', 'AB KJ'],
  ['منم 12 نم؟', '?DF 12 DGB'],
  ['AB 12 من', 'AB 12 HB'],
  ['AB कि', 'AB KJ'],
])('%s reads as it was typed', async ([text, seen]) => {
  // Has the shapes of Latin letters for those of other scripts, and for each form of two Arabic ones.
  const file = '../../../../../libs/core/src/fonts/fixtures/forms.ttf';
  const font = await library.loadFont(readFileSync(new URL(file, import.meta.url)) as never);
  const written = (line: string) =>
    new Drawing(drawLetters(library, font, line, { fontSize: 1000 })).serialize();
  expect(written(text)).toBe(written(seen));
});

test('what a font lacks is told once, with the way out, and marks without looks are no letters', () => {
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  const font = {
    ...createFont([square(0, 0, 4)]),
    // Gives 1 for "a" and 0 for anything else, also for the direction mark, which would be named
    // as missing if it weren't taken out first.
    charToGlyphIndex: (one: string) => +(one === 'a'),
  };
  drawLetters(library, font, 'a??\u200f');
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/no "\?"\. Put one that has them into the project, import it/)],
  ]);
});
