import { enableCompileCache, flushCompileCache } from 'node:module';

// Only what is loaded from here on comes from the cache.
enableCompileCache(process.env['QIV_COMPILE_CACHE_DIR']);

const { prepareBundlingThread } = await import('@zorlen/desktop-services-host/bundling-thread');
prepareBundlingThread(); // loads in the time that this process needs for itself

const { createDiagnosticsLog, provideDiagnosticsLog } = await import('@zorlen/diagnostics-log');
provideDiagnosticsLog(createDiagnosticsLog);

const [{ parentPort }, { openProjectAgent, ownAgent, startServicesHost }, { version }] =
  await Promise.all([
    import('@zorlen/desktop-shell/utility'),
    import('@zorlen/desktop-services-host'),
    import('../main/version.ts'),
  ]);
startServicesHost({
  parentPort,
  build: version,
  parts: (services) => ({
    openAgentHost: (project) =>
      openProjectAgent(project, { qiv: ownAgent({ project, services, release: version }) }),
  }),
});

flushCompileCache(); // a host is killed in the end, and then writes nothing
