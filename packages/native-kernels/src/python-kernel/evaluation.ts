import type { KernelEvaluateRequest, KernelEvaluateResult, KernelRuntime } from '@zorlen/runtime';
import { createNothingReturnedIssue } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import { knowSources } from '../kernel/found-sources.ts';
import { pyprojectPath, pythonLibraryVersionMismatches } from '../python/library-pins.ts';
import { analyzeModel } from './analysis.ts';
import type { PythonKernelContext } from './context.ts';

/** What a worker tells of a model besides its shapes. */
const modelFactsSchema = z.object({
  partNames: z.array(z.string()).optional(),
  /** How the parts move, if the worker tells it here and not with their meshes. */
  mechanism: z.unknown().optional(),
  /** Motion whose joints aren't known yet. */
  mechanismIntent: z.unknown().optional(),
  /** What the worker found wrong with the motion. */
  mechanismDiagnostics: z.array(z.unknown()).optional(),
});
export type PythonModelFacts = z.output<typeof modelFactsSchema>;

/** A model that lies in the memory of a worker, and is gone with it. */
export interface PythonModelHandle extends PythonModelFacts {
  readonly handleId: string;
  /** The number of that worker. */
  readonly sessionGeneration: number;
  /** The model has listed or missed what nobody knew of before, so what named its build doesn't name all that it is of. */
  readonly hasUnforeseenSources?: boolean;
}

const evaluationSchema = modelFactsSchema.extend({
  handleId: z.string(),
  opened: z.array(z.string()),
  partCount: z.int().min(0),
  /** The library's version. */
  version: z.string().nullable(),
});

/** Told by a model that reads a large file, and waits for it. */
const wantedFileSchema = z.object({ type: z.literal('wanted'), path: z.string() });

export async function evaluateModel(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelEvaluateResult<PythonModelHandle>> {
  const { session, kernelId } = context;
  const { entryPath } = request;
  const { opened, partCount, version, ...model } = await runModel(request, runtime, context);
  const handle = { ...model, sessionGeneration: session.generation! };
  const { found, others } = await findSources(opened, entryPath, runtime, context);
  const areSourcesKnown = await knowSources({ entryPath, found }, runtime, context.mirror).catch(
    async (error: unknown) => {
      await releaseModel(handle, runtime, context);
      throw error;
    },
  );
  return {
    handle: { ...handle, hasUnforeseenSources: others.length > 0 || !areSourcesKnown },
    issues: [
      ...(partCount === 0 ? [createNothingReturnedIssue(kernelId)] : []),
      ...(version === null ? [] : await findOtherVersions(version, kernelId, runtime)),
    ],
  };
}

export async function releaseModel(
  { handleId }: Pick<PythonModelHandle, 'handleId'>,
  { signal }: KernelRuntime,
  { session }: PythonKernelContext,
): Promise<void> {
  await session.request({ method: 'release', params: { handleId }, schema: z.unknown(), signal });
}

/** There, a model also finds a file by capitals and accents of another form, and would wait for it forever. */
const sameOnMac = (path: string) => path.normalize().toLowerCase();

/** Gives it the large files that it reads. */
async function runModel(
  { entryPath, parameters }: KernelEvaluateRequest,
  { filesystem, signal }: KernelRuntime,
  { session, mirror }: PythonKernelContext,
) {
  const unreadable = new AbortController();
  return session.request({
    method: 'evaluate',
    params: { entryPath, parameters },
    schema: evaluationSchema,
    signal: AbortSignal.any([signal, unreadable.signal]),
    events(event) {
      const wanted = wantedFileSchema.safeParse(event).data;
      if (!wanted) return;
      mirror
        .bring(filesystem, (path) => sameOnMac(path) === sameOnMac(wanted.path))
        .catch((error: unknown) => unreadable.abort(error));
    },
  });
}

/** Tells what a model has read of which nobody knew. From now on it is foreseen. */
async function findSources(
  opened: readonly string[],
  entryPath: string,
  runtime: KernelRuntime,
  context: PythonKernelContext,
) {
  const { observedDependencies } = context;
  const known = observedDependencies.get(entryPath) ?? [];
  const foreseen = new Set(known);
  if (opened.length > 0) {
    const { resolved, unresolved } = await analyzeModel(entryPath, runtime, context);
    for (const path of [...resolved, ...unresolved]) foreseen.add(path);
  }
  observedDependencies.set(entryPath, opened);
  const unforeseen = opened.filter((path) => !foreseen.has(path));
  if (unforeseen.length === 0) return { found: [], others: [] };
  const { resolved } = await analyzeModel(entryPath, runtime, context);
  const found = resolved.filter((path) => !foreseen.has(path));
  /** Folders, where files may come, and files that aren't there. */
  const others = unforeseen.filter((path) => !found.includes(path));
  return { found, others };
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
