import { enableCompileCache, flushCompileCache } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const FLUSH_MILLISECONDS = 5000; // it costs nothing when nothing was loaded

// Only what is loaded from here on comes from the cache.
enableCompileCache(process.env['QIV_COMPILE_CACHE_DIR']);

const { prepareBundlingThread } = await import('@zorlen/desktop-services-host/bundling-thread');
prepareBundlingThread(); // loads in the time that this process needs for itself

const { createDiagnosticsLog, provideDiagnosticsLog } = await import('@zorlen/diagnostics-log');
provideDiagnosticsLog(createDiagnosticsLog);

const [{ parentPort }, host, { version }] = await Promise.all([
  import('@zorlen/desktop-shell/utility'),
  import('@zorlen/desktop-services-host'),
  import('../version.ts'),
]);
const { createPermissionHost, createPermissionStore, openProjectAgent, openShell, ownAgent } = host;
const { QIV_AUTHORITY_DIR: authorityDirectory } = process.env;
const supervisor = fileURLToPath(new URL('shell-supervisor.ts', import.meta.url));
// Only an installation can put it there: Windows runs its set-up with an administrator's rights.
const windowsHelper = fileURLToPath(new URL('../../native/shell-sandbox.exe', import.meta.url));
host.startServicesHost({
  parentPort,
  build: version,
  parts: (services) => {
    const store =
      authorityDirectory && createPermissionStore(join(authorityDirectory, 'permissions'));
    const shell = store
      ? openShell({
          services,
          permissions: store,
          dataFolder: authorityDirectory,
          supervisor,
          windowsHelper,
        })
      : undefined;
    const machines =
      authorityDirectory === undefined
        ? undefined
        : host.createMachinesPart({
            services,
            storeRoot: join(authorityDirectory, 'machines'),
            async loadProviders() {
              const { loadMachineProviders } =
                await import('@zorlen/desktop-runtime/machine-drivers');
              return loadMachineProviders();
            },
          });
    /** By the folder of the project. */
    const outsideAgents = new Map<string, ReturnType<typeof host.outsideAgents>>();
    const chatRemoved = (root: string, chatId: string) => {
      // One that still works in the chat ends once it has rested for a while.
      outsideAgents
        .get(root)
        ?.closeChat(chatId)
        .catch(() => undefined);
    };
    return {
      ...(store && { permissions: createPermissionHost({ ...services, store, chatRemoved }) }),
      ...(shell && { terminals: shell.terminals }),
      ...(machines && { machines }),
      ...(authorityDirectory && {
        openRevisions: (project) =>
          host.openRevisions(project, { ...services, dataFolder: authorityDirectory }),
      }),
      openAgentHost(project) {
        void shell?.freeFiles({ ...project, checkouts: project.turns?.checkouts ?? new Map() });
        const agent = ownAgent({ project, services, release: version, shell, machines });
        const toolEndpoint = host.openToolEndpoint({
          project,
          services,
          tools: agent.tools,
          machines,
        });
        const external = host.outsideAgents({
          project,
          services,
          tools: toolEndpoint,
          dataFolder: authorityDirectory && dirname(authorityDirectory),
        });
        outsideAgents.set(project.workspaceRoot, external);
        const endpoint = {
          async close() {
            outsideAgents.delete(project.workspaceRoot);
            await external.close(); // first, since the agents' last calls still need the tools
            await toolEndpoint.close();
          },
        };
        return openProjectAgent(project, { qiv: agent, external }, services, endpoint, ({ view }) =>
          agent.toolsThrough(view),
        );
      },
    };
  },
});
parentPort.on('close', () => process.exit()); // nobody can reach it any more, and the main process starts another one

// The first kernel host asks for this, at a time when the person waits for its picture.
await import('@zorlen/native-kernels/hosting');

// The host is killed in the end, and then writes nothing. Much of it is loaded with the first project.
flushCompileCache();
setInterval(flushCompileCache, FLUSH_MILLISECONDS).unref();
