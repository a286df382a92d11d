import { enableCompileCache, flushCompileCache } from 'node:module';
import { fileURLToPath } from 'node:url';

const compileCache = process.env['QIV_COMPILE_CACHE_DIR'];
// Only what is loaded from here on comes from the cache.
enableCompileCache(compileCache);

const { createDiagnosticsLog, provideDiagnosticsLog } = await import('@zorlen/diagnostics-log');
provideDiagnosticsLog(createDiagnosticsLog);

const [{ parentPort, refuseOtherPrograms }, { limitModels, serveUtilityRuntime }] =
  await Promise.all([import('@zorlen/desktop-shell/utility'), import('@zorlen/desktop-runtime')]);
refuseOtherPrograms();
const program = fileURLToPath(new URL('../..', import.meta.url));
serveUtilityRuntime(parentPort, limitModels({ program: program, compileCache }));

flushCompileCache(); // a host that is stuck is killed in the end, and then writes nothing
