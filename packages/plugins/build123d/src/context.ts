/*
 * Sets up and tears down what a running kernel keeps between requests: a Python session and the
 * mirror of the workspace that it works with. Both live in one context, beside what was learnt of
 * the latest model.
 */
import {
  bindNativeKernel,
  createPythonSession,
  createPythonWorkspaceMirror,
  type PythonSession,
  type WorkspaceMirror,
} from '@zorlen/native-kernels';
import type { KernelRuntime } from '@zorlen/runtime';
import type { Analysis } from './analysis.ts';
import { build123dNative } from './deployment.ts';
import { kernelId } from './identity.ts';
import type { Build123dOptions } from './options.ts';
import { build123dWorker } from './worker-record.ts';

export interface Build123dContext {
  readonly session: PythonSession;
  readonly mirror: WorkspaceMirror;
  /** The files that the latest model has read as it ran, which its source may not tell. */
  observedDependencies: readonly string[];
  /**
   * Holds the promise and not its outcome, so it can be stored while the analysis still runs.
   * operationId and key tell which request it belongs to.
   */
  analysis?: {
    readonly operationId: number;
    readonly key: string;
    readonly result: Promise<Analysis>;
  };
}

/** The Python program starts with the first request. */
export async function initialize(
  options: Build123dOptions | undefined,
  { logger }: KernelRuntime,
): Promise<Build123dContext> {
  // The session below gets the options that come back from the binding, not those that were passed
  // in.
  const { options: bound } = await bindNativeKernel({
    deployment: build123dNative!,
    kernel: kernelId,
    options: options ?? {},
  });
  const mirror = createPythonWorkspaceMirror({ kernelId });
  const session = createPythonSession({ worker: build123dWorker, options: bound, mirror, logger });
  return { session, mirror, observedDependencies: [] };
}

/**
 * The session goes first, since it was created with the mirror and may use it until it has ended.
 */
export async function onDispose({ session, mirror }: Build123dContext): Promise<void> {
  await session.cleanup();
  await mirror.dispose();
}

export function observedChildResidentBytes({ session }: Build123dContext) {
  return session.sampleResident();
}
