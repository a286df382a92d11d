export { fileSystemBridgeActivity } from './bridge/activity.ts';
export { watchEventsOfChangeSetFor } from './bridge/change-sets.ts';
export { watchByChangeSets, type EventChannel } from './bridge/event-channel.ts';
export { RootedFileSystemError, type FileSystemBridgeHello } from './bridge/protocol.ts';
export {
  createFileSystemBridgeProxy,
  createTransferredFileSystemBridgeProxy,
  type FileSystemBridge,
} from './bridge/proxy.ts';
export { slowFileSystemBridgeCalls } from './bridge/slow-calls.ts';
export { steppingDown } from './bridge/watch-handles.ts';
export { bufferToStream, streamChunkSize } from './byte-stream.ts';
export { applyChangesetToProvider, inHandBytes, splitChangeset } from './changes/changeset.ts';
export { admitCapacityWrite, measureCapacityDomain } from './disk/capacity.ts';
export { seemsBinary } from './disk/facts.ts';
export {
  FileSystemError,
  isNotFoundError,
  refusal,
  withCheckedWriteApplicationState,
} from './errors.ts';
export { NodeFsChannel, NodeFsChannelClosedError } from './served/channel.ts';
export { NodeFsProviderClient, type NodeFsProviderClientOptions } from './served/client.ts';
export { toNodeFsPort, type NodeFsPort } from './served/port.ts';
