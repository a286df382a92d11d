// A cell is a cube between eight samples. Bits 0, 1 and 2 of a corner's number are its place along x, y and z.

/** An edge is numbered by its axis and by its place along the next axis (1) and the one after (2): 4 × axis + place. */
export interface Edge {
  readonly number: number;
  readonly axis: number;
  /** The corner where it begins. */
  readonly corner: number;
}

export const EDGES: readonly Edge[] = Array.from({ length: 12 }, (_, number) => {
  const axis = Math.floor(number / 4);
  const along = (number & 1) << ((axis + 1) % 3);
  const across = ((number >> 1) & 1) << ((axis + 2) % 3);
  return { number, axis, corner: along | across };
});

/** Numbered by 2 × the axis that a face lies across, + 1 for the farther one: two cells know their common face as n and n ^ 1. */
const FACES = [0, 1, 2].flatMap((normal) =>
  [0, 1].map((side) =>
    EDGES.filter(({ axis, corner }) => axis !== normal && ((corner >> normal) & 1) === side),
  ),
);

/** With this bit beside a set of corners, faces with four cuts part their outer corners, and not the inner ones. */
export const PARTS_OUTER = 256;

/**
 * For each set of corners inside the body, the edges that the surface cuts, one list for each sheet of it in the cell. Two
 * sheets with one vertex would be joined there, which slicers take for a fault.
 */
export const PATCHES: readonly (readonly (readonly Edge[])[])[] = Array.from(
  { length: 2 * PARTS_OUTER },
  (_, inside) => findPatches(inside),
);

/**
 * For each set of corners, the face that one sheet cuts twice, or -1. Where two such cells meet at that face, as in a narrow
 * gap that leads from one into the other, four triangles would meet in the line between their vertices. So both part the
 * outer corners there (Wenger, "Isosurfaces", 3.3.5); no other face of theirs has four cuts.
 */
export const PINCHED_FACES = Int8Array.from({ length: 256 }, (_, inside) =>
  FACES.findIndex((face) =>
    PATCHES[inside]!.some((patch) => face.every((edge) => patch.includes(edge))),
  ),
);

function findPatches(inside: number): Edge[][] {
  const isInside = (corner: number) => ((inside >> corner) & 1) === 1;
  const isCut = ({ corner, axis }: Edge) => isInside(corner) !== isInside(corner | (1 << axis));
  let patches = EDGES.filter(isCut).map((edge) => [edge]);
  const join = (a: Edge, b: Edge) => {
    const joined = patches.filter((patch) => patch.includes(a) || patch.includes(b));
    patches = [...patches.filter((patch) => !joined.includes(patch)), joined.flat()];
  };
  for (const face of FACES) {
    const cut = face.filter(isCut);
    if (cut.length === 2) join(cut[0]!, cut[1]!);
    if (cut.length < 4) continue;
    // Of two ways to join four cuts, both cells at the face have to take the same.
    const joinsInner = (inside & PARTS_OUTER) !== 0;
    for (const edge of cut) {
      const end = edge.corner | (1 << edge.axis);
      const corner = isInside(edge.corner) === joinsInner ? end : edge.corner;
      const other = cut.find(
        (one) => one !== edge && [one.corner, one.corner | (1 << one.axis)].includes(corner),
      );
      join(edge, other!);
    }
  }
  return patches;
}

/** In place of a set of corners: the cell lies in a layer that others are meshing, and nothing else is known of it. */
export const UNKNOWN = 2 * PARTS_OUTER;

/** Edges of such a cell that this layer has in common with it. */
export const COMMON_EDGES = EDGES.filter(({ axis, corner }) => axis !== 2 && corner >= 4).map(
  ({ number }) => number,
);

/** For each index of `PATCHES` and each edge, which patch cuts it; for an unknown cell, which common edge it is. */
export const PATCH_AT = new Uint8Array(12 * (UNKNOWN + 1));
PATCHES.forEach((patches, inside) => {
  patches.forEach((edges, patch) => {
    for (const { number } of edges) PATCH_AT[12 * inside + number] = patch;
  });
});
COMMON_EDGES.forEach((edge, place) => (PATCH_AT[12 * UNKNOWN + edge] = place));
