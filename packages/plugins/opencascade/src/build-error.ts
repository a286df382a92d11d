/*
 * A subclass that adds nothing, so this kernel's failures have their own class.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class OcctBuildError extends KernelBuildError {}
