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
}

/** The `describe` of a kernel whose models are scripts that call OpenCascade. */
export function describeOcctModel(
  source: ModelSource,
  runtime: KernelRuntime,
  { oc, scope, parameters, ...hooks }: DescribingKernel,
) {
  return scope.run(() =>
    describeModelModule(
      source,
      runtime,
      (exports) => {
        if (scope.hasObjects) retireModule(exports); // they are freed when this ends
        return declareDefaultParameters(extractDefaultParameters(exports), parameters);
      },
      (error, model) => formatOcRuntimeError(error, oc, { ...errorContextOf(model), ...hooks }),
    ),
  );
}
