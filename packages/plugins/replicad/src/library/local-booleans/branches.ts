import type { ReplicadLibrary } from '../load-library.ts';
import type { FaceId, SolidFace, TopoDS_Shape } from './solid-faces.ts';

/** Faces that hang on the rest of a solid by the edges of holes in plane faces alone, such as those of a drilled hole. */
export interface Branch {
  readonly faces: readonly SolidFace[];
  readonly box: Box;
}

/** The lower and the upper end along each axis. */
export type Box = readonly (readonly [number, number])[];

/** Finds what can be taken off a solid so that the rest is a solid too. Gives the branch of each face that is on one. */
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

/** Gives no axes for shapes without an extent. */
export function boxAround(library: ReplicadLibrary, shapes: readonly TopoDS_Shape[]): Box {
  const { Bnd_Box, BRepBndLib } = library.getOC();
  using box = new Bnd_Box();
  for (const shape of shapes) BRepBndLib.Add(shape, box, false);
  if (box.IsVoid()) return [];
  return [
    [box.GetXMin(), box.GetXMax()],
    [box.GetYMin(), box.GetYMax()],
    [box.GetZMin(), box.GetZMax()],
  ];
}

export function areApart(one: Box, other: Box, gap: number): boolean {
  return one.some(([low, high], axis) => {
    const [otherLow, otherHigh] = other[axis] ?? [-Infinity, Infinity];
    return low - otherHigh > gap || otherLow - high > gap;
  });
}
