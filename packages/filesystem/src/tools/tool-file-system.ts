/*
 * Joins reading and changing into the one object through which tools reach a project's files. Both
 * halves share the provider and the signal of one tool call, and editing is the only operation
 * that needs both, together with the injected `applyEdit`. The members are arrow functions, so
 * they can be passed on or destructured without losing the instances whose private fields they
 * use.
 */
import { editFile, type ApplyTextEdit, type TextEdit, type TextEditResult } from './edit-file.ts';
import { FileChanges } from './file-changes.ts';
import { FileReads, type ToolProvider } from './file-reads.ts';

export interface ToolFileSystemOptions {
  /**
   * Plans the new text and writes it through the functions it is handed, which report a conflict
   * when the file has changed since it was read.
   */
  readonly applyEdit: ApplyTextEdit;
  /** Ends the tool call. What was handed to the provider by then still happens. */
  readonly signal?: AbortSignal | undefined;
}

export interface ToolFileSystem
  extends
    Pick<
      FileReads,
      | 'contentKinds'
      | 'exists'
      | 'filePaths'
      | 'indexedFiles'
      | 'readBinaryFile'
      | 'readdir'
      | 'readFile'
      | 'searchLines'
      | 'stat'
    >,
    Pick<
      FileChanges,
      'appendFile' | 'deleteFile' | 'deleteFileChecked' | 'writeFile' | 'writeFileChecked'
    > {
  writeBinaryFile(path: string, bytes: Uint8Array): Promise<void>;
  editFile(edit: TextEdit): Promise<TextEditResult>;
}

/** A project's files as the agent's tools work with them, over whatever the provider lets them see. */
export function createProviderRpcFileSystem(
  provider: ToolProvider,
  { applyEdit, signal }: ToolFileSystemOptions,
): ToolFileSystem {
  // What this instance learns about a missing index lasts as long as the returned object.
  const reads = new FileReads(provider, signal);
  const changes = new FileChanges(provider, signal);
  return {
    exists: (path) => reads.exists(path),
    stat: (path) => reads.stat(path),
    readFile: (path) => reads.readFile(path),
    readBinaryFile: (path) => reads.readBinaryFile(path),
    readdir: (path, options) => reads.readdir(path, options),
    filePaths: (path) => reads.filePaths(path),
    indexedFiles: (path) => reads.indexedFiles(path),
    contentKinds: (paths) => reads.contentKinds(paths),
    searchLines: (search) => reads.searchLines(search),

    writeFile: (path, text) => changes.writeFile(path, text),
    // Text and bytes take the same route through `changes.writeFile`, so the same checks apply to
    // both.
    writeBinaryFile: (path, bytes) => changes.writeFile(path, bytes),
    appendFile: (path, text) => changes.appendFile(path, text),
    deleteFile: (path) => changes.deleteFile(path),
    writeFileChecked: (write) => changes.writeFileChecked(write),
    deleteFileChecked: (deletion) => changes.deleteFileChecked(deletion),
    editFile: (edit) => editFile(edit, applyEdit, reads, changes),
  };
}
