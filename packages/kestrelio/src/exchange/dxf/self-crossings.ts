import { kernelCall } from '../../kernel/calls.ts';
import { ext } from '../../kernel/module.ts';
import { overlappingBoxes } from '../../sketches/polygons.ts';
import '../../topology/edge-edits.ts';
import type { Edge } from '../../topology/edge.ts';
import '../../topology/meetings.ts';
import { NodeGrid } from '../../topology/node-grid.ts';
import { Wire, _loopArea } from '../../topology/wire.ts';

/**
 * A closed outline in loops that don't run across themselves. An odd number of them surrounds what the outline runs
 * around an odd number of times.
 */
export function _withoutCrossings(outline: readonly Edge[], tolerance: number): Edge[][] {
  const pieces = cutWhereTheyMeet(outline);
  if (pieces.length === outline.length) return [[...outline]];
  const size = Wire._raw(outline).bbox().diagonal;
  return loopsOf(pieces, tolerance).filter(
    (loop) => Math.abs(_loopArea(Wire._raw(loop))) > tolerance * size,
  );
}

function cutWhereTheyMeet(outline: readonly Edge[]): Edge[] {
  const cuts = outline.map((edge) => crossingsOn(edge));
  const boxes = outline.map((edge) => edge.bbox());
  const pairs = overlappingBoxes(
    boxes.map(({ min }) => min.toArray()),
    boxes.map(({ max }) => max.toArray()),
  );
  for (const [a, b] of pairs) {
    for (const [one, other] of [
      [a, b],
      [b, a],
    ] as const) {
      const hits = outline[one]!._hits(outline[other]!, null, 'fromDxf');
      cuts[one]!.push(...hits.map(([fraction]) => fraction));
    }
  }
  return outline.flatMap((edge, at) => {
    const inner = cuts[at]!.filter((fraction) => fraction > END && fraction < 1 - END);
    const places = [0, ...inner.toSorted((a, b) => a - b), 1];
    return places.slice(1).flatMap((to, piece) => {
      const from = places[piece]!;
      return to - from > END ? edge.trim(from, to) : [];
    });
  });
}

const END = 1e-7; // of an edge: what lies nearer to its end is there

/** Both places of each crossing of an edge with itself, as fractions of its length. */
function crossingsOn(edge: Edge): number[] {
  if (['line', 'circle', 'ellipse'].includes(edge.geomType)) return [];
  const found = kernelCall('fromDxf', () =>
    ext.self_intersections(edge._curve(), ...edge._range(), 1e-7),
  );
  return found.flatMap(({ t }) => t.map((parameter) => edge._fraction(parameter)));
}

/** Takes a loop out each time that the pieces come back to where they have been. */
function loopsOf(pieces: readonly Edge[], tolerance: number): Edge[][] {
  const grid = new NodeGrid(tolerance);
  const loops: Edge[][] = [];
  const open: { readonly piece: Edge; readonly node: number }[] = [];
  const places = new Map<number, number>();
  for (const piece of pieces) {
    const node = grid.nodeAt(piece.start.toArray());
    places.set(node, open.length);
    open.push({ piece, node });
    const start = places.get(grid.nodeAt(piece.end.toArray()));
    if (start === undefined) continue;
    const loop = open.splice(start);
    for (const { node: left } of loop) places.delete(left);
    loops.push(loop.map((one) => one.piece));
  }
  return loops;
}
