export { RevisionPortError, type RevisionErrorCode } from './contract/errors.ts';
export type * from './contract/history.ts';
export type * from './contract/port.ts';
export type * from './contract/provenance.ts';
export {
  ImmutableRevisionTree,
  type LfsPointer,
  type RevisionFile,
  type TreeEntry,
} from './contract/tree.ts';
export type { HostPasswords } from './git/passwords.ts';
export { createNativeGitRevisionPort, type RevisionPortOptions } from './git/port.ts';
export { defaultConfigDirectory } from './records/config-folder.ts';
export type { TurnWorkplaces } from './placement/workplaces.ts';
export type { TurnSessions } from './placement/sessions.ts';
export type { RevocableView } from './placement/revocable-view.ts';
export { serveRevisions, type RevisionChannel, type RevisionsOpening } from './service/channel.ts';
export type { EngineFailure } from './service/engine-failures.ts';
export type { SyncAttempt } from './service/sync-attempts.ts';
export {
  openProjectRevisions,
  type ProjectRevisions,
  type ProjectRevisionsOptions,
} from './service/service.ts';
