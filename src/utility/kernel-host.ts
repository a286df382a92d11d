import { flushCompileCache } from 'node:module';
import { fileURLToPath } from 'node:url';
import { shareCompileCache } from './share-compile-cache.ts';

const leaveCompileCache = shareCompileCache(); // first, so that the rest comes from there

const { createDiagnosticsLog, provideDiagnosticsLog } = await import('@zorlen/diagnostics-log');
provideDiagnosticsLog(createDiagnosticsLog);

const [{ parentPort, sharedWord: signalBuffer, isolate }, { limitModels, serveUtilityRuntime }] =
  await Promise.all([import('@zorlen/desktop-shell/utility'), import('@zorlen/desktop-runtime')]);
await isolate();
const programFile = fileURLToPath(new URL('../../package.json', import.meta.url));
const compileCache = process.env['QIV_COMPILE_CACHE_DIR'];
const limits = limitModels({ programFile, compileCache, leaveCompileCache });
serveUtilityRuntime(parentPort, { ...limits, signalBuffer });

flushCompileCache(); // a host that is stuck is killed in the end, and then writes nothing
