import type { KernelRuntime } from '@zorlen/runtime';
import {
  declareDefaultParameters,
  describeModelModule,
  extractDefaultParameters,
  retireModule,
  type DeclarationIdentity,
  type ModelSource,
} from '@zorlen/runtime/kernel-services';
import { errorContextOf, formatOcRuntimeError, type OcErrorContext } from './failures.ts';
import type { OpenCascadeInstance } from './instance.ts';
import type { NativeScope } from './scope.ts';

export interface DescribingKernel extends Pick<OcErrorContext, 'applySecondarySourceMaps'> {
  readonly oc: OpenCascadeInstance;
  /** Frees what models make. */
  readonly scope: NativeScope;
  readonly parameters: DeclarationIdentity;
  /** Whether the module has made anything else that is gone by the time of the first build. */
  readonly isSpent?: () => boolean;
}

/** The `describe` of a kernel whose models are scripts that call OpenCascade. */
export function describeOcctModel(
  source: ModelSource,
  runtime: KernelRuntime,
  { oc, scope, parameters, isSpent, ...hooks }: DescribingKernel,
) {
  return scope.run(() =>
    describeModelModule(
      source,
      runtime,
      (exports) => {
        // What it has made is freed when this ends.
        if (scope.hasObjects || isSpent?.()) retireModule(exports);
        return declareDefaultParameters(extractDefaultParameters(exports), parameters);
      },
      (error, model) => formatOcRuntimeError(error, oc, { ...errorContextOf(model), ...hooks }),
    ),
  );
}
