/*
 * Turns the rows, bytes and errors of a file system provider into the listings, stats, text, kinds
 * and search results that tools work with. Facts about content are taken from the cheapest source
 * that has them: the row itself, then the provider's `facts`, and for the stat of a single file
 * also a measurement of the file. The one state that changes is whether the provider has an index
 * of its tree; after an ENOTSUP, later calls on the same instance go on without it.
 */
import { assertRootedPath, CodedError, codeOf, joinRootedPath } from '@zorlen/core';
import type {
  ContentFacts,
  FactsOptions,
  FileIndexRow,
  FileStat,
  FileSystemProvider,
  IndexedFacts,
  NamedFileStat,
} from '@zorlen/types';
import { hostGrep } from '../bridge/host/grep/grep.ts';
import { measureContentFacts } from '../derived/content-facts.ts';
import { ifAny } from '../errors.ts';
import type { ConsumerView } from '../view/compose-view.ts';
import type {
  MeasuredFacts,
  ToolDirectoryEntry,
  ToolFileStat,
  ToolIndexedFile,
  ToolSearch,
  ToolSearchResult,
} from './tool-files.ts';

/**
 * 268,435,456 bytes. A file of exactly this size is still read, since the checks compare with `>`.
 * It also caps the measurement in #measure and is the default per file in searchLines.
 */
const maximumReadBytes = 256 * 1024 * 1024;
/** Counting the lines of larger files would hold up a listing. */
const lineCountByteCap = 4 * 1024 * 1024;
/** Where a provider reads files only whole, the kinds of larger ones stay unknown. */
const contentKindByteCap = 4 * 1024 * 1024;

/**
 * `readdirWithStats` is mandatory because readdir has no fallback for it. `listTree` may be
 * missing, in which case filePaths goes through the index.
 */
export type ToolProvider = FileSystemProvider &
  Required<Pick<FileSystemProvider, 'readdirWithStats'>> &
  Partial<Pick<ConsumerView, 'listTree'>>;

/** Reads files on behalf of one tool call, in the forms that the tools expect. */
export class FileReads {
  readonly #provider: ToolProvider;
  readonly #signal: AbortSignal | undefined;
  /**
   * Goes from true to false at an ENOTSUP from `statTree` and never back. contentKinds heeds it
   * too and then answers with an empty map without asking for facts.
   */
  #hasIndex: boolean;

  constructor(provider: ToolProvider, signal: AbortSignal | undefined) {
    this.#provider = provider;
    this.#signal = signal;
    this.#hasIndex = provider.statTree !== undefined;
  }

  async exists(path: string): Promise<boolean> {
    return this.#provider.exists(assertRootedPath(path));
  }

  async readFile(path: string): Promise<string> {
    const bytes = await this.readBinaryFile(path);
    try {
      // Without `fatal`, malformed bytes would silently become U+FFFD. The decoder drops a leading
      // byte order mark, so the text can stand for three bytes fewer than the file has.
      return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    } catch (cause) {
      throw new CodedError('INVALID_TEXT_ENCODING', `'${path}' is not valid UTF-8.`, { cause });
    }
  }

  async readBinaryFile(spelled: string): Promise<Uint8Array> {
    this.#signal?.throwIfAborted();
    const path = assertRootedPath(spelled);
    // The size is checked before the read, so that a file known to be too large isn't loaded at
    // all. A folder is refused with the same code, 'resultTooLarge'.
    const { type, size } = await this.#provider.stat(path);
    if (type === 'dir' || size > maximumReadBytes) {
      throw tooLarge(`Cannot read '${path}' as a file within the 256 MiB byte limit.`);
    }
    const bytes = await this.#provider.readFile(path);
    // The read gets no signal, so an abort in the meantime takes effect only here, once the bytes
    // have arrived.
    this.#signal?.throwIfAborted();
    // The file may have grown since the stat, so the length that really arrived is checked as
    // well.
    if (bytes.length > maximumReadBytes) {
      throw tooLarge(`File '${path}' grew above the 256 MiB byte limit.`);
    }
    return bytes;
  }

  async stat(spelled: string): Promise<ToolFileStat> {
    const path = assertRootedPath(spelled);
    const row = await this.#provider.stat(path);
    // A time of 0 becomes 1970-01-01T00:00:00.000Z here, whereas listings leave such a time out
    // through modifiedAtOf.
    const changed = new Date(row.mtimeMs).toISOString();
    const { size, provenance } = row;
    const entry = {
      size,
      createdAt: changed,
      modifiedAt: changed,
      ...(provenance && { provenance }),
    };
    if (row.type === 'dir') return { ...entry, isDirectory: true };
    return { ...entry, isDirectory: false, ...(await this.#measure(path, row)) };
  }

  async readdir(
    spelled: string,
    { contentFacts = true }: { readonly contentFacts?: boolean } = {},
  ): Promise<ToolDirectoryEntry[]> {
    const folder = assertRootedPath(spelled);
    const rows = await this.#provider.readdirWithStats(folder);
    // Rows that already carry full facts aren't asked about again; the others go into a single
    // call, with `paths` and `listed` in the same order. Unlike stat, a listing measures nothing
    // itself: a file without an answer keeps what its row knows.
    const unmeasured = rows.filter((row) => row.type === 'file' && !measuredFactsOf(row));
    const facts =
      contentFacts && unmeasured.length > 0
        ? await this.#askFacts(
            unmeasured.map(({ name }) => joinRootedPath(folder, name)),
            { lineCount: true, byteCap: lineCountByteCap, listed: unmeasured },
          )
        : new Map<string, IndexedFacts>();
    // For a row without an answer `get` gives undefined, and the default parameter of
    // directoryEntryOf then falls back to the facts in the row itself.
    return rows.map((row) => directoryEntryOf(row, facts.get(joinRootedPath(folder, row.name))));
  }

  /** The files of a whole subtree; nothing when no index knows them, so that the caller has to walk. */
  async indexedFiles(spelled: string): Promise<ToolIndexedFile[] | undefined> {
    this.#signal?.throwIfAborted();
    const folder = assertRootedPath(spelled);
    const rows = await this.#indexRows(folder);
    // No rows for a subfolder could mean an empty folder, a missing path or a file, so that counts
    // as no answer. For the root an empty list is a real result.
    if (!rows || (rows.length === 0 && folder !== '')) return undefined;
    return rows
      .filter(({ type }) => type === 'file')
      .map((row) => ({
        path: joinRootedPath(folder, row.path),
        size: row.size,
        ...knownFactsOf(row),
        ...modifiedAtOf(row),
      }));
  }

  /** The kinds by path as the caller spelled it, as far as they are known. */
  async contentKinds(
    spelled: readonly string[],
  ): Promise<Map<string, ContentFacts['contentKind']>> {
    const kinds = new Map<string, ContentFacts['contentKind']>();
    if (!this.#hasIndex) return kinds;
    const options = { lineCount: false, byteCap: contentKindByteCap };
    const facts = await this.#askFacts(spelled.map(assertRootedPath), options);
    for (const path of spelled) {
      // Answers are keyed by canonical path, the result by the caller's spelling: './b.bin' is
      // looked up as 'b.bin' and returned as './b.bin'. Paths without an answer are left out.
      const found = facts.get(assertRootedPath(path));
      if (found) kinds.set(path, found.contentKind);
    }
    return kinds;
  }

  /** The paths of a whole subtree's files, which take a fraction of the time without their stats. */
  async filePaths(spelled: string): Promise<string[] | undefined> {
    const folder = assertRootedPath(spelled);
    // The index may have no answer either, and its undefined is passed on. An empty list from
    // `listTree`, by contrast, is returned as it is, even for a subfolder.
    if (!this.#provider.listTree) {
      return (await this.indexedFiles(folder))?.map(({ path }) => path);
    }
    const rows = await this.#provider.listTree(folder, this.#signal && { signal: this.#signal });
    return rows
      .filter(({ type }) => type === 'file')
      .map(({ path }) => joinRootedPath(folder, path));
  }

  /** Finds the lines of files that match an expression, which can hold up nobody. */
  async searchLines({
    expression,
    selectFiles,
    maxFileBytes = maximumReadBytes,
    ...bounds
  }: ToolSearch): Promise<ToolSearchResult> {
    const provider = this.#provider;
    const oversized: string[] = [];
    const source = {
      // Reading through readBinaryFile keeps the byte limit and the abort checks in force for
      // files that are read one at a time.
      read: (path: string) => this.readBinaryFile(path),
      stat: (path: string) => provider.stat(path),
      readSmallFiles: provider.readSmallFiles?.bind(provider),
      searchSmallFiles: provider.searchSmallFiles?.bind(provider),
      onOversized: (path: string) => void oversized.push(path),
      // The caller's selection takes the place of a real tree listing, so it decides which files
      // hostGrep is offered.
      listTree: async () =>
        (await selectFiles()).map((file) => ({ ...file, type: 'file' as const })),
    };
    const signal = this.#signal;
    const options = { ...bounds, maxFileBytes, ...(signal && { signal }) };
    return { ...(await hostGrep(source, expression, options)), oversized };
  }

  async #indexRows(folder: string): Promise<FileIndexRow[] | undefined> {
    if (!this.#hasIndex) return undefined;
    try {
      const options = this.#signal && { signal: this.#signal };
      // The `await` is needed inside the `try`: a promise returned bare would reject past the
      // `catch`, and an ENOTSUP would reach the caller.
      return await ifAny(this.#provider.statTree!(folder, options));
    } catch (error) {
      if (codeOf(error) !== 'ENOTSUP') throw error;
      this.#hasIndex = false;
      return undefined;
    }
  }

  /**
   * Tries the row, then the provider's facts without a byte cap, then a measurement of up to 256
   * MiB. Text without a line count is no answer at any step, so the next one is tried; when the
   * last gives none either, the result is 'binary'.
   */
  async #measure(path: string, row: FileStat): Promise<MeasuredFacts> {
    const known = measuredFactsOf(row);
    if (known) return known;
    const facts = await this.#askFacts([path], { lineCount: true });
    const answered = measuredFactsOf(facts.get(path));
    if (answered) return answered;
    const options = { lineCount: true, byteCap: maximumReadBytes };
    const measured = await measureContentFacts(this.#provider, { path, size: row.size }, options);
    return measuredFactsOf(measured.facts) ?? { contentKind: 'binary' };
  }

  async #askFacts(
    paths: readonly string[],
    options: FactsOptions,
  ): Promise<Map<string, IndexedFacts>> {
    try {
      // A provider without `facts` and one that rejects with ENOTSUP are treated alike: the empty
      // map means that nothing is known, and callers carry on.
      return (await this.#provider.facts?.(paths, options)) ?? new Map();
    } catch (error) {
      if (codeOf(error) === 'ENOTSUP') return new Map();
      throw error;
    }
  }
}

function tooLarge(message: string): CodedError {
  return new CodedError('resultTooLarge', message);
}

type FactsOfRow = Pick<FileStat, 'contentKind' | 'lineCount'>;

/**
 * Binary content needs no line count, text does. Zero is a valid count, hence the comparison with
 * undefined: text with 0 lines is returned, text without a count gives undefined.
 */
function measuredFactsOf({ contentKind, lineCount }: FactsOfRow = {}): MeasuredFacts | undefined {
  if (contentKind === 'binary') return { contentKind };
  return contentKind && lineCount !== undefined ? { contentKind, lineCount } : undefined;
}

/**
 * Looser than measuredFactsOf: a kind of 'text' without a count is kept, and an unknown kind adds
 * no keys at all.
 */
function knownFactsOf(row: FactsOfRow): Partial<ContentFacts> {
  return measuredFactsOf(row) ?? (row.contentKind ? { contentKind: row.contentKind } : {});
}

function directoryEntryOf(row: NamedFileStat, facts: FactsOfRow = row): ToolDirectoryEntry {
  const { name, type, size, provenance } = row;
  const others = { ...modifiedAtOf(row), ...(provenance && { provenance }) };
  if (type === 'file') return { name, type, size, ...knownFactsOf(facts), ...others };
  // A folder without provenance isn't foreign. One from 'skills' is, and gets the flag that keeps
  // implicit searches out.
  const isForeign = provenance !== undefined && provenance.source !== 'project';
  return { name, type, size, ...(isForeign && { traverseOnImplicitSearch: false }), ...others };
}

function modifiedAtOf({ mtimeMs }: FileStat): { readonly modifiedAt?: string } {
  return mtimeMs > 0 ? { modifiedAt: new Date(mtimeMs).toISOString() } : {};
}
