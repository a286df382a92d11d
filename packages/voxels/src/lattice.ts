import { checkSize } from './arguments.ts';
import { Body, EVERYWHERE } from './body.ts';

// All of these repeat without end: intersect them with the body that they fill.

export interface WallLattice {
  /** The edge of the cube that repeats. */
  readonly period: number;
  /** The least thickness of the walls. */
  readonly wall: number;
}

export interface RodLattice {
  /** The edge of the cube that repeats. */
  readonly period: number;
  /** The thickness of the rods. */
  readonly rod: number;
}

/** Curved walls between two labyrinths, as stiff in all directions. */
export function gyroid(lattice: WallLattice): Body {
  return walls('gyroid', lattice);
}

/** Curved walls around channels that meet as the bonds of a diamond do. */
export function diamond(lattice: WallLattice): Body {
  return walls('diamond', lattice);
}

/** Curved walls around straight channels along x, y and z. */
export function primitive(lattice: WallLattice): Body {
  return walls('primitive', lattice);
}

/** Rods along the edges of cubes. */
export function cubic(lattice: RodLattice): Body {
  return rods('cubic', lattice, [
    [0, 0, 0, 1, 0, 0],
    [0, 0, 0, 0, 1, 0],
    [0, 0, 0, 0, 0, 1],
  ]);
}

/** Rods from the corners of cubes to their centres. */
export function bodyCentred(lattice: RodLattice): Body {
  return rods('bodyCentred', lattice, [[0, 0, 0, 1, 1, 1]]);
}

/** Rods along the edges of tetrahedra and octahedra, stiffest for its weight. */
export function octet(lattice: RodLattice): Body {
  return rods('octet', lattice, [
    [0, 0, 0, 1, 1, 0],
    [0, 0, 0, 1, 0, 1],
    [0, 0, 0, 0, 1, 1],
    [1, 1, 0, 0, -1, 1],
    [1, 1, 0, -1, 0, 1],
    [1, 0, 1, -1, 1, 0],
  ]);
}

function walls(name: 'gyroid' | 'diamond' | 'primitive', { period, wall }: WallLattice): Body {
  checkSize(`${name} period`, period);
  checkSize(`${name} wall`, wall);
  return new Body(name, [period, wall / 2], EVERYWHERE);
}

/** Each rod is a point and a way from there, in halves of the period. */
function rods(name: string, { period, rod }: RodLattice, ways: readonly number[][]): Body {
  checkSize(`${name} period`, period);
  checkSize(`${name} rod`, rod);
  const lengths = ways.flat().map((half) => (half * period) / 2);
  return new Body('rods', [period, rod / 2, ...lengths], EVERYWHERE);
}
