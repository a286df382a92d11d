import { realpathSync } from 'node:fs';
import { createThreadStarter, type DispatcherOptions } from '@zorlen/runtime/host';
import { setHostThreadStarter } from '@zorlen/runtime/kernel-services';

export interface ModelLimits {
  /** A file at the top of the program's folder, whose modules may run in threads. */
  readonly programFile: string;
  readonly compileCache?: string | undefined;
  /** Ends the use of the cache by the host's own thread. */
  leaveCompileCache(): void;
}

/**
 * Has a confined process give up what models would misuse. A thread of theirs would escape its confinement, and other
 * processes run the code that lies in the compile cache. Kernels are still to be put there, so that waits until one has
 * started.
 */
export function limitModels({
  programFile,
  compileCache,
  leaveCompileCache,
}: ModelLimits): Pick<DispatcherOptions, 'onKernelStarted'> {
  setHostThreadStarter(createThreadStarter({ programFile, compileCache }));
  const { permission } = process;
  if (!permission) return {};
  permission.drop('worker');
  if (compileCache === undefined) return {};
  return {
    onKernelStarted() {
      leaveCompileCache();
      permission.drop('fs.write', realpathSync.native(compileCache));
    },
  };
}
