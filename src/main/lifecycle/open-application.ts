import { existsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeBootstrap } from '../../preload/bootstrap-argument.ts';
import type { BootstrapArgument } from '../../preload/bootstrap-argument.ts';
import { createProjectRootRegistry } from '../admission/roots.ts';
import { hostEnvironment } from '../brokers/host-environment.ts';
import { registerRuntimeMain } from '../brokers/runtime.ts';
import type { RuntimeBroker } from '../brokers/runtime.ts';
import { startBootWatchdog } from '../health/boot-watchdog.ts';
import type { LaunchEnd, LaunchMode } from '../health/launch-record.ts';
import { createRecoveryHooks } from '../health/recovery.ts';
import { createSafeModeOffer } from '../health/safe-mode-offer.ts';
import { ensureHomeProject } from '../home-project.ts';
import { registerAppProtocol } from '../interface/app-protocol.ts';
import { buildInterface } from '../interface/build-interface.ts';
import { contentSecurityPolicy } from '../interface/content-security-policy.ts';
import { packageRegistryOrigin } from '../interface/package-registry.ts';
import { installQivHeaderInjection } from '../interface/request-headers.ts';
import { version } from '../version.ts';
import { createMainWindow } from './main-window.ts';
import { askRendererToQuiesce } from './quiesce-pages.ts';
import { createShutdown } from './shutdown.ts';
import type { Foundation } from './start.ts';

/** Connects the parts of the application with each other, and opens its window. */
export async function openApplication(app: Foundation): Promise<void> {
  const { health, atStep } = app;
  atStep('open-stores');
  const project = openRoots(app);
  health.advance('stores-open');

  atStep('serve-pages');
  const preload = await servePages(app);

  atStep('start-hosts');
  const broker = startRuntimeBroker(app);
  health.advance('hosts-ready');

  atStep('open-window');
  const safeMode = safeModeReasons[health.mode];
  await openMainWindow(app, broker, {
    preload,
    bootstrap: {
      env: {},
      ...project,
      runtimeKernelIds: [],
      ...(safeMode && { safeMode: { reason: safeMode } }),
    },
  });
  health.advance('window-open');
}

function openRoots({ settings, log }: Foundation): { homeRoot: string; firstRun: boolean } {
  const storePath = join(settings.userData, 'granted-roots.json');
  const firstRun = !existsSync(storePath);
  const roots = createProjectRootRegistry({
    storePath,
    onQuarantine: (path) => log.log('warn', 'main.granted-roots-quarantined', { path }),
  });
  const homeRoot = ensureHomeProject();
  roots.admit(homeRoot);
  return { homeRoot, firstRun };
}

/** Gives the script that runs in every page before the page's own. */
async function servePages({ settings, shell }: Foundation): Promise<string> {
  const apiOrigins = settings.apiOrigin === undefined ? [] : [settings.apiOrigin];
  installQivHeaderInjection(shell, {
    allowedOrigins: apiOrigins,
    token: () => undefined, // nobody can sign in yet
    clientHeader: `desktop/${version}`,
  });
  const [{ clientRoot, preload }, registryOrigin] = await Promise.all([
    buildInterface(join(settings.userData, 'interface')),
    packageRegistryOrigin(),
    shell.system.workAreas(), // starts the browser, which takes longest
  ]);
  await registerAppProtocol({
    shell,
    clientRoot,
    contentSecurityPolicy: contentSecurityPolicy(apiOrigins, registryOrigin),
  });
  return preload;
}

function startRuntimeBroker({ settings, log, shell }: Foundation): RuntimeBroker {
  const broker = registerRuntimeMain({
    shell,
    pages: shell,
    utilityEntry: fileURLToPath(new URL('../../utility/kernel-host.ts', import.meta.url)),
    env: hostEnvironment({
      QIV_COMPILE_CACHE_DIR: join(settings.userData, 'compile-cache'),
      QIV_DESKTOP_LOG_DIR: dirname(log.filePath),
    }),
    residentLimit: { sample: shell.system.residentBytes, maxBytes: totalmem() / 2 },
    spareIdleMilliseconds: 600_000,
    // A host without a project: the page brings the files of its models along.
    resolveFork: () => ({ env: { QIV_RUNTIME_EPHEMERAL: '1' }, compute: { mode: 'off' } }),
    onUtilityExit: (exit) => log.log('info', 'runtime.host-exited', exit),
    reportError: (error) => log.log('error', 'runtime.broker', error),
  });
  // No native kernels are installed, and a host composes itself only once it knows.
  broker.post({ type: 'native-kernels', store: '', kernels: [] });
  return broker;
}

async function openMainWindow(
  app: Foundation,
  broker: RuntimeBroker,
  page: { readonly preload: string; readonly bootstrap: BootstrapArgument },
): Promise<void> {
  const { health, log, shell } = app;
  const watchdog = startBootWatchdog(health);
  const { mainWindow, recovery, askToQuit } = connectMainWindow(app, broker, page);
  const offerSafeModeRestart = createSafeModeOffer({
    mode: health.mode,
    dialogs: shell.dialogs,
    log,
    restartInSafeMode: recovery.restartInSafeMode,
  });

  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.on(signal, () => void askToQuit(signal));
  }
  app.onSecondLaunch((args) => {
    mainWindow.focus().catch((error: unknown) => log.log('warn', 'main.focus-failed', error));
    if (watchdog.pastShellDeadline()) void recovery.openRecovery('second-instance');
    if (args.includes('--safe-mode')) void offerSafeModeRestart();
  });
  const window = await mainWindow.ensure();
  window.state().catch(() => watchdog.stop()); // it waits for a person to open its link
}

/** The window, the ways out of it and the end of the application need each other. */
function connectMainWindow(
  { settings, log, health, shell, report }: Foundation,
  broker: RuntimeBroker,
  { preload, bootstrap }: { readonly preload: string; readonly bootstrap: BootstrapArgument },
) {
  const { dialogs, system } = shell;
  const shutdown = createShutdown({
    log,
    quiescePages: (boundMilliseconds, attemptId) => {
      const pages = mainWindow.pagesThatCanSave();
      return askRendererToQuiesce({ shell, pages, boundMilliseconds, attemptId });
    },
    endUtilities: async () => broker.dispose(),
  });
  const { prepareToQuit } = shutdown;

  let ending: Promise<void> | undefined;
  const end = async (ended: LaunchEnd) => {
    health.end(ended);
    await mainWindow.close();
    await shell.close();
    await log.flush();
    process.exit(0);
  };
  const quit = (ended: LaunchEnd = 'clean') => {
    ending ??= end(ended);
  };
  const askToQuit = async (reason: string, ended?: LaunchEnd) => {
    if (await prepareToQuit('quit', reason)) quit(ended);
  };

  const { relaunch } = system;
  const recovery = createRecoveryHooks({ dialogs, log, prepareToQuit, relaunch, quit });
  const mainWindow = createMainWindow({
    shell,
    dialogs,
    log,
    report,
    preload,
    statePath: join(settings.userData, 'window-state.json'),
    arguments: [writeBootstrap(bootstrap)],
    isQuitting: () => shutdown.isQuitting,
    openRecovery: recovery.openRecovery,
    onLoaded: () => health.advance('home-ready'),
    onClose: () => void askToQuit('window-closed', 'user-closed-window'),
  });
  return { mainWindow, recovery, askToQuit };
}

const safeModeReasons = {
  normal: undefined,
  'safe-auto': 'unhealthy-launches',
  'safe-requested': 'requested',
} as const satisfies Record<LaunchMode, unknown>;
