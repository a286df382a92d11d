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

// A host is killed in the end, and then writes nothing. What its first model needed is loaded later.
flushCompileCache();
setTimeout(flushCompileCache, 5000).unref();
