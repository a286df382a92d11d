/*
 * Has the worker mesh or export a model, then reads the resulting file back as bytes. In both
 * cases the answer names an artifact and its length, which go on to the session's `readArtifact`.
 * Meshing first settles the tolerances, and reports them together with the counts and the time
 * taken.
 */
import {
  resolveOcctTessellation,
  toMeshTolerances,
  type OcctTessellationRequest,
} from '@zorlen/opencascade';
import type { KernelRuntime, TessellationReport } from '@zorlen/runtime';
import { z } from 'zod';
import type { PythonKernelContext } from './context.ts';
import type { PythonModelHandle } from './evaluation.ts';

const fileSchema = z.object({ artifactPath: z.string(), byteLength: z.int().min(0) });
const meshSchema = fileSchema.extend({
  triangles: z.int().min(0),
  vertices: z.int().min(0),
});

export interface PythonMeshRequest extends Omit<OcctTessellationRequest, 'measureDiagonal'> {
  readonly includeEdges: boolean;
}

export interface MeshedModel {
  /** In the form that the kernel's worker writes. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly tessellation: TessellationReport;
}

export async function meshModel(
  { handleId }: PythonModelHandle,
  { includeEdges, ...request }: PythonMeshRequest,
  { signal }: KernelRuntime,
  { session }: PythonKernelContext,
): Promise<MeshedModel> {
  const start = performance.now();
  const isPreset = typeof request.tessellation === 'string';
  // Only a tessellation given as a string costs a round trip for the diagonal; otherwise 0 takes
  // its place. It is fetched beforehand because the `measureDiagonal` callback below hands it over
  // without waiting.
  const { diagonal } = isPreset
    ? await session.request({
        method: 'measure',
        params: { handleId },
        schema: z.object({ diagonal: z.number() }),
        signal,
      })
    : { diagonal: 0 };
  const detail = resolveOcctTessellation({ ...request, measureDiagonal: () => diagonal });
  const { triangles, vertices, ...file } = await session.request({
    method: 'mesh',
    params: { handleId, includeEdges, ...toMeshTolerances(detail) },
    schema: meshSchema,
    signal,
  });
  // Taken before the artifact is read, so it covers measuring and meshing but not the transfer of
  // the bytes.
  const elapsed = performance.now() - start;
  const bytes = await session.readArtifact(file);
  return { bytes, tessellation: { triangles, vertices, elapsed, ...detail } };
}

/** Has the worker write the exact model. */
export async function writeModel(
  { handleId }: PythonModelHandle,
  format: 'step',
  { signal }: KernelRuntime,
  { session }: PythonKernelContext,
): Promise<Uint8Array> {
  const file = await session.request({
    method: 'export',
    params: { handleId, format },
    schema: fileSchema,
    signal,
  });
  return session.readArtifact(file);
}
