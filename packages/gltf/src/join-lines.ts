import { vectorAt, type Vector } from './vectors.ts';
import { weld } from './weld.ts';

export interface JoinedLine {
  /** A closed line doesn't repeat its first point at its end. */
  readonly points: readonly Vector[];
  readonly isClosed: boolean;
}

/** Joins lines that have an end in one place. Each is given by the positions of its two ends. */
export function joinLines(ends: ArrayLike<number>): JoinedLine[] {
  const { positions, ids } = weld([ends]);
  const vertices = ids[0]!;
  const neighbours = Array.from({ length: positions.length / 3 }, () => new Set<number>());
  for (let at = 0; at + 1 < vertices.length; at += 2) {
    const [a, b] = [vertices[at]!, vertices[at + 1]!];
    if (a === b) continue;
    neighbours[a]!.add(b);
    neighbours[b]!.add(a);
  }
  const joined: JoinedLine[] = [];
  const joinFrom = (start: number) => {
    while (neighbours[start]!.size > 0) {
      const way = [start];
      for (let at = start; ;) {
        const [next] = neighbours[at]!;
        if (next === undefined) break;
        neighbours[at]!.delete(next);
        neighbours[next]!.delete(at);
        way.push(next);
        at = next;
        if (at === start) break;
      }
      const isClosed = way.at(-1) === start;
      const points = (isClosed ? way.slice(1) : way).map((vertex) => vectorAt(positions, vertex));
      joined.push({ points, isClosed });
    }
  };
  // Lines with loose ends begin at one of them. What is left then is closed.
  for (const [vertex, { size }] of neighbours.entries()) if (size % 2 === 1) joinFrom(vertex);
  for (const vertex of neighbours.keys()) joinFrom(vertex);
  return joined;
}
