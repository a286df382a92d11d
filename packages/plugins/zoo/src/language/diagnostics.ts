import type { ErrorLocation, KernelIssue } from '@zorlen/types';
import type { SourceRange } from './errors.ts';
import type { KclDiagnostic, ModuleFiles } from './outcomes.ts';
import { ENTRY_MODULE, locateByte, type SourceText } from './source-offsets.ts';

/** The project's files, by the ids that the library gives to modules. Its own modules aren't there. */
export type ModuleTexts = ReadonlyMap<number, SourceText>;

/** Tells what the library found wrong, each at its place in its own file. */
export function mapCompilationErrorsToKernelIssues(
  diagnostics: readonly KclDiagnostic[],
  modules: ModuleTexts,
): KernelIssue[] {
  return diagnostics.map(({ message, severity, sourceRange }) => {
    const location = locateRange(sourceRange, modules);
    return {
      message,
      code: 'BUNDLER_FAILED',
      type: 'compilation',
      severity: severity === 'Warning' ? 'warning' : 'error',
      ...(location && { location }),
    };
  });
}

/** Where a range is, with its end where that is in the same line. */
export function locateRange(
  [start, end, moduleId]: SourceRange,
  modules: ModuleTexts,
): ErrorLocation | undefined {
  const module = modules.get(moduleId);
  if (!module) return undefined;
  const { fileName, source } = module;
  const first = locateByte(source, start);
  const last = locateByte(source, end);
  return {
    fileName,
    startLineNumber: first.line,
    startColumn: first.column + 1,
    ...(last.line === first.line &&
      last.column > first.column && { endLineNumber: last.line, endColumn: last.column + 1 }),
  };
}

/**
 * Reads the project's files that the ranges lie in. A fault within the library's own functions is found by the call
 * that led there, which another range names.
 */
export async function readModuleTexts(
  ranges: readonly SourceRange[],
  entry: SourceText,
  filenames: ModuleFiles,
  readText: (path: string) => Promise<string>,
): Promise<ModuleTexts> {
  const modules = new Map([[ENTRY_MODULE, entry]]);
  for (const [, , moduleId] of ranges) {
    const file = filenames[moduleId];
    if (modules.has(moduleId) || file?.type !== 'Local') continue;
    try {
      modules.set(moduleId, { fileName: file.value, source: await readText(file.value) });
    } catch {
      // The file went away while its fault was told.
    }
  }
  return modules;
}
