/*
 * Describes what passes over a port between a client of a project folder and its host. Each
 * request names its root and an `op`, and zod picks the schema by that `op` before the other
 * fields are checked. The request types are inferred from the schemas, while the answers are typed
 * by a separate interface, so a new operation needs an entry in both. Watching is a channel of its
 * own, because one request there leads to many events.
 */
import { bridgeAnswerSchema, type ProtocolSchemas } from '@zorlen/rpc';
import type {
  CheckedResult,
  DirectoryEntry,
  FileMode,
  FileStat,
  FolderNames,
  IndexedFacts,
  NamedFileStat,
  OwnEntries,
  SmallFilesSearch,
} from '@zorlen/types';
import { z } from 'zod';
import { streamChunkSize } from '../byte-stream.ts';
import type { ImportPage } from '../disk/imports/import-page.ts';
import type { WireReceipt } from '../wire/receipts.ts';
import {
  bytes,
  changeEntry,
  fileMode,
  flag,
  path,
  preconditions,
  watchFields,
} from '../wire/schemas.ts';
import { uploadId, uploadPart } from '../wire/uploads.ts';

/** The longest list of files that one request has digested. */
export const maximumHashFilesPaths = 1024;

/**
 * Sizes and positions: 0 passes, while -1, 1.5 and numbers beyond the safe integers are refused.
 */
const count = z.int().nonnegative();
/**
 * Names content by its id and size, so that the bytes themselves need not travel in the request.
 */
const largeObject = z.object({ oid: z.string(), size: count });
/**
 * As in `writeFileChecked`, content may be given as bytes or as a large object. A plain
 * `writeFile` takes bytes only.
 */
const batchEntry = changeEntry(z.union([bytes, largeObject]), bytes, {});

/**
 * Keeps `op` as a literal type, on which both the discriminated union and `NodeFsRequestOf`
 * depend. The fields are spread last, so one named `root` or `op` would replace the common one.
 */
function operation<const Op extends string, Fields extends z.ZodRawShape>(op: Op, fields: Fields) {
  return z.object({ root: z.string(), op: z.literal(op), ...fields });
}

/** Everything that one project folder is asked over a port. `root` is its absolute path on the host. */
const nodeFsRequest = z.discriminatedUnion('op', [
  operation('readFile', { path }),
  operation('readFileRange', { path, position: count, length: count.max(streamChunkSize) }),
  operation('readSmallFiles', { paths: z.array(path).readonly() }),
  operation('searchSmallFiles', {
    paths: z.array(path).readonly(),
    text: z.object({ anyOf: z.array(z.string()).readonly(), ignoresCase: z.boolean() }),
  }),
  operation('listFolders', { paths: z.array(path).readonly() }),
  operation('readdirsAsIs', { paths: z.array(path).readonly() }),
  operation('readdir', { path }),
  operation('readdirEntries', { path }),
  operation('readdirWithStats', { path }),
  operation('stat', { path }),
  operation('lstat', { path }),
  operation('exists', { path }),
  operation('getFileMode', { path }),
  operation('hashFiles', { paths: z.array(path).max(maximumHashFilesPaths).readonly() }),
  operation('pendingPaths', { paths: z.array(path).readonly() }),
  operation('facts', {
    paths: z.array(path).readonly(),
    lineCount: flag,
    byteCap: z.exactOptional(z.number()),
  }),

  operation('writeFile', { path, data: bytes }),
  operation('writeFileStream', { path, upload: uploadId }),
  operation('sendUpload', { upload: uploadId, part: uploadPart }),
  operation('setFileMode', { path, mode: fileMode }),
  operation('mkdir', { path, recursive: flag }),
  operation('rmdir', { path }),
  operation('unlink', { path }),
  operation('rename', { from: path, to: path }),
  operation('copyFile', { from: path, to: path }),
  operation('writeFileChecked', { path, data: z.union([bytes, largeObject]), preconditions }),
  operation('deleteFileChecked', { path, preconditions }),
  operation('changeFilesChecked', {
    changes: z
      .array(
        z.object({
          path,
          expected: bytes.nullable(),
          data: bytes.nullable(),
          mode: z.exactOptional(fileMode),
        }),
      )
      .readonly(),
  }),
  operation('applyBatch', { entries: z.array(batchEntry).readonly() }),

  // A grant names a file or folder that the person at this connection chose to import from.
  operation('listImport', { grant: z.string(), path, offset: count }),
  operation('readImport', {
    grant: z.string(),
    path,
    position: count,
    maximumBytes: count.max(streamChunkSize),
  }),
  operation('importCopy', {
    grant: z.string(),
    entries: z.array(z.object({ from: path, path, size: count })).readonly(),
  }),
]);

export type NodeFsRequest = z.infer<typeof nodeFsRequest>;
/**
 * Follows the union above, so `changeOperations` stops compiling when it lists a name that no
 * request has.
 */
export type NodeFsOperation = NodeFsRequest['op'];
/**
 * Picks one request by its `op`: for `rename` that is the one with `root`, `from` and `to`.
 */
export type NodeFsRequestOf<Op extends NodeFsOperation> = Extract<NodeFsRequest, { op: Op }>;

/** Requests that change something. */
export const changeOperations = [
  'applyBatch',
  'changeFilesChecked',
  'copyFile',
  'deleteFileChecked',
  'importCopy',
  'mkdir',
  'rename',
  'rmdir',
  'setFileMode',
  'unlink',
  'writeFile',
  'writeFileChecked',
  'writeFileStream',
] as const satisfies readonly NodeFsOperation[];

/**
 * What each operation resolves to, keyed by its `op`. This holds for the compiler only: the
 * protocol below passes results as unknown, so a wrong type here is not noticed when an answer
 * arrives.
 */
export interface NodeFsAnswers {
  readFile: Uint8Array;
  /** The range is shorter than asked for only at the end of the file, whose identity is reported before. */
  readFileRange: Uint8Array;
  readSmallFiles: Map<string, Uint8Array>;
  searchSmallFiles: SmallFilesSearch;
  listFolders: Map<string, FolderNames>;
  readdirsAsIs: Map<string, OwnEntries>;
  readdir: string[];
  readdirEntries: DirectoryEntry[];
  readdirWithStats: NamedFileStat[];
  stat: FileStat;
  lstat: FileStat;
  exists: boolean;
  getFileMode: FileMode;
  hashFiles: Record<string, string>;
  pendingPaths: string[];
  facts: Map<string, IndexedFacts>;
  /**
   * Void answers carry no value, so a failure can only be told as an error.
   */
  writeFile: void;
  writeFileStream: void;
  /**
   * Only hands over a part of an upload, and is not among `changeOperations`. The change to the
   * file is `writeFileStream`, which names the same kind of upload id.
   */
  sendUpload: void;
  setFileMode: void;
  mkdir: void;
  rmdir: void;
  unlink: void;
  rename: void;
  copyFile: void;
  /**
   * A conflict is a result here and not an error: `observeChange` looks for the status `conflict`
   * in what was returned.
   */
  writeFileChecked: CheckedResult;
  deleteFileChecked: CheckedResult;
  changeFilesChecked: WireReceipt[];
  /**
   * Entries succeed or fail one by one, so a batch can resolve although some of it was not
   * applied. Callers have to look at the receipts.
   */
  applyBatch: WireReceipt[];
  listImport: ImportPage;
  readImport: Uint8Array;
  importCopy: WireReceipt[];
}

/**
 * Not part of the request union, as it has no `op` and is not answered once.
 */
const watchRequest = z.object({
  root: z.string(),
  /** Whole change sets in place of single events. */
  changeSets: z.boolean(),
  ...watchFields,
});

export type NodeFsWatchRequest = z.infer<typeof watchRequest>;

/** What a host says of itself first. */
const nodeFsHost = z.object({
  /** Whether its disk keeps an executable bit. */
  fileModes: z.boolean(),
});

export type NodeFsHost = z.infer<typeof nodeFsHost>;

/**
 * Arguments are checked in full by their schemas. Of a result only the envelope of
 * `bridgeAnswerSchema` is described, and watch events are not described at all, so their types
 * rest on what both sides agree on.
 */
export const nodeFsProtocol = {
  hello: nodeFsHost,
  calls: { request: { args: nodeFsRequest, result: bridgeAnswerSchema(z.unknown()) } },
  listens: { watch: { args: z.object({ request: watchRequest }), event: z.unknown() } },
  notifies: {},
} satisfies ProtocolSchemas;
