/*
 * Flattens a mesh report into span attributes named `tessellation.*`, and gives an empty object
 * when there is no report.
 */
import type { SpanAttributes } from '../contracts/kernel-runtime.ts';
import type { TessellationReport } from '../contracts/tessellation.ts';

const prefix = 'tessellation';

/** What the span of a render tells of its mesh. */
export function tessellationSpanAttributes(report: TessellationReport | undefined): SpanAttributes {
  if (!report) return {};
  const { triangles, vertices, elapsed, requested } = report;
  const { linearTolerance, angularTolerance, voxelSize } = report;
  // A request for 'medium' gives form 'preset' and preset 'medium', 'explicit' gives the form
  // alone, and no request gives neither.
  const isExplicit = requested === 'explicit';
  const attributes = {
    triangles,
    vertices,
    elapsed,
    form: requested === undefined ? undefined : isExplicit ? requested : 'preset',
    preset: isExplicit ? undefined : requested,
    linearTolerance,
    angularTolerance,
    voxelSize,
  };
  // Only undefined is dropped, so a count of 0 stays.
  return Object.fromEntries(
    Object.entries(attributes).flatMap(([name, value]) =>
      value === undefined ? [] : [[`${prefix}.${name}`, value]],
    ),
  );
}
