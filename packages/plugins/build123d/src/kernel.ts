import { isPlainRecord } from '@zorlen/core';
import { createEmptyGlb, writeGlb, type VertexTransformOptions } from '@zorlen/gltf';
import { createShapeScene } from '@zorlen/gltf/shape-scene';
import { pyprojectPath, pythonLibraryVersionMismatches } from '@zorlen/native-kernels';
import {
  occtExplicitTessellationDefaults,
  resolveOcctTessellation,
  toMeshTolerances,
  type OcctTessellationRequest,
} from '@zorlen/opencascade';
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
  type MeshViewOptions,
  type ResolvedSources,
  type RuntimeContent,
  type TessellationReport,
} from '@zorlen/runtime';
import {
  checkAbort,
  createExportFile,
  createNothingReturnedIssue,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import { z } from 'zod';
import { analyzeModel } from './analysis.ts';
import type { Build123dContext } from './context.ts';
import { Build123dKernelError, issuesOf, withKernelIssues } from './failures.ts';
import { kernelId } from './identity.ts';
import { readMeshFile } from './mesh-file.ts';

export { initialize, observedChildResidentBytes, onDispose } from './context.ts';
export { exportModel as export };

/** A model that lies in the memory of a worker, and is gone with it. */
export interface Build123dHandle {
  readonly handleId: string;
  /** The number of that worker. */
  readonly sessionGeneration: number;
  /** How the parts move, as the model says. */
  readonly mechanism: unknown;
}

export async function resolve(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: Build123dContext,
): Promise<ResolvedSources> {
  await sync(runtime, context);
  return withKernelIssues(
    runtime.signal,
    async () => {
      const { resolved, unresolved } = await analyzeModel(entryPath, runtime, context);
      return { resolved, unresolved };
    },
    entryPath,
  );
}

export async function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: Build123dContext,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  await sync(runtime, context);
  try {
    const { declaration } = await analyzeModel(entryPath, runtime, context);
    if (!declaration) throw new Error('Build123d analyzer omitted its parameter declaration.');
    return createKernelSuccess({ parameters: declaration });
  } catch (error) {
    runtime.signal.throwIfAborted();
    return createKernelError(issuesOf(error, entryPath));
  }
}

const evaluationSchema = z.object({
  handleId: z.string(),
  opened: z.array(z.string()),
  partCount: z.int().min(0),
  mechanism: z.unknown(),
  /** Of the library. */
  version: z.string().nullable(),
});

export async function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: Build123dContext,
): Promise<KernelEvaluateResult<Build123dHandle>> {
  const { session } = context;
  const { signal } = runtime;
  await sync(runtime, context);
  return withKernelIssues(
    signal,
    async () => {
      const { handleId, opened, partCount, mechanism, version } = await session.request({
        method: 'evaluate',
        params: { entryPath, parameters },
        schema: evaluationSchema,
        signal,
      });
      context.observedDependencies = [...opened, pyprojectPath];
      return {
        handle: { handleId, sessionGeneration: session.generation!, mechanism },
        issues: [
          ...(partCount === 0 ? [createNothingReturnedIssue(kernelId)] : []),
          ...(version === null ? [] : await findOtherVersions(version, runtime)),
        ],
      };
    },
    entryPath,
  );
}

/** Warns of a project that wants the library in another version. */
async function findOtherVersions(
  version: string,
  { filesystem }: KernelRuntime,
): Promise<KernelIssue[]> {
  if (!(await filesystem.exists(pyprojectPath))) return [];
  const text = await filesystem.readFile(pyprojectPath, 'utf8');
  return pythonLibraryVersionMismatches(text, { kernelId, libraries: { build123d: version } });
}

export async function render(
  { handle, options, content }: KernelRenderRequest<Build123dHandle>,
  runtime: KernelRuntime,
  context: Build123dContext,
): Promise<KernelRenderResult> {
  return withKernelIssues(runtime.signal, async () => {
    const { glb, tessellation } = await meshModel(handle, runtime, context, {
      ...(options as MeshViewOptions),
      explicitDefaults: occtExplicitTessellationDefaults.preview,
      content,
    });
    return { content: glb, tessellation, issues: [] };
  });
}

async function exportModel(
  { exportId, handle, options, content }: KernelExportRequest<Build123dHandle>,
  runtime: KernelRuntime,
  context: Build123dContext,
): Promise<KernelExportResult> {
  return withKernelIssues(runtime.signal, async () => {
    if (exportId === 'step') {
      assertLive(handle, context);
      const { session } = context;
      const artifact = await session.request({
        method: 'export',
        params: { handleId: handle.handleId, format: 'step' },
        schema: artifactSchema,
        signal: runtime.signal,
      });
      const bytes = await session.readArtifact(artifact);
      return { files: [createExportFile('step', 'assembly.step', bytes)] };
    }
    const { glb } = await meshModel(handle, runtime, context, {
      ...(options as MeshExportOptions),
      explicitDefaults: occtExplicitTessellationDefaults.export,
      content,
    });
    return { files: [createExportFile('glb', 'model.glb', glb)] };
  });
}

export function isHandleValid(
  { handle }: { readonly handle: Build123dHandle },
  _runtime: KernelRuntime,
  { session }: Build123dContext,
): boolean {
  return session.isHandleGenerationValid(handle.sessionGeneration);
}

export async function disposeHandle(
  { handle }: { readonly handle: Build123dHandle },
  { signal }: KernelRuntime,
  { session }: Build123dContext,
): Promise<void> {
  if (!session.isHandleGenerationValid(handle.sessionGeneration)) return;
  const params = { handleId: handle.handleId };
  await session.request({ method: 'release', params, schema: z.unknown(), signal });
}

const artifactSchema = z.object({ artifactPath: z.string(), byteLength: z.int().min(0) });
const meshSchema = artifactSchema.extend({
  triangles: z.int().min(0),
  vertices: z.int().min(0),
});

interface Presentation
  extends Omit<OcctTessellationRequest, 'measureDiagonal'>, VertexTransformOptions {
  readonly content: RuntimeContent | undefined;
}

async function meshModel(
  handle: Build123dHandle,
  { signal }: KernelRuntime,
  context: Build123dContext,
  { tessellation, explicitDefaults, content, ...axes }: Presentation,
): Promise<{ readonly glb: Uint8Array; readonly tessellation: TessellationReport }> {
  assertLive(handle, context);
  const { session } = context;
  const { handleId } = handle;
  const start = performance.now();
  const diagonal =
    typeof tessellation === 'string'
      ? await session.request({
          method: 'measure',
          params: { handleId },
          schema: z.object({ diagonal: z.number() }),
          signal,
        })
      : { diagonal: 0 };
  const detail = resolveOcctTessellation({
    tessellation,
    explicitDefaults,
    measureDiagonal: () => diagonal.diagonal,
  });
  const includeEdges = content?.includeEdges === true;
  const { triangles, vertices, ...artifact } = await session.request({
    method: 'mesh',
    params: { handleId, includeEdges, ...toMeshTolerances(detail) },
    schema: meshSchema,
    signal,
  });
  const geometries = readMeshFile(await session.readArtifact(artifact));
  const mechanismIssues: KernelIssue[] = [];
  const scene = createShapeScene(geometries, {
    ...axes,
    kernelId,
    includeEdges,
    includeTopology: content?.includeTopology === true,
    mechanism: isPlainRecord(handle.mechanism) ? handle.mechanism : undefined,
    onIssues: (found) => mechanismIssues.push(...found),
    checkpoint: checkAbort,
  });
  if (mechanismIssues.length > 0) {
    throw new Build123dKernelError(
      mechanismIssues.map((issue) => ({ ...issue, severity: 'error' })),
    );
  }
  const glb = geometries.length === 0 ? createEmptyGlb() : writeGlb(scene);
  const elapsed = performance.now() - start;
  return { glb, tessellation: { triangles, vertices, elapsed, ...detail } };
}

function assertLive({ sessionGeneration }: Build123dHandle, { session }: Build123dContext): void {
  if (session.isHandleGenerationValid(sessionGeneration)) return;
  const message = 'Build123d native handle is stale.';
  throw new Build123dKernelError([
    { message, code: 'RUNTIME', type: 'runtime', severity: 'error' },
  ]);
}

function sync(
  { filesystem, operationId }: KernelRuntime,
  { mirror }: Build123dContext,
): Promise<void> {
  return mirror.sync(filesystem, operationId);
}
