/*
 * Gives this plugin's build failures their own class, otherwise unchanged from KernelBuildError.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class ReplicadBuildError extends KernelBuildError {}
