import type { StackFrame } from '@zorlen/types';
import { restoreBuiltIns } from '../model-globals/built-ins.ts';
import { applySourceMapToFrames } from './bundle-frames.ts';
import { defaultClassifyFrame, type FrameClassifier } from './frame-classifiers.ts';

export interface StackTraceOptions {
  readonly classifyFrame?: FrameClassifier;
  /** The source map of the bundle that ran, as JSON text. */
  readonly sourceMap?: string | undefined;
  /** The name under which the bundle ran. */
  readonly lastEntryName?: string | undefined;
  /** Gives the project's path for a source of the map. */
  readonly resolveSourcePath?: (source: string) => string;
}

/** The calls that led to an error, innermost first, with those of the bundle traced back to its sources. */
export function parseStackTrace(
  error: unknown,
  {
    classifyFrame = defaultClassifyFrame,
    sourceMap,
    lastEntryName,
    resolveSourcePath,
  }: StackTraceOptions = {},
): readonly StackFrame[] {
  const frames = stackOf(error)
    .split('\n')
    .flatMap((line): StackFrame[] => {
      const frame = parseStackLine(line);
      return frame ? [{ ...frame, context: classifyFrame(frame.fileName) }] : [];
    });
  return applySourceMapToFrames({
    frames,
    sourceMapJson: sourceMap,
    resolveSourcePathFn: resolveSourcePath,
    lastEntryName,
  });
}

/** The stack as text; empty when there is none. Never throws. */
export function stackOf(error: unknown): string {
  restoreBuiltIns(); // stacks are written when they are read, by a function that models can replace
  try {
    return error instanceof Error && typeof error.stack === 'string' ? error.stack : '';
  } catch {
    return ''; // a model made this error itself, and its stack throws
  }
}

// Messages stand in the same text and may be long: no step looks at a character more than a few times.

function parseStackLine(line: string): Omit<StackFrame, 'context'> | undefined {
  const position = /:(\d+):(\d+)(\)?)$/.exec(line);
  if (!position) return undefined;
  const [, lineNumber, columnNumber, parenthesis] = position;
  const place = parsePlace(line.slice(0, position.index), parenthesis === ')');
  return place && { ...place, lineNumber: Number(lineNumber), columnNumber: Number(columnNumber) };
}

function parsePlace(text: string, inParentheses: boolean) {
  const call = /^\s*at\s+(\S.*)$/.exec(text)?.[1];
  if (inParentheses) {
    // "at extrude (file:///tmp/model.mjs"
    const [, name, fileName] = /^(.*?\S)\s+\((.+)$/.exec(call ?? '') ?? [];
    if (name === undefined || fileName === undefined) return undefined;
    return { functionName: name.replace(/^Proxy\./, ''), fileName: withoutEvalCaller(fileName) };
  }
  // "at file:///tmp/model.mjs", with "async" where a module waited
  if (call !== undefined) {
    const fileName = withoutEvalCaller(call.replace(/^async\s+/, ''));
    return { functionName: '<anonymous>', fileName };
  }
  // "extrude@file:///tmp/model.mjs"
  const [, functionName, fileName] = /^(.*)@(.+)$/.exec(text) ?? [];
  if (functionName === undefined || fileName === undefined) return undefined;
  return { functionName, fileName };
}

/**
 * Bindings of native libraries build functions from text. Those run in "<anonymous>", not in the file that
 * built them: "eval at bind (file:///tmp/lib.mjs:1:2), <anonymous>".
 */
function withoutEvalCaller(fileName: string): string {
  return fileName.replace(/^eval at .*, /, '');
}
