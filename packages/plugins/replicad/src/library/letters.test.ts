import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { Drawing, type Shape3D } from 'replicad';
import { expect, test, vi } from 'vitest';
import { drawLetters } from './letters.ts';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);

type Corner = readonly [x: number, y: number];
const square = (x: number, y: number, size: number): Corner[] => [
  [x, y],
  [x + size, y],
  [x + size, y + size],
  [x, y + size],
];

/** A font of one letter, whose outlines have these corners. */
function createFont(outlines: readonly (readonly Corner[])[]) {
  const commands = outlines.flatMap((corners) => [
    ...corners.map(([x, y], index) => ({ type: index === 0 ? 'M' : 'L', x, y }) as const),
    { type: 'Z' } as const,
  ]);
  return {
    unitsPerEm: 1000,
    getPath: vi.fn((_text: string) => ({ commands })),
    charToGlyphIndex: (letter: string) => (letter === '?' ? 0 : 1),
  };
}

function measureText(font: ReturnType<typeof createFont>, text = 'a') {
  const drawing = new Drawing(drawLetters(library, font, text));
  const solid = (drawing.sketchOnPlane() as { extrude(height: number): Shape3D }).extrude(1);
  return { area: library.measureVolume(solid), outlines: drawing.toSVGPaths().flat().length };
}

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

test('accents stand on their letters, and Hebrew runs from the right', () => {
  const font = createFont([square(0, 0, 4)]);
  for (const text of ['Zoe\u0308', 'אבג (12)', 'Dan דן']) drawLetters(library, font, text);
  expect(font.getPath.mock.calls.map(([text]) => text)).toEqual(['Zo\u00eb', '(12) גבא', 'Dan דן']);
});

test('a letter that the font lacks is told once', () => {
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  drawLetters(library, createFont([square(0, 0, 4)]), 'a??');
  expect(warn.mock.calls).toEqual([[expect.stringContaining('no "?"')]]);
});
