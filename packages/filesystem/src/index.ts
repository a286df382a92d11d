export {
  checkedRenameLimits,
  expectationsOf,
  observeBounded,
  regularFilesBelow,
} from './authority/bounded-observation.ts';
export { mkdirChecked, rmdirChecked } from './authority/checked-directories.ts';
export { NodeAuthorityWriterError } from './authority/errors.ts';
export { FileLock } from './authority/file-lock.ts';
export {
  NodeFsAuthorityHost,
  resolveAuthorityRoot,
  type AuthorityRoot,
  type NodeFsClaim,
} from './authority/host.ts';
export { withChangeSetWatch, type BridgeWatchOperations } from './bridge/watch-forms.ts';
export {
  admitCapacityWrite,
  defaultRevisionReserveBytes,
  measureCapacityDomain,
  revisionReserveFloorBytes,
  type CapacityDecision,
  type CapacityDomain,
  type CapacityMeasurement,
  type CapacityWrite,
} from './disk/capacity.ts';
export {
  getFileContentMetadata,
  measureContentFacts,
  readDirectoryEntries,
  readHead,
  seemsBinary,
} from './disk/facts.ts';
export { bufferToStream, streamChunkSize } from './byte-stream.ts';
export { applyChangesetToProvider, inHandBytes, splitChangeset } from './changes/changeset.ts';
export {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
} from './disk/checked.ts';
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
