/*
 * Starts OpenCascade and builds the context that the kernel's operations receive. The engine,
 * which is the raw instance with its scope, is held through the realm under a key for its build,
 * while the tracing wrapper is made anew for each context. That wrapper is also registered as the
 * module "tessarine", so imports and the oc argument reach the same object. Whoever gets the
 * context has to call releaseEngine when done.
 */
import {
  chooseOcctBuild,
  guardNativeCalls,
  NativeScope,
  startOcctForKernel,
  wrapOcWithTracing,
  type KernelOcctBuild,
  type OcTracingSummary,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { KernelRuntime, RealmHold } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import type { OpencascadeOptions } from './options.ts';

export interface OpencascadeContext extends OpencascadeEngine {
  /** The instance as model code sees it. */
  readonly oc: OpenCascadeInstance;
  /** What stands behind a value that model code gives back. */
  unwrap(value: unknown): unknown;
  readonly tracingSummary: OcTracingSummary;
  releaseEngine(): void;
}

/** The loaded build, which all workers of the process share. */
interface OpencascadeEngine {
  readonly occt: OpenCascadeInstance;
  /** Frees what models leave behind. */
  readonly scope: NativeScope;
}

export async function initialize(
  { wasm = 'auto', ocTracing }: OpencascadeOptions = {},
  runtime: KernelRuntime,
): Promise<OpencascadeContext> {
  const { logger, tracer } = runtime;
  const requested = typeof wasm === 'string' ? wasm : 'custom';
  logger.debug(`Initializing OpenCascade kernel (wasm: ${requested}, ocTracing: ${ocTracing})`);
  const span = tracer.startSpan('opencascade.wasm-init');
  const { value: engine, release } = await chooseOcctBuild(wasm, {
    kernelTitle: 'OpenCascade',
    singleVariant: 'full',
    logger,
  })
    .then((build) => holdEngine(build, runtime))
    .finally(() => span.end());
  // From here on the engine is held. If wrapping or registering fails, no caller gets
  // releaseEngine, so the hold must be given back here.
  try {
    const mode = ocTracing === 'summary' || ocTracing === 'per-call' ? ocTracing : 'off';
    const { tracedInstance, unwrap, summary } = wrapOcWithTracing(engine.occt, tracer, { mode });
    registerKernelModule(runtime, { name: 'tessarine', exports: tracedInstance, version: '3.0.0' });
    logger.debug('OpenCascade kernel initialized');
    return {
      ...engine,
      oc: tracedInstance,
      unwrap,
      tracingSummary: summary,
      releaseEngine: release,
    };
  } catch (error) {
    release();
    throw error;
  }
}

const tessarineOcct = { name: 'tessarineOcct' };

function holdEngine(
  build: KernelOcctBuild,
  runtime: KernelRuntime,
): Promise<RealmHold<OpencascadeEngine>> {
  const { variant, wasmUrl } = build;
  // The URL is part of the key, so two custom builds with different files do not meet under one
  // key.
  return runtime.realm.hold({
    group: tessarineOcct,
    key: `${variant}:${wasmUrl}`,
    async create() {
      const occt = await startOcctForKernel(build, runtime);
      const scope = new NativeScope();
      guardNativeCalls(occt, scope.note);
      // Comes after guardNativeCalls, because from here on the instance's functions can no longer
      // be replaced by assignment.
      keepMembers(occt);
      if (variant !== 'multi') {
        runtime.logger.log(`OpenCascade OCCT initialised: variant=${variant} (single-threaded)`);
      }
      return { occt, scope };
    },
  });
}

/** All models share the instance: what one put in the place of a class, the next one would get. */
function keepMembers(occt: OpenCascadeInstance): void {
  // Descriptors are read instead of values so that no getter runs; an accessor has no value and is
  // skipped.
  for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(occt))) {
    if (typeof value === 'function') Object.defineProperty(occt, name, { writable: false });
  }
}
