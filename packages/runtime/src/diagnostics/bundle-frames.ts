/*
 * Moves stack frames from positions in the executed bundle to positions in its sources, after
 * `parseStackTrace` has split and classified the stack. Frames of other files pass through
 * unchanged and in order. Without a map, or with a damaged one, the whole list comes back as it
 * was.
 */
import { TraceMap } from '@jridgewell/trace-mapping';
import type { StackFrame } from '@zorlen/types';
import { traceFrame } from './source-positions.ts';
import { isForeignSource, normalizeEntryName } from './source-names.ts';

export interface BundleFrames {
  readonly frames: readonly StackFrame[];
  readonly sourceMapJson?: string | undefined;
  readonly resolveSourcePathFn?: ((source: string) => string) | undefined;
  readonly lastEntryName?: string | undefined;
}

/** Traces the frames of the executed bundle to the sources it was made from. */
export function applySourceMapToFrames({
  frames,
  sourceMapJson,
  resolveSourcePathFn = (source) => source,
  lastEntryName,
}: BundleFrames): readonly StackFrame[] {
  if (!sourceMapJson) return frames;
  const entryName = lastEntryName === undefined ? undefined : normalizeEntryName(lastEntryName);
  const isOfBundle = ({ fileName, lineNumber }: StackFrame) =>
    lineNumber !== 0 &&
    (/^(?:blob|data):/.test(fileName) || normalizeEntryName(fileName) === entryName);
  try {
    const map = new TraceMap(sourceMapJson);
    return frames.map((frame) => {
      const origin = isOfBundle(frame) ? traceFrame(map, frame) : undefined;
      if (!origin) return frame;
      // The context is judged by the raw name, because resolving it cuts off prefixes such as
      // `package:`.
      return {
        functionName: origin.name ?? frame.functionName,
        fileName: resolveSourcePathFn(origin.source),
        lineNumber: origin.lineNumber,
        columnNumber: origin.columnNumber,
        context: isForeignSource(origin.source) ? 'framework' : 'user',
      };
    });
  } catch {
    return frames; // a stack in the bundle's own lines is better than none
  }
}
