import type { TraceMap } from '@jridgewell/trace-mapping';
import type { StackFrame } from '@zorlen/types';
import { traceFrame } from './source-positions.ts';

/** Recognises the frames of one kernel library. */
export interface LibrarySourcePattern {
  /** Occurs in the file names of the library's frames. */
  readonly pattern: string;
  /** The name under which model code imports the library; its sources are shown below it. */
  readonly moduleName: string;
}

/**
 * Traces frames inside kernel libraries to the libraries' own sources. `getSourceMapConsumer` gives a
 * library's map, which its owner parses once.
 */
export function applyLibrarySourceMaps(
  frames: readonly StackFrame[],
  patterns: readonly LibrarySourcePattern[],
  getSourceMapConsumer: (moduleName: string) => TraceMap | undefined,
): readonly StackFrame[] {
  return frames.map((frame) => {
    if (frame.context !== 'framework' || !frame.fileName || !frame.lineNumber) return frame;
    const library = patterns.find(({ pattern }) => frame.fileName.includes(pattern));
    if (!library) return frame;
    const { moduleName, pattern } = library;
    const origin = traceLibraryFrame(frame, () => getSourceMapConsumer(moduleName));
    return {
      ...frame,
      ...(origin && { lineNumber: origin.lineNumber, columnNumber: origin.columnNumber }),
      functionName: origin?.name ?? frame.functionName,
      fileName: resolveLibrarySourcePath(moduleName, origin?.source ?? frame.fileName, pattern),
    };
  });
}

function traceLibraryFrame(frame: StackFrame, getMap: () => TraceMap | undefined) {
  try {
    const map = getMap();
    return map && traceFrame(map, frame);
  } catch {
    return undefined;
  }
}

/** Shows a library's source below the library's name, wherever it was built or installed. */
export function resolveLibrarySourcePath(
  moduleName: string,
  rawSourcePath: string,
  stripPattern = '',
): string {
  const path = rawSourcePath.replace(/^file:\/\//, '');
  const folder = [stripPattern, `node_modules/${moduleName}/`].find(
    (candidate) => candidate !== '' && path.includes(candidate),
  );
  const inLibrary =
    folder === undefined
      ? path.replace(/^(?:\.\.\/)*(?:\.\/)?/, '')
      : path.slice(path.indexOf(folder) + folder.length);
  return `${moduleName}/${inLibrary}`.replaceAll(/[\\/]+/g, '/');
}

/**
 * Gives functions and classes that a library's build shortened the names that the library exports. For kernels that show
 * frames of their library, behind `applyLibrarySourceMaps`.
 */
export function demangleStackFrames(
  frames: readonly StackFrame[],
  exportNames: ReadonlyMap<string, string>,
): readonly StackFrame[] {
  const exportNameOf = (name: string): string => {
    const dot = name.indexOf('.');
    const owner = dot > 0 ? exportNames.get(name.slice(0, dot)) : undefined;
    return owner === undefined ? (exportNames.get(name) ?? name) : owner + name.slice(dot);
  };
  return frames.map((frame) => ({ ...frame, functionName: exportNameOf(frame.functionName) }));
}
