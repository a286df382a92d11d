/*
 * Gives JSCAD build errors their own class, which instanceof can tell apart.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';

export class JscadBuildError extends KernelBuildError {}
