/*
 * Merges the engine's located diagnostics with its plain text output into one list of issues. Text
 * is split into lines, blank ones are dropped, and repeats are removed last. Diagnostics go in
 * first, so where a text line repeats one, the entry with a location stays.
 */
import type { ErrorLocation, KernelIssue } from '@zorlen/types';
import type { RenderResult } from './engine.ts';

type Told = Pick<RenderResult, 'diagnostics' | 'warnings' | 'geomErrors' | 'error'>;

/** What the engine tells of a model, each thing once. */
export function collectIssues(
  { diagnostics, warnings, geomErrors, error }: Told,
  source: string,
  entryPath: string,
): KernelIssue[] {
  const linesOf = (text: string, severity: KernelIssue['severity']) =>
    text
      .split('\n')
      .filter((line) => line.trim() !== '')
      .map((message): KernelIssue => ({ message, severity, code: 'RUNTIME', type: 'kernel' }));
  const issues: KernelIssue[] = [
    ...diagnostics.map(({ message, severity, start }): KernelIssue => ({
      message,
      severity,
      code: 'RUNTIME',
      type: 'compilation',
      location: byteOffsetLocation(source, entryPath, start),
    })),
    ...linesOf(warnings, 'warning'),
    ...linesOf(geomErrors, 'error'),
    ...(error === undefined ? [] : linesOf(error.replaceAll('\n', ' '), 'error')),
  ];
  const known = new Set<string>();
  return issues.filter(({ severity, message }) => {
    // The location is no part of the key: the same message at two places is told once, at the
    // first.
    const key = `${severity} ${message}`;
    const isNew = !known.has(key);
    known.add(key);
    return isNew;
  });
}

/** The place of a byte of the source's UTF-8 text, as editors count it. */
export function byteOffsetLocation(
  source: string,
  fileName: string,
  byteOffset: number,
): ErrorLocation {
  const bytes = new TextEncoder().encode(source);
  const before = new TextDecoder('utf-8', { ignoreBOM: true }).decode(
    bytes.subarray(0, Math.max(0, byteOffset)),
  );
  const lines = before.split('\n');
  return {
    fileName,
    startLineNumber: lines.length,
    startColumn: lines.at(-1)!.length + 1,
  };
}
