import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import type { ExecuteResult, KernelRuntime } from '../contracts/kernel-runtime.ts';
import { createKernelError, createKernelSuccess, type KernelResult } from '../contracts/results.ts';
import { createModelIssue } from '../diagnostics/model-issue.ts';
import { toVmEntryPath } from '../diagnostics/source-names.ts';
import { enrichIssueLocation } from './kernel-issues.ts';
import { nameExports, type ModelExports } from './model-exports.ts';

/** A script model that has run as far as the functions that it exports. */
export interface ModelModule {
  readonly exports: ModelExports;
  /** Can be run again without the bundler. */
  readonly code: string;
  readonly sourceMap: string | undefined;
  readonly entryUrl: string;
}

export interface ModelSource {
  readonly kernelId: string;
  readonly entryPath: string;
}

type ModuleServices = Pick<KernelRuntime, 'bundler' | 'execute'>;

/** Bundles a script model and runs it, to build it once. Whatever is wrong with its sources is answered. */
export function loadModelModule(
  source: ModelSource,
  runtime: ModuleServices,
): Promise<KernelResult<ModelModule>> {
  return bundleAndRun(source, runtime, executeModel);
}

async function bundleAndRun(
  { kernelId, entryPath }: ModelSource,
  runtime: ModuleServices,
  execute: typeof executeModel,
): Promise<KernelResult<ModelModule>> {
  const bundle = await runtime.bundler.bundle(entryPath);
  if (!bundle.success) return failure(entryPath, bundle.issues);
  const { code, sourceMap } = bundle;
  const run = await execute(code, runtime);
  if (!run.success) {
    const { thrown, issues } = run;
    const located =
      thrown && createModelIssue(thrown.error, { kernelId, code, sourceMap, ...thrown });
    return failure(entryPath, located ? [located] : issues);
  }
  return createKernelSuccess({ exports: run.value, code, sourceMap, entryUrl: run.entryUrl });
}

const usedModules = new WeakSet<ModelExports>();

/**
 * Runs a model's code to build the model once. A module that has built before may still hold what it made, such
 * as a list that grows with each call, so it isn't used again. One that was only described is: none is ever freed.
 */
export async function executeModel(
  code: string,
  runtime: Pick<KernelRuntime, 'execute'>,
): Promise<ExecuteResult> {
  const last = await execute(code, runtime);
  const isUsed = last.success && usedModules.has(last.value);
  const run = isUsed ? await execute(code, runtime, { fresh: true }) : last;
  if (run.success) retireModule(run.value);
  return run;
}

/** Lets the model's code run again before it builds, since what the module holds has been used or freed. */
export function retireModule(exports: ModelExports): void {
  usedModules.add(exports);
}

async function execute(
  code: string,
  runtime: Pick<KernelRuntime, 'execute'>,
  options?: { readonly fresh: boolean },
): Promise<ExecuteResult> {
  const run = await runtime.execute(code, options);
  return run.success ? { ...run, value: nameExports(run.value) } : run;
}

/**
 * The `describe` of a script kernel, which tells the parameters by what a model exports. Never throws. A kernel that
 * can tell more of a throw than its message gives `createIssue`.
 */
export async function describeModelModule(
  source: ModelSource,
  runtime: ModuleServices,
  declare: (exports: ModelExports) => Promise<ParameterDeclaration>,
  createIssue?: (error: unknown, model: ModelModule | undefined) => KernelIssue,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  let model: KernelResult<ModelModule> | undefined;
  try {
    model = await bundleAndRun(source, runtime, execute);
    if (!model.success) return model;
    return createKernelSuccess({ parameters: await declare(model.data.exports) });
  } catch (error) {
    if (createIssue) {
      return createKernelError([createIssue(error, model?.success ? model.data : undefined)]);
    }
    const message = error instanceof Error ? error.message : 'Failed to extract parameters';
    return failure(source.entryPath, [
      { message, code: 'RUNTIME', type: 'runtime', severity: 'error' },
    ]);
  }
}

function failure(entryPath: string, issues: readonly KernelIssue[]) {
  return createKernelError(enrichIssueLocation(issues, toVmEntryPath(entryPath)));
}
