/*
 * Gives the build failures of Manifold a class of their own.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class ManifoldBuildError extends KernelBuildError {}
