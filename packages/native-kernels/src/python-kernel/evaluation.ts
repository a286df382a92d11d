import { assertRootedPath, isEqual } from '@zorlen/core';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelRuntime,
  WorkerLogEntry,
} from '@zorlen/runtime';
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
  /** The model has read more than anybody can follow, so what named its build doesn't name all that it is of. */
  readonly hasUnforeseenSources?: boolean;
}

const evaluationSchema = modelFactsSchema.extend({
  handleId: z.string(),
  partCount: z.int().min(0),
  /** The library's version. */
  version: z.string().nullable(),
});

const eventSchema = z.discriminatedUnion('type', [
  /** Told by a model that reads a large file, and waits for it. */
  z.object({ type: z.literal('wanted'), path: z.string() }),
  /** Told at its end, also if it fails. */
  z.object({ type: z.literal('opened'), paths: z.array(z.string()) }),
]);

/** What a model has left when it ended. */
export interface ModelRun {
  readonly request: KernelEvaluateRequest;
  readonly operationId: number;
  /** That of the project's copy. */
  readonly revision: number;
  readonly opened: readonly string[];
  readonly printed: readonly WorkerLogEntry[];
  /** Settled, also with the model's failure. */
  readonly made: Promise<MadeModel>;
}

type MadeModel = z.output<typeof evaluationSchema> & Pick<PythonModelHandle, 'sessionGeneration'>;

/** A model that fails may work once a file has come that it looked for. */
export async function evaluateModel(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<KernelEvaluateResult<PythonModelHandle>> {
  const run =
    (await takeEarlierRun(request, runtime, context)) ??
    (await runModel(request, runtime, context));
  context.earlierRun = run;
  const areSourcesKnown = await knowOpened(run.opened, request.entryPath, runtime, context);
  context.earlierRun = undefined;
  const { partCount, version, ...handle } = await run.made;
  return {
    handle: { ...handle, hasUnforeseenSources: !areSourcesKnown },
    issues: [
      ...(partCount === 0 ? [createNothingReturnedIssue(context.kernelId)] : []),
      ...(version === null ? [] : await findOtherVersions(version, context.kernelId, runtime)),
    ],
  };
}

/** Asked for once more with all the files that it turned out to be of, a model runs again only if one has changed. */
async function takeEarlierRun(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<ModelRun | undefined> {
  const { earlierRun: run, mirror } = context;
  if (!run) return undefined;
  context.earlierRun = undefined;
  const isSame =
    run.operationId === runtime.operationId &&
    run.revision === mirror.revision &&
    isEqual(run.request, request);
  if (isSame) {
    for (const { message } of run.printed) console.log(message); // which belongs to the build that lasts
    return run;
  }
  const made = await run.made.catch(() => undefined);
  if (made) await releaseModel(made, runtime, context);
  return undefined;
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
  request: KernelEvaluateRequest,
  { filesystem, operationId, signal, printed }: KernelRuntime,
  { session, mirror }: PythonKernelContext,
): Promise<ModelRun> {
  const { entryPath, parameters } = request;
  const unreadable = new AbortController();
  let opened: readonly string[] = [];
  const making = session.request({
    method: 'evaluate',
    params: { entryPath, parameters },
    schema: evaluationSchema,
    signal: AbortSignal.any([signal, unreadable.signal]),
    events(event) {
      const told = eventSchema.safeParse(event).data;
      if (told?.type === 'opened') opened = told.paths;
      if (told?.type !== 'wanted') return;
      mirror
        .bring(filesystem, (path) => sameOnMac(path) === sameOnMac(told.path))
        .catch((error: unknown) => unreadable.abort(error));
    },
  });
  const made = making.then((model) => ({ ...model, sessionGeneration: session.generation! }));
  await made.catch(() => undefined);
  return { request, operationId, revision: mirror.revision, opened, printed: printed(), made };
}

/**
 * Has the model asked for once more if it has read, listed or missed what nobody knew of. From now on that is foreseen.
 * Answers false where there is too much of it.
 */
async function knowOpened(
  opened: readonly string[],
  entryPath: string,
  runtime: KernelRuntime,
  context: PythonKernelContext,
): Promise<boolean> {
  if (opened.length === 0) return true;
  const { observedDependencies, mirror } = context;
  const { resolved, unresolved } = await analyzeModel(entryPath, runtime, context);
  const known = observedDependencies.get(entryPath) ?? [];
  const foreseen = new Set([...known, ...resolved, ...unresolved]);
  const found = opened.map(assertRootedPath).filter((path) => !foreseen.has(path));
  if (found.length === 0) return true;
  observedDependencies.set(entryPath, [...known, ...found]);
  return knowSources({ entryPath, found }, runtime, mirror);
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
