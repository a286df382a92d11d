import { rmSync } from 'node:fs';
import { enableCompileCache, flushCompileCache } from 'node:module';

/**
 * Takes what is loaded from here on from the cache that hosts share, until the returned function is called.
 *
 * Node.js would go on writing there, also what a model has it compile in the name of a module of the program, and other
 * hosts would run that. So a confined host reaches the cache only by a link, which it removes before a model runs, and
 * uses none where the system can't make such links.
 */
export function shareCompileCache(): () => void {
  const link = process.permission && process.env['NODE_COMPILE_CACHE']; // see kernel-host-confinement.ts
  if (!process.permission) enableCompileCache(process.env['QIV_COMPILE_CACHE_DIR']);
  return () => {
    flushCompileCache();
    if (link) rmSync(link, { force: true });
  };
}
