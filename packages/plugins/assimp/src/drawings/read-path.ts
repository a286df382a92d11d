import svgpath from 'svgpath';
import type { DxfEntity } from '../writing/dxf.ts';
import type { Point2 } from '../writing/outlines.ts';
import { arcBetween } from './arcs.ts';

/** Libraries end a full circle a little beside its start, or SVG would have nothing to draw. */
const CLOSING_GAP = 0.001;

/** The lines and curves of SVG path data. Arcs stay arcs, and outlines of straight lines stay in one piece. */
export function readPath(data: string): DxfEntity[] {
  const path = svgpath(data).abs().unshort();
  if (path.err) throw new Error(path.err);
  const pieces: DxfEntity[][] = [];
  let start: Point2 = [0, 0];
  path.iterate((segment, _index, x, y) => {
    const [command, ...numbers] = segment as [string, ...number[]];
    const from = turnUp(x, y);
    if (command === 'M') {
      start = turnUp(numbers[0]!, numbers[1]!);
      pieces.push([]);
    } else if (command.toUpperCase() === 'Z') {
      if (distance(from, start) > CLOSING_GAP) pieces.at(-1)?.push(lineBetween(from, start));
      pieces.push([]); // what follows without an "M" is a piece of its own
    } else {
      const entity = entityOf(command, numbers, from);
      if (entity) pieces.at(-1)?.push(entity);
    }
  });
  return pieces.flatMap(joinPiece);
}

/** Pictures have their y downwards. */
const turnUp = (x: number, y: number): Point2 => [x, 0 - y];

const distance = ([x, y]: Point2, [u, v]: Point2) => Math.hypot(u - x, v - y);

const lineBetween = (a: Point2, b: Point2): DxfEntity => ({ kind: 'LINE', data: { a, b } });

function entityOf(
  command: string,
  numbers: readonly number[],
  from: Point2,
): DxfEntity | undefined {
  const [x = 0, y = 0] = numbers.slice(-2);
  let to = turnUp(x, y);
  if (command === 'H') to = [x, from[1]];
  if (command === 'V') to = turnUp(from[0], x);
  if (distance(from, to) === 0 && 'AHLV'.includes(command)) return undefined;
  if (command === 'A') {
    const [rx, ry, turn, isLarge, isClockwise] = numbers as [
      number,
      number,
      number,
      number,
      number,
    ];
    if (rx === 0 || ry === 0) return lineBetween(from, to);
    return arcBetween(from, to, {
      radii: [Math.abs(rx), Math.abs(ry)],
      turn: (-turn * Math.PI) / 180,
      isLarge: isLarge === 1,
      isClockwise: isClockwise === 1,
    });
  }
  if (command !== 'C' && command !== 'Q') return lineBetween(from, to);
  const poles = [from];
  for (let at = 0; at < numbers.length; at += 2) poles.push(turnUp(numbers[at]!, numbers[at + 1]!));
  const degree = poles.length - 1;
  const knots = [...poles.map(() => 0), ...poles.map(() => 1)];
  return { kind: 'SPLINE', data: { degree, knots, poles, weights: null } };
}

/** Machines stop where an outline is interrupted, and drills look for whole circles. */
function joinPiece(piece: readonly DxfEntity[]): readonly DxfEntity[] {
  const lines = piece.flatMap((entity) => (entity.kind === 'LINE' ? entity.data : []));
  if (lines.length > 1 && lines.length === piece.length) {
    const points = [lines[0]!.a, ...lines.map(({ b }) => b)];
    const isClosed = distance(points[0]!, points.at(-1)!) < CLOSING_GAP; // kernels round both ends
    if (isClosed) points.pop();
    return [{ kind: 'LWPOLYLINE', data: { points, isClosed } }];
  }
  const arcs = piece.flatMap((entity) => (entity.kind === 'ARC' ? entity.data : []));
  const [first] = arcs;
  if (!first || arcs.length < piece.length) return piece;
  const { c, r } = first;
  const isOneCircle = arcs.every(
    (arc) => distance(arc.c, c) < 0.001 && Math.abs(arc.r - r) < 0.001,
  );
  const degrees = arcs.reduce((sum, { a0, a1 }) => sum + ((a1 - a0 + 360) % 360), 0);
  const isWhole = isOneCircle && Math.abs(degrees - 360) < 0.1;
  return isWhole ? [{ kind: 'CIRCLE', data: { c, r } }] : piece;
}
