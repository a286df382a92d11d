/*
 * Sets up what the kernel needs for its evaluations: a shared OpenCascade engine with the library
 * on it, and this context's own caches. The build is chosen first, because its variant and address
 * form the key under which the realm holds the engine. The caches are then made on that engine,
 * and the context carries the function that lets go of it.
 */
import {
  chooseOcctBuild,
  startOcctForKernel,
  type KernelOcctBuild,
  type OcErrorContext,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { KernelRuntime, RealmHold } from '@zorlen/runtime';
import { guardLibraryCalls } from './library/guard-native-calls.ts';
import { loadReplicadLibrary } from './library/load-library.ts';
import type { ReplicadLibrary } from './library/replicad-library.ts';
import { routeFunctions } from './library/route-library.ts';
import { loadLibrarySources } from './library/source-map.ts';
import { ModuleEpochs } from './lifetimes.ts';
import { registerReplicadModule } from './modules.ts';
import type { ReplicadOptions } from './options.ts';
import { createLiveTier, type LiveTier } from './reuse/live-tier.ts';
import { createReplicadMeshMemo, type ReplicadMeshMemo } from './reuse/mesh-memo.ts';
import type { Scene } from './reuse/reuse-builds.ts';

export interface ReplicadContext extends ReplicadEngine {
  /** The library as models get it. */
  readonly modelLibrary: Readonly<ReplicadLibrary>;
  /** Keeps the meshes that models had in their last renders. */
  readonly meshMemo: ReplicadMeshMemo;
  /** Keeps the models that were built last. */
  readonly liveTier: LiveTier<Scene>;
  /** Where stack frames inside the library come from. */
  readonly librarySources: Pick<OcErrorContext, 'applySecondarySourceMaps'>;
  releaseEngine(): void;
}

/** The library knows one instance of OpenCascade, so all workers of a process share it. */
interface ReplicadEngine {
  readonly openCascade: OpenCascadeInstance;
  readonly replicadLibrary: ReplicadLibrary;
  readonly epochs: ModuleEpochs;
}

export async function initialize(
  { wasm = 'auto', withSourceMapping }: ReplicadOptions = {},
  runtime: KernelRuntime,
): Promise<ReplicadContext> {
  const build = await chooseBuild(wasm, runtime);
  const { value: engine, release } = await holdEngine(build, runtime);
  try {
    return {
      ...engine,
      modelLibrary: registerReplicadModule(runtime, routeFunctions(engine.replicadLibrary)),
      meshMemo: createReplicadMeshMemo(engine.openCascade),
      liveTier: createLiveTier({
        library: engine.replicadLibrary,
        // Scenes are released through the engine's own epochs, the same object through which
        // evaluations adopt their handles.
        releaseScene: ({ handle }: Scene) => engine.epochs.release(handle),
      }),
      librarySources: withSourceMapping ? await loadLibrarySources() : {},
      releaseEngine: release,
    };
  } catch (error) {
    // The hold exists before the rest is set up. If registering the module or loading source maps
    // fails, no context reaches the caller, so the hold has to be given back here.
    release();
    throw error;
  }
}

async function chooseBuild(
  wasm: NonNullable<ReplicadOptions['wasm']>,
  { logger, tracer }: KernelRuntime,
): Promise<KernelOcctBuild> {
  const variant = typeof wasm === 'string' ? wasm : 'custom';
  const span = tracer.startSpan('replicad.resolve-bindings', { variant });
  try {
    // Without "await" the span would end before the build is chosen.
    return await chooseOcctBuild(wasm, {
      kernelTitle: 'Replicad',
      singleVariant: 'single',
      logger,
    });
  } finally {
    span.end();
  }
}

const replicadOcct = { name: 'replicadOcct' };

function holdEngine(
  build: KernelOcctBuild,
  runtime: KernelRuntime,
): Promise<RealmHold<ReplicadEngine>> {
  // The variant is part of the key, so two variants with one address still have different keys.
  return runtime.realm.hold({
    group: replicadOcct,
    key: `${build.variant}:${build.wasmUrl}`,
    async create() {
      const openCascade = await startOcctForKernel(build, runtime);
      const epochs = new ModuleEpochs();
      // The guard is put on the instance before the library is loaded with it, and reports to the
      // epochs that are shared along with the engine.
      guardLibraryCalls(openCascade, epochs.note);
      return { openCascade, replicadLibrary: await loadReplicadLibrary(openCascade), epochs };
    },
  });
}
