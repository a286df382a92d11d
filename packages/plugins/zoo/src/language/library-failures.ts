import { isPlainRecord, messageOf, type PlainRecord } from '@zorlen/core';
import type { StackFrame } from '@zorlen/types';
import { readFailure, type EngineFailure } from '../wire/failures.ts';
import { KclError, nowhere, type SourceRange } from './errors.ts';
import {
  partitionExecutionIssues,
  type KclDiagnostic,
  type KclExecutionResult,
  type ModuleFile,
  type ModuleFiles,
} from './outcomes.ts';
import { ENTRY_MODULE, locateByte, type SourceText } from './source-offsets.ts';

/** What the language library throws for a program that can't be run to its end. */
export interface LibraryError {
  readonly kind: string;
  readonly details: {
    readonly msg: string;
    /** Where the failure lies, the innermost place first. */
    readonly sourceRanges: readonly SourceRange[];
    readonly backtrace: readonly BacktraceItem[];
  };
  readonly filenames?: ModuleFiles;
  readonly sourceFiles?: Readonly<Record<number, SourceFile | undefined>>;
}

interface BacktraceItem {
  readonly fnName?: string | null;
  readonly sourceRange: SourceRange;
}

interface SourceFile {
  readonly path?: ModuleFile;
  readonly source: string;
}

/** An error of the library, with what the program had built until then. */
export class KclWasmError extends KclError {
  readonly wasmError: LibraryError;
  readonly partialOutcome: KclExecutionResult | undefined;

  constructor(wasmError: LibraryError, partialOutcome?: KclExecutionResult) {
    const details = placeAtCall(wasmError.details);
    const msg = readableMessage(details.msg);
    super(wasmError.kind, msg, details.sourceRanges[0] ?? nowhere);
    this.wasmError = { ...wasmError, details: { ...details, msg } };
    this.partialOutcome = partialOutcome;
  }

  /** The calls that led to the failure, the innermost first. The library doesn't know the entry's own text. */
  createStackFrames(entry: SourceText): StackFrame[] {
    const { details, filenames = {}, sourceFiles = {} } = this.wasmError;
    return details.backtrace.map(({ fnName, sourceRange: [start, , moduleId] }) => {
      const isEntry = moduleId === ENTRY_MODULE;
      const file = filenames[moduleId];
      const source = isEntry ? entry.source : (sourceFiles[moduleId]?.source ?? '');
      const { line, column } = locateByte(source, start);
      return {
        functionName: fnName ?? '<anonymous>',
        fileName: isEntry ? entry.fileName : (file?.value ?? ''),
        lineNumber: line,
        columnNumber: column + 1,
        context: isEntry || file?.type === 'Local' ? 'user' : 'framework',
      };
    });
  }
}

/** The library marks a function that misses an argument, not the call that forgot it. */
function placeAtCall(details: LibraryError['details']): LibraryError['details'] {
  const { backtrace, msg, sourceRanges } = details;
  if (!msg.endsWith("but you haven't passed it one.") || sourceRanges.length < 2) return details;
  return { msg, sourceRanges: sourceRanges.slice(1), backtrace: backtrace.slice(1) };
}

/** Finds the library's error in whatever was thrown, and what the program had built until then. */
export function extractWasmKclErrorDetails(
  thrown: unknown,
): { readonly error: LibraryError; readonly partialOutcome?: KclExecutionResult } | undefined {
  const value = recordIn(thrown);
  if (isKclErrorWithOutputs(value)) {
    const { error, filenames, sourceFiles } = value;
    return {
      error: { ...error, filenames, sourceFiles },
      partialOutcome: mapKclErrorWithOutputsToPartialExecutionResult(value),
    };
  }
  if (isWasmExecutionResultWithError(value)) {
    return { error: { ...value.error, filenames: value.filenames } };
  }
  if (isWasmKclError(value)) return { error: value };
  const failure = readFailure(value) ?? readFailure(textOf(thrown));
  return failure && { error: wasmErrorFromWireApiError(failure.errors[0]!) };
}

/** Turns whatever was thrown into an error that tells its kind. */
export function mapErrorToKclError(thrown: unknown): KclError {
  if (thrown instanceof KclError) return thrown;
  const [first] = readFailure(textOf(thrown))?.errors ?? [];
  if (first?.error_code === 'execution_interrupted') {
    return KclError.simple('interrupted', first.message);
  }
  const found = extractWasmKclErrorDetails(thrown);
  if (found) return new KclWasmError(found.error, found.partialOutcome);
  return new KclError('unexpected', messageOf(thrown), nowhere, { cause: thrown });
}

interface KclErrorWithOutputs {
  readonly error: LibraryError;
  readonly nonFatal: readonly KclDiagnostic[];
  readonly variables: KclExecutionResult['variables'];
  readonly operations: PlainRecord;
  readonly artifactGraph: PlainRecord;
  readonly filenames: ModuleFiles;
  readonly sourceFiles: NonNullable<LibraryError['sourceFiles']>;
  readonly defaultPlanes?: PlainRecord | null;
}

export function mapKclErrorWithOutputsToPartialExecutionResult({
  nonFatal,
  variables,
  operations,
  artifactGraph,
  filenames,
  defaultPlanes,
}: KclErrorWithOutputs): KclExecutionResult {
  return {
    variables,
    operations,
    artifactGraph,
    filenames,
    ...partitionExecutionIssues(nonFatal),
    ...(defaultPlanes && { defaultPlanes }),
  };
}

function isKclErrorWithOutputs(value: unknown): value is KclErrorWithOutputs {
  return isPlainRecord(value) && isWasmKclError(value['error']) && Array.isArray(value['nonFatal']);
}

function isWasmExecutionResultWithError(
  value: unknown,
): value is { readonly error: LibraryError; readonly filenames: ModuleFiles } {
  return (
    isPlainRecord(value) && isWasmKclError(value['error']) && isPlainRecord(value['filenames'])
  );
}

function isWasmKclError(value: unknown): value is LibraryError {
  if (!isPlainRecord(value) || typeof value['kind'] !== 'string') return false;
  const { details } = value;
  return (
    isPlainRecord(details) &&
    typeof details['msg'] === 'string' &&
    Array.isArray(details['sourceRanges']) &&
    Array.isArray(details['backtrace'])
  );
}

function wasmErrorFromWireApiError({ message }: EngineFailure): LibraryError {
  return { kind: 'engine', details: { msg: message, sourceRanges: [], backtrace: [] } };
}

/** The library rejects with records, and sometimes with their JSON text. */
function recordIn(thrown: unknown): unknown {
  const text = textOf(thrown);
  if (typeof text !== 'string' || !text.startsWith('{')) return thrown;
  try {
    return JSON.parse(text);
  } catch {
    return thrown;
  }
}

function textOf(thrown: unknown): unknown {
  return thrown instanceof Error ? thrown.message : thrown;
}

/** What the library puts around the words of an engine, and of what failed in the host. */
const wrappings = [
  /^command \w+ resulted in errors: *\n\s*(?<words>[^]*)$/,
  /^Failed to wait for promise from engine: JsValue\((?:\w*Error: )?(?<words>[^\n]*)/,
];

/** For `size / 2` with a size in inches, this leads to `(size / 2): mm`, which makes 2 mm of 2 inches. */
const unitAdvice = 'You can probably fix this error by specifying the units';
const betterAdvice =
  'With sizes from a file in other units, write `10mm` for a length and `2_` for a mere factor.';

function readableMessage(message: string): string {
  const embedded = /\{"success":false[^]*\}/.exec(message);
  const failure = embedded && readFailure(embedded[0]);
  if (failure) return failure.errors.map((error) => error.message).join('\n');
  for (const wrapping of wrappings) {
    const words = wrapping.exec(message)?.groups?.['words'];
    if (words !== undefined) return words.trim();
  }
  return message.replace(unitAdvice, `${betterAdvice} ${unitAdvice}`);
}
