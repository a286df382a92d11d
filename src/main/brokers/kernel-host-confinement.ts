import { mkdirSync, realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Confinement } from '@zorlen/desktop-shell';

export interface KernelHostFolders {
  readonly compileCache: string;
  readonly logs: string;
}

/** With its own packages, which kernels load when a model needs them. */
const program = fileURLToPath(new URL('../../..', import.meta.url));

/**
 * Models are programs that other people wrote, so a kernel host reaches no more of the disk than it needs to run. Its
 * project's files come over a port.
 */
export function kernelHostConfinement({ compileCache, logs }: KernelHostFolders): Confinement {
  for (const folder of [compileCache, logs]) mkdirSync(folder, { recursive: true });
  const [own, cache, log] = [program, compileCache, logs].map((path) => realpathSync.native(path));
  return { read: [own!, cache!], write: [cache!, log!] };
}
