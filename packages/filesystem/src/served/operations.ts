/*
 * Carries out the requests of a filesystem client, each by one handler found under the request's
 * op. Handlers stand in two tables: reads, and changes, whose context also holds a writer's claim.
 * A server can sort a request with isChange, ask changedPaths what to claim, and then call
 * performChange, or go straight to performRead. Receipts of batches, imports and many-file changes
 * are turned into their wire form before they are returned.
 */
import { measureFacts } from '../derived/measure-facts.ts';
import { placeholdersAmong } from '../derived/placeholders.ts';
import {
  listImportSource,
  readImportSource,
  type ImportGrant,
} from '../disk/imports/import-source.ts';
import type { NodeFsProvider } from '../disk/provider.ts';
import {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
  type ClaimWriter,
} from '../disk/writes/checked.ts';
import { releaseBytes } from '../disk/release-bytes.ts';
import { changeNodeFilesCheckedWithAuthority } from '../disk/writes/many-files.ts';
import { wireReceipt } from '../wire/receipts.ts';
import type { Uploads } from '../wire/uploads.ts';
import type {
  changeOperations,
  NodeFsAnswers,
  NodeFsOperation,
  NodeFsRequest,
  NodeFsRequestOf,
} from './protocol.ts';

export interface OperationContext {
  readonly files: NodeFsProvider;
  /** Aborted when the caller drops the request. */
  readonly signal: AbortSignal;
  /** Tells the caller something beside the answer. */
  readonly report: (report: unknown) => void;
  /** The streams that the caller sends, and the one that this request writes. */
  readonly uploads: Uploads;
  /**
   * Present for a request that writes a stream; writeFileStream relies on it without a check.
   */
  readonly upload?: ReadableStream<Uint8Array>;
  /** Finds what the person at this connection chose to import from. */
  readonly importSource: (grant: string) => Promise<ImportGrant>;
}

/** Holds a claim on what the operation changes. */
interface ChangeContext extends OperationContext {
  /**
   * Handed on to the checked writes, which work under the claim already held.
   */
  readonly writer: ClaimWriter;
}

/**
 * Taken from the protocol's list, so that list decides which operations need a claim. The two
 * tables below must follow it or they don't compile.
 */
type ChangeOperation = (typeof changeOperations)[number];

export type NodeFsChange = NodeFsRequestOf<ChangeOperation>;
export type NodeFsRead = Exclude<NodeFsRequest, NodeFsChange>;

/**
 * Ties each operation's name to its own request and answer, so a missing handler or a wrong answer
 * is a type error.
 */
type Handlers<Op extends NodeFsOperation, Context> = {
  readonly [Name in Op]: (
    context: Context,
    request: NodeFsRequestOf<Name>,
  ) => Promise<NodeFsAnswers[Name]>;
};

const reads: Handlers<Exclude<NodeFsOperation, ChangeOperation>, OperationContext> = {
  readFile: ({ files }, { path }) => files.readFile(path),
  readFileRange: async ({ files, report }, { path, ...range }) => {
    const { bytes, identity } = await files.readPart(path, range);
    // The identity travels beside the bytes, so that a caller who reads a file in several parts
    // can tell when a later part comes from another file.
    report(identity);
    return bytes;
  },
  readSmallFiles: ({ files }, { paths }) => files.readSmallFiles(paths),
  searchSmallFiles: ({ files }, { paths, text }) => files.searchSmallFiles(paths, text),
  listFolders: ({ files }, { paths }) => files.listFolders(paths),
  readdirsAsIs: ({ files }, { paths }) => files.readdirsAsIs(paths),
  readdir: ({ files }, { path }) => files.readdir(path),
  readdirEntries: ({ files }, { path }) => files.readdirEntries(path),
  readdirWithStats: ({ files }, { path }) => files.readdirWithStats(path),
  stat: ({ files }, { path }) => files.stat(path),
  lstat: ({ files }, { path }) => files.lstat(path),
  exists: ({ files }, { path }) => files.exists(path),
  // Stands among the reads because it changes no file itself: it hands over a part of a stream
  // that another request writes.
  sendUpload: ({ uploads }, { upload, part }) => uploads.take(upload, part),
  getFileMode: ({ files }, { path }) => files.getFileMode(path),
  hashFiles: ({ files }, { paths }) => files.hashFiles(paths),
  pendingPaths: ({ files }, { paths }) => placeholdersAmong(files, paths),
  // The signal goes along so that measuring can end once the caller has dropped the request.
  facts: ({ files, signal }, { paths, ...options }) =>
    measureFacts(files, paths, { ...options, signal }),
  // The grant is looked up anew at each request, so the caller names a grant and never supplies
  // the source itself.
  listImport: async ({ importSource }, { grant, path, offset }) =>
    listImportSource(await importSource(grant), path, offset),
  readImport: async ({ importSource }, { grant, path, ...range }) =>
    readImportSource(await importSource(grant), path, range),
};

const changes: Handlers<ChangeOperation, ChangeContext> = {
  writeFile: ({ files }, { path, data }) => files.writeFile(path, data),
  writeFileStream: ({ files, upload }, { path }) => files.writeFileStream(path, upload!),
  setFileMode: ({ files }, { path, mode }) => files.setFileMode(path, mode),
  mkdir: ({ files }, { path, ...options }) => files.mkdir(path, options),
  rmdir: ({ files }, { path }) => files.rmdir(path),
  unlink: ({ files }, { path }) => files.unlink(path),
  rename: ({ files }, { from, to }) => files.rename(from, to),
  // The contents go first, since the mode can be set only on a file that exists. These are
  // separate steps: if the mode fails, the copied contents stay.
  copyFile: async ({ files }, { from, to }) => {
    await files.writeFileStream(to, files.readFileStream(from));
    await files.setFileMode(to, await files.getFileMode(from));
  },
  writeFileChecked: ({ files, writer }, write) =>
    writeNodeFileCheckedWithAuthority(files, write, writer),
  deleteFileChecked: ({ files, writer }, deletion) =>
    deleteNodeFileCheckedWithAuthority(files, deletion, writer),
  changeFilesChecked: async ({ files, writer }, { changes: some }) => {
    try {
      const receipts = await changeNodeFilesCheckedWithAuthority(files, some, writer);
      // The receipts are converted here, before the finally block releases the bytes that came
      // with the request.
      return receipts.map(wireReceipt);
    } finally {
      // Runs on failure too. Both the expected and the new bytes of every change are given up, so
      // nothing may use them after this.
      releaseBytes(some.flatMap(({ expected, data }) => [expected, data]));
    }
  },
  applyBatch: async ({ files }, { entries }) => {
    const receipts = await files.applyBatch(entries);
    return receipts.map(wireReceipt);
  },
  importCopy: async ({ files, importSource }, { grant, entries }) => {
    // Looked up once for the whole request and put on every entry. If the lookup fails, nothing
    // has been copied yet.
    const source = await importSource(grant);
    const receipts = await files.copyImportFiles(entries.map((entry) => ({ ...entry, source })));
    return receipts.map(wireReceipt);
  },
};

/**
 * Asks for an own property, so an inherited name such as 'toString' doesn't pass for a change.
 */
export function isChange(request: NodeFsRequest): request is NodeFsChange {
  return Object.hasOwn(changes, request.op);
}

export function performRead(context: OperationContext, request: NodeFsRead): Promise<unknown> {
  // The cast is needed because TypeScript can't see that the handler picked by op fits this same
  // request.
  const read = reads[request.op] as (...input: unknown[]) => Promise<unknown>;
  return read(context, request);
}

export function performChange(context: ChangeContext, request: NodeFsChange): Promise<unknown> {
  const change = changes[request.op] as (...input: unknown[]) => Promise<unknown>;
  return change(context, request);
}

/** The paths that a change needs to itself. */
export function changedPaths(request: NodeFsChange): string[] {
  // A rename touches both ends, while copyFile claims its target alone, as the source is just
  // read. For a batch that moves a to b and writes c, the answer is a, b, c. Paths come as the
  // request spells them, and repeated ones stay.
  switch (request.op) {
    case 'rename':
      return [request.from, request.to];
    case 'copyFile':
      return [request.to];
    case 'importCopy':
      return request.entries.map(({ path }) => path);
    case 'changeFilesChecked':
      return request.changes.map(({ path }) => path);
    case 'applyBatch':
      return request.entries.flatMap((entry) =>
        entry.op === 'move' ? [entry.from, entry.to] : [entry.path],
      );
    default:
      // The remaining changes all have a single path. A new operation without one fails to compile
      // here until it gets its own case.
      return [request.path];
  }
}
