export { watchEventsOfChangeSetFor } from './bridge/change-sets.ts';
export { watchByChangeSets, type EventChannel } from './bridge/event-channel.ts';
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
