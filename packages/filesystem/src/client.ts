// What pages can load: no file that these name imports a module of Node.js.
export { fileSystemBridgeActivity } from './bridge/client/activity.ts';
export { watchByChangeSets, type EventChannel } from './bridge/client/event-channel.ts';
export {
  createFileSystemBridgeProxy,
  createTransferredFileSystemBridgeProxy,
  type FileSystemBridge,
} from './bridge/client/proxy.ts';
export { slowFileSystemBridgeCalls } from './bridge/client/slow-calls.ts';
export { steppingDown } from './bridge/client/stepping-down.ts';
export { RootedFileSystemError, type FileSystemBridgeHello } from './bridge/protocol.ts';
export { bufferToStream, streamChunkSize } from './byte-stream.ts';
export { placeholderForm } from './derived/placeholders.ts';
export { hasSameFiles } from './derived/same-files.ts';
export { admitCapacityWrite, measureCapacityDomain } from './capacity.ts';
export { applyChangesetToProvider, inHandBytes, splitChangeset } from './changes/changeset.ts';
export { seemsBinary } from './derived/content-facts.ts';
export { FileSystemError, refusal, withCheckedWriteApplicationState } from './errors.ts';
export { NodeFsChannel, NodeFsChannelClosedError } from './served/channel.ts';
export {
  NodeFsProviderClient,
  type ImportEntry,
  type NodeFsProviderClientOptions,
} from './served/client.ts';
export { toNodeFsPort, type NodeFsPort } from './served/port.ts';
export { watchEventsOfChangeSetFor } from './watching/change-sets.ts';
