export { FileLock } from './authority/file-lock.ts';
export { NodeFsAuthorityHost } from './authority/host.ts';
export { serveRuntimeFileSystem } from './bridge/host/serve.ts';
export { bufferToStream, streamChunkSize } from './byte-stream.ts';
export { applyChangesetToProvider, inHandBytes, splitChangeset } from './changes/changeset.ts';
export { admitCapacityWrite, measureCapacityDomain } from './capacity.ts';
export {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
} from './disk/writes/checked.ts';
export { seemsBinary } from './derived/content-facts.ts';
export type { ImportGrant } from './disk/imports/import-source.ts';
export { NodeFsProvider, type NodeFsProviderOptions } from './disk/provider.ts';
export {
  FileSystemError,
  isNotFoundError,
  refusal,
  withCheckedWriteApplicationState,
} from './errors.ts';
export {
  pathAuthorityRank,
  qivPathPolicy,
  reservedQivDirectory,
  reservedQivPathClassification,
} from './policy.ts';
export { composeView, type ConsumerView, type ViewOptions } from './view/compose-view.ts';
export type { ViewBase } from './view/layers.ts';
export type { OverlayNode, OverlayUnit, ViewOverlay } from './view/overlay.ts';
export { NodeFsChannel, NodeFsChannelClosedError } from './served/channel.ts';
export { NodeFsProviderClient, type NodeFsProviderClientOptions } from './served/client.ts';
export { InternalAuthority, type InternalAuthorityOptions } from './served/internal-authority.ts';
export { repositoryLargeObjectStore } from './served/large-object-store.ts';
export { toNodeFsPort, type NodeFsPort } from './served/port.ts';
export type { RootClaimScope } from './served/root-claim.ts';
export {
  serveNodeFsProvider,
  type NodeFsServer,
  type NodeFsServerOptions,
} from './served/server.ts';
export type { ApplyTextEdit } from './tools/edit-file.ts';
export { createProviderRpcFileSystem, type ToolFileSystem } from './tools/tool-file-system.ts';
