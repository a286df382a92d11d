import { getOwn } from '@zorlen/core';
import type { TessellationRequest } from '@zorlen/runtime';

/**
 * Angles stay above 0.3 radians: the rim of a hole that is rounded by 0.5 mm has 900 triangles at that angle, but
 * 8,000 at 0.1. Large curves follow the linear tolerance anyway.
 */
export const occtTessellationPresets = {
  low: { divisor: 500, angularTolerance: 30 },
  medium: { divisor: 2000, angularTolerance: 20 },
  high: { divisor: 8000, angularTolerance: 17.5 },
} as const;

/** What an explicit request leaves out, for a view and for an export. */
export const occtExplicitTessellationDefaults = {
  preview: { linearTolerance: 0.1, angularTolerance: 20 },
  export: { linearTolerance: 0.01, angularTolerance: 10 },
} as const;

const MIN_LINEAR_TOLERANCE = 0.001; // no machine makes anything finer

interface Tolerances {
  /** Millimetres. */
  readonly linearTolerance: number;
  /** Degrees. */
  readonly angularTolerance: number;
}

export interface OcctTessellationRequest {
  readonly tessellation: TessellationRequest;
  readonly explicitDefaults: Tolerances;
  /** The diagonal of the box around the model, in millimetres. */
  measureDiagonal(): number;
}

export interface OcctTessellation extends Tolerances {
  /** The preset's name, or "explicit". */
  readonly requested: string;
}

/** The absolute tolerances that a request means for a model of this size. */
export function resolveOcctTessellation({
  tessellation,
  explicitDefaults,
  measureDiagonal,
}: OcctTessellationRequest): OcctTessellation {
  if (typeof tessellation === 'string') {
    const preset = getOwn(occtTessellationPresets, tessellation) ?? occtTessellationPresets.medium;
    return {
      requested: tessellation,
      linearTolerance: presetLinearTolerance(measureDiagonal(), preset.divisor),
      angularTolerance: preset.angularTolerance,
    };
  }
  return {
    requested: 'explicit',
    linearTolerance: tessellation.linearTolerance ?? explicitDefaults.linearTolerance,
    angularTolerance: tessellation.angularTolerance ?? explicitDefaults.angularTolerance,
  };
}

function presetLinearTolerance(diagonal: number, divisor: number): number {
  // A model without extent has no diagonal either.
  if (!Number.isFinite(diagonal)) return occtExplicitTessellationDefaults.preview.linearTolerance;
  return Math.max(MIN_LINEAR_TOLERANCE, diagonal / divisor);
}

/** What OpenCascade's mesher takes. */
export interface MeshTolerances {
  /** Millimetres. */
  readonly linearTolerance: number;
  /** Radians. */
  readonly angularTolerance: number;
}

export function toMeshTolerances({
  linearTolerance,
  angularTolerance,
}: Tolerances): MeshTolerances {
  return { linearTolerance, angularTolerance: (angularTolerance * Math.PI) / 180 };
}
