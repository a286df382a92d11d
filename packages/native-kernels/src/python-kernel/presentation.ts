/*
 * Turns a model in the worker's memory into a preview, a GLB or glTF file, or a STEP file. For
 * meshes, `meshModel` settles the tessellation, has the worker write a file and reads it back; the
 * kernel's own `toGltf` then makes the final bytes. STEP skips all that, since the worker writes
 * it directly. Either way the worker answers with a path and a length, and the session reads the
 * file.
 */
import {
  occtExplicitTessellationDefaults,
  resolveOcctTessellation,
  toMeshTolerances,
  type OcctTessellationRequest,
} from '@zorlen/opencascade';
import type {
  KernelExportRequest,
  KernelExportResult,
  KernelRenderRequest,
  KernelRenderResult,
  KernelRuntime,
  MeshExportOptions,
  MeshViewOptions,
  RuntimeContent,
  TessellationReport,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import type { PythonKernelContext } from './context.ts';
import type { PythonModelHandle } from './evaluation.ts';

/** How a kernel's worker hands over meshes. */
export interface PythonMeshForm {
  /** Whether the worker is asked for the lines of edges, too. */
  needsEdges(content: RuntimeContent): boolean;
  /** Makes a GLB or glTF of the file that the worker has written of a model. */
  toGltf(
    file: Uint8Array<ArrayBuffer>,
    presentation: MeshPresentation,
    model: PythonModelHandle,
  ): PresentedMesh;
}

export interface MeshPresentation {
  readonly format: 'glb' | 'gltf';
  readonly content: RuntimeContent;
  /**
   * Empty for a preview; for an export, the options that remain once the tessellation is taken
   * out.
   */
  readonly axes: Partial<Omit<MeshExportOptions, 'tessellation'>>;
}

export interface PresentedMesh {
  readonly bytes: Uint8Array;
  readonly issues: readonly KernelIssue[];
}

export async function renderModel(
  { handle, options, content = {} }: KernelRenderRequest<PythonModelHandle>,
  meshes: PythonMeshForm,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelRenderResult> {
  // The caller's options are spread first, so the preview defaults and the choice of edges win
  // over entries of the same name.
  const { file, tessellation } = await meshModel(handle, runtime, context, {
    ...(options as MeshViewOptions),
    explicitDefaults: occtExplicitTessellationDefaults.preview,
    includeEdges: meshes.needsEdges(content),
  });
  const { bytes, issues } = meshes.toGltf(file, { format: 'glb', content, axes: {} }, handle);
  return { content: bytes, tessellation, issues };
}

export async function exportModel(
  { exportId, handle, options, content = {} }: KernelExportRequest<PythonModelHandle>,
  meshes: PythonMeshForm,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelExportResult> {
  if (exportId === 'step') {
    const { bytes, issues } = await writeStep(handle, runtime, context);
    return { files: [createExportFile('step', 'assembly.step', bytes)], issues };
  }
  // Any other id than 'step' and 'gltf' ends up as GLB.
  const format = exportId === 'gltf' ? 'gltf' : 'glb';
  const { tessellation, ...axes } = options as MeshExportOptions;
  const { file } = await meshModel(handle, runtime, context, {
    tessellation,
    explicitDefaults: occtExplicitTessellationDefaults.export,
    includeEdges: meshes.needsEdges(content),
  });
  const { bytes, issues } = meshes.toGltf(file, { format, content, axes }, handle);
  return { files: [createExportFile(format, `model.${format}`, bytes)], issues };
}

const fileSchema = z.object({ artifactPath: z.string(), byteLength: z.int().min(0) });
/**
 * A worker that leaves `missingParts` out is read as having lost none.
 */
const stepSchema = fileSchema.extend({
  /** Names of the parts that a STEP file can't hold. */
  missingParts: z.array(z.string()).default([]),
});
const meshSchema = fileSchema.extend({
  triangles: z.int().min(0),
  vertices: z.int().min(0),
});

interface MeshRequest extends Omit<OcctTessellationRequest, 'measureDiagonal'> {
  readonly includeEdges: boolean;
}

async function meshModel(
  { handleId }: PythonModelHandle,
  { signal }: KernelRuntime,
  { session }: PythonKernelContext,
  { includeEdges, ...request }: MeshRequest,
): Promise<{
  readonly file: Uint8Array<ArrayBuffer>;
  readonly tessellation: TessellationReport;
}> {
  const start = performance.now();
  // A preset, named by a string, needs the model's size. Given tolerances, or none, cost no
  // request, and the resolver is handed 0; if it should ever need the size there, the measurement
  // has to be made here too.
  const isPreset = typeof request.tessellation === 'string';
  const { diagonal } = isPreset
    ? await session.request({
        method: 'measure',
        params: { handleId },
        schema: z.object({ diagonal: z.number() }),
        signal,
      })
    : { diagonal: 0 };
  // The resolver's callback answers at once, so the diagonal is fetched beforehand and merely
  // handed over.
  const detail = resolveOcctTessellation({ ...request, measureDiagonal: () => diagonal });
  // The counts go into the report, while `written` keeps the path and length that `readArtifact`
  // needs.
  const { triangles, vertices, ...written } = await session.request({
    method: 'mesh',
    params: { handleId, includeEdges, ...toMeshTolerances(detail) },
    schema: meshSchema,
    signal,
  });
  // Taken before the file is read, so the time covers measuring and meshing but not the reading.
  const elapsed = performance.now() - start;
  const file = await session.readArtifact(written);
  // `readArtifact` gets no signal, so a cancel during the reading is noticed here, before the
  // conversion to glTF starts.
  signal.throwIfAborted();
  return { file, tessellation: { triangles, vertices, elapsed, ...detail } };
}

async function writeStep(
  { handleId }: PythonModelHandle,
  { signal }: KernelRuntime,
  { session }: PythonKernelContext,
): Promise<PresentedMesh> {
  const params = { handleId, format: 'step' };
  const { missingParts, ...written } = await session.request({
    method: 'export',
    params,
    schema: stepSchema,
    signal,
  });
  // Lost parts don't fail the export: two missing names give two warnings beside the file.
  const issues = missingParts.map((name): KernelIssue => {
    const message = `The STEP file lacks “${name}”, which consists of triangles. Only files such as GLB and STL can hold it.`;
    return { message, code: 'REPRESENTATION_UNSUPPORTED', type: 'kernel', severity: 'warning' };
  });
  return { bytes: await session.readArtifact(written), issues };
}
