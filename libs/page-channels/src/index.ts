export { accountChannel, accountNewsChannel, troubleshootingChannel } from './account-channels.ts';
export type { AccountRequest, AccountState } from './account-channels.ts';
export { readBootstrap, writeBootstrap } from './bootstrap-argument.ts';
export type { BootstrapArgument } from './bootstrap-argument.ts';
export { createBrowserBridge } from './browser-bridge.ts';
export type { OpenList, QivBrowser, ViewInput, ViewNotice } from './browser-bridge.ts';
export {
  browserCommandChannel,
  browserSnapshotChannel,
  browserViewChannel,
} from './browser-channels.ts';
export type {
  BrowserPreview,
  BrowserRequest,
  BrowserSnapshot,
  BrowserVisit,
  DownloadState,
  TabState,
} from './browser-channels.ts';
export { pageLoadedChannel, quiesceChannel, quiescedChannel } from './lifecycle-channels.ts';
export type { QuiesceRequest, QuiescedReply } from './lifecycle-channels.ts';
export type { QivPage, UnsavedFile } from './qiv-page.ts';
export {
  recoveryActionChannel,
  recoveryChangeChannel,
  recoveryStateChannel,
  resettableStores,
  simpleRecoveryActions,
} from './recovery-channels.ts';
export type {
  RecoveryAction,
  RecoveryState,
  RecoveryUpdate,
  ResettableStore,
} from './recovery-channels.ts';
export { changePlaces, placesChannel, toPlace, toPlaces } from './places-channel.ts';
export type { KeptPlaces, Place, PlacesChange } from './places-channel.ts';
export { createPageRequests } from './request-bridge.ts';
export type { PageRequests } from './request-bridge.ts';
export {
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
  rendererServicesConcerns,
  reportsChannel,
  saveFilesChannel,
  saveProviderChannel,
  servicesConnectChannel,
  servicesPortTag,
  splashChannel,
  terminalOpenChannel,
  terminalPortTag,
} from './request-channels.ts';
export type {
  AgentHostOwnership,
  ComputeControlRequest,
  FoundModels,
  GeneratedImage,
  HostHandOff,
  ImportChoice,
  KeptSplash,
  ModelList,
  OfferedModel,
  OpenedFiles,
  OutsideAgent,
  ProviderProblem,
  ProviderSetup,
  QuickLookAnswer,
  QuickLookRequest,
  RendererServicesConcern,
  ReportsAnswer,
  SaveFilesRequest,
  ServicesPortAnswer,
  TerminalAnswer,
} from './request-channels.ts';
export { updateNewsChannel, updatesChannel } from './update-channels.ts';
export type { UpdateNews, UpdatePhase, UpdateRequest, UpdateStatus } from './update-channels.ts';
