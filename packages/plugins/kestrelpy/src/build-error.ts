/*
 * Gives the build failures of this kernel a class of their own.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class KestrelpyKernelError extends KernelBuildError {}
