// A process that may start no programs has another one start its workers, and check their files.

import type { ContainedNativeProcess, NativeLaunch } from '../contract.ts';

export interface NativeWorkerHosting {
  /** Starts a worker once its files have been checked. */
  launch(launch: NativeLaunch, signal: AbortSignal): Promise<ContainedNativeProcess>;
  /** Tells which files of a runtime differ from what was prepared. Nothing when all is well. */
  verify?(runtimePath: string, signal: AbortSignal): Promise<RuntimeDamage | undefined>;
}

export interface RuntimeDamage {
  readonly files: readonly string[];
  /** A sentence that tells how to repair it. */
  readonly remedy: string;
}

let installed: NativeWorkerHosting | undefined;

export function setNativeWorkerHosting(hosting: NativeWorkerHosting | undefined): void {
  installed = hosting;
}

export function nativeWorkerHosting(): NativeWorkerHosting | undefined {
  return installed;
}
