/*
 * Puts strokes into an SVG as horizontal lines, converts it to DXF and reads back the colour
 * number of each LINE entity, so the table checks the choice of colours through the whole
 * conversion.
 */
import { expect, test } from 'vitest';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { transcodeDrawing } from '../drawings/transcode-drawing.ts';

/** The colours by number that a DXF file has for a drawing's lines; 0 for those without. */
function numbersOf(...strokes: readonly string[]): number[] {
  const paths = strokes.map((stroke, y) => `<path d="M 0 ${y} H 9" stroke="${stroke}"/>`);
  const bytes = new TextEncoder().encode(
    `<svg xmlns="http://www.w3.org/2000/svg">${paths.join('')}</svg>`,
  );
  const files = [createExportFile('svg', 'drawing.svg', bytes)];
  const result = transcodeDrawing({ from: 'svg', to: 'dxf', files });
  if (!result.success) throw new Error(result.issues[0]?.message);
  const lines = new TextDecoder()
    .decode(result.data[0]!.bytes)
    .split(/^LINE$/m)
    .slice(1);
  // Group code 62 holds the colour of an entity, and a LINE without it counts as 0. The m flag
  // lets ^ and $ match at line ends, so digits within a longer value aren't taken for the code.
  return lines.map((line) => Number(/^62\n(\d+)$/m.exec(line)?.[1] ?? 0));
}

test.for<[name: string, strokes: string[], numbers: number[]]>([
  ['one colour tells nothing apart', ['red', '#f00'], [0, 0]],
  ['red is cut and blue is engraved', ['red', 'blue', 'red'], [1, 5, 1]],
  ['colours that look alike have numbers of their own', ['blue', 'navy', '#0000fe'], [5, 174, 170]],
  ['black is what lines have without a colour', ['currentColor', 'black', 'lime'], [0, 0, 3]],
  ['white is drawn grey', ['white', 'black'], [8, 0]],
])('%s', ([, strokes, numbers]) => {
  expect(numbersOf(...strokes)).toEqual(numbers);
});
