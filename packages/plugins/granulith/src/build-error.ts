/*
 * Gives this plugin's build errors a class of their own.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class GranulithBuildError extends KernelBuildError {}
