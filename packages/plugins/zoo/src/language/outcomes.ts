import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { KclError, type SourceRange } from './errors.ts';

/** What running a program gave, whichever form the library told it in. */
export interface KclExecutionResult {
  readonly variables: Readonly<Record<string, KclValue | undefined>>;
  readonly operations: PlainRecord;
  readonly artifactGraph: PlainRecord;
  /** Diagnostics of severity "Error" or "Fatal". */
  readonly errors: readonly KclDiagnostic[];
  readonly warnings: readonly KclDiagnostic[];
  /** The names of files, by module id. */
  readonly filenames: ModuleFiles;
  readonly defaultPlanes?: PlainRecord;
}

export interface KclValue {
  readonly type: string;
  readonly value?: unknown;
  /** The engine's id of an imported model. */
  readonly id?: string;
  /** The type of a number. */
  readonly ty?: NumberType;
}

export type NumberType =
  | { readonly type: 'Known'; readonly value: { readonly type: string; readonly value?: string } }
  /** Written without a unit: it is a length or an angle in the file's own units, or a mere number. */
  | { readonly type: 'Default'; readonly value: { readonly len: string; readonly angle: string } }
  | { readonly type: 'Unknown' | 'Any' };

export interface KclDiagnostic {
  readonly message: string;
  readonly severity: string;
  readonly sourceRange: SourceRange;
}

export type ModuleFiles = Readonly<Record<number, ModuleFile | undefined>>;

export interface ModuleFile {
  /** "Local" for a file of the project. */
  readonly type: string;
  readonly value: string;
}

/** A diagnostic that is no warning keeps a model from being built. */
export function splitErrors(diagnostics: readonly KclDiagnostic[]) {
  return {
    errors: diagnostics.filter(({ severity }) => severity !== 'Warning'),
    warnings: diagnostics.filter(({ severity }) => severity === 'Warning'),
  };
}

export interface SceneGraphDelta {
  readonly newGraph?: unknown;
  readonly newObjects: readonly unknown[];
  readonly invalidatesIds: boolean;
  readonly execOutcome: unknown;
}

/** What running a program with an engine gave. */
export interface KclBuildResult extends KclExecutionResult {
  /** What the engine, not the language library, warns of. */
  readonly engineWarnings: readonly KclDiagnostic[];
}

const outcomeKeys = ['variables', 'issues', 'errors', 'operations', 'artifactGraph'];

/** Reads what the library answers to an execution: an outcome, alone or in a record around it. */
export function normalizeSceneGraphDelta(value: unknown): SceneGraphDelta {
  if (!isPlainRecord(value)) {
    throw new TypeError(`normalizeSceneGraphDelta: expected object, got ${String(value)}`);
  }
  if (isPlainRecord(value['exec_outcome'])) {
    const { new_graph: newGraph, new_objects: newObjects } = value;
    return {
      newGraph,
      newObjects: Array.isArray(newObjects) ? newObjects : [],
      invalidatesIds: Boolean(value['invalidates_ids']),
      execOutcome: value['exec_outcome'],
    };
  }
  if (outcomeKeys.some((key) => key in value)) {
    return { newObjects: [], invalidatesIds: false, execOutcome: value };
  }
  throw new TypeError('normalizeSceneGraphDelta: unrecognized execute payload shape');
}

export function normalizeKclExecutionResult(outcome: unknown): KclExecutionResult {
  if (!isPlainRecord(outcome)) {
    throw KclError.simple('engine', `KCL execution returned non-object: ${String(outcome)}`);
  }
  const { issues, errors, defaultPlanes } = outcome;
  const found = Array.isArray(issues) ? issues : errors; // its older name
  const diagnostics = Array.isArray(found) ? (found as KclDiagnostic[]) : [];
  return {
    variables: recordOf(outcome['variables']) as KclExecutionResult['variables'],
    operations: recordOf(outcome['operations'], { map: {} }),
    artifactGraph: recordOf(outcome['artifactGraph'], { map: {}, itemCount: 0 }),
    ...partitionExecutionIssues(diagnostics),
    filenames: recordOf(outcome['filenames']) as unknown as ModuleFiles,
    ...(isPlainRecord(defaultPlanes) && { defaultPlanes }),
  };
}

/** Diagnostics of other severities than these are no concern of a model's author. */
export function partitionExecutionIssues(diagnostics: readonly KclDiagnostic[]) {
  const ofSeverity = (...severities: readonly string[]) =>
    diagnostics.filter(({ severity }) => severities.includes(severity));
  return { errors: ofSeverity('Error', 'Fatal'), warnings: ofSeverity('Warning') };
}

function recordOf(value: unknown, byDefault: PlainRecord = {}): PlainRecord {
  return isPlainRecord(value) ? value : byDefault;
}
