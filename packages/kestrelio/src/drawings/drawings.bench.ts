// Aims: a DXF drawing of 10 MB with 130,000 lines and arcs is read in 2 s, and three views of a plate with 200 holes
// take 1.5 s.
import { fastestOf } from '@zorlen/core/testing';
import { Box, Cylinder, GridLocations, drawingViews, fromDxfWires, scope } from '../index.ts';

/** A rounded square of 7 mm, with the codes that other programs write too. */
function square(column: number, row: number): string {
  const entity = (
    kind: string,
    layer: string,
    ...tags: (readonly [code: number, value: number])[]
  ) =>
    `0\n${kind}\n5\n2AF\n330\n1F\n100\nAcDbEntity\n8\n${layer}\n100\nAcDb${kind}\n` +
    tags.map(([code, value]) => `${code}\n${value}\n`).join('');
  const [x, y] = [10 * column, 10 * row];
  const sides = [
    [1, 0, 6, 0],
    [7, 1, 7, 6],
    [6, 7, 1, 7],
    [0, 6, 0, 1],
  ] as const;
  const corners = [
    [6, 1, 270],
    [6, 6, 0],
    [1, 6, 90],
    [1, 1, 180],
  ] as const;
  return [
    ...sides.map(([x1, y1, x2, y2]) =>
      entity('LINE', 'CUT', [10, x + x1], [20, y + y1], [11, x + x2], [21, y + y2]),
    ),
    ...corners.map(([cx, cy, from]) =>
      entity('ARC', 'CUT', [10, x + cx], [20, y + cy], [40, 1], [50, from], [51, from + 90]),
    ),
  ].join('');
}

const drawing = Array.from({ length: 16_250 }, (_, at) => square(at % 130, Math.floor(at / 130)));
const bytes = new TextEncoder().encode(drawing.join(''));
const plate = Box(210, 110, 10).cut(GridLocations(10, 10, 20, 10).mul(Cylinder(3, 20)));

const read = () => scope(() => void fromDxfWires(bytes));
const draw = () => scope(() => void drawingViews(plate));
const [reading, drawn] = await fastestOf(read, draw);
console.log(
  `${8 * drawing.length} lines and arcs of ${(bytes.length / 1e6).toFixed(0)} MB read: ${reading!.toFixed(0)} ms`,
);
console.log(`three views of a plate with 200 holes: ${drawn!.toFixed(0)} ms`);
