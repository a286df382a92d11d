import { enableCompileCache, flushCompileCache } from 'node:module';

// Only what is loaded from here on comes from the cache.
enableCompileCache(process.env['QIV_COMPILE_CACHE_DIR']);

const { createDiagnosticsLog, provideDiagnosticsLog } = await import('@zorlen/diagnostics-log');
provideDiagnosticsLog(createDiagnosticsLog);

const [{ parentPort }, { serveUtilityRuntime }] = await Promise.all([
  import('@zorlen/desktop-shell/utility'),
  import('@zorlen/desktop-runtime'),
]);
serveUtilityRuntime(parentPort);

flushCompileCache(); // a host that is stuck is killed in the end, and then writes nothing
