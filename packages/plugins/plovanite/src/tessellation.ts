import { getOwn } from '@zorlen/core';
import type { TessellationReport, TessellationRequest } from '@zorlen/runtime';

/** How finely the engine draws curves, in millimetres and degrees. What is absent is up to the model. */
export interface EngineTessellation {
  /** The preset's name, or "explicit". */
  readonly requested: string;
  /** Sides of a full circle. */
  readonly segments?: number;
  readonly linearTolerance?: number;
  readonly angularTolerance?: number;
}

/** The divisor gives the shortest side of a curve in a model of that diagonal. */
export const plovaniteTessellationPresets = {
  low: { divisor: 50, angularTolerance: 20 },
  medium: { divisor: 200, angularTolerance: 12 },
  high: { divisor: 1000, angularTolerance: 5 },
} as const;

/** No machine makes anything finer, and the language itself begins with 2 mm. */
export const presetLinearRange = { min: 0.05, max: 2 } as const;

export function resolvePlovaniteTessellation(
  request: TessellationRequest,
  diagonal: number,
): EngineTessellation {
  if (typeof request !== 'string') {
    const { segments, minimumSize, minimumAngle } = request;
    const linearTolerance = request.linearTolerance ?? minimumSize;
    const angularTolerance = request.angularTolerance ?? minimumAngle;
    return {
      requested: 'explicit',
      ...(segments !== undefined && { segments }),
      ...(linearTolerance !== undefined && { linearTolerance }),
      ...(angularTolerance !== undefined && { angularTolerance }),
    };
  }
  const preset =
    getOwn(plovaniteTessellationPresets, request) ?? plovaniteTessellationPresets.medium;
  const { min, max } = presetLinearRange;
  if (!(diagonal > 0 && diagonal < Infinity)) {
    return {
      requested: request,
      linearTolerance: max,
      angularTolerance: preset.angularTolerance,
    };
  }
  const linearTolerance = Math.min(max, Math.max(min, diagonal / preset.divisor));
  const chordAngle = chordAngleOf(linearTolerance, diagonal);
  return {
    requested: request,
    linearTolerance,
    angularTolerance: Math.min(preset.angularTolerance, chordAngle),
  };
}

/** The angle whose chord on a circle of the diameter stays that close to the arc. */
function chordAngleOf(tolerance: number, diameter: number): number {
  const cosine = 1 - Math.min(1, (2 * tolerance) / diameter);
  return (2 * Math.acos(cosine) * 180) / Math.PI;
}

/** The language's own resolution, with whatever the model sets. */
export const scriptResolution: EngineTessellation = { requested: 'script' };

/** A key that is equal for what renders alike, whatever it was called. */
export function resolutionKey({
  segments,
  linearTolerance,
  angularTolerance,
}: EngineTessellation): string {
  return `${segments} ${linearTolerance} ${angularTolerance}`;
}

export interface PlovaniteRequest {
  readonly tessellation: TessellationRequest | undefined;
  /** The preset that a view gets that asks for none. */
  readonly laneDefault: string;
  readonly diagonal: number;
  readonly isScriptOwned: boolean;
}

/**
 * A model is shown as it is written, so that what one sees while one writes is what other programs for the language
 * show. Other presets change that only where the model leaves it open; explicit values always count.
 */
export function resolvePlovaniteRequest({
  tessellation,
  laneDefault,
  diagonal,
  isScriptOwned,
}: PlovaniteRequest): EngineTessellation {
  const request = tessellation ?? laneDefault;
  const isAsWritten = typeof request === 'string' && (request === laneDefault || isScriptOwned);
  return isAsWritten
    ? { ...scriptResolution, requested: request }
    : resolvePlovaniteTessellation(request, diagonal);
}

/** Whether a source sets the resolution for all of the model, rather than for single shapes. */
export function scriptOwnedResolution(sources: Iterable<string>): boolean {
  return [...sources].some((source) => /^\s*\$f[nas]\s*=(?!=)/m.test(source));
}

export function createPlovaniteTessellationReport(
  resolution: EngineTessellation,
  { triangleCount, vertexCount }: { triangleCount: number; vertexCount: number },
  elapsed: number,
): TessellationReport {
  return { ...resolution, triangles: triangleCount, vertices: vertexCount, elapsed };
}
