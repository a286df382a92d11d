/*
 * Starts what the application consists of in a fixed order, and opens its window last. Stores and
 * project roots come first, then the hosts, which start while the browser does, then the protocol
 * that serves the pages. Hosts learn what they need through posted messages: the roots, the import
 * grants and who answers model calls, the last again whenever sign-in or provider change.
 * `openMainWindow` then connects window, updater, outside requests and the answers to pages,
 * several of which refer to each other through functions that are called later. `atStep` and
 * `health.advance` are told how far the start has come.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { offeredKernelIds, offeredModelExtensions } from '@zorlen/desktop-runtime/offered-kernels';
import { openSecretVault } from '@zorlen/machine-host/secret-vault';
import type { SecretVault } from '@zorlen/machine-host/secret-vault';
import { firstPictureChannel } from '@zorlen/page-channels';
import { programFolder, version } from '../../version.ts';
import { registerLinks } from '../account/register-links.ts';
import { createSignIn } from '../account/sign-in.ts';
import type { SignIn } from '../account/sign-in.ts';
import { createImportGrants } from '../admission/import-grants.ts';
import type { ImportGrants } from '../admission/import-grants.ts';
import { createOpenFileQueue } from '../admission/open-files.ts';
import type { OpenFileQueue } from '../admission/open-files.ts';
import { createProjectRootRegistry } from '../admission/roots.ts';
import { keepAwakeWhileStreaming } from '../environment/keep-awake.ts';
import { shareLoginEnvironment } from '../environment/share-login-environment.ts';
import { startBootWatchdog } from '../health/boot-watchdog.ts';
import type { LaunchMode } from '../health/launch-record.ts';
import { createSafeModeOffer } from '../health/safe-mode-offer.ts';
import { ensureHomeProject } from '../home-project.ts';
import { registerAppProtocol } from '../interface/app-protocol.ts';
import type { BuiltInterface } from '../interface/build-interface.ts';
import { contentSecurityPolicy } from '../interface/content-security-policy.ts';
import { keepSplash, showSplash } from '../interface/splash.ts';
import { installQivHeaderInjection } from '../interface/request-headers.ts';
import { openModelProvider } from '../model-provider.ts';
import type { ModelProvider } from '../model-provider.ts';
import { recoveryUpdatesOf } from '../recovery/recovery-updates.ts';
import { answerPages } from '../requests/answer-pages.ts';
import { packagedChannel } from '../updates/identity/packaged-channel.ts';
import { connectMainWindow } from './connect-main-window.ts';
import type { MainPage } from './connect-main-window.ts';
import { connectUpdater } from './connect-updater.ts';
import { createOutsideRequests } from './outside-requests.ts';
import { startHosts } from './start-hosts.ts';
import type { Hosts, ProjectRoots } from './start-hosts.ts';
import type { Foundation } from './start.ts';

/** What a window waits for. */
interface WindowNeeds {
  /**
   * Only waited for, by `servePages`; what it resolves to isn't used.
   */
  readonly browserStarted: Promise<unknown>;
  readonly interfaceBuilt: Promise<BuiltInterface>;
}

/** Connects the parts of the application with each other, and opens its window. */
export async function openApplication(app: Foundation, needs: WindowNeeds): Promise<void> {
  const { settings, health, log, shell, atStep } = app;
  atStep('open-stores');
  // `firstRun` is split off because only the page's bootstrap needs it, while the rest is handed
  // to everything that works with roots.
  const { firstRun, ...roots } = openRoots(app);
  const splash = { ...roots, shell, log, path: join(settings.userData, 'splash.json') };
  // Whoever opens a file, or starts in safe mode, gets to see something else.
  if (health.mode === 'normal' && app.args.length === 0) void showSplash(splash);
  const vault = openSecretVault({
    directory: join(settings.userData, 'secrets'),
    env: process.env,
  });
  const signIn = createSignIn({
    apiOrigin: settings.apiOrigin,
    vault,
    log,
    openPage: shell.system.openExternal,
    registerLinks: () => registerLinks(settings.userData),
  });
  health.advance('stores-open');

  atStep('start-hosts');
  // Made before the hosts, which receive it as an argument. Later messages on the channel change
  // nothing, since a promise resolves once.
  const firstPicture = new Promise<void>((resolve) => {
    shell.on(firstPictureChannel, () => resolve());
  });
  const hosts = startHosts(app, roots, firstPicture); // first, so that the hosts start while the browser does
  hosts.services.prepare();
  keepSplash({ ...splash, isProgramUnchanged: hosts.program.isUnchanged });
  publishRoots(hosts, roots);
  // Refers to `provider`, which is declared below. That works because the function runs later; a
  // call before `openModelProvider` has returned would throw a ReferenceError.
  const publishConfiguration = () =>
    publishAgentConfiguration(hosts, signIn, provider, settings.apiOrigin);
  const provider = openModelProvider({
    settings,
    vault,
    log,
    onFound: () => void publishConfiguration(),
  });
  // Needn't wait for anything here: the function itself waits until sign-in and provider are
  // ready.
  void publishConfiguration();
  const publishEngineCredential = engineCredentialFor(app, hosts, signIn);
  void publishEngineCredential();
  // Both messages depend on the session. Each function reads it anew when it runs, so nothing has
  // to be passed along.
  signIn.onChange(() => {
    void publishConfiguration();
    void publishEngineCredential();
  });
  // Not awaited, so the window can open before it settles. The promise goes on to the answers to
  // pages.
  const programsReady = shareLoginEnvironment(hosts.services, log);
  keepAwakeWhileStreaming({
    async streamingMachines() {
      // Without a started host the list is empty, and nobody is asked.
      return hosts.services.isHostStarted ? hosts.services.askStreaming(5000) : [];
    },
    blocker: { hold: shell.system.keepAwake },
    log,
  });

  atStep('serve-pages');
  // The start waits here for the browser and the built interface, so `hosts-ready` is reported
  // only when both are there.
  const { preload, recoveryPreload } = await servePages(app, signIn, needs);
  health.advance('hosts-ready');

  atStep('open-window');
  // Undefined in normal mode, and then the bootstrap below has no `safeMode` at all, since
  // spreading undefined adds nothing. For `safe-auto` it becomes `{ reason: 'unhealthy-launches'
  // }`.
  const safeMode = safeModeReasons[health.mode];
  const bootstrap = {
    env: {},
    homeRoot: roots.homeRoot,
    firstRun,
    runtimeKernelIds: offeredKernelIds,
    ...(safeMode && { safeMode: { reason: safeMode } }),
  };
  const surroundings = {
    hosts,
    roots,
    signIn,
    provider,
    vault,
    publishConfiguration,
    programsReady,
    recoveryPreload,
  };
  await openMainWindow(app, surroundings, { preload, bootstrap });
  health.advance('window-open');
}

function openRoots({ settings, log }: Foundation): ProjectRoots & { readonly firstRun: boolean } {
  const storePath = join(settings.userData, 'granted-roots.json');
  // Has to be asked before the registry is made and the home project admitted. Once these have
  // written the file, a first start would look like any other.
  const firstRun = !existsSync(storePath);
  const registry = createProjectRootRegistry({
    storePath,
    onQuarantine: (path) => log.log('warn', 'main.granted-roots-quarantined', { path }),
  });
  const homeRoot = ensureHomeProject();
  // Done at every start, so that the home project is among the roots also when the store is new.
  registry.admit(homeRoot);
  return { registry, homeRoot, firstRun };
}

/**
 * Posts the whole list and not a difference, so it can be repeated after any change. Pages get a
 * function that does so.
 */
function publishRoots({ services }: Hosts, { registry }: ProjectRoots): void {
  services.post({ type: 'trusted-roots', roots: registry.roots() });
}

/**
 * Publishes who answers the agents' model calls, and again after each change. Project hosts wait for it, also
 * when nobody is signed in.
 */
async function publishAgentConfiguration(
  { services }: Hosts,
  signIn: SignIn,
  provider: ModelProvider,
  apiOrigin = '',
): Promise<void> {
  // Session and gateway are read only after this wait. Of several calls that wait at the same
  // time, each therefore posts the state after it, not the one at its call.
  await Promise.all([signIn.ready, provider.ready]);
  const own = provider.gateway();
  const session = signIn.session();
  const { token = '', account = '' } = session ?? {};
  // A gateway of the person's own goes first: it is `unfunded` and has a credential only if there
  // is a key. Otherwise the calls go to `apiOrigin` as `funded`, with the token of the session, or
  // without a credential when nobody is signed in. `cloud` doesn't depend on that choice, so a
  // person with both a session and a gateway has it posted too. Without an `apiOrigin` it is left
  // out.
  services.post({
    type: 'agent-host-configuration',
    ...(apiOrigin && { cloud: { origin: apiOrigin, ...(session && { token, account }) } }),
    ...(own
      ? {
          gateway: own.baseUrl,
          ...(own.callsAtRoot && { callsAtRoot: true }),
          funding: 'unfunded',
          ...(own.key && { credential: { type: 'key', value: own.key } }),
        }
      : {
          gateway: apiOrigin,
          funding: 'funded',
          ...(session && { credential: { type: 'token', value: token, account } }),
        }),
  });
}

/**
 * With an address and a signed-in person, KCL models are built by the remote engine. The returned function has to be
 * called when somebody may have signed in or out.
 */
function engineCredentialFor(
  { settings: { engineProxy, apiOrigin }, log }: Foundation,
  { runtime }: Hosts,
  signIn: SignIn,
): () => Promise<void> {
  // Gives a function that does nothing, so that callers needn't know whether an engine is
  // configured.
  if (engineProxy === undefined || apiOrigin === undefined) return async () => undefined;
  // The module is loaded only if both addresses exist. The import starts right away but holds
  // nobody up; every call of the returned function awaits the same source.
  const source = import('../zoo-proxy-token.ts').then(({ createZooProxyTokenSource }) =>
    createZooProxyTokenSource({
      log: log.log.bind(log),
      publish: (frame) => runtime.post(frame),
      proxyUrl: engineProxy,
      apiUrl: apiOrigin,
      sessionToken: signIn.token,
    }),
  );
  return async () => {
    // Until then the token of a person who is signed in may not be known yet.
    await signIn.ready;
    await (await source).update();
  };
}

async function servePages(
  { settings, shell }: Foundation,
  signIn: SignIn,
  { browserStarted, interfaceBuilt }: WindowNeeds,
): Promise<BuiltInterface> {
  // One list for both uses below, so that the origins which requests are prepared for and those
  // that the policy of the pages names can't differ.
  const apiOrigins = settings.apiOrigin === undefined ? [] : [settings.apiOrigin];
  installQivHeaderInjection(shell, {
    allowedOrigins: apiOrigins,
    token: signIn.token,
    clientHeader: `desktop/${version}`,
    ready: signIn.ready,
  });
  // The header injection is installed before this wait, and the protocol registered after it,
  // since it needs the folder of the built interface. If either promise rejects, no page is
  // served.
  const [built] = await Promise.all([interfaceBuilt, browserStarted]);
  await registerAppProtocol({
    shell,
    clientRoot: built.clientRoot,
    contentSecurityPolicy: contentSecurityPolicy(apiOrigins),
  });
  return built;
}

interface Surroundings {
  readonly hosts: Hosts;
  readonly roots: ProjectRoots;
  readonly signIn: SignIn;
  readonly provider: ModelProvider;
  /** Keeps the person's keys. */
  readonly vault: SecretVault;
  /** Has the agents' hosts hear of a change of who answers model calls. */
  readonly publishConfiguration: () => Promise<void>;
  readonly programsReady: Promise<void>;
  readonly recoveryPreload: string;
}

async function openMainWindow(
  app: Foundation,
  surroundings: Surroundings,
  page: MainPage,
): Promise<void> {
  const { settings, health, log, shell } = app;
  const { hosts, roots, signIn, provider, vault, publishConfiguration } = surroundings;
  const { programsReady, recoveryPreload } = surroundings;
  const watchdog = startBootWatchdog(health);
  // `updater` and `outside` are declared further down, and `updater` itself needs the result of
  // this call. The functions passed here may therefore run only after this part of the start,
  // never during the call.
  const connected = connectMainWindow(app, hosts, page, {
    recoveryPage: {
      preload: recoveryPreload,
      updates: recoveryUpdatesOf(() => updater),
      copyDiagnostics: () => copyDiagnosticsOf(app, roots),
    },
    // A link that arrives during a quit is held back. If the application stays after all, it's
    // opened here.
    onStay: () => outside.openHeldLink(),
  });
  const { mainWindow, recovery, isQuitting } = connected;
  const updater = connectUpdater(app, connected);
  // Created once, so that the queue of opened files and the answers to pages share the same
  // grants.
  const imports = createImports(hosts);
  const outside = createOutsideRequests({
    log,
    mainWindow,
    signIn,
    openFiles: imports.openFiles,
    isSafeMode: health.mode !== 'normal',
    isQuitting,
  });
  const offerSafeModeRestart = createSafeModeOffer({
    mode: health.mode,
    dialogs: shell.dialogs,
    log,
    restartInSafeMode: recovery.restartInSafeMode,
  });
  // Set up before the window is opened at the end, so that the page finds its requests answered
  // from the start.
  answerPages({
    shell,
    log,
    ...hosts,
    ...roots,
    ...imports,
    authorityDirectory: settings.userData,
    // Asked anew each time, as people sign in and out. With an `apiOrigin` but nobody signed in,
    // only a gateway of one's own makes this true.
    hasGateway: () =>
      provider.gateway() !== undefined ||
      (settings.apiOrigin !== undefined && signIn.token() !== undefined),
    apiOrigin: settings.apiOrigin,
    signIn,
    openTroubleshooting: () => recovery.openRecovery('menu'),
    provider,
    vault,
    publishConfiguration,
    programsReady,
    publishRoots: () => publishRoots(hosts, roots),
    pages: () => mainWindow.pagesThatCanSave(),
    ...(settings.seededPick && { seededPick: settings.seededPick }),
  });

  void hosts.program.changed.then(() => updater.tellOutdated(filesChanged));
  // Gives what the second launch is told: false when this application is quitting, a text when
  // there is something to say, and undefined when the window was simply shown. A quit can begin
  // during each wait, so `isQuitting` is asked again after every one.
  app.onSecondLaunch(async ({ args, isOtherProgram }) => {
    if (isQuitting()) return false;
    outside.receive(args);
    if (watchdog.pastShellDeadline()) void recovery.openRecovery('second-instance');
    if (args.includes('--safe-mode')) void offerSafeModeRestart();
    // Another program settles the matter, so the files are compared only if it's the same one.
    const isOutdated = isOtherProgram || !(await hosts.program.isUnchanged());
    if (isOutdated) updater.tellOutdated(olderRuns);
    const warning = isOutdated ? olderRuns : undefined;
    if (isQuitting()) return false;
    // A failure to show the window is logged and treated as no link, so the second launch still
    // gets its warning. During a quit such a failure is expected and not logged.
    const link = await mainWindow.show().catch((error: unknown) => {
      if (!isQuitting()) log.log('warn', 'main.focus-failed', error);
      return undefined;
    });
    if (isQuitting()) return false; // the person has closed the window meanwhile
    const state = warning ?? 'Qiv is running already.';
    // A link is told with either the warning or the note that the application runs. Without one,
    // the window is in sight, and only a warning is worth telling.
    return link ? `${state} This link opens it again, once: ${link}` : warning;
  });
  outside.receive(app.args); // first, since the window may open at what they ask for
  const window = await mainWindow.ensure();
  window.state().catch(() => watchdog.stop()); // it waits for a person to open its link
}

async function copyDiagnosticsOf(
  { shell: { system }, log, health }: Foundation,
  { registry, homeRoot }: ProjectRoots,
): Promise<void> {
  // Loaded only when somebody asks for the diagnostics, which keeps it out of the start.
  const { copyDiagnostics } = await import('../recovery/copy-diagnostics.ts');
  // The home project is admitted at every start without anybody granting it, so it doesn't count:
  // with two more folders the result is 2.
  const grantedFolders = registry.roots().filter((root) => root !== homeRoot).length;
  const channel = packagedChannel(programFolder);
  // Without a packaged channel the copy is called `production` but marked as not packaged.
  const copy = { version, channel: channel ?? 'production', packaged: channel !== undefined };
  await copyDiagnostics({ system, log, health, ...copy, grantedFolders });
}

/**
 * Constants from here on stand below the functions that use them. That works as long as these are
 * called only after the module has been evaluated.
 */
const filesChanged = 'Qiv’s files have changed. Quit it and start it again.';
const olderRuns = 'An older Qiv is still running. Quit it, then start again.';

interface Imports {
  readonly importGrants: ImportGrants;
  readonly openFiles: OpenFileQueue;
}

function createImports({ services }: Hosts): Imports {
  const importGrants = createImportGrants({
    maxGrants: 100,
    publish: (grants) => services.post({ type: 'import-grants', grants }),
  });
  // The limits are 50 files and 1024 ** 3 bytes, which is 1 GiB. Each file gets its grant from the
  // registry above, whose own limit of 100 is twice that number.
  const openFiles = createOpenFileQueue({
    maxFiles: 50,
    maxBytes: 1024 ** 3,
    extensions: importExtensions,
    grant: (path, owner) => importGrants.mint(path, 'file', owner),
  });
  return { importGrants, openFiles };
}

/**
 * Adds the dot, so that `stl` becomes `.stl`.
 */
const importExtensions = offeredModelExtensions.map((extension) => `.${extension}`);

/**
 * `satisfies` has the compiler demand an entry for every launch mode, so a new mode can't be
 * forgotten here.
 */
const safeModeReasons = {
  normal: undefined,
  'safe-auto': 'unhealthy-launches',
  'safe-requested': 'requested',
} as const satisfies Record<LaunchMode, unknown>;
