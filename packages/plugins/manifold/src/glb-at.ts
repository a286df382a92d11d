/*
 * Gives the GLB of an evaluated model at a requested detail. It first compares how the circles
 * would be divided at both details, and returns the GLB at hand if nothing differs. Otherwise the
 * program is meshed again, through a store of runs that is shared by all calls.
 */
import { isEqual } from '@zorlen/core';
import { createLastRuns } from '@zorlen/runtime/kernel-services';
import type { ManifoldHandle } from './handle.ts';
import type { ManifoldLibrary } from './library.ts';
import type { MeasuredGlb } from './measure.ts';
import { meshProgram, runAlone, setDetail, type ManifoldContext, type RunServices } from './run.ts';
import type { CircleDetail } from './tessellation.ts';

const runUnlessLast = createLastRuns<MeasuredGlb>();

/** The model at this detail. It runs again only if that divides one of its circles otherwise. */
export async function glbAt(
  { glb, program }: Required<ManifoldHandle>,
  { linearTolerance, angularTolerance, segments }: CircleDetail,
  runtime: RunServices,
  context: ManifoldContext,
): Promise<MeasuredGlb> {
  // Built with its keys in a fixed order, so that equal details give the same JSON, which is the
  // key of a run.
  const detail = { linearTolerance, angularTolerance, ...(segments !== undefined && { segments }) };
  if (await drawsSameCircles(program, detail, context.library)) return { glb, ...program };
  return runUnlessLast(program, JSON.stringify(detail), () =>
    meshProgram(program, detail, runtime, context),
  );
}

async function drawsSameCircles(
  { detail: evaluated, openRadii }: Required<ManifoldHandle>['program'],
  requested: CircleDetail,
  library: ManifoldLibrary,
): Promise<boolean> {
  if (isEqual(evaluated, requested)) return true;
  // Without the radii there is nothing to compare, so the program has to run again. An empty list
  // is different: it gives equal counts, and the GLB is kept.
  if (!openRadii) return false;
  const countSegments = (detail: CircleDetail) => {
    setDetail(library, detail);
    return openRadii.map((radius) => library.wasm.getCircularSegments(radius));
  };
  // Counting sets the detail of the library itself, so no other run may come between. The
  // requested detail is the one left set.
  return runAlone(library, async () => isEqual(countSegments(evaluated), countSegments(requested)));
}
