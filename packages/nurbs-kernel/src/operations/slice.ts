import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { Body, createBody } from '../bodies/body.ts';
import { bodyOfPieces } from '../bodies/descent.ts';
import { nearestOf } from '../bodies/distance.ts';
import { descentThrough, facesAfter } from '../bodies/history.ts';
import { freeBody } from '../bodies/lending.ts';
import { closestOnFace } from '../bodies/closest-on-face.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { BrepId } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult } from '../runtime/failures.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { dot, subtract, type Vector } from '../vectors.ts';

/** Cutting solids along sheets. */
export interface SliceCalls {
  /**
   * What lies in front of a sheet, or behind it: a new body in place of the target, which is freed with the sheet. On
   * failure both stay. Where the sheet doesn't cut the target in two, one side is empty.
   */
  slice(target: BrepId, sheet: BrepId, behind: boolean): BrepId;
}

export function sliceCalls(kernel: Kernel): SliceCalls {
  const { oc, bodies } = kernel;
  return {
    slice(targetId, sheetId, behind) {
      if (targetId === sheetId) throw invalidInput('a body is not cut along itself');
      const [target, sheet] = [bodies.get(targetId), bodies.get(sheetId)];
      const result = bodies.add(slice(oc, target, sheet, behind));
      for (const [id, body] of [
        [targetId, target],
        [sheetId, sheet],
      ] as const) {
        bodies.delete(id);
        freeBody(kernel, body);
      }
      return result;
    },
  };
}

/** The solids that lie in front of a sheet, or behind it. */
function slice(oc: OpenCascadeInstance, target: Body, sheet: Body, behind: boolean): Body {
  using splitter = new oc.BRepAlgoAPI_Splitter();
  withShapeList(oc, [target.shape], (targets) => splitter.SetArguments(targets));
  withShapeList(oc, [sheet.shape], (tools) => splitter.SetTools(tools));
  splitter.SetNonDestructive(true); // copies of a body have their solid in common
  using progress = new oc.Message_ProgressRange();
  splitter.Build(progress);
  if (!splitter.IsDone() || splitter.HasErrors()) throw noResult('the sheet does not cut the body');
  const pieces = createBody(oc, splitter.Shape());
  try {
    pieces.marks = descentThrough(splitter, [target, sheet], pieces);
    const cuts = new Set(facesAfter(splitter, sheet, pieces).flat());
    const solids = pieces.prototype.nativeSolids.filter(
      (_, solid) => isBehind(pieces, solid, cuts, sheet) === behind,
    );
    return bodyOfPieces(pieces, compoundOf(oc, solids));
  } finally {
    pieces.release();
  }
}

/** A solid that the sheet cut off has the sheet as a wall. Others must lie wholly on one side of it. */
function isBehind({ data }: Body, solid: number, cuts: ReadonlySet<number>, sheet: Body): boolean {
  const walls = data.shells.filter((shell) => shell.solid === solid).flatMap(({ faces }) => faces);
  const cut = walls.find(({ face }) => cuts.has(face));
  if (cut) {
    const wall = data.faces[cut.face]!;
    const { middle } = regionOf(wall);
    const { normal } = frontAt(sheet, pointOnSurface(wall.surface, ...middle));
    return dot(outwardNormalOf({ ...wall, natural: cut.natural }, ...middle), normal) > 0;
  }
  const corners = walls.flatMap(({ face }) =>
    data.faces[face]!.loops.flat().map(({ edge }) => data.vertices[data.edges[edge]!.start]!.point),
  );
  const heights = corners.map((corner) => {
    const { point, normal } = frontAt(sheet, corner);
    return dot(subtract(corner, point), normal);
  });
  const [low, high] = [Math.min(...heights), Math.max(...heights)];
  if (low < -TOUCHING && high > TOUCHING)
    throw noResult('the sheet ends before a piece of the body');
  return -low > high;
}

const TOUCHING = 1e-6;

/** The nearest point of a sheet, and the normal there. */
export function frontAt({ data }: Body, target: Vector) {
  const { face, point } = nearestOf(data, target);
  const front = data.faces[face]!;
  const { u, v } = closestOnFace(data, front, target);
  return { point, normal: outwardNormalOf(front, u, v) };
}
