import type { KernelEvaluateRequest, KernelEvaluateResult, KernelRuntime } from '@zorlen/runtime';
import { createNothingReturnedIssue } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import { pyprojectPath, pythonLibraryVersionMismatches } from '../python/library-pins.ts';
import type { PythonKernelContext } from './context.ts';

/** A model that lies in the memory of a worker, and is gone with it. */
export interface PythonModelHandle {
  readonly handleId: string;
  /** The number of that worker. */
  readonly sessionGeneration: number;
  /** How the parts move, if the worker tells it here and not with their meshes. */
  readonly mechanism?: unknown;
}

const evaluationSchema = z.object({
  handleId: z.string(),
  opened: z.array(z.string()),
  partCount: z.int().min(0),
  mechanism: z.unknown().optional(),
  /** The library's version. */
  version: z.string().nullable(),
});

export async function evaluateModel(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelEvaluateResult<PythonModelHandle>> {
  const { session, kernelId } = context;
  const { handleId, opened, partCount, mechanism, version } = await session.request({
    method: 'evaluate',
    params: { entryPath, parameters },
    schema: evaluationSchema,
    signal: runtime.signal,
  });
  context.observedDependencies = [...opened, pyprojectPath];
  return {
    handle: { handleId, sessionGeneration: session.generation!, mechanism },
    issues: [
      ...(partCount === 0 ? [createNothingReturnedIssue(kernelId)] : []),
      ...(version === null ? [] : await findOtherVersions(version, kernelId, runtime)),
    ],
  };
}

/** Warns of a project that wants the kernel's library, which has the kernel's name, in another version. */
async function findOtherVersions(
  version: string,
  kernelId: string,
  { filesystem }: KernelRuntime,
): Promise<KernelIssue[]> {
  if (!(await filesystem.exists(pyprojectPath))) return [];
  const text = await filesystem.readFile(pyprojectPath, 'utf8');
  return pythonLibraryVersionMismatches(text, { kernelId, libraries: { [kernelId]: version } });
}
