import type { KernelLogger } from '@zorlen/runtime';
import { builtInOcctBuild, detectMultiThreadSupport, resolveOcctModuleFactory } from './builds.ts';
import type { KernelOcctBuild } from './start-for-kernel.ts';

/** A build's name, or the addresses of one's own and of the module whose default export loads it. */
export type OcctBuildRequest =
  | string
  | { readonly wasmUrl: string; readonly wasmBindingsUrl: string };

export interface OcctBuildChoice<Single extends string> {
  /** What the log calls the kernel. */
  readonly kernelTitle: string;
  /** What the kernel calls the single-threaded build. */
  readonly singleVariant: Single;
  readonly logger: Pick<KernelLogger, 'log'>;
}

export interface ChosenOcctBuild<Single extends string> extends KernelOcctBuild {
  readonly variant: Single | 'multi' | 'custom';
}

/** Chooses the build that a kernel runs on. Any name but "auto" and "multi" means the single-threaded one. */
export async function chooseOcctBuild<const Single extends string>(
  request: OcctBuildRequest,
  { kernelTitle, singleVariant, logger }: OcctBuildChoice<Single>,
): Promise<ChosenOcctBuild<Single>> {
  if (typeof request === 'object') {
    const { wasmUrl, wasmBindingsUrl } = request;
    const bindingsFactory = resolveOcctModuleFactory(await import(wasmBindingsUrl));
    return { wasmUrl, bindingsFactory, variant: 'custom' };
  }
  let isMulti = request === 'multi';
  if (request === 'auto') {
    const { supported, reason } = detectMultiThreadSupport();
    isMulti = supported;
    const variant = isMulti ? 'multi' : singleVariant;
    logger.log(`${kernelTitle} WASM variant auto-selected: ${variant} (${reason})`);
  }
  return isMulti
    ? { ...builtInOcctBuild('multi'), variant: 'multi' }
    : { ...builtInOcctBuild('single'), variant: singleVariant };
}
