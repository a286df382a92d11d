import { groupEdges, type EdgeGroup } from '@zorlen/gltf/topology';
import { Vector3, type BufferGeometry, type LineSegments } from 'three';
import type { Outline } from './outlines.ts';

/** The edge that one of the short lines belongs to. */
export function edgeAt(shape: LineSegments, line: number): Outline {
  return outlineOf(shape, groupAt(edgesOf(shape), line));
}

export function edgeWithId(shape: LineSegments, id: number): Outline | undefined {
  const { isNamed, ends, edgeGroups } = edgesOf(shape);
  if (!isNamed) return SCALARS_PER_LINE * id < ends.length ? edgeAt(shape, id) : undefined;
  const group = edgeGroups.find(({ edgeId }) => edgeId === id);
  return group && outlineOf(shape, group);
}

export function edgesIn(shape: LineSegments): Outline[] {
  return edgesOf(shape).edgeGroups.map((group) => outlineOf(shape, group));
}

function outlineOf(shape: LineSegments, { start, count, edgeId }: EdgeGroup): Outline {
  const { sorted } = edgesOf(shape);
  const points = [new Vector3().fromArray(sorted, start)];
  // Each line begins where the one before it ends.
  for (let end = start + 3; end < start + count; end += SCALARS_PER_LINE) {
    points.push(new Vector3().fromArray(sorted, end));
  }
  for (const point of points) point.applyMatrix4(shape.matrixWorld);
  return { id: edgeId, points };
}

const SAME_PLACE = 1e-7; // a tenth of a micrometre

/** The edges that begin, end or go on at a place. */
export function edgesThrough(shape: LineSegments, place: Vector3): Outline[] {
  const edges = edgesOf(shape);
  const { ends } = edges;
  const { x, y, z } = place.clone().applyMatrix4(shape.matrixWorld.clone().invert());
  const reach = SAME_PLACE / scaleOf(shape);
  const there = new Set<EdgeGroup>();
  for (let at = 0; at < ends.length; at += 3) {
    const isThere =
      Math.abs(ends[at]! - x) < reach &&
      Math.abs(ends[at + 1]! - y) < reach &&
      Math.abs(ends[at + 2]! - z) < reach;
    if (isThere) there.add(groupAt(edges, Math.floor(at / SCALARS_PER_LINE)));
  }
  return Array.from(there, (group) => outlineOf(shape, group));
}

export function isNear(one: Vector3, other: Vector3): boolean {
  return one.distanceTo(other) < SAME_PLACE;
}

interface Edges {
  /** Whether the kernel has told them. */
  readonly isNamed: boolean;
  /** Two ends for each line, as the model has them. */
  readonly ends: ArrayLike<number>;
  /** The same, edge by edge. */
  readonly sorted: ArrayLike<number>;
  /** With the number of one of their lines where the kernel hasn't told them. */
  readonly edgeGroups: readonly EdgeGroup[];
  /** The places of the lines among the sorted ones, unless they were sorted already. */
  readonly placeOf?: Uint32Array;
}

const SCALARS_PER_LINE = 6;
const known = new WeakMap<BufferGeometry, Edges>();

function edgesOf(shape: LineSegments): Edges {
  return known.getOrInsertComputed(shape.geometry, (geometry): Edges => {
    const { edgeGroups } = geometry.userData as { readonly edgeGroups?: readonly EdgeGroup[] };
    const ends = endsOf(geometry);
    // Of meshes, some kernels call all lines together one edge.
    const isTold = edgeGroups?.every((group) => isInOneRow(ends, group));
    if (isTold) return { isNamed: true, ends, sorted: ends, edgeGroups: edgeGroups! };
    const grouped = groupEdges(ends, { millimetre: 0.001 / scaleOf(shape) });
    const { lines: sorted, placeOf } = grouped;
    const lineAt = new Uint32Array(placeOf.length);
    for (const [line, place] of placeOf.entries()) lineAt[place] = line;
    const withLines = grouped.edgeGroups.map((group) => {
      return { ...group, edgeId: lineAt[group.start / SCALARS_PER_LINE]! };
    });
    return { isNamed: false, ends, sorted, edgeGroups: withLines, placeOf };
  });
}

function isInOneRow(ends: ArrayLike<number>, { start, count }: EdgeGroup): boolean {
  for (let next = start + SCALARS_PER_LINE; next < start + count; next += SCALARS_PER_LINE) {
    for (let at = next; at < next + 3; at += 1) if (ends[at] !== ends[at - 3]) return false;
  }
  return true;
}

function endsOf({ index, attributes }: BufferGeometry): Float32Array {
  const positions = attributes['position']!;
  const point = new Vector3();
  const count = (index ?? positions).count;
  const ends = new Float32Array(count * 3);
  for (let end = 0; end < count; end += 1) {
    point.fromBufferAttribute(positions, index ? index.getX(end) : end).toArray(ends, end * 3);
  }
  return ends;
}

function groupAt({ edgeGroups, placeOf }: Edges, line: number): EdgeGroup {
  const place = SCALARS_PER_LINE * (placeOf?.[line] ?? line);
  const group = edgeGroups.find(({ start, count }) => start <= place && place < start + count);
  // Kernels don't count edges without a length, such as the poles of a ball.
  return group ?? { start: place, count: SCALARS_PER_LINE, edgeId: line };
}

function scaleOf({ matrixWorld }: LineSegments): number {
  return matrixWorld.getMaxScaleOnAxis();
}
