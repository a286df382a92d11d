import type { KernelIssue } from '@zorlen/types';
import type { ZooContext } from './context.ts';
import { kernelId } from './identity.ts';
import {
  locateRange,
  mapCompilationErrorsToKernelIssues,
  readModuleTexts,
  type ModuleTexts,
} from './language/diagnostics.ts';
import type { KclError } from './language/errors.ts';
import { KclWasmError, mapErrorToKclError } from './language/library-failures.ts';
import { issueOfOpenBracket } from './language/open-bracket.ts';
import type { KclDiagnostic, ModuleFiles } from './language/outcomes.ts';
import { ENTRY_MODULE, type SourceText } from './language/source-offsets.ts';
import { hintAtMissingName } from './language/unnamed-argument.ts';
import type { SolidNames } from './topology/solid-names.ts';
import type { SceneFile } from './wire/engine-connection.ts';

/** What the library found wrong with a model. */
export async function issuesOfDiagnostics(
  diagnostics: readonly KclDiagnostic[],
  entry: SourceText,
  filenames: ModuleFiles,
  readText: (path: string) => Promise<string>,
): Promise<KernelIssue[]> {
  const ranges = diagnostics.map(({ sourceRange }) => sourceRange);
  const modules = await readModuleTexts(ranges, entry, filenames, readText);
  return mapCompilationErrorsToKernelIssues(diagnostics, modules);
}

/** Warns of solids that can't be printed as they are shown. */
export async function issuesOfBrokenSolids(
  { brokenSolids = [] }: SceneFile,
  names: SolidNames,
): Promise<KernelIssue[]> {
  if (brokenSolids.length === 0) return [];
  const { createBrokenShapeIssue } = await import('@zorlen/opencascade');
  return brokenSolids.map((id) =>
    createBrokenShapeIssue({ kernelId, name: names.get(id) ?? 'without a name' }),
  );
}

/**
 * Without a word, whoever forgets the last step of a sketch takes the empty view for a fault of the program, and a model of
 * which only the sizes are typed loses its last shape. Files that help other models export what they have.
 */
export async function issuesOfEmptyScene({ hasExports }: ZooContext): Promise<KernelIssue[]> {
  if (hasExports) return [];
  const { createModelWarning } = await import('@zorlen/opencascade');
  const message = 'The model has no shapes yet. Extrude or revolve a sketch to see one.';
  return [createModelWarning(kernelId, message)];
}

/** Why something failed, at the innermost place in the person's own files that led there. */
export function issuesOfFailure(thrown: unknown, entry?: SourceText): KernelIssue[] {
  const error = mapErrorToKclError(thrown);
  const issue = { message: error.msg, ...classify(error), severity: 'error' } as const;
  if (!(error instanceof KclWasmError) || !entry) return [issue];
  const modules = modulesOf(error, entry);
  const location = error.wasmError.details.sourceRanges
    .values()
    .map((range) => locateRange(range, modules))
    .find((found) => found !== undefined);
  const stackFrames = error.createStackFrames(entry);
  const file = modules.values().find(({ fileName }) => fileName === location?.fileName);
  const message =
    file && location ? hintAtMissingName(error.msg, file.source, location) : error.msg;
  const located = { ...issue, message, stackFrames, ...(location && { location }) };
  const openBracket = error.kind === 'syntax' && file && issueOfOpenBracket(file);
  return [{ ...located, ...openBracket }];
}

function classify({ kind }: KclError): Pick<KernelIssue, 'code' | 'type'> {
  switch (kind) {
    case 'auth':
    case 'connection':
      return { code: 'KERNEL_BINDING_FAILED', type: 'kernel' };
    case 'syntax':
      return { code: 'BUNDLER_FAILED', type: 'compilation' };
    case 'export':
    case 'unexpected':
      return { code: 'RUNTIME', type: 'kernel' };
    default:
      return { code: 'RUNTIME', type: 'runtime' };
  }
}

function modulesOf({ wasmError }: KclWasmError, entry: SourceText): ModuleTexts {
  const files = Object.entries(wasmError.sourceFiles ?? {}).flatMap(([id, file]) =>
    file?.path?.type === 'Local'
      ? [[Number(id), { fileName: file.path.value, source: file.source }] as const]
      : [],
  );
  return new Map([...files, [ENTRY_MODULE, entry]]);
}
