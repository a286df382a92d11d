/*
 * Compares the region an export asks for with the one the model was built with. A mismatch throws,
 * a matching region gives one warning, and a whole model gives an empty list.
 */
import type { KernelIssue } from '@zorlen/types';
import { GranulithBuildError } from './build-error.ts';
import { kernelId } from './identity.ts';
import type { Region } from './options.ts';

/** Refuses to export another part of the model than the one that was built, and tells of the part that was. */
export function checkRegion(
  asked: Region | undefined,
  built: Region | undefined,
  exportId: string,
): KernelIssue[] {
  // Regions are compared by their numbers, so separate objects with equal corners match.
  if (keyOf(asked) !== keyOf(built)) {
    const message = `The ${exportId} export was asked for ${told(asked)}, but ${told(built)} was built. Build the model again with the same region.`;
    throw new GranulithBuildError([{ ...issueOf(built, message), severity: 'error' }]);
  }
  return built ? [issueOf(built, `The ${exportId} export holds only ${told(built)}.`)] : [];
}

/**
 * Corners [0, 0, 0] and [10, 10, 5] give "0 0 0 10 10 5", which can't equal 'all'.
 */
function keyOf(region: Region | undefined): string {
  return region ? [...region.min, ...region.max].join(' ') : 'all';
}

function told(region: Region | undefined): string {
  if (!region) return 'the whole model';
  return `the region from [${region.min.join(', ')}] to [${region.max.join(', ')}] mm`;
}

/**
 * The corners are copied, so the issue shares no array with the region. The throwing caller
 * overrides the severity.
 */
function issueOf(region: Region | undefined, message: string): KernelIssue {
  const corners = region && { region: { min: [...region.min], max: [...region.max] } };
  return {
    message,
    code: 'REPRESENTATION_UNSUPPORTED',
    type: 'runtime',
    severity: 'warning',
    details: { producer: { kernelId }, ...corners },
  };
}
