export { watchEventsOfChangeSet, watchEventsOfChangeSetFor } from './bridge/change-sets.ts';
export {
  eventChannel,
  watchByChangeSets,
  type EventChannel,
  type EventChannelConnection,
} from './bridge/event-channel.ts';
export type { BridgeEventFrame, BridgeWatchRequest, ComputeEvent } from './bridge/watch-forms.ts';
export {
  steppingDown,
  watchByScopedForms,
  type WatchHandleSource,
} from './bridge/watch-handles.ts';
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
