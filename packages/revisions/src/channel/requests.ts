// What pages ask of a project's revisions. Pages load this file, so it loads no `node:` module.

import { assertRootedPath } from '@zorlen/core';
import { z } from 'zod';
import type {
  ConflictRead,
  FileChange,
  RevisionGraph,
  RevisionPlace,
  RevisionRow,
} from '../contract/history.ts';

const MAX_ID_CHARACTERS = 256;
const MAX_BRANCH_CHARACTERS = 250; // with its folder, still a file name on every disk
const MAX_TITLE_CHARACTERS = 1000;
const MAX_DESCRIPTION_CHARACTERS = 10_000;
const MAX_PATH_CHARACTERS = 4096; // systems take no longer ones
const MAX_PATHS = 10_000;
const MAX_PASSWORD_CHARACTERS = 2000; // some access tokens are that long
const MAX_ROWS = 5000;

const id = z.string().min(1).max(MAX_ID_CHARACTERS);
const branch = z.string().min(1).max(MAX_BRANCH_CHARACTERS);
const path = z
  .string()
  .max(MAX_PATH_CHARACTERS)
  .transform(assertRootedPath)
  .pipe(z.string().min(1));
const revisionId = z.string().regex(/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/);
const request = <Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  z.strictObject({ type: z.literal(type), ...fields });

export const revisionRequestSchema = z.discriminatedUnion('type', [
  // Work
  // With a path, also what others have written into this file, since it is about to be replaced.
  request('save', { checkoutId: id.optional(), path: path.optional() }),
  // Another program's lock on the repository, by when it was taken.
  request('removeLock', { since: z.number() }),
  request('pinTo', { checkoutId: id }),
  // The address of a remote that may be asked from now on.
  request('fetchLargeFiles', { from: z.string().max(MAX_PATH_CHARACTERS).optional() }),
  request('adoptLargeFiles', {}),
  // Files that only the list of the checkout leaves out, as `ignoredFiles.staying` of the status names them.
  request('saveIgnored', { paths: z.array(path).min(1).max(MAX_PATHS) }),
  // Whether files stay in the history that ignore rules name. Without paths, all of `ignoredFiles.saved`.
  request('decideIgnored', { paths: z.array(path).max(MAX_PATHS).optional(), stay: z.boolean() }),
  // Whether the person keeps the file out of the history, as with a key. Then nobody sends it anywhere by themselves.
  request('isLeftOut', { path }),
  // With paths, only these files come back, and all others stay as they are.
  request('restore', { revisionId, paths: z.array(path).min(1).max(MAX_PATHS).optional() }),
  request('undoRestore', {}),
  request('undo', {}),
  request('undoMerge', { revisionId, before: revisionId }),

  // Branches that were made in a terminal, of which nobody hears. The status tells of them.
  request('readBranches', {}),
  // The verbs answer with a toast that repeats the id.
  request('switch', { requestId: id, branch }),
  request('createBranch', { requestId: id, branch }),
  request('mergeBranch', { requestId: id, branch }),
  request('previewMerge', { branch }),
  request('renameBranch', { requestId: id, branch, name: branch }),
  request('discardBranch', { requestId: id, branch }),
  request('checkoutOf', { branch }),
  request('openBranch', { branch }),
  request('removeCheckout', { requestId: id, checkoutId: id }),

  // History
  // What "undo" would take back.
  request('lastChange', {}),
  request('place', {}),
  request('history', {
    branch: branch.optional(),
    limit: z.int().min(0).max(MAX_ROWS).optional(),
    from: revisionId.optional(),
    skip: z.int().min(0).optional(),
    // Only the revisions that these words are in, or that changed this file.
    search: z.string().max(MAX_TITLE_CHARACTERS).optional(),
    path: path.optional(),
  }),
  request('graph', { limit: z.int().min(0).max(MAX_ROWS).optional() }),
  request('changes', { from: revisionId.optional(), to: revisionId }),
  request('compareFile', { from: revisionId.optional(), to: revisionId, path }),
  request('files', { revisionId, paths: z.array(path).max(MAX_PATHS) }),
  request('openRevision', { revisionId }),
  request('nameVersion', {
    revisionId,
    name: z.string().max(MAX_TITLE_CHARACTERS),
    number: z.int().optional(),
    note: z.string().max(MAX_TITLE_CHARACTERS).optional(),
  }),

  // Conflicts
  request('readConflict', { revisionId }),
  request('chooseSide', {
    revisionId,
    path,
    side: z.enum(['ours', 'theirs', 'editor']),
    content: z.string().optional(),
  }),
  request('resolveWithAgent', { revisionId }),
  request('finishConflict', { revisionId }),
  request('recordEditorConflict', { path, base: z.string().nullable(), mine: z.string() }),

  // Remotes
  request('connect', {
    kind: z.enum(['qiv', 'folder', 'git']),
    url: z.string().max(MAX_PATH_CHARACTERS).optional(),
    provider: z.literal('github').optional(),
    repositoryId: z.string().regex(/^\d+$/).optional(),
    fetchOnly: z.boolean().optional(),
    project: z.strictObject({ id, name: z.string().max(MAX_TITLE_CHARACTERS) }).optional(),
  }),
  // Tries a name and a password, and keeps them for this address.
  request('signIn', {
    url: z.string().max(MAX_PATH_CHARACTERS),
    name: z.string().max(MAX_ID_CHARACTERS),
    password: z.string().min(1).max(MAX_PASSWORD_CHARACTERS),
    fetchOnly: z.boolean().optional(),
  }),
  request('cloudProjects', {}),
  request('disconnect', {}),
  request('retryRemote', {}),
  // Which side counts where one has taken revisions out of a branch.
  request('settleRewrite', { branch, keep: z.enum(['here', 'backup']) }),
  request('push', { repositoryUrl: z.string().max(MAX_PATH_CHARACTERS) }),
  request('publish', {
    requestId: id,
    draft: z.strictObject({
      name: z.string().min(1).max(MAX_TITLE_CHARACTERS),
      isAutoNamed: z.boolean().optional(),
      projectName: z.string().max(MAX_TITLE_CHARACTERS),
      entryPath: path,
      description: z.string().max(MAX_DESCRIPTION_CHARACTERS).optional(),
      visibility: z.enum(['private', 'public']).optional(),
      defaultVisibility: z.enum(['private', 'public']).optional(),
      version: z.int().optional(),
      revisionId: revisionId.optional(),
    }),
  }),
]);

export type RevisionRequest = z.output<typeof revisionRequestSchema>;

/** What is answered to the requests that read. All others are answered by what the status and the events tell next. */
export interface RevisionAnswers {
  readonly save: SaveAnswer;
  readonly adoptLargeFiles: SaveAnswer;
  readonly saveIgnored: SaveAnswer;
  readonly decideIgnored: SaveAnswer;
  readonly isLeftOut: boolean;
  readonly signIn: SignInAnswer;
  readonly lastChange: RevisionRow | undefined;
  readonly place: RevisionPlace;
  readonly history: readonly RevisionRow[];
  readonly graph: RevisionGraph;
  readonly changes: readonly Pick<FileChange, 'path' | 'kind'>[];
  readonly compareFile: FileChange;
  readonly files: readonly RevisionFileText[];
  /** A folder that holds the files as they were. Its models can be built, and what is changed in it is lost. */
  readonly openRevision: { readonly root: string };
  /** A folder with the files of a branch. What its agent changes is there at once. */
  readonly openBranch: { readonly root: string };
  /** The id of the folder that the branch gets when an agent works on it. */
  readonly checkoutOf: string;
  readonly previewMerge: MergePreview;
  readonly readConflict: ConflictRead;
  /** The cloud's projects that could come into this folder: none once it has work of its own. */
  readonly cloudProjects: readonly CloudProject[];
  readonly recordEditorConflict:
    | { readonly status: 'unchanged' }
    | {
        readonly status: 'recorded';
        readonly revisionId: string;
        readonly line: string;
        readonly into: string;
      };
}

export type RevisionAnswer<Type extends RevisionRequest['type']> =
  Type extends keyof RevisionAnswers ? RevisionAnswers[Type] : undefined;

/** A project that the maker's cloud keeps for the person. */
export interface CloudProject {
  readonly id: string;
  readonly name: string;
}

/** What merging a branch into the selected one would change. */
export interface MergePreview {
  /** There is nothing to merge. */
  readonly isContained: boolean;
  readonly changes: readonly Pick<FileChange, 'path' | 'kind'>[];
  /** The paths that the person would have to decide about. */
  readonly conflicts: readonly string[];
}

/** A refusal tells what to do about it. */
export type SignInAnswer =
  | { readonly status: 'signedIn' }
  | { readonly status: 'refused'; readonly reason: string };

export type SaveAnswer =
  | { readonly status: 'saved'; readonly revisionId: string }
  | { readonly status: 'nothingToSave' | 'waiting' }
  | { readonly status: 'failed'; readonly reason: string };

export interface RevisionFileText {
  readonly path: string;
  readonly text: string;
  readonly bytes: number;
}
