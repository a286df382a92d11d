import { getOwn } from '@zorlen/core';
import type { TessellationReport, TessellationRequest } from '@zorlen/runtime';
import { LIBRARY_SEGMENTS } from './default-segments.ts';

/** Views ask for "medium", which needs no second run of the model. */
const segmentsByPreset = { low: 16, medium: LIBRARY_SEGMENTS, high: 64 };

const MIN_SEGMENTS = 4; // the library refuses spheres of fewer
const MAX_SEGMENTS = 720; // a sphere has half the square of it in faces

export type JscadTessellation = Required<
  Pick<TessellationReport, 'requested' | 'segments' | 'angularTolerance'>
>;

/**
 * How many segments circles get for a request. Tolerances in millimetres say nothing here: no size is known
 * before a circle is made.
 */
export function resolveJscadTessellation(request: TessellationRequest): JscadTessellation {
  const asked = typeof request === 'string' ? presetSegments(request) : explicitSegments(request);
  const segments = Math.min(MAX_SEGMENTS, Math.max(MIN_SEGMENTS, asked));
  return {
    requested: typeof request === 'string' ? request : 'explicit',
    segments,
    angularTolerance: 360 / segments,
  };
}

function presetSegments(preset: string): number {
  return getOwn(segmentsByPreset, preset) ?? LIBRARY_SEGMENTS;
}

function explicitSegments({
  segments,
  angularTolerance,
  minimumAngle,
}: Exclude<TessellationRequest, string>): number {
  const angle = angularTolerance ?? minimumAngle ?? 360 / LIBRARY_SEGMENTS;
  return segments ?? Math.ceil(360 / angle);
}
