import { CodedError, randomUuid } from '@zorlen/core';
import type { Unsubscribe } from '@zorlen/core';
import type { PageBridge } from '@zorlen/desktop-shell/page';
import type { ComputeStoreControl } from '@zorlen/runtime';
import type {
  MachineBinding,
  NativeKernelPreparation,
  PermissionRequest,
  PublishedImportGrant,
} from '@zorlen/services-frames';
import { accountChannel, accountNewsChannel, troubleshootingChannel } from './account-channels.ts';
import type { AccountRequest, AccountState } from './account-channels.ts';
import {
  agentHostAttachChannel,
  agentHostDetachChannel,
  chooseDirectoryChannel,
  chooseImportChannel,
  computeControlChannel,
  directoryGrantsChannel,
  findModelsChannel,
  firstPictureChannel,
  generatedImageChannel,
  hostHandOffChannel,
  kernelPreparationChannel,
  machineBindingChannel,
  modelsChannel,
  navigateChannel,
  openedFilesChannel,
  outsideAgentsChannel,
  permissionsChannel,
  prepareKernelChannel,
  quickLookChannel,
  readProviderChannel,
  releaseImportsChannel,
  reportsChannel,
  saveFilesChannel,
  saveProviderChannel,
  servicesConnectChannel,
  servicesPortTag,
  splashChannel,
  terminalOpenChannel,
  terminalPortTag,
} from './request-channels.ts';
import type {
  AgentHostOwnership,
  ComputeControlRequest,
  DirectoryRequest,
  FoundModels,
  GeneratedImage,
  HostHandOff,
  ImportChoice,
  KeptSplash,
  KernelPreparationNews,
  ModelList,
  OpenedFiles,
  OutsideAgent,
  ProviderProblem,
  ProviderRequest,
  ProviderSetup,
  QuickLookAnswer,
  QuickLookRequest,
  RendererServicesConcern,
  ReportsAnswer,
  SaveFilesRequest,
  SaveProviderRequest,
  ServicesPortAnswer,
  ServicesPortRequest,
  TerminalAnswer,
  TerminalOpenRequest,
} from './request-channels.ts';
import { updateNewsChannel, updatesChannel } from './update-channels.ts';
import { placesChannel, type KeptPlaces, type PlacesChange } from './places-channel.ts';
import type { UpdateNews, UpdateRequest } from './update-channels.ts';
import type { TerminalRefusal } from '@zorlen/types';

/** What pages have the main process do for them. Requests that it refuses reject. */
export interface PageRequests {
  /**
   * Gives a port to the application's services; a refusal has its code, "services.quiescing" while the
   * application may be about to end. For "agentHost", attach first, also after the port has closed.
   */
  connectService(
    concern: RendererServicesConcern,
    context?: ServicesPortRequest['context'],
  ): Promise<MessagePort>;
  /** Gives a port to a terminal in a project, or why there can't be one. One may be for signing in to an agent. */
  connectTerminal(projectRoot: string, signInTo?: string): Promise<MessagePort | TerminalRefusal>;
  attachAgentHost(ownership: AgentHostOwnership): Promise<void>;
  /** A page that is left detaches by itself. */
  detachAgentHost(ownership: AgentHostOwnership): Promise<void>;
  completeMachineBinding(binding: MachineBinding): Promise<unknown>;
  /** Answers the mode that holds now. */
  askPermissions(request: PermissionRequest): Promise<string | undefined>;
  listModels(): Promise<ModelList>;
  /** Who answers the agent's model calls. */
  readProvider(): Promise<ProviderSetup>;
  findModels(provider: ProviderRequest): Promise<FoundModels>;
  /**
   * Tries the provider, and keeps it with the model if that answers. Returns why it doesn't. Whatever was being tried
   * before is given up, and that alone happens without a request.
   */
  saveProvider(request?: SaveProviderRequest): Promise<ProviderProblem | undefined>;
  /** The first answer takes some seconds: agents are asked for their models. */
  listOutsideAgents(): Promise<readonly OutsideAgent[]>;
  controlComputeStore<Operation extends keyof ComputeStoreControl>(
    request: ComputeControlRequest<Operation>,
  ): Promise<Awaited<ReturnType<ComputeStoreControl[Operation]>>>;
  /** Lets the main process begin with what would have held up the first picture. */
  noteFirstPicture(): void;
  /** Has the next start begin with this picture, or without one. */
  keepSplash(splash?: KeptSplash): void;
  /** Gives what the person has worked on, after a change if there is one, or nothing as long as none was kept. */
  controlPlaces(change?: PlacesChange): Promise<KeptPlaces | undefined>;
  /** Downloads a kernel's programs, or repairs them. Answers once they are there, or with the reason why not. */
  prepareKernel(kernel: string): Promise<NativeKernelPreparation>;
  onKernelPreparation(handler: (news: KernelPreparationNews) => void): Unsubscribe;
  /** Has the person choose a folder to work in. Gives nothing when they don't. */
  chooseFolder(request?: DirectoryRequest): Promise<string | undefined>;
  onFoldersGranted(handler: () => void): Unsubscribe;
  /** The files that the person opened with the application, each told once. `lastRoot` is the project they work on. */
  takeOpenedFiles(lastRoot?: string): Promise<OpenedFiles | undefined>;
  /** Has the person choose a file or a folder to import. */
  chooseImport(kind: PublishedImportGrant['kind']): Promise<ImportChoice | undefined>;
  releaseImports(grants: readonly string[]): Promise<void>;
  /** Has the person choose where files go, and writes them there. Answers their paths, or nothing if none was chosen. */
  saveFiles(request: SaveFilesRequest): Promise<string[] | undefined>;
  readGeneratedImage(path: string): Promise<GeneratedImage>;
  /** Shows a file in the preview panel of macOS; other systems have none, and refuse. */
  quickLook(request: QuickLookRequest): Promise<QuickLookAnswer>;
  /** Whether reports go to the maker, once the choice is stored if there is one. Nothing where there are none. */
  chooseReports(choice?: 'on' | 'off'): Promise<ReportsAnswer | undefined>;
  /** Gives how it stands with the person's account, after a request if there is one. */
  controlAccount(request?: AccountRequest): Promise<AccountState>;
  onAccountNews(handler: (state: AccountState) => void): Unsubscribe;
  /** Opens the window with safe mode, the logs and the resets. */
  openTroubleshooting(): Promise<void>;
  /** Gives the latest news of updates, after a request if there is one. An install ends the application. */
  controlUpdates(request?: UpdateRequest): Promise<UpdateNews>;
  onUpdateNews(handler: (news: UpdateNews) => void): Unsubscribe;
  onNavigate(handler: (route: string) => void): Unsubscribe;
  onHostHandOff(handler: (host: HostHandOff) => void): Unsubscribe;
}

export function createPageRequests(bridge: PageBridge): PageRequests {
  const asking =
    <Answer>(channel: string) =>
    (request?: unknown) =>
      bridge.invoke(channel, request) as Promise<Answer>;
  const hearing =
    <Notice>(channel: string) =>
    (handler: (notice: Notice) => void) =>
      bridge.on(channel, (value) => handler(value as Notice));
  return {
    connectService: (concern, context = {}) => connectService(bridge, concern, context),
    connectTerminal: (...place) => connectTerminal(bridge, ...place),
    attachAgentHost: asking(agentHostAttachChannel),
    detachAgentHost: asking(agentHostDetachChannel),
    completeMachineBinding: asking(machineBindingChannel),
    askPermissions: asking(permissionsChannel),
    listModels: asking(modelsChannel),
    readProvider: asking(readProviderChannel),
    findModels: asking(findModelsChannel),
    saveProvider: asking(saveProviderChannel),
    listOutsideAgents: asking(outsideAgentsChannel),
    controlComputeStore: asking<never>(computeControlChannel),
    noteFirstPicture: () => bridge.send(firstPictureChannel, undefined),
    keepSplash: (splash) => bridge.send(splashChannel, splash),
    controlPlaces: asking(placesChannel),
    prepareKernel: asking(prepareKernelChannel),
    onKernelPreparation: hearing(kernelPreparationChannel),
    chooseFolder: asking(chooseDirectoryChannel),
    onFoldersGranted: hearing(directoryGrantsChannel),
    takeOpenedFiles: asking(openedFilesChannel),
    chooseImport: asking(chooseImportChannel),
    releaseImports: asking(releaseImportsChannel),
    saveFiles: asking(saveFilesChannel),
    readGeneratedImage: asking(generatedImageChannel),
    quickLook: asking(quickLookChannel),
    chooseReports: asking(reportsChannel),
    controlAccount: asking(accountChannel),
    onAccountNews: hearing(accountNewsChannel),
    openTroubleshooting: asking(troubleshootingChannel),
    controlUpdates: asking(updatesChannel),
    onUpdateNews: hearing(updateNewsChannel),
    onNavigate: hearing(navigateChannel),
    onHostHandOff: hearing(hostHandOffChannel),
  };
}

function connectService(
  bridge: PageBridge,
  concern: RendererServicesConcern,
  context: ServicesPortRequest['context'],
): Promise<MessagePort> {
  const { promise, resolve, reject } = Promise.withResolvers<MessagePort>();
  const requestId = randomUuid();
  const stopListening = bridge.on(servicesPortTag, (value, [port]) => {
    const { requestId: answered, error = 'services.connect-failed' } = value as ServicesPortAnswer;
    if (answered !== requestId) return;
    stopListening();
    if (port) resolve(port);
    else reject(new CodedError(error, error));
  });
  bridge.send(servicesConnectChannel, {
    requestId,
    concern,
    context,
  } satisfies ServicesPortRequest);
  return promise;
}

function connectTerminal(
  bridge: PageBridge,
  projectRoot: string,
  signInTo?: string,
): Promise<MessagePort | TerminalRefusal> {
  const { promise, resolve } = Promise.withResolvers<MessagePort | TerminalRefusal>();
  const requestId = randomUuid();
  const stopListening = bridge.on(terminalPortTag, (value, [port]) => {
    const { requestId: answered, refusal } = value as TerminalAnswer;
    if (answered !== requestId) return;
    stopListening();
    resolve(port ?? refusal!);
  });
  const request: TerminalOpenRequest = { requestId, projectRoot, signInTo };
  bridge.send(terminalOpenChannel, request);
  return promise;
}
