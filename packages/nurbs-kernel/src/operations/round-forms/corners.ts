/*
 * Turns an open sheet into a solid: edges with a single use are grouped into holes, each hole gets
 * a cap, and sheet and caps are sewn together and enclosed.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { type Body, createBody } from '../../bodies/body.ts';
import type { BodyData } from '../../bodies/data.ts';
import { marksInOrder } from '../../bodies/descent.ts';
import { usesOf } from '../../bodies/edge-angles.ts';
import { linkedGroups } from '../../bodies/linked-groups.ts';
import { compoundOf } from '../../bodies/native-shapes.ts';
import { enclose, sew } from '../../bodies/sew.ts';
import { noResult } from '../../runtime/failures.ts';
import { sizeOf, spanGapOf, spanHole } from '../span-outline.ts';

/** The solid of a sheet, which it takes over, and of smooth faces that close its holes. */
export function withCorners(oc: OpenCascadeInstance, sheet: Body): Body {
  using stack = new DisposableStack();
  // Bodies adopted here are released on exit, also after a throw; the enclosed result isn't
  // adopted, so it outlives the call.
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  owned(sheet);
  const holes = holesIn(sheet.data);
  const caps = holes.map((hole) => {
    const cap = spanHole(oc, sheet, hole);
    if (cap) return owned(cap);
    throw noResult('a corner where rounds meet has no smooth surface');
  });
  const parts = [sheet, ...caps];
  const shapes = parts.map(({ shape }) => shape);
  const pieces = owned(createBody(oc, compoundOf(oc, shapes)));
  // The parts stand in the same order as the shapes in the compound, sheet first.
  pieces.marks = marksInOrder(parts);
  const size = sizeOf(holes.flat().map((edge) => sheet.data.edges[edge]!.curve!));
  return enclose(oc, owned(sew(oc, pieces, spanGapOf(size)).body));
}

/** The edges around each hole of a sheet. */
export function holesIn(data: BodyData): number[][] {
  // An edge with two uses has a face on both sides. Edges without a curve are skipped, which
  // `curve!` in withCorners relies on.
  const open = usesOf(data).flatMap((uses, edge) =>
    uses.length === 1 && data.edges[edge]!.curve ? [edge] : [],
  );
  return linkedGroups(open, (edge) => [data.edges[edge]!.start, data.edges[edge]!.end]);
}
