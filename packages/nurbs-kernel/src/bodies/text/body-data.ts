import type { Curve } from '../../curves/data.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { movedCurve, movedSurface, movePoint, placementInverse } from '../../placements.ts';
import { noResult } from '../../runtime/failures.ts';
import type { Surface } from '../../surfaces/data.ts';
import { heldToSide } from '../../surfaces/far-side.ts';
import { distance, type Vector } from '../../vectors.ts';
import { uvBoxOf } from '../boxes.ts';
import type {
  CoEdge,
  BodyData,
  EdgeData,
  FaceData,
  LoopData,
  ShellData,
  VertexData,
} from '../data.ts';
import type { CurveShape } from './geometry.ts';
import {
  nowhere,
  placed,
  type Location,
  type ShapeNode,
  type ShapeText,
  type ShapeUse,
} from './shape-text.ts';

type Node<Kind extends ShapeNode['kind']> = Extract<ShapeNode, { readonly kind: Kind }>;

/** A shape as it is met on the way down from the body: where, and which way round. */
interface Place {
  readonly location: Location;
  readonly forward: boolean;
}

/**
 * Puts the pieces of a shape's text together, everything in the body's own frame. Items get their numbers as they are
 * first met on the way down, which is the order of `TopExp.MapShapes`.
 */
export function toBodyData(text: ShapeText): BodyData {
  const vertices: VertexData[] = [];
  const edges: EdgeData[] = [];
  const faces: FaceData[] = [];
  const shells: ShellData[] = [];
  const loose: { face: number; natural: boolean }[] = [];
  const numbers = new Map<string, number>();
  let solids = 0;

  const nodeOf = <Kind extends ShapeNode['kind'] = ShapeNode['kind']>(use: ShapeUse) =>
    text.nodes[use.node - 1] as Node<Kind>;
  const placeOf = (use: ShapeUse, within: Place): Place => ({
    location: placed(within.location, text.locations[use.location]!),
    forward: use.forward === within.forward,
  });

  /** Gives an item its number, and reads it when it is met for the first time. */
  const enter = (use: ShapeUse, { location }: Place, read: () => void, count: number): number => {
    const key = `${use.node} ${location.steps.join()}`;
    const known = numbers.get(key);
    if (known !== undefined) return known;
    numbers.set(key, count);
    read();
    return count;
  };

  const enterVertex = (use: ShapeUse, within: Place): number => {
    const place = placeOf(use, within);
    const read = () => {
      const { point, tolerance } = nodeOf<'Ve'>(use);
      vertices.push({ point: movePoint(place.location.matrix, point), tolerance });
    };
    return enter(use, place, read, vertices.length);
  };

  const enterEdge = (use: ShapeUse, within: Place): number => {
    const place = placeOf(use, within);
    const read = () => {
      const nativeIndex = edges.length;
      edges.push({ ...readEdge(use, place.location), nativeIndex });
    };
    return enter(use, place, read, edges.length);
  };

  const readEdge = (use: ShapeUse, location: Location): Omit<EdgeData, 'nativeIndex'> => {
    const node = nodeOf<'Ed'>(use);
    const ends = node.parts.map((part) => ({
      vertex: enterVertex(part, { location, forward: true }),
      isStart: part.forward,
      isBorder: part.isBorder,
    }));
    const endOf = (isStart: boolean) =>
      ends.find((end) => end.isBorder && end.isStart === isStart)?.vertex ?? -1;
    const { tolerance, curve } = node;
    return {
      curve:
        curve &&
        stretch(
          text.curves[curve.curve - 1]!,
          curve,
          placed(location, text.locations[curve.location]!),
        ),
      start: endOf(true),
      end: endOf(false),
      tolerance,
    };
  };

  const enterFace = (use: ShapeUse, within: Place): { face: number; natural: boolean } => {
    const place = placeOf(use, within);
    const read = () => {
      const index = faces.length;
      faces.push(undefined as never); // keeps the number while the loops are read
      faces[index] = readFace(use, place);
    };
    return { face: enter(use, place, read, faces.length), natural: place.forward };
  };

  const readFace = (use: ShapeUse, { location, forward }: Place): FaceData => {
    const node = nodeOf<'Fa'>(use);
    const where = placed(location, text.locations[node.location]!);
    const plain = text.surfaces[node.surface - 1]!;
    const surface = where === nowhere ? plain : movedSurface(plain, where.matrix);
    const readCoEdge = (edgeUse: ShapeUse, wire: Place): CoEdge => {
      const edge = enterEdge(edgeUse, wire);
      const { location: edgePlace, forward: isForward } = placeOf(edgeUse, wire);
      const known = nodeOf<'Ed'>(edgeUse).onSurfaces.filter(
        ({ surface: on }) => on === node.surface,
      );
      // A plane may have the edge at another place of its surface alone, as where copies of a box touch.
      const isClear = known.length === 1 && surface.kind !== 'plane';
      const own = isClear
        ? known[0]
        : known.find((entry) =>
            isSamePlace(placed(edgePlace, text.locations[entry.location]!), where),
          );
      const uv = own
        ? stretch(text.curves2d[(isForward ? own.curve : own.backward) - 1]!, own, nowhere)
        : curveOnPlane(edges[edge]!.curve, surface);
      return { edge, forward: isForward, uv };
    };
    const loops = node.parts.map((wireUse): LoopData => {
      const wire = placeOf(wireUse, { location, forward: true });
      const { parts } = nodeOf(wireUse);
      const uses = parts
        .map((part) => readCoEdge(part, wire)) // inner edges have their numbers too
        .filter((_, at) => parts[at]!.isBorder);
      return inOrder(wire.forward ? uses : uses.toReversed(), edges);
    });
    return {
      surface: heldToLoops(surface, loops),
      natural: forward,
      tolerance: node.tolerance,
      loops: outerFirst(loops.filter((loop) => loop.length > 0)),
    };
  };

  const visit = (use: ShapeUse, within: Place, solid: number): void => {
    const place = placeOf(use, within);
    const node = nodeOf(use);
    switch (node.kind) {
      case 'Fa':
        loose.push(enterFace(use, within));
        return;
      case 'Sh':
        shells.push({ solid, faces: node.parts.map((part) => enterFace(part, place)) });
        return;
      case 'Ed':
        enterEdge(use, within);
        return;
      case 'Ve':
        enterVertex(use, within);
        return;
      default: {
        const inner = node.kind === 'So' ? solids++ : solid;
        for (const part of node.parts) visit(part, place, inner);
      }
    }
  };
  visit(text.root, { location: nowhere, forward: true }, -1);
  if (loose.length > 0) shells.push({ solid: -1, faces: loose });
  return withPointsLast({ vertices, edges, faces, shells });
}

/** Keeps a surface that has tips to the side of them that the loops lie on. */
function heldToLoops(surface: Surface, loops: readonly LoopData[]): Surface {
  if (surface.kind !== 'cone' && surface.kind !== 'torus') return surface;
  if (loops.flat().length === 0) return surface;
  const [low, high] = uvBoxOf({ loops }).v;
  // Not the middle: a whole torus that cuts itself has the inner skin there, but isn't all of it.
  return heldToSide(surface, low + (high - low) / 4);
}

/** Moves edges without length behind the others. */
function withPointsLast(data: BodyData): BodyData {
  if (data.edges.every(({ curve }) => curve)) return data;
  const edges = [
    ...data.edges.filter(({ curve }) => curve),
    ...data.edges.filter(({ curve }) => !curve),
  ];
  const numbers = new Uint32Array(edges.length);
  for (const [index, { nativeIndex }] of edges.entries()) numbers[nativeIndex] = index;
  const renumber = (use: CoEdge): CoEdge => ({ ...use, edge: numbers[use.edge]! });
  const faces = data.faces.map((face) => ({
    ...face,
    loops: face.loops.map((loop) => loop.map(renumber)),
  }));
  return { ...data, edges, faces };
}

function stretch(
  shape: CurveShape,
  { range: [from, to] }: { readonly range: readonly [number, number] },
  { matrix }: Location,
): Curve {
  const curve = shape.between(from, to);
  return matrix === nowhere.matrix ? curve : movedCurve(curve, matrix);
}

function isSamePlace(a: Location, b: Location): boolean {
  return a === b || a.matrix.every((entry, at) => Math.abs(entry - b.matrix[at]!) <= 1e-9);
}

/** The edge in the u and v of a plane, where the text leaves that out. */
function curveOnPlane(curve: Curve | null, surface: Surface): Curve {
  if (!curve || surface.kind !== 'plane') throw noResult('an edge has no place on its face');
  return movedCurve(curve, placementInverse(surface.frame));
}

/** Wires hold their edges in any order. Each edge is followed by the one that starts where it ends. */
function inOrder(uses: readonly CoEdge[], edges: readonly EdgeData[]): LoopData {
  const startOf = ({ edge, forward }: CoEdge) => (forward ? edges[edge]!.start : edges[edge]!.end);
  const endOf = ({ edge, forward }: CoEdge) => (forward ? edges[edge]!.end : edges[edge]!.start);
  const left = [...uses];
  const loop = left.splice(0, 1);
  while (left.length > 0) {
    const last = loop.at(-1)!;
    const following = left.filter((use) => startOf(use) === endOf(last));
    // Several start there at a seam, and where a loop touches itself.
    const next =
      following.length > 1 ? nearest(following, endIn(last)) : (following[0] ?? left[0]!);
    loop.push(...left.splice(left.indexOf(next), 1));
  }
  return loop;
}

const startIn = ({ uv, forward }: CoEdge) => pointOn(uv, forward ? uv.from : uv.to);
const endIn = ({ uv, forward }: CoEdge) => pointOn(uv, forward ? uv.to : uv.from);

function nearest(uses: readonly CoEdge[], place: Vector): CoEdge {
  const distances = uses.map((use) => distance(startIn(use), place));
  return uses[distances.indexOf(Math.min(...distances))]!;
}

/** The outer loop runs counterclockwise around the face, and holes run clockwise. */
function outerFirst(loops: readonly LoopData[]): readonly LoopData[] {
  if (loops.length < 2) return loops;
  const areas = loops.map(roughAreaIn);
  const outer = loops[areas.indexOf(Math.max(...areas))]!;
  return [outer, ...loops.filter((loop) => loop !== outer)];
}

/** The area of a polygon through places on the loop in u and v; negative where it runs clockwise. */
function roughAreaIn(loop: LoopData): number {
  const steps = 8; // a circle that is one edge must not shrink to a point
  const places = loop.flatMap(({ uv, forward }) =>
    Array.from({ length: steps }, (_, step) => {
      const along = (forward ? step : steps - step) / steps;
      return pointOn(uv, uv.from + along * (uv.to - uv.from));
    }),
  );
  const twice = places.reduce((sum, [u, v], at) => {
    const [nextU, nextV] = places[(at + 1) % places.length]!;
    return sum + u * nextV - nextU * v;
  }, 0);
  return twice / 2;
}
