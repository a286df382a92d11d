export { bufferToStream, streamChunkSize } from './byte-stream.ts';
export {
  applyChangesetToProvider,
  changesetReceipt,
  inHandBytes,
  splitChangeset,
  toBatchEntry,
} from './changes/changeset.ts';
export {
  FileSystemError,
  isNotFoundError,
  refusal,
  withCheckedWriteApplicationState,
} from './errors.ts';
