import type { ReplicadLibrary } from '../replicad-library.ts';
import { boxAround, type Box } from '../shape-boxes.ts';
import type { FaceId, SolidFace } from './solid-faces.ts';

/** Faces that hang on the rest of a solid by the edges of holes in plane faces alone, such as those of a drilled hole. */
export interface Branch {
  readonly faces: readonly SolidFace[];
  readonly box: Box;
}

/**
 * Finds what can be taken off a solid so that the rest is a solid too. Gives the branch of each face that is on one.
 *
 * Faces that share an edge are neighbours. All that the first face reaches without passing the edge of a hole is the stem.
 * What is left falls into groups, which hang on the stem by holes. A hole that leads into several groups, as where two bores
 * meet in it, couldn't be closed behind one of them, so those groups stay.
 */
export function findBranches(
  library: ReplicadLibrary,
  faces: readonly SolidFace[],
): ReadonlyMap<FaceId, Branch> {
  const byId = new Map(faces.map((face) => [face.id, face]));
  const reach = (start: FaceId, next: (face: SolidFace) => readonly FaceId[]) => {
    const reached = new Set([start]);
    for (const id of reached) for (const other of next(byId.get(id)!)) reached.add(other);
    return reached;
  };
  const stem = reach(faces[0]!.id, ({ wires }) =>
    wires.flatMap(({ isHole, neighbors }) => (isHole ? [] : neighbors)),
  );

  const groups = new Map<FaceId, ReadonlySet<FaceId>>();
  for (const { id } of faces) {
    if (stem.has(id) || groups.has(id)) continue;
    const group = reach(id, ({ wires }) =>
      wires.flatMap(({ neighbors }) => neighbors.filter((other) => !stem.has(other))),
    );
    for (const member of group) groups.set(member, group);
  }

  const fixed = new Set<ReadonlySet<FaceId> | undefined>();
  for (const { isHole, neighbors } of [...stem].flatMap((id) => byId.get(id)!.wires)) {
    const around = new Set(neighbors.map((id) => groups.get(id)));
    if (isHole && around.size > 1) for (const group of around) fixed.add(group);
  }

  const branches = new Map<FaceId, Branch>();
  for (const group of new Set(groups.values())) {
    if (fixed.has(group)) continue;
    const members = [...group].map((id) => byId.get(id)!);
    const box = boxAround(
      library,
      members.map(({ shape }) => shape),
    );
    for (const id of group) branches.set(id, { faces: members, box });
  }
  return branches;
}
