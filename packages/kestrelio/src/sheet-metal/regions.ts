/*
 * Divides the faces of a part along rectangular cuts and sorts them into regions that touch only
 * across those cuts. `_divided` imprints the rectangles, so that edges run where a bend begins and
 * ends. `_regionsOf` then reads the divided part, finds the edges that a cut holds, and spreads
 * from face to face without crossing them. Both need the same list of cuts, for a way names its
 * cuts by their places in it.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import type { Part } from '../bodies/part.ts';
import { Edge } from '../topology/edge.ts';
import { Plane } from '../values/plane.ts';
import type { Vector } from '../values/vector.ts';

/**
 * A rectangle across the sheet, where a bend goes over into what lies beside it: `across` leads through the sheet,
 * `along` follows the bend.
 */
export interface Cut {
  readonly corner: Vector;
  readonly across: Vector;
  readonly along: Vector;
}

/** Faces that hang together without crossing a cut. */
export interface Region {
  /**
   * Places in the face list of the part given to `_regionsOf`. Each face is in exactly one region.
   */
  readonly faces: readonly number[];
  readonly ways: readonly Way[];
}

/** A way over to another region, along an edge that these cuts hold. */
export interface Way {
  readonly region: number;
  readonly cuts: readonly number[];
}

/** The part with its faces divided along the cuts. */
export function _divided(part: Part, cuts: readonly Cut[], what: string, hint: string): Part {
  if (cuts.length === 0) return part;
  using tool = new BrepHandle(sheetOf(cuts, what));
  const divided = kernelCall(what, () => ext.imprint_brep(part._brep, tool.brep), hint);
  const result = part._like(divided);
  result._h.imported = part._h.imported;
  return result;
}

function sheetOf(cuts: readonly Cut[], what: string): BrepId {
  const sheets = cuts.map(({ corner, across, along }) => {
    const corners = [corner, corner.add(across), corner.add(across).add(along), corner.add(along)];
    const sides = corners.map((start, at) =>
      k.create_line_segment(start.toArray(), corners[(at + 1) % 4]!.toArray()),
    );
    const normal = across.cross(along).normalized().toArray();
    return kernelCall(what, () => k.create_planar_faces(sides, normal));
  });
  // The single sheets are deleted whether or not combining succeeds. The combined one goes to the
  // caller, whose `BrepHandle` owns it.
  try {
    return ext.combine(sheets);
  } finally {
    for (const sheet of sheets) ext.delete_brep(sheet);
  }
}

/** The regions of a part that was divided along the cuts. */
export function _regionsOf(part: Part, cuts: readonly Cut[], tol: number): Region[] {
  const { vertices, edges, faces } = ext.brep_dump(part._brep, false);
  const items = k.brep_edges(part._brep);
  const facesOfEdge: number[][] = edges.map(() => []);
  for (const [face, { uses }] of faces.entries()) {
    for (const [edge] of uses[0]!.loops.flatMap((loop) => loop.edges)) {
      // A face that meets itself at a seam, as a full cylinder does, is noted once, so such an
      // edge has no second face and joins nothing.
      if (!facesOfEdge[edge]!.includes(face)) facesOfEdge[edge]!.push(face);
    }
  }
  const holders = cuts.map((cut) => holderOf(cut, tol));
  const cutsOfEdge = edges.map(({ v0, v1 }, edge) => {
    const ends = [vertices[v0]!, vertices[v1]!];
    const near = [...holders.keys()].filter((cut) => ends.every((end) => holders[cut]!(end)));
    if (near.length === 0) return near;
    // Both ends can lie in a rectangle while the edge bows out of it, as an arc may, so its middle
    // has to lie there too.
    const middle = Edge._of(part, items[edge]!).center().toArray();
    return near.filter((cut) => holders[cut]!(middle));
  });

  const regionOf: number[] = [];
  const neighbours: number[][] = faces.map(() => []);
  for (const [edge, [one, other]] of facesOfEdge.entries()) {
    if (other === undefined || cutsOfEdge[edge]!.length > 0) continue;
    neighbours[one!]!.push(other);
    neighbours[other]!.push(one!);
  }
  const members: number[][] = [];
  for (const first of faces.keys()) {
    if (regionOf[first] !== undefined) continue;
    const reached = new Set([first]);
    // Walking a Set also yields what is added on the way, so this one line reaches everything that
    // hangs together with `first`.
    for (const face of reached) for (const next of neighbours[face]!) reached.add(next);
    for (const face of reached) regionOf[face] = members.length;
    members.push([...reached]);
  }
  const ways = members.map((): Way[] => []);
  for (const [edge, found] of cutsOfEdge.entries()) {
    const [one, other] = facesOfEdge[edge]!.map((face) => regionOf[face]!);
    if (one === undefined || other === undefined || one === other || found.length === 0) continue;
    ways[one]!.push({ region: other, cuts: found });
    ways[other]!.push({ region: one, cuts: found });
  }
  return members.map((region, at) => ({ faces: region, ways: ways[at]! }));
}

/** Tells whether a point lies in the rectangle. */
function holderOf({ corner, across, along }: Cut, tol: number) {
  // Local x follows `across` and z the normal, so y follows `along` as long as the two are
  // perpendicular. `tol` widens the rectangle on every side.
  const plane = new Plane(corner, across, across.cross(along));
  const [width, length] = [across.length, along.length];
  return (point: readonly number[]): boolean => {
    const { x, y, z } = plane.toLocal(point);
    return Math.abs(z) <= tol && x >= -tol && x <= width + tol && y >= -tol && y <= length + tol;
  };
}
