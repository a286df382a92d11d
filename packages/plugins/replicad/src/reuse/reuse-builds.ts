import type { KernelEvaluateRequest, KernelEvaluateResult, KernelRuntime } from '@zorlen/runtime';
import type { ReplicadContext } from '../context.ts';
import type { ReplicadHandle } from '../handle.ts';
import { answerOperations } from '../library/routing.ts';
import { meterOperations } from './meter.ts';
import type { OperationTier } from './operation-tier.ts';
import { createValues } from './values.ts';

export type Scene = KernelEvaluateResult<ReplicadHandle>;

export interface ModelBuild {
  /** The code of the model's bundle. */
  readonly code: string;
  readonly result: Scene;
}

const REPORTED_OPERATIONS = 5;

/**
 * With OpenCascade at hand, a model can change edges and faces that its shapes have in common with kept ones. The
 * library's objects hold it too, as "oc".
 */
const namesOpenCascade = /\b(?:getOC|oc)\b/;
/** Where a model takes the library as a whole, its bundle names all members. */
const listedMember =
  /getOC:\(\)=>getOC(?=[,}])|getManifold,getOC,getSingleFace|getOC=\(\(\)=>__mod\["getOC"\]\)/g;

/** Answers with a model that was built before, or builds it with what other builds have left. */
export async function reuseBuilds(
  { entryPath, parameters }: KernelEvaluateRequest,
  { bundler, printed, tracer }: KernelRuntime,
  { epochs, liveTier, replicadLibrary }: ReplicadContext,
  build: () => Promise<ModelBuild>,
): Promise<Scene> {
  const { copy } = createValues(replicadLibrary);
  /** Each one is released by itself. */
  const aliasOf = ({ handle, ...scene }: Scene): Scene => {
    const shapes = handle.shapes.map((config) => ({ ...config, shape: copy(config.shape) }));
    return { ...scene, handle: epochs.adopt({ ...handle, shapes }) };
  };

  const { operations, scenes } = liveTier.forEntry(entryPath);
  const bundle = await bundler.bundle(entryPath);
  const known = bundle.success ? scenes.lookup(bundle.code, parameters) : undefined;
  // The same code may come of a text whose lines have moved.
  if (known && !known.issues?.some(({ location }) => location)) {
    const span = tracer.startSpan('replicad.scene-table-hit');
    try {
      return { ...aliasOf(known), build: { reused: true } };
    } finally {
      span.end();
    }
  }

  const isAnswerable =
    bundle.success && !namesOpenCascade.test(bundle.code.replaceAll(listedMember, ''));
  const built = isAnswerable ? await buildAnswered(operations, build) : await build();
  scenes.admit(built.code, parameters, aliasOf({ ...built.result, printed: printed() }));
  return built.result;
}

async function buildAnswered(
  operations: OperationTier,
  build: () => Promise<ModelBuild>,
): Promise<ModelBuild> {
  const { cache, costliest } = meterOperations(operations);
  let built: ModelBuild;
  let outcome = 'failed';
  operations.beginBuild();
  try {
    built = await answerOperations(cache, build);
    outcome = 'delivered';
  } finally {
    operations.endBuild(outcome);
  }
  const report = { ...operations.statistics(), costliest: costliest(REPORTED_OPERATIONS) };
  return { ...built, result: { ...built.result, build: report } };
}
