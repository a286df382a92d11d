import { CodedError } from '@zorlen/core';
import type { NativeDeployment, PreparationPlugin } from '../contract.ts';
import { parsePluginDeployment } from '../manifest/plugin-deployment.ts';

/** What the preparation host has to know of a deployment. Throws when its manifest is broken. */
export function preparationPluginOf({
  package: owner,
  manifest,
  directory,
  seal,
  launchSet,
}: Omit<NativeDeployment, 'optionsFromClosure'>): PreparationPlugin {
  return {
    package: owner,
    deployment: parsePluginDeployment(manifest, `${owner}/qiv-plugin.json`),
    ...(directory !== undefined && { directory }),
    ...(seal && { seal }),
    ...(launchSet && { launchSet }),
  };
}

/** Nobody has made a kernel of this name, or it isn't installed. */
export class UnknownNativeKernelError extends CodedError {
  readonly kernel: string;
  readonly known: readonly string[];

  constructor(kernel: string, known: readonly string[]) {
    const list = known.length > 0 ? known.join(', ') : 'none are installed';
    const message = `No native kernel is called '${kernel}'. Kernels that can be prepared: ${list}.`;
    super('UNKNOWN_KERNEL', message);
    this.name = 'UnknownNativeKernelError';
    this.kernel = kernel;
    this.known = known;
  }
}

/** What has to be prepared for a kernel. */
export function selectionOfKernel(plugins: readonly PreparationPlugin[], kernel: string) {
  for (const { package: owner, deployment } of plugins) {
    if (!Object.hasOwn(deployment.kernels, kernel)) continue;
    return { package: owner, dependencies: deployment.kernels[kernel]!.requires };
  }
  const known = plugins.flatMap(({ deployment }) => Object.keys(deployment.kernels));
  throw new UnknownNativeKernelError(kernel, known);
}
