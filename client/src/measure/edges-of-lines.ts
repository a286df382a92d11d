import { Vector3, type BufferAttribute, type InterleavedBufferAttribute } from 'three';

type Positions = BufferAttribute | InterleavedBufferAttribute;

const MOST_TURN = Math.cos((32 * Math.PI) / 180); // between the short lines of a curve

/**
 * The edge that a short line belongs to, where nobody has told the edges: lines are joined as long as exactly one goes on
 * at each end, in nearly the same direction.
 */
export function growEdge(positions: Positions, segment: number): Vector3[] {
  const lines = linesByEnd(positions);
  const ends = (line: number) => [0, 1].map((end) => pointOf(positions, 2 * line + end));
  const used = new Set([segment]);

  const goOn = (from: Vector3, to: Vector3): Vector3[] => {
    const row: Vector3[] = [];
    for (let [before, last] = [from, to]; ;) {
      const next = (lines.get(keyOf(last)) ?? []).filter((line) => !used.has(line));
      if (next.length !== 1) return row;
      const [a, b] = ends(next[0]!) as [Vector3, Vector3];
      const further = keyOf(a) === keyOf(last) ? b : a;
      if (!goesOn(before, last, further)) return row;
      used.add(next[0]!);
      row.push(further);
      [before, last] = [last, further];
    }
  };
  const [start, end] = ends(segment) as [Vector3, Vector3];
  const ahead = goOn(start, end);
  const behind = goOn(end, start);
  return [...behind.toReversed(), start, end, ...ahead];
}

const known = new WeakMap<Positions, Map<string, number[]>>();

function linesByEnd(positions: Positions): Map<string, number[]> {
  const found = known.get(positions);
  if (found) return found;
  const lines = new Map<string, number[]>();
  for (let index = 0; index < positions.count; index += 1) {
    const key = keyOf(pointOf(positions, index));
    const there = lines.get(key);
    if (there) there.push(index >> 1);
    else lines.set(key, [index >> 1]);
  }
  known.set(positions, lines);
  return lines;
}

function goesOn(before: Vector3, corner: Vector3, after: Vector3): boolean {
  const arriving = corner.clone().sub(before).normalize();
  const leaving = after.clone().sub(corner).normalize();
  return arriving.dot(leaving) >= MOST_TURN;
}

function pointOf(positions: Positions, index: number): Vector3 {
  return new Vector3().fromBufferAttribute(positions, index);
}

/** Ends that meet are the same numbers but for the last digits. */
function keyOf(point: Vector3): string {
  return point
    .toArray()
    .map((value) => Math.fround(value).toPrecision(5))
    .join();
}
