// What needs Node.js, and all that pages can load too.
export * from './client.ts';

export { FileLock } from './authority/file-lock.ts';
export { NodeFsAuthorityHost } from './authority/host.ts';
export { serveRuntimeFileSystem } from './bridge/host/serve.ts';
export {
  mayBePlaceholderSize,
  placeholderForm,
  placeholdersAmong,
} from './derived/placeholders.ts';
export { renameInside } from './disk/changed-folders.ts';
export { identityOf } from './disk/identity.ts';
export type { ImportGrant } from './disk/imports/import-source.ts';
export { openFolderLinks, type FolderLinks } from './disk/links.ts';
export { NodeFsProvider, type NodeFsProviderOptions } from './disk/provider.ts';
export {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
} from './disk/writes/checked.ts';
export type { CheckedChange } from './disk/writes/many-files.ts';
export {
  isRepository,
  isRepositoryWith,
  nestedControlPaths,
  openAndList,
  repositoryAround,
  type ControlPaths,
} from './obeyed/control-paths.ts';
export { gitProgramsOf, type GitPrograms } from './obeyed/git-programs.ts';
export {
  isForGit,
  isLookingHook,
  isRepositoryHead,
  obeyedPaths,
  pathAuthorityRank,
  qivPathPolicy,
  reservedQivDirectory,
  reservedQivPathClassification,
  versionedQivFolders,
} from './policy.ts';
export { projectFileAt } from './project-files.ts';
export {
  InternalAuthority,
  type InternalAuthorityOptions,
  type PendingFiles,
} from './served/internal-authority.ts';
export type { PersonsChange } from './served/persons-changes.ts';
export { repositoryLargeObjectStore } from './served/large-object-store.ts';
export type { RootClaimScope } from './served/root-claim.ts';
export {
  serveNodeFsProvider,
  type NodeFsServer,
  type NodeFsServerOptions,
} from './served/server.ts';
export { isNameOnWindows } from './windows-names.ts';
export type { ApplyTextEdit, EditableFiles, TextEdit, TextEditResult } from './tools/edit-file.ts';
export { createProviderRpcFileSystem, type ToolFileSystem } from './tools/tool-file-system.ts';
export type {
  ToolDirectoryEntry,
  ToolIndexedFile,
  ToolSearch,
  ToolSearchedFile,
  ToolSearchResult,
} from './tools/tool-files.ts';
export { composeView, type ConsumerView, type ViewOptions } from './view/compose-view.ts';
export type { ViewBase } from './view/layers.ts';
export type { OverlayNode, OverlayUnit, ViewOverlay } from './view/overlay.ts';
