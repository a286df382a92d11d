import { decodedMappings, TraceMap } from '@jridgewell/trace-mapping';
import type { ErrorLocation, StackFrame } from '@zorlen/types';

/** The place in the person's own source that a stack points at, with the extent of the failed expression. */
export function deriveLocationFromFrames(
  frames: readonly StackFrame[],
  sourceMapJson?: string,
  resolveSourcePathFn?: (source: string) => string,
): ErrorLocation | undefined {
  const frame = frames.find(({ context }) => context === 'user');
  if (!frame?.fileName || !frame.lineNumber) return undefined;
  const { fileName, lineNumber } = frame;
  const startColumn = frame.columnNumber || 1;
  const start = { fileName, startLineNumber: lineNumber, startColumn };
  if (!sourceMapJson) return start;
  try {
    const extent = computeExpressionExtentFromSourceMap({
      sourceMapJson,
      fileName,
      lineNumber,
      startColumn,
      resolveSourcePathFn,
    });
    return extent ? { ...start, ...extent, endLineNumber: lineNumber } : start;
  } catch {
    return start;
  }
}

export interface ExpressionStart {
  readonly sourceMapJson: string;
  readonly fileName: string;
  readonly lineNumber: number;
  readonly startColumn: number;
  readonly resolveSourcePathFn?: ((source: string) => string) | undefined;
}

/**
 * The columns from an expression's start to the last thing on its line that the map knows. The start of a
 * called member moves onto its dot. Throws for a malformed map.
 */
export function computeExpressionExtentFromSourceMap({
  sourceMapJson,
  fileName,
  lineNumber,
  startColumn,
  resolveSourcePathFn = (source) => source,
}: ExpressionStart): { readonly startColumn: number; readonly endColumn: number } | undefined {
  const map = new TraceMap(sourceMapJson);
  const source = map.resolvedSources.findIndex((name) => resolveSourcePathFn(name) === fileName);
  if (source === -1) return undefined;
  const text = map.sourcesContent?.[source]?.split('\n')[lineNumber - 1];
  const start = text?.[startColumn - 2] === '.' ? startColumn - 1 : startColumn;

  let last = -1;
  for (const generatedLine of decodedMappings(map)) {
    for (const [, ofSource, line, column] of generatedLine) {
      if (ofSource !== source || line !== lineNumber - 1 || column === undefined) continue;
      last = Math.max(last, column);
    }
  }
  return last < start - 1 ? undefined : { startColumn: start, endColumn: last + 2 };
}
