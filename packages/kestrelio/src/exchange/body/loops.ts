/*
 * Turns loops of a solid's closed shells so that any two neighbours run along their common edge in
 * opposite directions. Each shell is handled alone: its loops become numbered nodes, shared edges
 * become links between them, and `_turned` picks the nodes to reverse. The picks travel back as
 * the loop objects themselves, compared by identity, so loops must not be copied between the
 * search and the turning. The input is left unchanged.
 */
import type { FaceData, LoopData } from '@zorlen/nurbs-kernel';
import type { BodyData } from './record.ts';

type EdgeLoop = Extract<LoopData, { readonly edges: unknown }>;

const hasEdges = (loop: LoopData): loop is EdgeLoop => 'edges' in loop && loop.edges.length > 0;

/** The faces of a body. In closed shells, the few loops that run against all their neighbours are turned. */
export function _agreeingLoops({ kind, faces, shells }: BodyData): readonly FaceData[] {
  if (kind !== 'solid') return faces;
  const turned = new Set(
    shells
      .filter(({ closed }) => closed !== false)
      .flatMap((shell) => loopsToTurn(shell.faces.map((face) => faces[face]!))),
  );
  if (turned.size === 0) return faces;
  // The cast holds because `loopsToTurn` picks from loops that passed `hasEdges`.
  const agreeing = (loop: LoopData) => (turned.has(loop) ? reversed(loop as EdgeLoop) : loop);
  return faces.map((face) => ({ ...face, loops: face.loops.map(agreeing) }));
}

const reversed = ({ edges, outer }: EdgeLoop): EdgeLoop => ({
  edges: edges.toReversed().map(([edge, forward]) => [edge, !forward]),
  outer,
});

/** Two loops with an edge in common, and whether both run along it the same way, which neighbours don't. */
export type LoopLink = readonly [a: number, b: number, alike: boolean];

function loopsToTurn(faces: readonly FaceData[]): LoopData[] {
  const loops = faces.flatMap((face) =>
    face.loops.filter(hasEdges).map((loop) => ({ face, loop })),
  );
  const uses = Map.groupBy(
    loops.flatMap(({ loop }, at) => loop.edges.map(([edge, forward]) => ({ edge, forward, at }))),
    ({ edge }) => edge,
  );
  const links = uses
    .values()
    .flatMap(([a, b, ...others]): LoopLink[] => {
      // A link needs exactly two uses in two different faces. A seam, which one face uses twice,
      // says nothing about neighbours, and three or more uses have no clear pair.
      if (!a || !b || others.length > 0 || loops[a.at]!.face === loops[b.at]!.face) return [];
      return [[a.at, b.at, a.forward === b.forward]];
    })
    .toArray();
  // Where the links contradict each other, the shell keeps its loops as they are.
  return (_turned(links) ?? []).map((at) => loops[at]!.loop);
}

/** The fewest loops to turn so that all neighbours agree, or null where no choice makes them. */
export function _turned(links: readonly LoopLink[]): readonly number[] | null {
  if (!links.some(([, , alike]) => alike)) return [];
  const neighbours = new Map<number, (readonly [loop: number, alike: boolean])[]>();
  for (const [a, b, alike] of links) {
    neighbours.getOrInsertComputed(a, () => []).push([b, alike]);
    neighbours.getOrInsertComputed(b, () => []).push([a, alike]);
  }
  const marks = new Map<number, boolean>();
  const turned: number[] = [];
  for (const start of neighbours.keys()) {
    if (marks.has(start)) continue;
    marks.set(start, false);
    const group = [start];
    // The group grows while it is walked, so this reaches every loop linked to `start`, even
    // indirectly.
    for (const loop of group) {
      for (const [neighbour, alike] of neighbours.get(loop)!) {
        // Loops that run alike need different marks, the others equal ones.
        const wanted = marks.get(loop)! !== alike;
        const known = marks.get(neighbour);
        if (known === undefined) {
          marks.set(neighbour, wanted);
          group.push(neighbour);
        } else if (known !== wanted) return null;
      }
    }
    const marked = group.filter((loop) => marks.get(loop));
    // The smaller side is turned. If a box's one odd loop is `start`, the other five get marked,
    // 10 > 6, and the unmarked one is turned. At three against three nothing is.
    if (2 * marked.length < group.length) turned.push(...marked);
    if (2 * marked.length > group.length) turned.push(...group.filter((loop) => !marks.get(loop)));
  }
  return turned;
}
