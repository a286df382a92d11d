/*
 * Sets this plugin's build errors apart from other KernelBuildErrors by class.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class SmlibBuildError extends KernelBuildError {}
