/*
 * Checks the files of a successful export before they are handed on. Faults in the paths and in
 * the contents are gathered over the whole list, so that one answer names them all, and a single
 * fault turns the success into a failure. Results that had failed already pass through untouched.
 */
import type { KernelIssue } from '@zorlen/types';
import { validateArtifactPaths } from '../contracts/content/artifacts.ts';
import type { ExportFile, TranscodeResult } from '../contracts/results.ts';

/** Refuses files that a client couldn't write into one folder or wouldn't know what to do with. */
export function finalizeExportArtifactSet(result: TranscodeResult): TranscodeResult {
  if (!result.success) return result;
  // An empty list has no file to carry a fault, so it gets one for the whole set.
  const faults =
    result.data.length === 0
      ? [artifactSetIssue('expected at least one file', { actualCount: 0 })]
      : [...pathFaults(result.data), ...result.data.flatMap(contentFaults)];
  // The result's earlier issues stay in front of the new ones; the files themselves are dropped.
  return faults.length === 0 ? result : { success: false, issues: [...result.issues, ...faults] };
}

function pathFaults(files: readonly ExportFile[]): KernelIssue[] {
  return validateArtifactPaths(files).map(({ index, name, reason }) => {
    const fault =
      reason === 'duplicate-path' ? 'duplicates an earlier path' : 'has an unsafe relative path';
    return artifactSetIssue(`file ${index} ${fault}`, { index, name });
  });
}

/**
 * The index comes from flatMap and is the file's place in the list, counted from 0.
 */
function contentFaults({ name, bytes, mimeType }: ExportFile, index: number): KernelIssue[] {
  const faults: KernelIssue[] = [];
  // The declared type promises bytes already; the cast lets the check run on what is really there.
  if (!((bytes as unknown) instanceof Uint8Array)) {
    faults.push(artifactSetIssue(`file ${index} has invalid bytes`, { index, name }));
  }
  if (typeof mimeType !== 'string' || mimeType.trim() === '') {
    faults.push(artifactSetIssue(`file ${index} has no MIME type`, { index, name }));
  }
  // Both checks run, so a file with neither bytes nor a MIME type gives two issues.
  return faults;
}

function artifactSetIssue(
  fault: string,
  details: Readonly<Record<string, string | number>>,
): KernelIssue {
  const message = `Invalid export files: ${fault}`;
  return { message, code: 'ARTIFACT_SET_INVALID', type: 'runtime', severity: 'error', details };
}
