/*
 * Draws flat shapes and drawing views as an SVG document. `_lines` flattens the input into edges
 * marked visible or hidden, `_path` turns each into path data with points that bound it, and
 * `documentOf` joins the paths and sizes the page from those points. Geometry keeps its y upwards
 * until it is written: `textOf` changes the sign for paths, and `documentOf` does so for the page.
 */
import { formatSvgNumber } from '@zorlen/gltf';
import { DrawingView } from '../drawings/view.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import type { Point2 } from '../sketches/polygons.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Shape } from '../topology/shape.ts';
import { Wire } from '../topology/wire.ts';
import { _writeFile } from '../values/files.ts';
import { _turned } from '../values/angles.ts';
import { _typeName } from '../values/text.ts';
import { _vec } from '../values/vector.ts';
import { type DxfEntity, _entity } from './dxf/entities.ts';
import type { FileFormat } from './file-format.ts';
import { type Writable, _isList } from './items.ts';

declareOptions('toSvg', 1, []);
declareOptions('exportSvg', 2, []);

/** Flat shapes and views as an SVG picture, in millimetres. */
export function toSvg(shapes: Writable, options?: object | null): string {
  _opts('toSvg', options, arguments.length);
  return documentOf(_lines(shapes));
}

/** Writes flat shapes and views into an SVG file. */
export function exportSvg(shapes: Writable, path: string, options?: object | null): void {
  _opts('exportSvg', options, arguments.length);
  _writeFile(path, documentOf(_lines(shapes)), 'exportSvg');
}

export const svgFormat: FileFormat = {
  writes: {
    extensions: ['.svg'],
    toContents: (shapes, options) => toSvg(shapes, options),
    toPath: exportSvg,
  },
};

type Line = readonly [kind: 'visible' | 'hidden', edge: Edge];

/** What is drawn, in order. */
export function _lines(shapes: unknown): Line[] {
  const seen = (edges: Iterable<Edge>) => Array.from(edges, (edge): Line => ['visible', edge]);
  // This test stands before the general ones so that a part gets the message that tells what to
  // draw instead.
  if (shapes instanceof Part) {
    throw new TypeError(
      'exportSvg draws 2D shapes, not a Part; draw drawingViews(part) or the edges of part.outline(plane)',
    );
  }
  if (shapes instanceof DrawingView) {
    // Hidden edges come after the visible ones, and SVG paints later paths over earlier ones.
    return [...seen(shapes.visible), ...shapes.hidden.map((edge): Line => ['hidden', edge])];
  }
  const hasEdges = [Edge, Wire, Face].some((kind) => shapes instanceof kind);
  if (shapes instanceof Shape && (hasEdges || shapes._isBody())) return seen(shapes.edges());
  // Lists may be nested to any depth, and one item that can't be drawn refuses the whole call.
  if (_isList(shapes)) return Array.from(shapes).flatMap(_lines);
  throw new TypeError(`exportSvg cannot draw a ${_typeName(shapes)}`);
}

const MARGIN = 1; // millimetres
const STROKES = {
  visible: 'stroke-width="0.35"',
  hidden: 'stroke-width="0.18" stroke-dasharray="3 1.5"',
} as const;

function documentOf(lines: readonly Line[]): string {
  if (lines.length === 0) throw new RangeError('exportSvg: nothing to draw');
  // The box starts inside out, so that the first point sets all four sides. The `map` below widens
  // it as it goes, so the size can be read only afterwards.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  const paths = lines.map(([kind, edge]) => {
    const [path, points] = _path(edge);
    const { min, max } = edge.bbox();
    for (const point of points) {
      // The circle of an arc that is nearly straight reaches metres beyond it.
      const [x, y] = [clamp(point[0], min.x, max.x), clamp(point[1], min.y, max.y)];
      left = Math.min(left, x - MARGIN);
      right = Math.max(right, x + MARGIN);
      // With y turned round, the highest point of the drawing gives the top: y = 5 leads to a top
      // of -6 with the margin.
      top = Math.min(top, -y - MARGIN);
      bottom = Math.max(bottom, -y + MARGIN);
    }
    return `<path class="${kind}" ${STROKES[kind]} d="${path}"/>`;
  });
  const size = [right - left, bottom - top].map(formatSvgNumber);
  // The view box has the same numbers as the width and height in millimetres, so one unit of a
  // path is one millimetre and the strokes are in millimetres too.
  const viewBox = [left, top].map(formatSvgNumber).concat(size).join(' ');
  const head = `<svg xmlns="http://www.w3.org/2000/svg" width="${size[0]}mm" height="${size[1]}mm" viewBox="${viewBox}">`;
  return `${head}\n<g fill="none" stroke="black" stroke-linecap="round">\n${paths.join('\n')}\n</g>\n</svg>\n`;
}

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);

/** An edge of the XY plane as path data, and points whose box holds it. */
export function _path(edge: Edge): [path: string, points: readonly Point2[]] {
  // Edges are classified by the code that also serves DXF. The mapping keeps x and y and drops z.
  const entity = _entity(edge, (point) => [_vec(point).x, _vec(point).y], [0, 0, 1], 1);
  switch (entity.kind) {
    case 'LINE': {
      const { a, b } = entity.data;
      return [`M${textOf(a)} L${textOf(b)}`, [a, b]];
    }
    case 'CIRCLE': {
      const { c, r } = entity.data;
      const [a, b] = [c[0] + r, c[0] - r].map((x) => textOf([x, c[1]]));
      // An SVG arc that ends where it starts draws nothing, so a circle is made of two halves,
      // through the opposite point and back.
      const half = `A${formatSvgNumber(r)} ${formatSvgNumber(r)} 0 1 0`;
      return [`M${a} ${half} ${b} ${half} ${a}`, boxAround(c, r)];
    }
    case 'ARC': {
      const { c, r, a0, a1 } = entity.data;
      const [a, b] = [a0, a1].map((degrees) => {
        const angle = (degrees * Math.PI) / 180;
        return textOf([c[0] + r * Math.cos(angle), c[1] + r * Math.sin(angle)]);
      });
      // The turn is taken round the circle, since an arc may pass 0 degrees: from 350 to 10 it is
      // 20, not -340. Two arcs of one radius join the same ends in the same direction of turn only
      // if this flag picks the wrong one.
      const isLarge = _turned(a1 - a0, 360) > 180;
      const radius = formatSvgNumber(r);
      // The sweep flag 0 draws counterclockwise on the screen, which is how the arc runs from `a0`
      // to `a1` once y is turned round. The box is that of the full circle, and `documentOf` cuts
      // it down to the edge.
      return [`M${a} A${radius} ${radius} 0 ${Number(isLarge)} 0 ${b}`, boxAround(c, r)];
    }
    default: {
      const points = samplesOf(edge, entity);
      return [`M${points.map(textOf).join(' L')}`, points];
    }
  }
}

/** Pictures have their y downwards. */
const textOf = ([x, y]: Point2) => `${formatSvgNumber(x)} ${formatSvgNumber(-y)}`;

const boxAround = ([x, y]: Point2, r: number): readonly Point2[] => [
  [x - r, y - r],
  [x + r, y + r],
];

const MIN_SAMPLES = 32;

function samplesOf(
  edge: Edge,
  entity: Extract<DxfEntity, { kind: 'ELLIPSE' | 'SPLINE' }>,
): Point2[] {
  // A spline gets 16 points for each span between distinct knots: 0, 0, 0, 1, 2, 3, 3, 3 has four
  // distinct values and three spans, so 48 points. Repeated knots add no span.
  const wanted = entity.kind === 'ELLIPSE' ? 128 : 16 * (new Set(entity.data.knots).size - 1);
  // One step fewer than points, so that both ends of the range are sampled.
  const steps = Math.max(wanted, MIN_SAMPLES) - 1;
  const [from, to] = edge._range();
  const curve = edge._curve();
  const points = Array.from({ length: steps + 1 }, (_, at): Point2 => {
    const [x, y] = k.curve_evaluate(curve, from + ((to - from) * at) / steps);
    return [x, y];
  });
  // The samples follow the curve, so an edge that runs against its curve needs them turned round.
  return edge._rev ? points.toReversed() : points;
}
