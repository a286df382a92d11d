/*
 * Binds the shared failure helpers of native kernels to this kernel's id, error class and worker
 * name.
 */
import { createKernelFailures } from '@zorlen/native-kernels';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { kernelId } from './identity.ts';

export class PicogkKernelError extends KernelBuildError {}

export const { issuesOf, withKernelIssues } = createKernelFailures({
  kernelId,
  KernelError: PicogkKernelError,
  workerName: 'worker',
});
