import {
  NativeScope,
  startOcctForKernel,
  wrapOcForExceptions,
  wrapOcWithTracing,
  type OcTracingSummary,
  type OpenCascadeInstance,
} from '@zorlen/opencascade';
import type { KernelRuntime, RealmHold } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import { resolveWasm, type ResolvedBuild } from './build.ts';
import type { OpencascadeOptions } from './options.ts';

export interface OpencascadeContext {
  /** Shared by all workers of the process. */
  readonly occt: RealmHold<OpenCascadeInstance>;
  /** The instance as model code sees it. */
  readonly oc: OpenCascadeInstance;
  /** Frees what models leave behind. */
  readonly scope: NativeScope;
  readonly tracingSummary: OcTracingSummary | undefined;
}

export async function initialize(
  { wasm = 'auto', ocTracing }: OpencascadeOptions = {},
  runtime: KernelRuntime,
): Promise<OpencascadeContext> {
  const { logger, tracer } = runtime;
  const requested = typeof wasm === 'string' ? wasm : 'custom';
  logger.debug(`Initializing OpenCascade kernel (wasm: ${requested}, ocTracing: ${ocTracing})`);
  const span = tracer.startSpan('opencascade.wasm-init');
  const occt = await resolveWasm(wasm, logger)
    .then((build) => holdInstance(build, runtime))
    .finally(() => span.end());
  try {
    const scope = new NativeScope();
    const wrapped = wrapOcForExceptions(occt.value, scope.note);
    const { tracedInstance: oc, summary: tracingSummary } =
      ocTracing === 'summary' || ocTracing === 'per-call'
        ? wrapOcWithTracing(wrapped, tracer, { mode: ocTracing })
        : { tracedInstance: wrapped, summary: undefined };
    registerKernelModule(runtime, { name: 'tessarine', exports: oc, version: '3.0.0' });
    logger.debug('OpenCascade kernel initialized');
    return { occt, oc, scope, tracingSummary };
  } catch (error) {
    occt.release();
    throw error;
  }
}

const tessarineOcct = { name: 'tessarineOcct' };

function holdInstance(
  build: ResolvedBuild,
  runtime: KernelRuntime,
): Promise<RealmHold<OpenCascadeInstance>> {
  const { variant, wasmUrl } = build;
  return runtime.realm.hold({
    group: tessarineOcct,
    key: `${variant}:${wasmUrl}`,
    async create() {
      const oc = await startOcctForKernel(build, runtime);
      if (variant !== 'multi') {
        runtime.logger.log(`OpenCascade OCCT initialised: variant=${variant} (single-threaded)`);
      }
      return oc;
    },
  });
}
