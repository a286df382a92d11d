/*
 * Lets instanceof tell this error apart while handlers of KernelBuildError still catch it.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class Build123dKernelError extends KernelBuildError {}
