import { mkdirSync, realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Confinement } from '@zorlen/desktop-shell';

export interface KernelHostFolders {
  readonly compileCache: string;
  /** The folder of the log. Without it the host keeps none. */
  readonly logs?: string;
}

/**
 * The program's folder has its packages, too, which kernels load when a model needs them. Modules are loaded by the
 * spelling that the person has typed or, behind npm's links, by that of the day of the install.
 */
const program = [import.meta.url, import.meta.resolve('@zorlen/core')].map((url) =>
  fileURLToPath(new URL('../../..', url)),
);

/**
 * Models are programs that other people wrote, so a kernel host reaches no more of the disk than it needs to run. Its
 * project's files come over a port.
 */
export function kernelHostConfinement({ compileCache, logs }: KernelHostFolders): Confinement {
  for (const folder of [compileCache, logs]) {
    if (folder !== undefined) mkdirSync(folder, { recursive: true });
  }
  const cache = realpathSync.native(compileCache); // one spelling only: the hosts give up their right to it
  const { QIV_NATIVE_PACKAGES: packages } = process.env; // native kernels are described there
  return {
    read: spellingsOf(...program, cache, packages),
    write: [cache, ...spellingsOf(logs)], // threads need the cache by its own name
    lent: { NODE_COMPILE_CACHE: cache }, // Node.js uses it from its first module on
  };
}

/** Node.js compares letters, but Windows takes "desktop" for "Desktop". So each path is allowed as it is and as on the disk. */
function spellingsOf(...paths: readonly (string | undefined)[]): string[] {
  const given = paths.filter((path) => path);
  return [...new Set(given.flatMap((path) => [resolve(path!), realpathSync.native(path!)]))];
}
