/*
 * Gives build failures of this plugin a class of their own.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class KclBuildError extends KernelBuildError {}
