import type { BodyData } from './data.ts';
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

const known = new WeakMap<BodyData['faces'], Regions>();

export function regionsOf(data: BodyData): Regions {
  return known.getOrInsertComputed(data.faces, () => findRegions(data));
}

interface Found extends SideShell {
  readonly box: Box;
}

function findRegions(data: BodyData): Regions {
  const boxOfSides = (sides: readonly Side[]) =>
    joinBoxes(sides.map(({ face }) => boxOfFace(data, face)));
  const cells = materialOf(data).map((shells) =>
    outerFirst(shells.map((sides): Found => ({ sides, closed: true, box: boxOfSides(sides) }))),
  );
  // What faces no material faces the outside or a cavity.
  const taken = new Set(cells.flat().flatMap(({ sides }) => sides.map(keyOf)));
  const free = data.faces.flatMap((_, face) =>
    [true, false].map((same): Side => ({ face, same })).filter((side) => !taken.has(keyOf(side))),
  );
  const openShells = connected(data, free).map((sides): Found => {
    const isClosed = sides.every(({ face, same }) => taken.has(keyOf({ face, same: !same })));
    return { sides, closed: isClosed, box: boxOfSides(sides) };
  });

  // A wall of a cavity is the back of a shell that isn't its cell's outer one.
  const inner = new Set(cells.flatMap((shells) => shells.slice(1)).flatMap(backsOf));
  const walls = openShells.filter(({ sides }) => sides.some((side) => inner.has(keyOf(side))));
  const others = openShells.filter((shell) => !walls.includes(shell));
  const floating = others.map((shell) => {
    const around = walls.filter(({ box }) => holdsBox(box, shell.box));
    return around.toSorted((a, b) => sizeOf(a.box) - sizeOf(b.box))[0];
  });

  const shells: SideShell[] = [];
  const regions: Region[] = [];
  const add = (kind: RegionKind, found: readonly Found[]) => {
    regions.push({ kind, shells: found.map((_, index) => shells.length + index) });
    shells.push(...found.map(({ sides, closed }) => ({ sides, closed })));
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

function outerFirst(shells: readonly Found[]): Found[] {
  return shells.toSorted((a, b) => sizeOf(b.box) - sizeOf(a.box));
}

const sizeOf = ([low, high]: Box): number =>
  Math.hypot(high[0] - low[0], high[1] - low[1], high[2] - low[2]);

/** Groups sides whose faces share edges. */
function connected({ faces, edges }: BodyData, sides: readonly Side[]): Side[][] {
  const leaders = sides.map((_, index) => index);
  const leaderOf = (index: number): number => {
    let leader = index;
    while (leaders[leader] !== leader) leader = leaders[leader]!;
    leaders[index] = leader;
    return leader;
  };
  const firstAt = new Map<number, number>();
  for (const [index, { face }] of sides.entries()) {
    for (const { edge } of faces[face]!.loops.flat()) {
      if (!edges[edge]!.curve) continue;
      const first = firstAt.getOrInsert(edge, index);
      leaders[leaderOf(index)] = leaderOf(first);
    }
  }
  const groups = Map.groupBy(sides.keys(), leaderOf);
  return [...groups.values()].map((members) => members.map((index) => sides[index]!));
}
