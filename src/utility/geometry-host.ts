import { realpathSync } from 'node:fs';
import { shareCompileCache } from './share-compile-cache.ts';

const leaveCompileCache = shareCompileCache(); // first, so that the rest comes from there

const [{ parentPort, isolate }, { serveGeometryHost }] = await Promise.all([
  import('@zorlen/desktop-shell/utility'),
  import('@zorlen/metrova-runs/geometry-host'),
]);

// Tests are programs that an agent wrote. They may do no more than the models that they load.
leaveCompileCache();
await isolate();
process.permission?.drop('worker');
const compileCache = process.env['QIV_COMPILE_CACHE_DIR'];
if (compileCache !== undefined) {
  process.permission?.drop('fs.write', realpathSync.native(compileCache));
}
serveGeometryHost(parentPort);
