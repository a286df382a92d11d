import { getOwn } from '@zorlen/core';
import type { TessellationReport, TessellationRequest } from '@zorlen/runtime';

/** How the library divides a circle whose model leaves that open: by whichever of the two gives fewer sides. */
export interface CircleDetail extends Required<
  Pick<TessellationReport, 'linearTolerance' | 'angularTolerance'>
> {
  /** The segments of each circle, which override both tolerances. */
  readonly segments?: number;
}

export interface ManifoldTessellation extends CircleDetail {
  readonly requested: string;
}

/** What the library does by itself. */
const circularDefaults = { linearTolerance: 1, angularTolerance: 10 };

/**
 * A preset's side of a circle is the model's diagonal by the divisor, and no side turns by more than the angle.
 * Views ask for "medium", which is the library's own detail for models from 50 mm on.
 */
export const manifoldTessellationPresets = {
  low: { divisor: 25, angularTolerance: 20 },
  medium: { divisor: 50, angularTolerance: 10 },
  high: { divisor: 400, angularTolerance: 5 },
};

/** Millimetres. */
export const presetLinearRange = { min: 0.01, max: circularDefaults.linearTolerance };

export function resolveManifoldTessellation(
  request: TessellationRequest,
  diagonal: number,
): ManifoldTessellation {
  if (typeof request !== 'string') {
    const { linearTolerance, angularTolerance, segments } = request;
    return {
      requested: 'explicit',
      linearTolerance: linearTolerance ?? circularDefaults.linearTolerance,
      angularTolerance: angularTolerance ?? circularDefaults.angularTolerance,
      ...(segments !== undefined && { segments }),
    };
  }
  const preset = getOwn(manifoldTessellationPresets, request) ?? manifoldTessellationPresets.medium;
  const { min, max } = presetLinearRange;
  if (!(diagonal > 0 && diagonal < Infinity)) {
    return { requested: request, linearTolerance: max, angularTolerance: preset.angularTolerance };
  }
  const linearTolerance = Math.min(max, Math.max(min, diagonal / preset.divisor));
  const chordAngle = chordAngleOf(linearTolerance, diagonal);
  return {
    requested: request,
    linearTolerance,
    angularTolerance: Math.min(preset.angularTolerance, chordAngle),
  };
}

/** The angle in degrees of a chord that lies at most so far off a circle of this diameter. */
function chordAngleOf(sagitta: number, diameter: number): number {
  return (2 * Math.acos(1 - Math.min(1, (2 * sagitta) / diameter)) * 180) / Math.PI;
}

/** What views ask for by themselves. It is the library's own detail as long as the model's size is unknown. */
export function mediumDetailOf(diagonal = NaN): CircleDetail {
  const { linearTolerance, angularTolerance } = resolveManifoldTessellation('medium', diagonal);
  return { linearTolerance, angularTolerance };
}
