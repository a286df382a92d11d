import { realpathSync } from 'node:fs';
import { enableCompileCache, flushCompileCache } from 'node:module';

const compileCache = process.env['QIV_COMPILE_CACHE_DIR'];
// Only what is loaded from here on comes from the cache.
enableCompileCache(compileCache);

const [{ parentPort, refuseOtherPrograms }, { serveGeometryHost }] = await Promise.all([
  import('@zorlen/desktop-shell/utility'),
  import('@zorlen/metrova-runs/geometry-host'),
]);
flushCompileCache(); // the host is killed in the end, and then writes nothing

// Tests are programs that an agent wrote. They may do no more than the models that they load.
refuseOtherPrograms();
process.permission?.drop('worker');
if (compileCache !== undefined) {
  process.permission?.drop('fs.write', realpathSync.native(compileCache));
}
serveGeometryHost(parentPort);
