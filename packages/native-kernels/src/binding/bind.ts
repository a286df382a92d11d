import type { NativeDeployment } from '../contract.ts';
import { resolveClosure, type ClosureResolver } from './closure-resolver.ts';
import { manifestExtensions, manifestRequires } from './deployment.ts';
import { unpreparedKernelIssue, UnpreparedKernelError } from './unprepared-kernel.ts';

/** What a kernel is configured with: the limits of its host, and for tests a runtime of their own. */
export type NativeKernelOptions<WorkerOptions> = Readonly<Record<string, unknown>> & {
  readonly closure?: WorkerOptions | undefined;
};

export interface BoundKernel<WorkerOptions> {
  readonly options: WorkerOptions & Readonly<Record<string, unknown>>;
  /** The folder of what was prepared. */
  readonly closureRoot?: string;
}

interface Binding<WorkerOptions> {
  readonly deployment: NativeDeployment<WorkerOptions>;
  readonly kernel: string;
  readonly options: NativeKernelOptions<WorkerOptions>;
}

/** Finds what a kernel's workers are started with, or throws what the person can do about it. */
export async function bindNativeKernel<WorkerOptions extends object>(
  { deployment, kernel, options: { closure: given, ...bounds } }: Binding<WorkerOptions>,
  resolve: ClosureResolver = resolveClosure,
): Promise<BoundKernel<WorkerOptions>> {
  if (given) return { options: { ...given, ...bounds } };
  const { package: owner } = deployment;
  const dependencies = manifestRequires(deployment, kernel);
  const answer = await resolve({ package: owner, kernel, dependencies, deployment });
  const closure = answer.status === 'ready' ? answer.closures[dependencies[0] ?? ''] : undefined;
  if (closure) {
    const options = { ...deployment.optionsFromClosure(closure), ...bounds };
    return { options, closureRoot: closure.root };
  }
  const extensions = manifestExtensions(deployment, kernel) ?? [];
  const refusal =
    answer.status === 'unavailable'
      ? answer
      : ({ status: 'unavailable', reason: 'not-prepared', byteLength: 0 } as const);
  throw new UnpreparedKernelError([
    unpreparedKernelIssue({ kernel, package: owner, extensions, refusal }),
  ]);
}
