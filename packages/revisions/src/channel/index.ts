export type * from '../contract/history.ts';
export { changedFilesOf, modelOfRecord, viewOfRecord, wordsOfFiles } from './changed-files.ts';
export {
  revisionRequestSchema,
  type CloudProject,
  type MergePreview,
  type RevisionAnswer,
  type RevisionAnswers,
  type RevisionFileText,
  type RevisionRequest,
  type SaveAnswer,
} from './requests.ts';
export type * from './status.ts';
