import { originalPositionFor, type TraceMap } from '@jridgewell/trace-mapping';
import type { StackFrame } from '@zorlen/types';

/** Where the map says that a frame comes from, or nothing. Throws for a map whose mappings can't be read. */
export function traceFrame(map: TraceMap, { lineNumber, columnNumber }: StackFrame) {
  const { source, line, column, name } = originalPositionFor(map, {
    line: lineNumber,
    column: Math.max(columnNumber, 1) - 1,
  });
  return source === null ? undefined : { source, lineNumber: line, columnNumber: column + 1, name };
}
