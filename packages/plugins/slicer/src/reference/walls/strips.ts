import Delaunator from 'delaunator';
import { distance, type Point } from '../region.ts';
import { cellAt, middleOfCell, NEIGHBOURS } from './cells.ts';
import { pointOf, type Samples } from './samples.ts';

/** A part of a region between two sides that face each other, such as a wall, from one end to the other. */
export interface Strip {
  /** One more than there are pieces between them. */
  readonly crossings: readonly Crossing[];
  readonly pieces: readonly StripPiece[];
  /** The last crossing is the first one, as around a box. */
  readonly isClosed: boolean;
  /** Where the strip meets others, at its beginning and at its end. */
  readonly crossroads: readonly [Point | undefined, Point | undefined];
}

/** A way across the strip, between two samples. */
export interface Crossing {
  readonly left: number;
  readonly right: number;
}

export interface StripPiece {
  /** The sample at which the piece's part of the contour begins; none where another strip ended. */
  readonly side: number | undefined;
  /** Micrometres */
  readonly thickness: number;
}

/**
 * Finds the strips of a region by triangles between samples of its contours. Each triangle of a strip stands on one
 * side and has its tip on the other: its height is the strip's thickness, and the strip's middle leads through the
 * middles of the edges between the triangles. Strips that are much thicker than asked for are missing.
 */
export function findStrips(samples: Samples, thickness: number): Strip[] {
  const web = createWeb(samples, thickness);
  const strips: Strip[] = [];
  const isTaken = new Uint8Array(web.kinds.length);
  for (let triangle = 0; triangle < isTaken.length; triangle += 1) {
    if (web.kinds[triangle] !== IN_STRIP || isTaken[triangle]) continue;
    const way = edgesOf(triangle).find((edge) => !isSide(web, edge))!;
    const { end } = walk(web, way); // to where the strip begins
    const { strip, triangles } = walk(web, end);
    for (const passed of triangles) isTaken[passed] = 1;
    strips.push(strip);
  }
  return strips;
}

const OUTSIDE = 0; // or in a corner
const IN_STRIP = 1;
const CROSSROADS = 2;

/** Triangles between samples. Their edges run clockwise, and each three in a row belong to one triangle. */
interface Web {
  readonly samples: Samples;
  /** The sample at which each edge begins, or a higher number for a point between them. */
  readonly starts: Uint32Array;
  /** The same edge as the neighbouring triangle has it, or -1. */
  readonly twins: Int32Array;
  readonly kinds: Uint8Array;
}

function createWeb(samples: Samples, thickness: number): Web {
  const coords = Float64Array.from([...samples.coords, ...pointsBetween(samples, thickness)]);
  const { triangles: starts, halfedges: twins } = new Delaunator(coords);
  const kinds = new Uint8Array(starts.length / 3);
  const web = { samples: { ...samples, coords }, starts, twins, kinds };
  for (let triangle = 0; triangle < kinds.length; triangle += 1) {
    kinds[triangle] = kindOf(web, triangle, LONGEST_EDGE * thickness);
  }
  for (let triangle = 0; triangle < kinds.length; triangle += 1) closeDeadEnd(web, triangle);
  return web;
}

/** In thicknesses of a strip. Larger triangles would lead the line of a fin into the body on which it stands. */
const LONGEST_EDGE = 3;
/** In thicknesses, too: nearer points could stand between the sides of a strip. */
const CELL_SIZE = 8;

/**
 * Points in the empty cells beside the samples. Without them, thousands of triangles reach from one side of a tray to
 * the other, and finding them takes 4 to 30 times as long.
 */
function pointsBetween({ coords }: Samples, thickness: number): number[] {
  const size = CELL_SIZE * thickness;
  const taken = new Set<number>();
  for (let at = 0; at < coords.length; at += 2) {
    taken.add(cellAt(coords[at]!, coords[at + 1]!, size));
  }
  const near = new Set([...taken].flatMap((cell) => NEIGHBOURS.map((way) => cell + way)));
  return [...near.difference(taken)].flatMap((cell) => middleOfCell(cell, size));
}

function kindOf(web: Web, triangle: number, longest: number): number {
  const edges = edgesOf(triangle);
  if (!edges.every((edge) => lengthOf(web, edge) < longest && isInside(web, edge))) return OUTSIDE;
  const sides = edges.filter((edge) => isSide(web, edge));
  if (sides.length !== 1) return sides.length === 0 ? CROSSROADS : OUTSIDE;
  const side = nextEdge(sides[0]!);
  const tip = nextEdge(side);
  return isFacing(web.samples, web.starts[side]!, web.starts[tip]!) ? IN_STRIP : OUTSIDE;
}

function lengthOf({ samples, starts }: Web, edge: number): number {
  return distance(pointOf(samples, starts[edge]!), pointOf(samples, starts[nextEdge(edge)]!));
}

/** Where a single strip ends, there are no crossroads. */
function closeDeadEnd(web: Web, triangle: number): void {
  if (web.kinds[triangle] !== CROSSROADS) return;
  const ways = waysFrom(web, triangle);
  if (ways.length > 1) return;
  web.kinds[triangle] = OUTSIDE;
  for (const way of ways) closeDeadEnd(web, triangleOf(web.twins[way]!));
}

/** The edges by which a strip can go on. */
function waysFrom(web: Web, triangle: number): number[] {
  return edgesOf(triangle).filter((edge) => {
    const twin = web.twins[edge]!;
    return twin >= 0 && web.kinds[triangleOf(twin)] !== OUTSIDE && !isSide(web, edge);
  });
}

/** Whether the triangle lies inside the region, as seen from the sample at which its edge begins. */
function isInside({ samples: { coords, next, previous }, starts }: Web, edge: number): boolean {
  const corner = starts[edge]!;
  const [one, other] = [starts[nextEdge(edge)]!, starts[nextEdge(nextEdge(edge))]!];
  const x = coords[corner * 2]!;
  const y = coords[corner * 2 + 1]!;
  const onX = coords[next[corner]! * 2]! - x;
  const onY = coords[next[corner]! * 2 + 1]! - y;
  const backX = coords[previous[corner]! * 2]! - x;
  const backY = coords[previous[corner]! * 2 + 1]! - y;
  const inX = (coords[one * 2]! + coords[other * 2]!) / 2 - x;
  const inY = (coords[one * 2 + 1]! + coords[other * 2 + 1]!) / 2 - y;
  const isLeftOfNext = onX * inY - onY * inX > 0;
  const isRightOfPrevious = inX * backY - inY * backX > 0;
  const isConvex = onX * backY - onY * backX > 0;
  return isConvex ? isLeftOfNext && isRightOfPrevious : isLeftOfNext || isRightOfPrevious;
}

/** Whether the edge lies on a contour, which has the region at its left. */
function isSide({ samples, starts }: Web, edge: number): boolean {
  return samples.next[starts[nextEdge(edge)]!] === starts[edge];
}

/** Sides at a larger angle than 40° are those of a corner. */
const LEAST_FACING = Math.cos((40 * Math.PI) / 180);

/** Whether the contour at a tip runs back along the side that begins at a sample. */
export function isFacing(samples: Samples, side: number, tip: number): boolean {
  const { next, previous } = samples;
  const back = directionOf(samples, next[side]!, side);
  const before = directionOf(samples, previous[tip]!, tip);
  const after = directionOf(samples, tip, next[tip]!);
  // Around an inner corner, the strip turns: the corner faces whatever lies between its two sides.
  if (turn(before, after) < 0 && turn(before, back) < 0 && turn(back, after) < 0) return true;
  return [before, after].some(({ x, y }) => x * back.x + y * back.y > LEAST_FACING);
}

function directionOf(samples: Samples, from: number, to: number): Point {
  const [one, other] = [pointOf(samples, from), pointOf(samples, to)];
  const length = distance(one, other) || 1;
  return { x: (other.x - one.x) / length, y: (other.y - one.y) / length };
}

/** Above zero to the left, below it to the right. */
function turn(from: Point, to: Point): number {
  return from.x * to.y - from.y * to.x;
}

/** Enters a triangle by one of its edges, and goes on as far as the strip does. */
function walk(web: Web, entry: number): { strip: Strip; triangles: number[]; end: number } {
  const { starts, twins } = web;
  const triangles: number[] = [];
  const pieces: StripPiece[] = [];
  const crossings: Crossing[] = [{ left: starts[nextEdge(entry)]!, right: starts[entry]! }];
  let end = entry;
  let next: number | undefined = entry;
  while (next !== undefined) {
    const edge: number = next;
    const triangle = triangleOf(edge);
    const isInStrip = web.kinds[triangle] === IN_STRIP;
    const ways = isInStrip
      ? edgesOf(triangle).filter((way) => !isSide(web, way))
      : waysFrom(web, triangle);
    end = ways.find((way) => way !== edge)!;
    triangles.push(triangle);
    crossings.push({ left: starts[end]!, right: starts[nextEdge(end)]! });
    pieces.push(isInStrip ? pieceOf(web, triangle) : openPiece(web, crossings.slice(-2)));
    next = onwardFrom(web, end);
    if (next === entry) break;
  }
  const crossroads = [crossroadsAt(web, twins[entry]!), crossroadsAt(web, twins[end]!)] as const;
  return { strip: { crossings, pieces, isClosed: next === entry, crossroads }, triangles, end };
}

/** The way into the next triangle of the strip. */
function onwardFrom(web: Web, end: number): number | undefined {
  const entry = web.twins[end]!;
  if (entry < 0 || isSide(web, entry)) return undefined;
  const triangle = triangleOf(entry);
  const isOnTheWay = web.kinds[triangle] === CROSSROADS && waysFrom(web, triangle).length === 2;
  return isOnTheWay || web.kinds[triangle] === IN_STRIP ? entry : undefined;
}

function crossroadsAt({ samples, starts, kinds }: Web, edge: number): Point | undefined {
  if (edge < 0 || kinds[triangleOf(edge)] !== CROSSROADS) return undefined;
  const corners = edgesOf(triangleOf(edge)).map((corner) => pointOf(samples, starts[corner]!));
  const middle = (axis: 'x' | 'y') => corners.reduce((sum, point) => sum + point[axis], 0) / 3;
  return { x: middle('x'), y: middle('y') };
}

function pieceOf(web: Web, triangle: number): StripPiece {
  const { samples, starts } = web;
  const edge = edgesOf(triangle).find((candidate) => isSide(web, candidate))!;
  const side = starts[nextEdge(edge)]!;
  const [from, to] = [pointOf(samples, side), pointOf(samples, starts[edge]!)];
  const tip = pointOf(samples, starts[nextEdge(nextEdge(edge))]!);
  const area = (to.x - from.x) * (tip.y - from.y) - (to.y - from.y) * (tip.x - from.x);
  return { side, thickness: area / distance(from, to) };
}

/** A triangle without a side, between two crossings. */
function openPiece({ samples }: Web, crossings: readonly Crossing[]): StripPiece {
  const lengths = crossings.map(({ left, right }) =>
    distance(pointOf(samples, left), pointOf(samples, right)),
  );
  return { side: undefined, thickness: Math.min(...lengths) };
}

function triangleOf(edge: number): number {
  return Math.floor(edge / 3);
}

function edgesOf(triangle: number): number[] {
  return [triangle * 3, triangle * 3 + 1, triangle * 3 + 2];
}

function nextEdge(edge: number): number {
  return edge % 3 === 2 ? edge - 2 : edge + 1;
}
