/*
 * Runs KCL programs for the host: finds the files a program depends on, reads its parameters
 * through a mock run, builds the model and turns the built scene into GLB or export files.
 * Evaluation hands out a small handle without geometry. The geometry stays in the engine's one
 * scene, so a handle with geometry can be rendered or exported only while its generation equals
 * the one in the shared context, which each evaluation raises. Faults that the library finds
 * become issues: describe returns them, while evaluate, render and export throw them inside a
 * KclBuildError.
 */
import { createEmptyGlb } from '@zorlen/gltf';
import {
  createKernelError,
  createKernelSuccess,
  type KernelEvaluateRequest,
  type KernelEvaluateResult,
  type KernelExportRequest,
  type KernelExportResult,
  type KernelRenderRequest,
  type KernelRenderResult,
  type KernelResult,
  type KernelRuntime,
  type KernelSourceRequest,
  type ResolvedSources,
} from '@zorlen/runtime';
import {
  createKernelParameterDeclaration,
  logKernelIssues,
  toVmEntryPath,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import { KclBuildError } from './build-error.ts';
import type { ZooContext } from './context.ts';
import { createNoGeometryZooExportResult, exportSolids, nameSolids } from './exports.ts';
import type { ZooNativeHandle } from './handle.ts';
import {
  issuesOfBrokenSolids,
  issuesOfDiagnostics,
  issuesOfEmptyScene,
  issuesOfFailure,
} from './issues.ts';
import { discoverKclDependencies } from './language/dependencies.ts';
import { issueOfOpenBracket } from './language/open-bracket.ts';
import type { KclDiagnostic, ModuleFiles } from './language/outcomes.ts';
import {
  convertKclVariablesToJsonSchema,
  injectParametersIntoProgram,
} from './language/parameters.ts';
import type { SourceText } from './language/source-offsets.ts';
import { resolveZooNamedSolidBounds } from './topology/boxes.ts';
import { enrichZooGltfTopology } from './topology/enrich.ts';
import { collectSolidNames } from './topology/solid-names.ts';

export { initialize } from './context.ts';
/**
 * `export` is a reserved word, so the function needs another name inside the module.
 */
export { exportModel as export };

/**
 * Only reads and parses; no program runs here. A missing file lands in the unresolved list, and if
 * the parser throws, the result loses its mark that it holds while the files are unchanged.
 */
export function resolve(
  { entryPath }: KernelSourceRequest,
  { filesystem }: KernelRuntime,
  { kclUtils }: ZooContext,
): Promise<ResolvedSources> {
  return discoverKclDependencies(entryPath, {
    readText: (path) => filesystem.readFile(path, 'utf8'),
    exists: (path) => filesystem.exists(path),
    parse: (source) => kclUtils.parseKcl(source),
  });
}

const parametersIdentity = { id: 'urn:zorlen:zoo:parameters', name: 'ZooParameters' };

export async function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { kclUtils }: ZooContext,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  // Stands outside the try, so an entry that can't be read rejects the call instead of coming back
  // as issues.
  const entry = await readEntry(entryPath, runtime);
  try {
    const parsed = await kclUtils.parseKcl(entry.source);
    // The parser can report errors without throwing, and can give a program along with them, so
    // both are checked before the program is used.
    if (parsed.program === null || parsed.errors.length > 0) {
      const message = 'KCL parsing errors during parameter extraction';
      return createKernelError(await tellSyntaxFaults(message, parsed.errors, entry, runtime));
    }
    const { program } = parsed;
    const outcome = await kclUtils.executeMockKcl({ program, entryPath });
    const { variables, filenames } = outcome;
    // A model that needs an engine for a plane must still show its parameters, so these errors
    // alone don't end the search. One other error is enough to do so.
    const errors = outcome.errors.filter(({ message }) => !message.includes(lacksEngine));
    if (errors.length > 0) {
      const message = 'KCL execution errors during parameter extraction';
      return createKernelError(await tellFaults(message, errors, entry, runtime, filenames));
    }
    const found = convertKclVariablesToJsonSchema(program, variables, runtime.logger);
    const parameters = await createKernelParameterDeclaration(
      found.defaultParameters,
      found.jsonSchema,
      parametersIdentity,
    );
    return createKernelSuccess({ parameters });
  } catch (error) {
    const issues = issuesOfFailure(error, entry);
    logKernelIssues(issues, runtime.logger);
    return createKernelError(issues);
  }
}

/** Looking for parameters takes no engine. The library tells that where a program asks for a plane, as holes do. */
const lacksEngine = "The engine isn't available";

export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: ZooContext,
): Promise<KernelEvaluateResult<ZooNativeHandle>> {
  const { kclUtils } = context;
  context.generation += 1; // also for a model that fails: it has changed the engine's scene
  // Copied before the first await, because another evaluation may raise the count meanwhile. If
  // this one takes 5 and the next makes it 6, the handle made here still says 5 and is refused
  // later.
  const { generation } = context;
  const entry = await readEntry(entryPath, runtime);
  // An empty or blank entry is a valid model without geometry, so it needs neither parser nor
  // engine.
  if (entry.source.trim() === '') {
    return { handle: { hasGeometry: false, generation, solidNames: new Map() } };
  }

  const parsed = await withIssues(entry, runtime, () => kclUtils.parseKcl(entry.source));
  // Errors that the parser returns are handled here, those it throws by withIssues. Both ways end
  // in a KclBuildError.
  if (parsed.program === null || parsed.errors.length > 0) {
    const issues = await tellSyntaxFaults('KCL parsing errors', parsed.errors, entry, runtime);
    throw new KclBuildError(issues);
  }
  // The given parameters must be in the program before it runs. The names of solids are collected
  // from this same changed program.
  const program = injectParametersIntoProgram(parsed.program, parameters);
  const built = await withIssues(entry, runtime, () =>
    kclUtils.executeProgram({ program, entryPath }, runtime.signal),
  );
  const { errors, engineWarnings, filenames } = built;
  if (errors.length > 0) {
    const issues = await tellFaults('KCL execution errors', errors, entry, runtime, filenames);
    // These errors were returned, not thrown, so they never pass the catch in withIssues that
    // would add the hint about old names.
    throw new KclBuildError(explainOldNames(issues, entry));
  }
  // Looks for the word at the start of a line, after optional blanks: `export part = 1` counts,
  // `exported = 1` doesn't. A run with errors leaves the former value in place.
  context.hasExports = /^\s*export\b/m.test(entry.source);
  const handle = { hasGeometry: true, generation, solidNames: collectSolidNames(program, built) };
  // Warnings don't stop a model. They travel beside its handle, placed in the file they belong to.
  if (engineWarnings.length === 0) return { handle };
  const readText = (path: string) => runtime.filesystem.readFile(path, 'utf8');
  return {
    handle,
    issues: await issuesOfDiagnostics(engineWarnings, entry, filenames, readText),
  };
}

/** KCL 1.0 names the sides of what is swept in another order, so today's library looks for edges elsewhere. */
function explainOldNames(
  issues: readonly KernelIssue[],
  entry: SourceText | undefined,
): readonly KernelIssue[] {
  // Render and export have no entry at hand, so their issues come back as they are. `kclVersion =
  // 1.0` gets past this line, `kclVersion = 2.0` doesn't.
  if (!entry || !/kclVersion\s*=\s*1(?:\.0)?\b/.test(entry.source)) return issues;
  const hint =
    'This model is written for KCL 1.0, whose names of sides differ from those of today.';
  // Only messages about edges get the hint, as copies; the other issues stay the same objects.
  return issues.map((issue) =>
    /fit on these edges|common edge/i.test(issue.message)
      ? { ...issue, message: `${issue.message} ${hint}` }
      : issue,
  );
}

/**
 * The file is read by the host's path, but issues name it by the path that toVmEntryPath gives.
 */
async function readEntry(entryPath: string, { filesystem }: KernelRuntime): Promise<SourceText> {
  return {
    fileName: toVmEntryPath(entryPath),
    source: await filesystem.readFile(entryPath, 'utf8'),
  };
}

/** Logs what the library found wrong with a model, and gives it as issues. */
async function tellFaults(
  message: string,
  diagnostics: readonly KclDiagnostic[],
  entry: SourceText,
  { filesystem, logger }: KernelRuntime,
  filenames: ModuleFiles = {},
): Promise<KernelIssue[]> {
  // The message goes to the log only; the issues are made from the diagnostics.
  logger.warn(message, { data: diagnostics });
  return issuesOfDiagnostics(diagnostics, entry, filenames, (path) =>
    filesystem.readFile(path, 'utf8'),
  );
}

/**
 * An open bracket replaces all that the parser reported, which by then is in the log. No file
 * names are passed, since no run has given ids to modules yet.
 */
async function tellSyntaxFaults(
  message: string,
  diagnostics: readonly KclDiagnostic[],
  entry: SourceText,
  runtime: KernelRuntime,
): Promise<KernelIssue[]> {
  const issues = await tellFaults(message, diagnostics, entry, runtime);
  const openBracket = issueOfOpenBracket(entry);
  return openBracket ? [openBracket] : issues;
}

/**
 * Gives the result of the work, or logs its failure as issues and throws them in a KclBuildError
 * that keeps the original as its cause.
 */
async function withIssues<Result>(
  entry: SourceText | undefined,
  { logger }: KernelRuntime,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    // The await is needed: a bare return would let a rejection leave the function without reaching
    // the catch.
    return await work();
  } catch (error) {
    const issues = explainOldNames(issuesOfFailure(error, entry), entry);
    logKernelIssues(issues, logger);
    throw new KclBuildError(issues, { cause: error });
  }
}

export async function render(
  { handle, content }: KernelRenderRequest<ZooNativeHandle>,
  runtime: KernelRuntime,
  context: ZooContext,
): Promise<KernelRenderResult> {
  // Comes before the check for geometry, so an outdated handle is refused even if its model was
  // empty.
  assertCurrentZooHandle(handle, context);
  const { kclUtils } = context;
  const { solidNames } = handle;
  if (!handle.hasGeometry) return { content: createEmptyGlb() };
  return withIssues(undefined, runtime, async () => {
    const format = { type: 'gltf', storage: 'binary' };
    const [file] = await kclUtils.exportFromMemory(format, runtime.signal);
    // A scene that yields no file is no failure: the host gets an empty GLB, with issues that go
    // with it.
    if (!file) return { content: createEmptyGlb(), issues: await issuesOfEmptyScene(context) };
    const { glb, hasIds } = nameSolids(file.contents, solidNames);
    const issues = await issuesOfBrokenSolids(file, solidNames);
    // Topology is added only on an explicit true; a request without content gets the named GLB.
    if (content?.includeTopology !== true) return { content: glb, issues };
    // Boxes of solids are asked for only where nameSolids reports no ids; otherwise the list stays
    // empty and that work is spared.
    const enriched = await enrichZooGltfTopology(glb, {
      bounds: hasIds ? [] : await resolveZooNamedSolidBounds(kclUtils, solidNames, runtime.signal),
      onWarnings: (warnings) =>
        runtime.logger.debug('References of the model lead to nothing', { data: warnings }),
    });
    return { content: enriched, issues };
  });
}

/** What the host asks before it uses a handle again. It evaluates the model again where this is false. */
export function isHandleValid(
  { handle }: { readonly handle: ZooNativeHandle },
  _runtime: KernelRuntime,
  { generation, kclUtils }: ZooContext,
): boolean {
  // A model without geometry needs no scene, so its handle holds as long as no other evaluation
  // has begun. One with geometry is also lost when the scene is gone.
  return handle.generation === generation && (!handle.hasGeometry || kclUtils.hasScene);
}

/** The engine has one scene, which by now may be another model's. */
function assertCurrentZooHandle(handle: ZooNativeHandle, context: ZooContext): void {
  if (handle.generation === context.generation) return;
  throw new Error('Another KCL model was built since. Evaluate this one again first.');
}

async function exportModel(
  request: KernelExportRequest<ZooNativeHandle>,
  runtime: KernelRuntime,
  context: ZooContext,
): Promise<KernelExportResult> {
  // Unlike in render, this comes first, so an empty model gets its answer even from an outdated
  // handle.
  if (!request.handle.hasGeometry) return createNoGeometryZooExportResult(request.exportId);
  assertCurrentZooHandle(request.handle, context);
  return withIssues(undefined, runtime, () => exportSolids(request, runtime, context.kclUtils));
}

export async function onDispose({ kclUtils, releaseEngine }: ZooContext): Promise<void> {
  // Awaited, so that the library has finished its cleanup before the engine is given up.
  await kclUtils.cleanup();
  releaseEngine();
}
