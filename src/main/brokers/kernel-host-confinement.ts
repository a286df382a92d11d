import { mkdirSync, realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Confinement } from '@zorlen/desktop-shell';

export interface KernelHostFolders {
  readonly compileCache: string;
  /** The folder of the log. Without it the host keeps none. */
  readonly logs?: string;
}

/** The program's folder has its packages, too, which kernels load when a model needs them. */
const program = fileURLToPath(new URL('../../..', import.meta.url));

/**
 * Models are programs that other people wrote, so a kernel host reaches no more of the disk than it needs to run. Its
 * project's files come over a port.
 */
export function kernelHostConfinement({ compileCache, logs }: KernelHostFolders): Confinement {
  const written = [compileCache, ...(logs === undefined ? [] : [logs])];
  for (const folder of written) mkdirSync(folder, { recursive: true });
  const [own, cache, ...others] = [program, ...written].map((path) => realpathSync.native(path));
  const { QIV_NATIVE_PACKAGES: packages } = process.env; // native kernels are described there
  const described = packages ? [realpathSync.native(packages)] : [];
  return {
    read: [own!, cache!, ...described],
    write: [cache!, ...others], // threads need the cache by its own name
    lent: { NODE_COMPILE_CACHE: cache! }, // Node.js uses it from its first module on
  };
}
