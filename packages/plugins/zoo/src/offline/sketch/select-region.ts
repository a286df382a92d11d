import { badRequest } from '../errors.ts';
import type { Edge, Face, OpenCascadeInstance, Vertex } from '../native-types.ts';
import { ShapeMap } from '../shape-map.ts';
import { exploredShapes } from '../subshapes.ts';
import { edgeEnds } from '../topology/walks.ts';
import type { RegionArrangement } from './regions.ts';
import { isReversed } from './segments.ts';

export interface RegionBoundary {
  /** The boundary follows this segment from its start to where it meets the second one. */
  readonly segment: string;
  readonly intersectionSegment: string;
  /** Which of their meetings it is; -1 is the last one. */
  readonly intersectionIndex: number;
  /** Whether the boundary turns clockwise there. */
  readonly isClockwise: boolean;
}

/** The face whose boundary begins with a segment and goes on with another. */
export function selectRegion(
  oc: OpenCascadeInstance,
  { faces, pieces }: RegionArrangement,
  { segment, intersectionSegment, intersectionIndex, isClockwise }: RegionBoundary,
): Face {
  // Construction lines are never drawn. A region that names one is found by the other segment.
  const first = pieces.get(segment) ?? pieces.get(intersectionSegment);
  const second = pieces.get(intersectionSegment) ?? first;
  if (!first || !second) throw badRequest("The region's segments are not part of the sketch");
  const piece =
    first === second
      ? first.at(-1)!
      : pieceBefore(oc, first, intersectionVertices(oc, first, second), intersectionIndex);

  const uses = faces.flatMap((face) =>
    exploredShapes(oc, face, 'TopAbs_EDGE')
      .filter((edge) => edge.IsSame(piece))
      .map((edge) => ({ face, isAlong: edge.Orientation() === piece.Orientation() })),
  );
  // A face lies to the left of its edges. A boundary that turns to the left has its face there too.
  const found = uses.find(({ isAlong }) => isAlong !== isClockwise) ?? uses[0];
  if (!found) throw badRequest('The segments enclose no region');
  return found.face;
}

/** Where the pieces of two segments meet, in the order of the first segment's curve. */
export function intersectionVertices(
  oc: OpenCascadeInstance,
  firstPieces: readonly Edge[],
  secondPieces: readonly Edge[],
): Vertex[] {
  const reached = new ShapeMap<Vertex, true>(oc);
  for (const piece of secondPieces) {
    for (const vertex of exploredShapes(oc, piece, 'TopAbs_VERTEX')) {
      reached.getOrInsertComputed(vertex, () => true);
    }
  }
  const parameters = new ShapeMap<Vertex, number>(oc);
  const found: { readonly vertex: Vertex; readonly parameter: number }[] = [];
  for (const piece of firstPieces) {
    for (const vertex of exploredShapes(oc, piece, 'TopAbs_VERTEX')) {
      if (!reached.has(vertex) || parameters.has(vertex)) continue;
      const parameter = parameters.getOrInsertComputed(vertex, () =>
        oc.BRep_Tool.Parameter(vertex, piece),
      );
      found.push({ vertex, parameter });
    }
  }
  return found.toSorted((a, b) => a.parameter - b.parameter).map(({ vertex }) => vertex);
}

/** The piece on which the first segment arrives at a meeting, or the one on which it leaves from its own start. */
function pieceBefore(
  oc: OpenCascadeInstance,
  pieces: readonly Edge[],
  vertices: readonly Vertex[],
  index: number,
): Edge {
  const inOrder = isReversed(pieces[0]!) ? vertices.toReversed() : vertices;
  const vertex = inOrder.at(index);
  if (!vertex) throw badRequest("The region's segments don't meet there");
  return (
    pieces.find((piece) => edgeEnds(oc, piece).end.IsSame(vertex)) ??
    pieces.find((piece) => edgeEnds(oc, piece).start.IsSame(vertex))!
  );
}
