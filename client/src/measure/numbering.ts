import { sha256Hex } from '@zorlen/core';
import { LineSegments, Mesh, Vector3, type Matrix4, type Object3D } from 'three';
import type { Part, ShownModel } from '../geometry/shown-model.ts';
import { edgesIn } from './edges.ts';
import { describeEdge, UNEVEN } from './features.ts';
import { faceIdsOf, type Outline } from './outlines.ts';
import { isClosed } from './rounds.ts';

/**
 * The edges and corners of a part in an order that stays while only sizes change.
 *
 * Kernels of exact solids keep their order nearly always. Those of meshes may sort all lines anew after each change, so here
 * the edges are sorted by their places. Pieces that don't hang together are sorted each by itself, and apart from those of
 * another form: else each hole that passes a pocket would change the numbers.
 */
export interface Numbering {
  /** Tells how the edges hang together, whatever their sizes. `isSameOrder` compares it with that of another build. */
  readonly sign: string;
  readonly edges: readonly NumberedEdge[];
  /** In the part's own frame, like the points of the edges. */
  readonly corners: readonly Vector3[];
}

interface NumberedEdge extends Pick<Outline, 'id' | 'points'> {
  readonly shape: LineSegments;
  /** What it is, and for a straight one whether x, y and z go up, down or stay. */
  readonly form: string;
}

const MOST_STEPS = 1000; // a longer sign would make saved views large

const known = new WeakMap<Object3D, Numbering>();

/** Takes about a second for 50,000 edges, but only once. */
export function numberingOf(part: Part, { parts }: ShownModel): Numbering {
  return known.getOrInsertComputed(part.node, () => {
    const faceCount = numberedFacesOf(part).length;
    const isMesh = faceCount === 0 && shapesOf(part.node).some((shape) => shape instanceof Mesh);
    const told = edgesOf(part, isMesh);
    const kinds = piecesByForm(told, isMesh);
    const edges = isMesh ? kinds.flat(2) : told;
    const { corners, joints } = joinEdges(edges);
    // With one more part of the same name, "cube 2" may be what "cube 1" was.
    const alike = parts.filter(({ name }) => ownNameOf(name) === ownNameOf(part.name)).length;
    const steps = stepsBetween(kinds);
    const sign =
      digestOf([alike, faceCount, ...joints].join()) +
      (steps.length > MOST_STEPS ? digestOf(steps) : steps);
    return { sign, edges, corners };
  });
}

/** Whether the numbers of one build hold in the other: all hangs together as it did, and no hole has passed its like. */
export function isSameOrder(sign: string, other: string): boolean {
  return (
    sign.length === other.length &&
    // What was level may go up or down by now.
    Array.from(sign).every((char, at) => char === other[at] || char === '=' || other[at] === '=')
  );
}

/** Leads from the frame of a part, in metres, to that of the model. */
export function frameOf({ node: { matrixWorld } }: Part): Matrix4 {
  const scale = 1 / matrixWorld.getMaxScaleOnAxis();
  return matrixWorld.clone().scale(new Vector3(scale, scale, scale));
}

/** The faces that the kernel has told. Meshes have none. */
export function numberedFacesOf({ node }: Part): { readonly shape: Mesh; readonly id: number }[] {
  return shapesOf(node).flatMap((shape) =>
    shape instanceof Mesh ? faceIdsOf(shape).map((id) => ({ shape, id })) : [],
  );
}

/** A part's own shapes, without those of the parts in it. */
export function shapesOf(node: Object3D): (LineSegments | Mesh)[] {
  const own = node instanceof LineSegments || node instanceof Mesh ? [node] : [];
  const inner = node.children.filter(({ userData }) => typeof userData['name'] !== 'string');
  return [...own, ...inner.flatMap(shapesOf)];
}

/** The two ends of an edge, and a place between them. */
export function placesOn({ points }: Pick<NumberedEdge, 'points'>): Vector3[] {
  const next = points.length >> 1;
  const middle = points[next - 1]!.clone().lerp(points[next]!, 0.5);
  return [points[0]!, points.at(-1)!, middle];
}

function edgesOf(part: Part, isMesh: boolean): NumberedEdge[] {
  const toPart = frameOf(part).invert();
  return shapesOf(part.node).flatMap((shape) => {
    if (!(shape instanceof LineSegments)) return [];
    return edgesIn(shape).map(({ id, points }) => {
      const own = points.map((point) => point.applyMatrix4(toPart));
      const ordered = isMesh ? fromLowest(own) : own;
      return { shape, id, points: ordered, form: formOf(ordered) };
    });
  });
}

function fromLowest(points: readonly Vector3[]): readonly Vector3[] {
  if (!isClosed(points)) {
    return compare(points[0]!, points.at(-1)!) > 0 ? points.toReversed() : points;
  }
  const ring = points.slice(1);
  const lowest = ring.reduce((low, point, at) => (compare(point, ring[low]!) < 0 ? at : low), 0);
  return [...ring.slice(lowest), ...ring.slice(0, lowest + 1)];
}

function formOf(points: readonly Vector3[]): string {
  const { kind } = describeEdge(points);
  return kind === 'straight' ? stepsTo(points.at(-1)!, points[0]!).join(' ') : kind;
}

/** Whether x, y and z go up (1), down (-1) or stay on the way from another place. */
function stepsTo(place: Vector3, other: Vector3): number[] {
  const { x, y, z } = place.clone().sub(other);
  return [x, y, z].map((length) => (Math.abs(length) > UNEVEN ? Math.sign(length) : 0));
}

function compare(place: Vector3, other: Vector3): number {
  return stepsTo(place, other).find((step) => step !== 0) ?? 0;
}

function byPlace(one: NumberedEdge, other: NumberedEdge): number {
  const places = placesOn(other);
  const orders = placesOn(one).map((place, index) => compare(place, places[index]!));
  return orders.find((order) => order !== 0) ?? 0;
}

/** Pieces that hang together, and those of the same form beside each other. */
function piecesByForm(edges: readonly NumberedEdge[], isMesh: boolean): NumberedEdge[][][] {
  const pieces = piecesOf(edges).map((piece) => (isMesh ? piece.toSorted(byPlace) : piece));
  const kinds = Array.from(Map.groupBy(pieces, (piece) => joinEdges(piece).joints.join()));
  if (isMesh) {
    kinds.sort(([one], [other]) => (one < other ? -1 : 1));
    for (const [, alike] of kinds) alike.sort(([one], [other]) => byPlace(one!, other!));
  }
  return kinds.map(([, alike]) => alike);
}

function piecesOf(edges: readonly NumberedEdge[]): NumberedEdge[][] {
  const endsOf = ({ points }: NumberedEdge) => [keyOf(points[0]!), keyOf(points.at(-1)!)];
  const edgesAt = new Map<string, NumberedEdge[]>();
  for (const edge of edges) {
    for (const end of endsOf(edge)) edgesAt.getOrInsertComputed(end, () => []).push(edge);
  }
  const left = new Set(edges);
  return edges.flatMap((first) => {
    if (!left.delete(first)) return [];
    const piece = [first];
    for (const edge of piece) {
      const next = endsOf(edge).flatMap((end) => edgesAt.get(end)!);
      piece.push(...next.filter((one) => left.delete(one)));
    }
    return [piece];
  });
}

/** Numbers the corners as they first come, and tells of each edge which ones it joins. */
function joinEdges(edges: readonly NumberedEdge[]) {
  const numbers = new Map<string, number>();
  const corners: Vector3[] = [];
  const joints = edges.map(({ points, form }) => {
    const ends = [points[0]!, points.at(-1)!].map((corner) =>
      numbers.getOrInsertComputed(keyOf(corner), () => corners.push(corner) - 1),
    );
    return [form, ...ends].join(' ');
  });
  return { corners, joints };
}

function keyOf(corner: Vector3): string {
  return corner.toArray().join();
}

/** How each piece lies to the one before it. Nothing else tells when two holes have taken each other's numbers. */
function stepsBetween(kinds: readonly NumberedEdge[][][]): string {
  const begins = kinds.map((alike) => alike.map(([edge]) => edge!.points[0]!));
  const steps = begins.flatMap((places) =>
    places.slice(1).flatMap((place, before) => stepsTo(place, places[before]!)),
  );
  return steps.map((step) => '<=>'[step + 1]).join('');
}

function digestOf(text: string): string {
  return sha256Hex(new TextEncoder().encode(text)).slice(0, 16);
}

function ownNameOf(name: string): string {
  return name.replace(/ \d+$/, '');
}
