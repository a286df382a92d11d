import { distance } from '../vectors.ts';
import type { BodyData } from './data.ts';
import { linkedGroups } from './linked-groups.ts';
import { boxOfFace, holdsBox, joinBoxes } from './boxes.ts';
import type { Box } from '../curves/box.ts';

/** One side of a face. */
export interface Side {
  readonly face: number;
  /** Whether it is the side that the surface's own normal points to. */
  readonly same: boolean;
}

/** Sides that hang together around edges, as seen from the space in front of them. */
export interface SideShell {
  readonly sides: readonly Side[];
  readonly closed: boolean;
}

export type RegionKind = 'outside' | 'void' | 'cell';

export interface Region {
  readonly kind: RegionKind;
  /** The outer shell first. */
  readonly shells: readonly number[];
}

/** The spaces into which a body divides space: the outside first, then its cavities, then the cells of material. */
export interface Regions {
  readonly shells: readonly SideShell[];
  readonly regions: readonly Region[];
}

// Copies of a body at other places have the list of shells in common.
const known = new WeakMap<BodyData['shells'], Regions>();

export function regionsOf(data: BodyData): Regions {
  return known.getOrInsertComputed(data.shells, () => findRegions(data));
}

function findRegions(data: BodyData): Regions {
  const boxes = new Map<SideShell, Box>(); // most bodies have one shell, and need none
  const boxOf = (shell: SideShell): Box =>
    boxes.getOrInsertComputed(shell, ({ sides }) =>
      joinBoxes(sides.map(({ face }) => boxOfFace(data, face))),
    );
  const sizeOf = (shell: SideShell): number => {
    const [low, high] = boxOf(shell);
    return distance(low, high);
  };
  const cells = materialOf(data).map((shells) =>
    shells
      .map((sides): SideShell => ({ sides, closed: true }))
      .toSorted((a, b) => sizeOf(b) - sizeOf(a)),
  );
  // What faces no material faces the outside or a cavity.
  const taken = new Set(cells.flat().flatMap(({ sides }) => sides.map(keyOf)));
  const free = data.faces.flatMap((_, face) =>
    [true, false].map((same): Side => ({ face, same })).filter((side) => !taken.has(keyOf(side))),
  );
  const openShells = connected(data, free).map((sides): SideShell => {
    const isClosed = sides.every(({ face, same }) => taken.has(keyOf({ face, same: !same })));
    return { sides, closed: isClosed };
  });

  // A wall of a cavity is the back of a shell that isn't its cell's outer one.
  const inner = new Set(cells.flatMap((shells) => shells.slice(1)).flatMap(backsOf));
  const walls = openShells.filter(({ sides }) => sides.some((side) => inner.has(keyOf(side))));
  const others = openShells.filter((shell) => !walls.includes(shell));
  const floating = others.map((shell) => {
    const around = walls.filter((wall) => holdsBox(boxOf(wall), boxOf(shell)));
    return around.toSorted((a, b) => sizeOf(a) - sizeOf(b))[0];
  });

  const shells: SideShell[] = [];
  const regions: Region[] = [];
  const add = (kind: RegionKind, found: readonly SideShell[]) => {
    regions.push({ kind, shells: found.map((_, index) => shells.length + index) });
    shells.push(...found);
  };
  add(
    'outside',
    others.filter((_, index) => !floating[index]),
  );
  for (const wall of walls)
    add('void', [wall, ...others.filter((_, index) => floating[index] === wall)]);
  for (const cell of cells) add('cell', cell);
  return { shells, regions };
}

const keyOf = ({ face, same }: Side): number => 2 * face + Number(same);

const backsOf = ({ sides }: SideShell): number[] =>
  sides.map(({ face, same }) => keyOf({ face, same: !same }));

/** For each solid the sides that face its material, shell by shell. */
function materialOf({ shells }: BodyData): Side[][][] {
  const solids: Side[][][] = [];
  for (const { solid, faces } of shells) {
    if (solid < 0) continue;
    (solids[solid] ??= []).push(faces.map(({ face, natural }) => ({ face, same: !natural })));
  }
  return solids.filter(Boolean);
}

/** Groups sides whose faces share edges. */
const connected = ({ faces, edges }: BodyData, sides: readonly Side[]): Side[][] =>
  linkedGroups(sides, ({ face }) =>
    faces[face]!.loops.flat().flatMap(({ edge }) => (edges[edge]!.curve ? [edge] : [])),
  );
