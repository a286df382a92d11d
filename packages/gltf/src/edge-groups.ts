import type { EdgeGroup } from './cad-topology.ts';
import { findCorners, findSideEnds, type Polyline } from './edge-ends.ts';
import { vectorAt } from './vectors.ts';
import { weld } from './weld.ts';

export interface GroupedEdges {
  /** Two ends for each line, edge by edge. Each line begins where the one before it ends. */
  readonly lines: Float32Array<ArrayBuffer>;
  readonly edgeGroups: readonly EdgeGroup[];
  /** For each line as it was given, its place among `lines`. */
  readonly placeOf: Uint32Array;
}

export interface EdgeGroupOptions {
  /** The length of a millimetre in the unit of the lines. */
  readonly millimetre: number;
  /** The border that each line belongs to, from 0. No edge goes on from one border to another. */
  readonly borderOf?: ArrayLike<number>;
}

/**
 * Sorts loose lines into edges as people see them. An edge goes on where exactly two lines meet and hardly bend, and ends
 * where a straight side goes over into a round.
 *
 * The ids are kept in saved views. An edge has the number of its border, or else its place in the order of the lines.
 * Where several edges share a number, none of them has it alone, or one would be taken for all of them.
 */
export function groupEdges(
  ends: ArrayLike<number>,
  { millimetre, borderOf }: EdgeGroupOptions,
): GroupedEdges {
  const { positions, ids } = weld([ends]);
  const vertices = ids[0]!;
  const polylineOf = ({ starts, isClosed }: Row): Polyline => {
    const points = starts.map((end) => vectorAt(positions, vertices[end]!));
    points.push(vectorAt(positions, vertices[starts.at(-1)! ^ 1]!));
    return { points, isClosed };
  };
  const smoothRows = rowsOf(vertices, borderOf)
    .flatMap((row) => splitRow(row, findCorners(polylineOf(row), millimetre)))
    .map((row) => ({ row, firstLine: firstLineOf(row) }))
    .toSorted((one, other) => one.firstLine - other.firstLine);
  const rowsByNumber = new Map<number, Row[]>();
  for (const [place, { row, firstLine }] of smoothRows.entries()) {
    const number = borderOf ? borderOf[firstLine]! : place;
    const rows = rowsByNumber.getOrInsertComputed(number, () => []);
    for (const edge of splitRow(row, findSideEnds(polylineOf(row), millimetre))) rows.push(edge);
  }

  const lines = new Float32Array(vertices.length * 3);
  const placeOf = new Uint32Array(vertices.length / 2);
  const edgeGroups: EdgeGroup[] = [];
  let place = 0;
  for (const [number, rows] of rowsByNumber) {
    for (const [index, { starts }] of rows.entries()) {
      const edgeId = rows.length === 1 ? number : (index + 1) * 2 ** 32 + number;
      edgeGroups.push({ start: place * 6, count: starts.length * 6, edgeId });
      for (const end of starts) {
        lines.set(vectorAt(positions, vertices[end]!), place * 6);
        lines.set(vectorAt(positions, vertices[end ^ 1]!), place * 6 + 3);
        placeOf[end >> 1] = place;
        place += 1;
      }
    }
  }
  return { lines, edgeGroups, placeOf };
}

/** Lines of which each goes on from the one before it. The ends of all lines are numbered, two for each line. */
interface Row {
  /** The end at which each line begins. */
  readonly starts: readonly number[];
  readonly isClosed: boolean;
}

function rowsOf(vertices: Uint32Array, borderOf?: ArrayLike<number>): Row[] {
  const neighbourOf = findNeighbours(vertices, borderOf);
  const isTaken = new Uint8Array(vertices.length / 2);
  const rows: Row[] = [];
  for (let line = 0; line < isTaken.length; line += 1) {
    if (isTaken[line]) continue;
    let start = 2 * line;
    let before = neighbourOf(start);
    while (before !== undefined && before >> 1 !== line) {
      start = before ^ 1;
      before = neighbourOf(start);
    }
    const isClosed = before !== undefined;
    const starts: number[] = [];
    for (let end: number | undefined = isClosed ? 2 * line : start; end !== undefined;) {
      isTaken[end >> 1] = 1;
      starts.push(end);
      end = neighbourOf(end ^ 1);
      if (end === starts[0]) break;
    }
    rows.push({ starts, isClosed });
  }
  return rows;
}

/** Gives for the end of a line that of the next one, if exactly these two meet there. */
function findNeighbours(vertices: Uint32Array, borderOf?: ArrayLike<number>) {
  const hasLength = (end: number) => vertices[end] !== vertices[end ^ 1];
  const counts = new Uint32Array(vertices.length);
  const sums = new Float64Array(vertices.length); // of two ends; less the one, it is the other
  for (const [end, vertex] of vertices.entries()) {
    if (!hasLength(end)) continue;
    counts[vertex]! += 1;
    sums[vertex]! += end;
  }
  return (end: number): number | undefined => {
    const vertex = vertices[end]!;
    if (counts[vertex] !== 2 || !hasLength(end)) return undefined;
    const other = sums[vertex]! - end;
    return borderOf?.[end >> 1] === borderOf?.[other >> 1] ? other : undefined;
  };
}

/** Divides a row before the lines at these places. */
function splitRow(row: Row, places: readonly number[]): Row[] {
  const [first] = places;
  if (first === undefined) return [row];
  const from = row.isClosed ? first : 0;
  const starts = [...row.starts.slice(from), ...row.starts.slice(0, from)];
  const bounds = [...places.map((place) => place - from), starts.length];
  if (!row.isClosed) bounds.unshift(0);
  return bounds
    .slice(1)
    .map((end, index) => ({ starts: starts.slice(bounds[index], end), isClosed: false }));
}

function firstLineOf({ starts }: Row): number {
  return starts.reduce((first, end) => Math.min(first, end >> 1), Infinity);
}
