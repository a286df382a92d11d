export { FileSystemError, isNotFoundError, refusal } from './errors.ts';
export {
  pathAuthorityRank,
  qivPathPolicy,
  reservedQivDirectory,
  reservedQivPathClassification,
} from './policy.ts';
