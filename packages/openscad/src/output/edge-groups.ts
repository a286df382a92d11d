import type { EdgeGroup } from '@zorlen/gltf';

export interface GroupedEdges {
  readonly positions: Float32Array;
  readonly groups: readonly EdgeGroup[];
}

const SHARPEST_BEND = Math.cos((30 * Math.PI) / 180); // circles of fewer sides have corners

/** Sorts segments into edges as people see them: a segment goes on in the next one unless others meet there or it bends. */
export function groupEdges(segments: Float32Array): GroupedEdges {
  const edgeOf = joinSegments(segments);
  const byEdge = Map.groupBy(edgeOf.keys(), (segment) => edgeOf[segment]!);
  const positions = new Float32Array(segments.length);
  const groups: EdgeGroup[] = [];
  let start = 0;
  for (const [edgeId, members] of [...byEdge.values()].entries()) {
    groups.push({ start, count: members.length * 6, edgeId });
    for (const segment of members) {
      positions.set(segments.subarray(segment * 6, segment * 6 + 6), start);
      start += 6;
    }
  }
  return { positions, groups };
}

/** For each segment one that stands for its edge. */
function joinSegments(segments: Float32Array): Uint32Array {
  const edgeOf = new Uint32Array(segments.length / 6).map((_, segment) => segment);
  const rootOf = (segment: number): number => {
    let root = segment;
    while (edgeOf[root] !== root) root = edgeOf[root] = edgeOf[edgeOf[root]!]!;
    return root;
  };
  for (const ends of endsByPoint(segments).values()) {
    const [one, other] = ends;
    if (ends.length !== 2 || !goesOn(segments, one!, other!)) continue;
    edgeOf[rootOf(Math.floor(one! / 2))] = rootOf(Math.floor(other! / 2));
  }
  return edgeOf.map((_, segment) => rootOf(segment));
}

/** Ends are numbered two for each segment. */
function endsByPoint(segments: Float32Array): Map<string, number[]> {
  const ends = new Map<string, number[]>();
  for (let end = 0; end * 3 < segments.length; end += 1) {
    const key = segments.subarray(end * 3, end * 3 + 3).join();
    const known = ends.get(key);
    if (known) known.push(end);
    else ends.set(key, [end]);
  }
  return ends;
}

function goesOn(segments: Float32Array, one: number, other: number): boolean {
  const [x, y, z] = directionFrom(segments, one);
  const [u, v, w] = directionFrom(segments, other);
  return -(x * u + y * v + z * w) >= SHARPEST_BEND * Math.hypot(x, y, z) * Math.hypot(u, v, w);
}

/** From an end of a segment to its other one. */
function directionFrom(segments: Float32Array, end: number): [number, number, number] {
  const here = end * 3;
  const there = (end ^ 1) * 3;
  return [
    segments[there]! - segments[here]!,
    segments[there + 1]! - segments[here + 1]!,
    segments[there + 2]! - segments[here + 2]!,
  ];
}
