import { assertRootedPath, joinRootedPath, mapInLanes } from '@zorlen/core';
import type {
  BatchEntry,
  ChangeSetWatchRequest,
  CheckedDelete,
  CheckedResult,
  CheckedWrite,
  CopyTreeOptions,
  DirectoryEntry,
  EndWatch,
  EntryReceipt,
  FactsOptions,
  FileMode,
  FileStat,
  FileSystemCapabilities,
  FileSystemProvider,
  FolderNames,
  IndexedFacts,
  LargeObjectSource,
  NamedFileStat,
  OwnEntries,
  ReadRange,
  SmallFilesSearch,
  SoughtText,
  WatchChangeSet,
  WatchEvent,
  WatchRequest,
} from '@zorlen/types';
import { capabilitiesOfFolder } from '../capabilities.ts';
import { walkEntries } from '../derived/walk-tree.ts';
import type { ImportPage, ImportRange } from '../disk/imports/import-page.ts';
import type { CheckedChange } from '../disk/writes/many-files.ts';
import { FileSystemError, refusal, withCheckedWriteApplicationState } from '../errors.ts';
import { rangeStream } from '../wire/range-stream.ts';
import { fromWireReceipt } from '../wire/receipts.ts';
import { sendStream } from '../wire/uploads.ts';
import type { NodeFsChannel, NodeFsRequestOptions } from './channel.ts';
import {
  maximumHashFilesPaths,
  type NodeFsAnswers,
  type NodeFsOperation,
  type NodeFsRequestOf,
} from './protocol.ts';

export interface NodeFsProviderClientOptions {
  /** The host has a large-object store for this root, so batch writes may name its objects. */
  readonly largeObjectSources?: boolean;
  /**
   * Whether the host's disk keeps an executable bit. Left out, the answer is that of this machine; in another
   * process than the host, pass what `describeHost` tells.
   */
  readonly fileModes?: boolean;
}

/** Most of the time of a copy goes into waiting for the disk, which takes the same time for several. */
const COPYING_LANES = 16;

type Fields<Op extends NodeFsOperation> = Omit<NodeFsRequestOf<Op>, 'root' | 'op'>;

/** The files of one project folder that another process holds. */
export class NodeFsProviderClient implements FileSystemProvider {
  readonly id: string;
  readonly capabilities: FileSystemCapabilities;
  readonly getFileMode?: (path: string) => Promise<FileMode>;
  readonly setFileMode?: (path: string, mode: FileMode) => Promise<void>;
  readonly #channel: NodeFsChannel;
  readonly #root: string;

  /** The root is the folder's absolute path, as whoever admitted it resolved it. */
  constructor(
    channel: NodeFsChannel,
    root: string,
    { largeObjectSources = false, fileModes = localFileModes() }: NodeFsProviderClientOptions = {},
  ) {
    this.#channel = channel;
    this.#root = root;
    this.id = `node-fs:${root}`;
    this.capabilities = capabilitiesOfFolder(largeObjectSources);
    if (!fileModes) return;
    this.getFileMode = (path) => this.#ask('getFileMode', at(path));
    this.setFileMode = (path, mode) => this.#ask('setFileMode', { ...at(path), mode });
  }

  readFile(path: string): Promise<Uint8Array>;
  readFile(path: string, encoding: 'utf8'): Promise<string>;
  async readFile(path: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const bytes = await this.#ask('readFile', at(path));
    return encoding ? new TextDecoder().decode(bytes) : bytes;
  }

  /** Fails when another file takes the place of the one that it began with. */
  readFileStream(
    path: string,
    { position, length, signal }: ReadRange = {},
  ): ReadableStream<Uint8Array> {
    const file = at(path);
    let begun: unknown;
    return rangeStream(
      async (from, wanted) => {
        let identity: unknown;
        const bytes = await this.#ask(
          'readFileRange',
          { ...file, position: from, length: wanted },
          { onReport: (report) => (identity = report) },
        );
        begun ??= identity;
        if (identity === begun) return bytes;
        throw refusal('ESTALE', 'the file was replaced while it was read', path);
      },
      { offset: position, length, signal },
    );
  }

  async readSmallFiles(paths: readonly string[]): Promise<Map<string, Uint8Array>> {
    return this.#ask('readSmallFiles', { paths: paths.map(assertRootedPath) });
  }

  async searchSmallFiles(paths: readonly string[], text: SoughtText): Promise<SmallFilesSearch> {
    return this.#ask('searchSmallFiles', { paths: paths.map(assertRootedPath), text });
  }

  async listFolders(paths: readonly string[]): Promise<Map<string, FolderNames>> {
    return this.#ask('listFolders', { paths: paths.map(assertRootedPath) });
  }

  async readdirsAsIs(paths: readonly string[]): Promise<Map<string, OwnEntries>> {
    return this.#ask('readdirsAsIs', { paths: paths.map(assertRootedPath) });
  }

  async readdir(path: string): Promise<string[]> {
    return this.#ask('readdir', at(path));
  }

  async readdirEntries(path: string): Promise<DirectoryEntry[]> {
    return this.#ask('readdirEntries', at(path));
  }

  async readdirWithStats(path: string): Promise<NamedFileStat[]> {
    return this.#ask('readdirWithStats', at(path));
  }

  async stat(path: string): Promise<FileStat> {
    return this.#ask('stat', at(path));
  }

  async lstat(path: string): Promise<FileStat> {
    return this.#ask('lstat', at(path));
  }

  async exists(path: string): Promise<boolean> {
    return this.#ask('exists', at(path));
  }

  /** Long lists go in pages, one after the other. */
  async hashFiles(paths: readonly string[]): Promise<Record<string, string>> {
    const rooted = paths.map(assertRootedPath);
    const digests: Record<string, string>[] = [];
    for (let start = 0; start < rooted.length; start += maximumHashFilesPaths) {
      const page = rooted.slice(start, start + maximumHashFilesPaths);
      digests.push(await this.#ask('hashFiles', { paths: page }));
    }
    return Object.fromEntries(digests.flatMap((page) => Object.entries(page)));
  }

  async pendingPaths(paths: readonly string[]): Promise<string[]> {
    return this.#ask('pendingPaths', { paths: paths.map(assertRootedPath) });
  }

  async facts(
    paths: readonly string[],
    { signal, lineCount, byteCap }: FactsOptions = {},
  ): Promise<Map<string, IndexedFacts>> {
    const fields = {
      paths: paths.map(assertRootedPath),
      ...(lineCount !== undefined && { lineCount }),
      ...(byteCap !== undefined && { byteCap }),
    };
    return this.#ask('facts', fields, { signal });
  }

  async writeFile(path: string, data: Uint8Array | string): Promise<void> {
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
    await this.#ask('writeFile', { ...at(path), data: bytes });
  }

  /** Sends the stream part by part, so that nobody holds more than one of them. */
  async writeFileStream(path: string, source: ReadableStream<Uint8Array>): Promise<void> {
    await sendStream(source, {
      write: (upload) => this.#ask('writeFileStream', { ...at(path), upload }),
      send: (upload, part) => this.#ask('sendUpload', { upload, part }),
    });
  }

  async mkdir(path: string, options?: { readonly recursive?: boolean }): Promise<void> {
    await this.#ask('mkdir', { ...at(path), ...options });
  }

  async rmdir(path: string): Promise<void> {
    await this.#ask('rmdir', at(path));
  }

  async unlink(path: string): Promise<void> {
    await this.#ask('unlink', at(path));
  }

  async rename(from: string, to: string): Promise<void> {
    await this.#ask('rename', { from: assertRootedPath(from), to: assertRootedPath(to) });
  }

  /** The host copies the files, several at once. Links to folders are left out. */
  async copyTree(source: string, target: string, options: CopyTreeOptions = {}): Promise<void> {
    const [from, to] = [assertRootedPath(source), assertRootedPath(target)];
    const rows = await walkEntries(this, from, options);
    await this.mkdir(to, { recursive: true });
    await mapInLanes(rows, COPYING_LANES, async ({ path, type }) => {
      options.signal?.throwIfAborted();
      const copy = joinRootedPath(to, path);
      if (type === 'dir') await this.mkdir(copy, { recursive: true });
      else await this.#ask('copyFile', { from: joinRootedPath(from, path), to: copy });
    });
  }

  async writeFileChecked({ data, ...write }: CheckedWrite): Promise<CheckedResult> {
    const fields = { ...checkedFields(write), data };
    return orUnknownOutcome('write', () => this.#ask('writeFileChecked', fields));
  }

  /** Puts a stored object in place of the file that stands for it. False where something else lies there. */
  async fillPlaceholder(
    path: string,
    /** Its bytes, or the SHA-256 of them. */
    placeholder: Uint8Array | string,
    object: LargeObjectSource,
  ): Promise<boolean> {
    const preconditions =
      typeof placeholder === 'string'
        ? [{ path, expectedSha256: placeholder }]
        : [{ path, expected: placeholder }];
    const fields = { ...checkedFields({ path, preconditions }), data: object };
    const { status } = await this.#ask('writeFileChecked', fields);
    return status !== 'conflict';
  }

  async deleteFileChecked(deletion: CheckedDelete): Promise<CheckedResult> {
    const fields = checkedFields(deletion);
    return orUnknownOutcome('delete', () => this.#ask('deleteFileChecked', fields));
  }

  /** Changes many files at once, each only while it still is what was expected. */
  async changeFilesChecked(changes: readonly CheckedChange[]): Promise<EntryReceipt[]> {
    try {
      const fields = { changes: changes.map((change) => ({ ...change, ...at(change.path) })) };
      return (await this.#ask('changeFilesChecked', fields)).map(fromWireReceipt);
    } catch (error) {
      return changes.map(() => ({ outcome: outcomeOfRejection(error), error }));
    }
  }

  /** The host applies the phase whole: an abort is heeded only before it is sent. */
  async applyBatch(
    entries: readonly BatchEntry[],
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<EntryReceipt[]> {
    if (signal?.aborted) {
      return entries.map(() => ({ outcome: 'failed', error: signal.reason as unknown }));
    }
    const fields = { entries: await Promise.all(entries.map(toSentEntry)) };
    try {
      const receipts = await this.#ask('applyBatch', fields);
      return receipts.map(fromWireReceipt);
    } catch (error) {
      return entries.map(() => ({ outcome: outcomeOfRejection(error), error }));
    }
  }

  /** Copies files that the person chose elsewhere. None of their bytes pass through here. */
  async copyFromImportGrant(
    grant: string,
    entries: readonly ImportEntry[],
  ): Promise<EntryReceipt[]> {
    const copies = entries.map((entry) => ({ ...entry, path: assertRootedPath(entry.path) }));
    try {
      return await this.#ask('importCopy', { grant, entries: copies });
    } catch (error) {
      return entries.map(() => ({
        outcome: outcomeOfRejection(error),
        error: { message: String(error) },
      }));
    }
  }

  /** Lists a folder that the person chose elsewhere, beginning with the entry at the offset. */
  async listImportSource(grant: string, path: string, offset = 0): Promise<ImportPage> {
    return this.#ask('listImport', { grant, path, offset });
  }

  async readImportSource(grant: string, path: string, range: ImportRange): Promise<Uint8Array> {
    return this.#ask('readImport', { grant, path, ...range });
  }

  watch(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch> {
    return this.#channel.watch(
      { ...request, root: this.#root, changeSets: false },
      (event) => handler(event as WatchEvent),
      () => handler({ type: 'reset' }),
    );
  }

  watchChangeSets(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): Promise<EndWatch> {
    let generation = 0;
    return this.#channel.watch(
      { ...request, root: this.#root, changeSets: true },
      (event) => {
        const set = event as WatchChangeSet;
        generation = set.generation;
        handler(set);
      },
      () => handler({ generation, entries: [], touchedDirectories: [], reset: { prefix: '' } }),
    );
  }

  #ask<Op extends NodeFsOperation>(
    op: Op,
    fields: Fields<Op>,
    options?: NodeFsRequestOptions,
  ): Promise<NodeFsAnswers[Op]> {
    const request = { root: this.#root, op, ...fields } as unknown as NodeFsRequestOf<Op>;
    return this.#channel.request<Op>(request, options);
  }
}

export interface ImportEntry {
  /** The file's path inside the chosen source. */
  readonly from: string;
  /** Where it goes. */
  readonly path: string;
  /** The size at which it was listed. */
  readonly size: number;
}

function at(path: string): { readonly path: string } {
  return { path: assertRootedPath(path) };
}

function checkedFields({ path, preconditions }: CheckedDelete): Fields<'deleteFileChecked'> {
  return {
    ...at(path),
    preconditions: preconditions.map((expected) => ({ ...expected, ...at(expected.path) })),
  };
}

/** A blob's bytes cross either way, and not every port takes blobs. */
async function toSentEntry(
  entry: BatchEntry,
): Promise<NodeFsRequestOf<'applyBatch'>['entries'][number]> {
  switch (entry.op) {
    case 'move':
      return { ...entry, from: assertRootedPath(entry.from), to: assertRootedPath(entry.to) };
    case 'write': {
      const { data } = entry;
      return {
        ...entry,
        ...at(entry.path),
        data: data instanceof Blob ? await data.bytes() : data,
      };
    }
    default:
      return { ...entry, ...at(entry.path) };
  }
}

/** The host says of its own refusals what became of the change. Any other failure is a lost reply. */
async function orUnknownOutcome(
  what: 'write' | 'delete',
  change: () => Promise<CheckedResult>,
): Promise<CheckedResult> {
  try {
    return await change();
  } catch (error) {
    if (applicationStateOf(error) !== undefined) throw error;
    const message = `Checked ${what} outcome is unknown because its reply was unavailable.`;
    throw withCheckedWriteApplicationState(
      new FileSystemError('CHECKED_WRITE_POTENTIALLY_APPLIED', message, { cause: error }),
      'potentially-applied',
    );
  }
}

function outcomeOfRejection(error: unknown): 'failed' | 'uncertain' {
  return applicationStateOf(error) === 'known-not-applied' ? 'failed' : 'uncertain';
}

function applicationStateOf(error: unknown): unknown {
  return (Object(error) as { applicationState?: unknown }).applicationState;
}

function localFileModes(): boolean {
  const { process } = globalThis as { process?: { platform?: string } };
  return process?.platform !== 'win32';
}
