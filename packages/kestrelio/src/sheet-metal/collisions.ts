import { ext, k } from '../kernel/module.ts';
import type { Part } from '../bodies/part.ts';

/**
 * Whether two groups of a part's faces run through each other. No kernel check tells, since each face by itself is
 * sound. Bodies that cross have an edge of one that pierces a face of the other; edges that only end on a face, or run
 * along it, touch.
 */
export function _runThrough(
  part: Part,
  some: readonly number[],
  others: readonly number[],
  tol: number,
): boolean {
  const items = k.brep_faces(part._brep);
  return (
    pierces(
      some.map((face) => items[face]!),
      others.map((face) => items[face]!),
      tol,
    ) ||
    pierces(
      others.map((face) => items[face]!),
      some.map((face) => items[face]!),
      tol,
    )
  );
}

type KernelFaces = ReturnType<typeof k.brep_faces>;

function pierces(from: KernelFaces, into: KernelFaces, tol: number): boolean {
  const edges = new Set(from.flatMap((face) => k.face_edges(face)));
  for (const edge of into.flatMap((face) => k.face_edges(face))) edges.delete(edge);
  return edges.values().some((edge) => {
    const curve = k.edge_curve(edge);
    const [start, end] = k.edge_parameter_range(edge);
    const margin = (end - start) * Math.min(0.1, (10 * tol) / ext.curve_length(curve, start, end));
    return ext
      .intersect_curve_faces(curve, start, end, into, tol)
      .some(
        (place) => place.end === undefined && place.t > start + margin && place.t < end - margin,
      );
  });
}
