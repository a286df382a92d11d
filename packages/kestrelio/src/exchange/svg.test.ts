/*
 * Checks SVG output on three levels: the path data of single edges, the size and styles of a whole
 * picture, and the refusal of what isn't flat. Expected y values have their sign changed, because
 * SVG counts y downwards.
 */
import { expect, test } from 'vitest';
import {
  Box,
  Circle,
  type Edge,
  Line,
  Mesh,
  Plane,
  Rectangle,
  Spline,
  ThreePointArc,
  Vertex,
  toFile,
  toSvg,
} from '../index.ts';
import { DrawingView } from '../drawings/view.ts';
import type { Writable } from './items.ts';
import { _lines, _path } from './svg.ts';

/** An arc around the origin, counterclockwise between two angles. */
function arc(from: number, to: number): Edge {
  const at = (degrees: number): [number, number] => {
    const angle = (degrees * Math.PI) / 180;
    return [2 * Math.cos(angle), 2 * Math.sin(angle)];
  };
  return ThreePointArc(at(from), at((from + to) / 2), at(to));
}

// The half circle and the one half a degree longer pin the flag for large arcs: at exactly 180
// degrees it is 0, at 180.5 it is 1. The arc from -10 to 10 must count as 20 degrees.
test.each<[string, Edge, string]>([
  ['a line', Line([1, 2], [3, -4]), 'M1 -2 L3 4'],
  ['a half circle', arc(0, 180), 'M2 0 A2 2 0 0 0 -2 0'],
  ['a bit more', arc(-0.5, 180), 'M1.999924 0.017453 A2 2 0 1 0 -2 0'],
  ['an arc through 0 degrees', arc(-10, 10), 'M1.969616 0.347296 A2 2 0 0 0 1.969616 -0.347296'],
  ['a circle', Circle(2).edges()[0]!, 'M2 0 A2 2 0 1 0 -2 0 A2 2 0 1 0 2 0'],
])('%s', (_, edge, path) => {
  expect(_path(edge)[0]).toBe(path);
});

test('the box of an arc is that of its circle, and splines are drawn point by point', () => {
  // Though the arc spans only 10 degrees, its points are the corners of the box around the full
  // circle of radius 2.
  expect(_path(arc(0, 10))[1].map((point) => point.map(Math.round))).toEqual([
    [-2, -2],
    [2, 2],
  ]);
  const [path, points] = _path(Spline([0, 0], [5, 5], [10, 0]));
  expect(path).toMatch(/^M0 0 L.* L10 0$/);
  expect(points.length).toBeGreaterThanOrEqual(32);
});

const view = new DrawingView(
  'front',
  Plane.XY.zDir,
  [Line([0, 0], [9, 0])],
  [Line([0, 1], [9, 1])],
);

test('a picture has its size in millimetres, and dashes for what is hidden', () => {
  expect(String(view)).toBe("DrawingView(name='front', 1 visible, 1 hidden)");
  const svg = toSvg([Rectangle(2, 2), view]);
  // The square reaches from -1 to 1 and the lines of the view to x = 9. With a margin of 1 on each
  // side that makes 12 by 4, starting at -2, -2.
  expect(svg).toContain('width="12mm" height="4mm" viewBox="-2 -2 12 4"');
  // Four sides of the square and one line of the view are visible.
  expect(svg.match(/class="\w+"/g)).toEqual([
    ...Array(5).fill('class="visible"'),
    'class="hidden"',
  ]);
  expect(svg).toMatch(/class="hidden"[^>]* stroke-dasharray="3 1.5" d="M0 -1 L9 -1"/);
  expect(toFile([Rectangle(2, 2), view], 'a.svg')).toBe(svg);
});

test('the page is as large as its lines, also where these are hardly bent', () => {
  // The arc rises by 0.001 over a length of 10, so its circle has a radius of thousands of
  // millimetres. The page must still be only 2.001 high, margins included.
  const bent = ThreePointArc([0, 0], [5, 0.001], [10, 0]);
  expect(toSvg(bent)).toMatch(/width="12mm" height="2.001mm" viewBox="-1 -1.001 /);
});

test('only what is flat can be drawn', () => {
  const part =
    'exportSvg draws 2D shapes, not a Part; draw drawingViews(part) or the edges of part.outline(plane)';
  for (const [shapes, message] of [
    [Box(1, 1, 1), part],
    [[view, [Box(1, 1, 1)]], part],
    [new Mesh([0, 0, 0, 1, 0, 0, 0, 1, 0], [0, 1, 2]), 'exportSvg cannot draw a Mesh'],
    [new Vertex([0, 0]), 'exportSvg cannot draw a Vertex'],
    ['text', 'exportSvg cannot draw a string'],
  ]) {
    expect(() => _lines(shapes)).toThrow(message as string);
  }
  expect(() => toSvg([] as Writable)).toThrow('nothing to draw');
});
