/*
 * Answers the runtime's requests by way of a worker process. Each request that needs the worker
 * first syncs the project into a mirror, and then asks the session for sources, an analysis or a
 * build. A build's artifacts are read back and become a handle that holds the GLB, its counts and
 * the authored files. Rendering and exporting work from that handle alone and never ask the
 * worker.
 */
import { fileNameOf, isAtOrBelow, parentPathOf } from '@zorlen/core';
import { transformGltfExportBytes } from '@zorlen/gltf';
import { knowSources } from '@zorlen/native-kernels';
import { projectIdentityPath, projectManifestPath } from '@zorlen/project';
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
  type MeshExportOptions,
  type ResolvedSources,
} from '@zorlen/runtime';
import {
  createExportFile,
  createKernelParameterDeclaration,
  createNothingReturnedIssue,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import type { z } from 'zod';
import { issuesOf, withKernelIssues } from './build-error.ts';
import { thumbnailPath, type PicogkContext } from './context.ts';
import type { PicogkHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import { libraryVersionMismatches } from './library-versions.ts';
import type { ReusableResults } from './reuse/transport.ts';
import { createGlb, reportTessellation } from './scene.ts';
import {
  analysisSchema,
  buildSchema,
  PicogkWorkerError,
  resolutionSchema,
} from './worker-protocol.ts';

export { initialize, observedChildResidentBytes, onDispose } from './context.ts';
export { deserializeHandle, serializeHandle } from './handle.ts';
/**
 * A function can't be declared under the reserved word export, so it gets that name only here.
 */
export { exportModel as export };

/** What Qiv itself writes beside a project's sources. */
const qivSystemArtifacts = new Set([projectManifestPath, projectIdentityPath, thumbnailPath]);

/** A model may read any file of its project, but of the sources only those that are compiled. */
export async function resolve(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: PicogkContext,
): Promise<ResolvedSources> {
  // The sync comes first because its list of paths is what gets filtered. With sources a.cs and
  // parts/b.cs, other.cs is dropped and scan.csv stays. If the sources are unknown, every .cs file
  // is kept.
  const list = async () => {
    const mirrored = await sync(runtime, context);
    const sources = await listCompiledSources(entryPath, runtime, context);
    const isRead = (path: string) =>
      !qivSystemArtifacts.has(path) && (!path.endsWith('.cs') || (sources?.has(path) ?? true));
    return { resolved: mirrored.filter(isRead), unresolved: [] };
  };
  return withKernelIssues(runtime.signal, list, entryPath);
}

/** The sources that are compiled. Undefined for a project that can't be read, whose next build tells why. */
async function listCompiledSources(
  entryPath: string,
  { signal }: KernelRuntime,
  { session }: PicogkContext,
): Promise<ReadonlySet<string> | undefined> {
  const params = { entryPath };
  try {
    const { sources } = await session.request({
      method: 'resolve',
      params,
      schema: resolutionSchema,
      signal,
    });
    return new Set(sources);
  } catch (error) {
    // Only an error that the worker reports means an unreadable project. Others, such as an abort,
    // go on to the caller.
    if (error instanceof PicogkWorkerError) return undefined;
    throw error;
  }
}

const parametersIdentity = { id: 'urn:zorlen:picogk:parameters', name: 'PicoGkParameters' };

export async function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: PicogkContext,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  // This stands before the try, so a failed copy rejects, while a failed analysis becomes an error
  // result.
  await sync(runtime, context);
  const { signal, tracer } = runtime;
  const span = tracer.startSpan('picogk.analyze', { entryPath });
  // Stays empty when the analysis fails, so that the span can be ended either way.
  let timings = {};
  try {
    const analysis = await context.session.request({
      method: 'analyze',
      params: { entryPath },
      schema: analysisSchema,
      signal,
    });
    ({ timings } = analysis);
    const { defaultParameters, jsonSchema } = analysis;
    return createKernelSuccess({
      parameters: await createKernelParameterDeclaration(
        defaultParameters,
        jsonSchema,
        parametersIdentity,
      ),
    });
  } catch (error) {
    // An aborted request rejects with the signal's reason instead of reporting issues about the
    // model.
    signal.throwIfAborted();
    return createKernelError(issuesOf(error, entryPath));
  } finally {
    span.end(timings);
  }
}

/**
 * Syncs, builds with reusable results, reads the artifacts and gathers issues, in this order. Any
 * step that throws ends the evaluation without a handle.
 */
export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PicogkContext,
): Promise<KernelEvaluateResult<PicogkHandle>> {
  const { signal, compute } = runtime;
  const { session, mirror, computeTransport } = context;
  // Collects the large files over all attempts, since each attempt learns only of those it has
  // missed.
  const found: string[] = [];
  /** Asks again when the model has missed large files, which are copied only then. */
  const buildWith = async (reusable: ReusableResults): Promise<z.output<typeof buildSchema>> => {
    try {
      return await session.request({
        method: 'build',
        params: { entryPath, parameters, ...reusable },
        schema: buildSchema,
        signal,
      });
    } catch (error) {
      // Only the worker's own errors can tell of a missed file.
      if (!(error instanceof PicogkWorkerError)) throw error;
      // The message is searched for the file name without its directories, so "scan.stl" in it
      // also finds data/scan.stl.
      const isMissed = (path: string) => error.message.includes(fileNameOf(path));
      const missed = await mirror.bring(runtime.filesystem, isMissed);
      // The attempts end here: when nothing more could be brought, another build would go no
      // differently, and the worker's error stands.
      if (missed.length === 0) throw error;
      found.push(...missed);
      return buildWith(reusable);
    }
  };
  const build = async () => {
    const mirrored = await sync(runtime, context);
    const { authoredFiles, libraries, ...result } = await computeTransport.reuse(
      { compute, signal },
      buildWith,
    );
    // Must follow the build, because found is filled only by its failed attempts.
    await knowSources({ entryPath, found }, runtime, mirror);
    const issues: KernelIssue[] = [];
    const mesh = await session.readArtifact(result);
    const glb = createGlb(mesh, result, (found) => issues.push(...found));
    const files = [];
    // Apart from name and type, the rest of each entry is what readArtifact needs to find the
    // bytes.
    for (const { name, mimeType, ...file } of authoredFiles) {
      files.push({ name, mimeType, bytes: await session.readArtifact(file) });
    }
    // A model that only writes files is not empty. An empty one still gives a handle, but with an
    // issue.
    const isEmpty = result.occurrences.length === 0 && files.length === 0;
    if (isEmpty) issues.push(createNothingReturnedIssue(kernelId));
    const handle: PicogkHandle = {
      glb,
      tessellation: reportTessellation(result),
      ...(files.length > 0 && { authoredFiles: files }),
    };
    const versionIssues = await findOtherVersions(entryPath, mirrored, libraries, runtime);
    return { handle, exports: exportsOf(handle), issues: [...issues, ...versionIssues] };
  };
  return withKernelIssues(signal, build, entryPath);
}

/** Warns where the .NET projects around a model want other libraries than it ran with. */
async function findOtherVersions(
  entryPath: string,
  mirrored: readonly string[],
  libraries: Readonly<Record<string, string>>,
  { filesystem }: KernelRuntime,
): Promise<KernelIssue[]> {
  const manifests = mirrored.filter(
    (path) => path.endsWith('.csproj') && isAtOrBelow(entryPath, parentPathOf(path)),
  );
  const issues = manifests.map(async (path) =>
    libraryVersionMismatches(path, await filesystem.readFile(path, 'utf8'), libraries),
  );
  // The warnings keep the order of the project files, and one file that can't be read fails the
  // whole build.
  return (await Promise.all(issues)).flat();
}

/** A build has one mesh. How fine it is, its model says. */
export function render({
  handle: { glb, tessellation },
}: KernelRenderRequest<PicogkHandle>): KernelRenderResult {
  // The GLB is the handle's own array, not a copy.
  return { content: glb, ...(tessellation && { tessellation }), issues: [] };
}

/**
 * MIME types by export id. A file belongs to an export only if its type is exactly the same.
 */
const authoredExports: Readonly<Record<string, string>> = {
  authoredStl: 'model/stl',
  authoredVdb: 'application/vnd.openvdb',
};

/** Files that the model has not written can't be exported. */
function exportsOf({ authoredFiles = [] }: PicogkHandle): string[] {
  // A model that has written a model/stl file gets glb, gltf and authoredStl.
  const written = Object.keys(authoredExports).filter((id) =>
    authoredFiles.some(({ mimeType }) => mimeType === authoredExports[id]),
  );
  return ['glb', 'gltf', ...written];
}

async function exportModel(
  { exportId, handle, options }: KernelExportRequest<PicogkHandle>,
  { signal }: KernelRuntime,
): Promise<KernelExportResult> {
  return withKernelIssues(signal, async () => {
    // Undefined for glb and gltf, which are converted from the handle's GLB further down.
    const authoredType = authoredExports[exportId];
    if (authoredType !== undefined) {
      const { authoredFiles = [] } = handle;
      const files = authoredFiles.filter(({ mimeType }) => mimeType === authoredType);
      if (files.length === 0) throw new Error('The model has written no file of this kind.');
      // The bytes are copied, so that whoever receives them can change them without changing the
      // handle.
      return { files: files.map((file) => ({ ...file, bytes: file.bytes.slice() })) };
    }
    const format = exportId === 'gltf' ? 'gltf' : 'glb';
    const { coordinateSystem, unit } = options as MeshExportOptions;
    const presentation = { format, coordinateSystem, unit, preserveMeshTopology: true } as const;
    const bytes = await transformGltfExportBytes(handle.glb, presentation);
    return { files: [createExportFile(format, `model.${format}`, bytes)] };
  });
}

/**
 * Must be awaited before a request to the worker that depends on the project's current files.
 * Gives the paths that are mirrored.
 */
function sync(
  { filesystem, operationId }: KernelRuntime,
  { mirror }: PicogkContext,
): Promise<readonly string[]> {
  return mirror.sync(filesystem, operationId);
}
