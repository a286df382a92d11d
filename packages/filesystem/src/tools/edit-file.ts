/*
 * Lends a text edit the operations it needs and turns its outcome into a result or an error. The
 * planning is left to applyEdit, while editFile decides how its reads and its write reach the
 * provider, through the FileReads and FileChanges it is given. A digest in the edit selects the
 * stricter way of writing.
 */
import { assertRootedPath, CodedError } from '@zorlen/core';
import type { FileChanges } from './file-changes.ts';
import type { FileReads } from './file-reads.ts';
import type { ToolFileStat } from './tool-files.ts';

export interface TextEdit {
  readonly targetFile: string;
  readonly oldString: string;
  readonly newString: string;
  readonly replaceAll: boolean;
  /** The digest of the bytes that somebody reviewed: no others are edited. */
  readonly expectedDigest?: string;
}

export interface TextEditResult {
  readonly occurrences: number;
  /** The file had changed since it was read, and the edit was planned anew. */
  readonly staleRecovered?: boolean;
  readonly diffStats: {
    readonly linesAdded: number;
    readonly linesRemoved: number;
    readonly originalContent: string;
    readonly modifiedContent: string;
  };
  readonly digest?: string;
}

/** Plans an edit on the bytes of its file and writes the result, by nothing but the operations it is lent. */
export type ApplyTextEdit = (
  edit: TextEdit,
  files: EditableFiles,
) => Promise<
  | ({ readonly ok: true } & TextEditResult)
  | { readonly ok: false; readonly message: string; readonly errorCode: string }
>;

export interface EditableFiles {
  stat(path: string): Promise<ToolFileStat>;
  readFileBytes(path: string): Promise<Uint8Array>;
  writeFileIfUnchanged(
    path: string,
    expected: Uint8Array,
    replacement: Uint8Array,
  ): Promise<
    | { readonly status: 'committed'; readonly committedBytes: Uint8Array }
    | { readonly status: 'conflict'; readonly currentBytes: Uint8Array }
  >;
}

export async function editFile(
  edit: TextEdit,
  applyEdit: ApplyTextEdit,
  reads: FileReads,
  changes: FileChanges,
): Promise<TextEditResult> {
  const isReviewed = edit.expectedDigest !== undefined;
  const outcome = await applyEdit(
    { ...edit, targetFile: assertRootedPath(edit.targetFile) },
    {
      stat: (path) => reads.stat(path),
      readFileBytes: (path) => reads.readBinaryFile(path),
      async writeFileIfUnchanged(target, expected, replacement) {
        const path = assertRootedPath(target);
        // A plain replace may fall back to comparing first and writing after, where another writer
        // can slip in between; replaceReviewed rejects instead of doing so.
        const result = isReviewed
          ? await changes.replaceReviewed(path, expected, replacement)
          : await changes.replace(path, expected, replacement);
        // Both 'applied' and 'unchanged' count as committed, since the file holds the wanted bytes
        // either way.
        if (result.status !== 'conflict') {
          return { status: 'committed', committedBytes: result.content };
        }
        // Answering with the current bytes would let the edit be planned anew on bytes nobody
        // reviewed, so a reviewed edit ends here.
        if (isReviewed) {
          const message = 'Reviewed bytes changed before commit. Read and review the file again.';
          throw new CodedError('editConflict', message);
        }
        // A null actual means that no file was found, and then the path is read again rather than
        // passing null on.
        const currentBytes = result.conflicts[0]?.actual ?? (await reads.readBinaryFile(path));
        return { status: 'conflict', currentBytes };
      },
    },
  );
  if (!outcome.ok) throw new CodedError(outcome.errorCode, outcome.message);
  const { ok: _, ...result } = outcome;
  return result;
}
