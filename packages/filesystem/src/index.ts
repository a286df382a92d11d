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
export { FileSystemError, isNotFoundError, refusal } from './errors.ts';
export {
  pathAuthorityRank,
  qivPathPolicy,
  reservedQivDirectory,
  reservedQivPathClassification,
} from './policy.ts';
