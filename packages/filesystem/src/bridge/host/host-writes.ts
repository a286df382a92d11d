// Writes that a provider may not offer by itself, made of those that it does.

import {
  codeOf,
  concatBytes,
  fileNameOf,
  joinRootedPath,
  messageOf,
  parentPathOf,
} from '@zorlen/core';
import { projectManifestPath } from '@zorlen/project';
import type { ChangesetEntry, FileSystemProvider } from '@zorlen/types';
import { temporarySiblingOf } from '../../disk/writes/siblings.ts';
import { FileSystemError, ifAny, refusal, withCheckedWriteApplicationState } from '../../errors.ts';
import type {
  FileMap,
  FileSystemBridgeCalls,
  FileSystemBridgeHandlers,
  PendingProjectDirectory,
} from '../calls.ts';
import type { ReadFile } from './host-reads.ts';

type Apply = NonNullable<FileSystemProvider['apply']>;
type Exists = FileSystemProvider['exists'];

export function hostWrites(
  apply: Apply,
  exists: Exists,
): Pick<FileSystemBridgeCalls, 'appendFile' | 'commitPendingProjectDirectory' | 'writeFiles'> {
  return {
    appendFile: (path, data) => applyAll(apply, [{ op: 'append', path, data }]),
    writeFiles: async (files) => applyAll(apply, writesOf(files)),
    commitPendingProjectDirectory: (directory) => commitProject(apply, exists, directory),
  };
}

export interface FencedAppend {
  readonly path: string;
  readonly data: Uint8Array | string;
  readonly expectedLength: number;
}

/** Appends only to a file that is still as long as its writer left it. */
export async function hostAppendFenced(
  handlers: Pick<FileSystemBridgeHandlers, 'writeFileChecked'>,
  read: ReadFile,
  { path, data, expectedLength }: FencedAppend,
): Promise<void> {
  const found = (await ifAny(read(path))) ?? null;
  const current = found ?? new Uint8Array();
  if (current.length === expectedLength) {
    const addition = typeof data === 'string' ? new TextEncoder().encode(data) : data;
    // Only a checked write looks at a file and changes it in one step, though it writes all of it anew.
    const { status } = await handlers.writeFileChecked!({
      path,
      data: concatBytes([current, addition]),
      preconditions: [{ path, expected: found }],
    });
    if (status !== 'conflict') return;
  }
  const reason = `nothing was appended, as the file is not ${expectedLength} bytes long any more`;
  throw withCheckedWriteApplicationState(refusal('ESTALE', reason, path), 'known-not-applied');
}

/**
 * The folder is filled under another name, so that it appears with all of its files or not at all. Folders that are
 * missing above it come along in the same step.
 */
async function commitProject(
  apply: Apply,
  exists: Exists,
  { providerBasePath, files, manifest }: PendingProjectDirectory,
): Promise<void> {
  const missing = await missingFolders(exists, providerBasePath);
  const [uppermost] = missing as [string];
  const staging = joinRootedPath(
    parentPathOf(uppermost),
    temporarySiblingOf(fileNameOf(uppermost)),
  );
  const stagedAt = (path: string) => staging + path.slice(uppermost.length);
  const contents = { ...files, [projectManifestPath]: { content: manifest } };
  try {
    await applyAll(apply, writesOf(contents, stagedAt(providerBasePath))).catch((error: Error) => {
      throw withCheckedWriteApplicationState(error, 'known-not-applied');
    });
    for (const folder of missing) {
      try {
        return await applyAll(apply, [{ op: 'move', from: stagedAt(folder), to: folder }]);
      } catch (error) {
        // Somebody else may have made a folder on the way meanwhile: then only what is in ours moves there.
        if (codeOf(error) !== 'EEXIST' || folder === providerBasePath) throw error;
      }
    }
  } finally {
    const removal = { entries: [{ op: 'delete', path: staging, recursive: true }] } as const;
    await apply(removal).catch(() => undefined); // must not hide the first failure
  }
}

/** The folder itself and those above it that don't exist, the uppermost first. */
async function missingFolders(exists: Exists, folder: string): Promise<string[]> {
  const above = parentPathOf(folder);
  if (above === '' || (await exists(above))) return [folder];
  return [...(await missingFolders(exists, above)), folder];
}

function writesOf(files: FileMap, folder = ''): ChangesetEntry[] {
  return Object.entries(files).map(([path, { content }]) => {
    if (content === undefined) throw refusal('EINVAL', 'no content was given for the file', path);
    return { op: 'write', path: joinRootedPath(folder, path), data: content };
  });
}

/** Fails with the first failure, which tells whether any of the changes may have been made. */
async function applyAll(apply: Apply, entries: readonly ChangesetEntry[]): Promise<void> {
  const { entries: receipts, state } = await apply({ entries });
  if (state === 'applied') return;
  const { error } = receipts.find(({ outcome }) => outcome !== 'applied')!;
  throw withCheckedWriteApplicationState(
    error instanceof Error ? error : new FileSystemError(codeOf(error) ?? 'EIO', messageOf(error)),
    state === 'known-not-applied' ? state : 'potentially-applied',
  );
}
