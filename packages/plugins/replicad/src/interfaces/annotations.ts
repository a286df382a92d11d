// What models declare of their shapes' faces and frames, in a shape's record "interfaces". Models import these
// functions from "@zorlen/replicad/annotations".

import type { FaceFinder } from 'replicad';

type Triple = readonly [x: number, y: number, z: number];

/** Describes one face by the filters that only this face passes. */
type SelectFace = (finder: FaceFinder) => FaceFinder;

export interface FaceDeclaration {
  /** "axis" stands for the axis of a cylindrical or conical face. */
  readonly kind: 'face' | 'axis';
  readonly select: SelectFace;
}

export interface GroupDeclaration {
  readonly kind: 'group';
  readonly members: readonly FaceDeclaration[];
}

export interface DatumDeclaration {
  readonly kind: 'datum';
  readonly origin: Triple;
  readonly xAxis: Triple;
  readonly zAxis: Triple;
}

export function face(select: SelectFace): FaceDeclaration {
  return { kind: 'face', select };
}

export function axis(select: SelectFace): FaceDeclaration {
  return { kind: 'axis', select };
}

/** The members are numbered from 1: "bolt[1]", "bolt[2]". */
export function group(members: readonly FaceDeclaration[]): GroupDeclaration {
  return { kind: 'group', members };
}

/** A frame in the shape's own place. Its axes must be perpendicular and have the length 1. */
export function datum({ origin, xAxis, zAxis }: Omit<DatumDeclaration, 'kind'>): DatumDeclaration {
  return { kind: 'datum', origin, xAxis, zAxis };
}
