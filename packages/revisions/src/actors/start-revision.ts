/*
 * Saves the first revision of a project in two stages, joined by a small record in its folder.
 * noteStart leaves the record, and mintStart later finds it, writes the generated Git files,
 * captures the folder, records it and moves the branch. The record is deleted last, so a failure
 * on the way leaves it for the next call. Without a record, mintStart does nothing.
 */
import { codeOf } from '@zorlen/core';
import type { FileSystemProvider } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { liveCheckoutId } from '../git/checkouts.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import {
  firstIgnoreContent,
  generatedGitattributesContent,
} from '../large-objects/generated-blocks.ts';
import {
  formatStartRecord,
  parseStartRecord,
  startRecordPath,
  type StartOrigin,
} from '../records/start.ts';
import type { Captures } from '../saving/captures.ts';
import type { Recording } from '../saving/recording.ts';
import type { RevisionIdentity } from './provenance.ts';

const summaries: Readonly<Record<StartOrigin, string>> = {
  create: 'Start',
  import: 'Start with the files that were there',
};

type Files = Pick<FileSystemProvider, 'readFile' | 'readdir' | 'writeFile' | 'unlink'>;

/** Notes, in a folder without a repository, that its first revision is still to be saved. */
export async function noteStart(files: Files): Promise<void> {
  const names = await files.readdir('');
  // Dotfiles and the identity file don't count: a folder with just .gitignore is a 'create', one
  // with a.kcl an 'import'.
  const hasFiles = names.some((name) => !name.startsWith('.') && name !== 'qiv.identity.json');
  await files.writeFile(startRecordPath, formatStartRecord(hasFiles ? 'import' : 'create'));
}

export interface StartOptions {
  readonly port: Pick<
    RevisionPort,
    'listWorktrees' | 'listRemotes' | 'writeRevision' | 'updateRef'
  >;
  readonly captures: Captures;
  readonly recording: Recording;
  readonly identity: RevisionIdentity;
  readonly files: Files;
}

/** Saves the first revision of a project that was created or imported here. Others have theirs, or fetch it. */
export async function mintStart(options: StartOptions): Promise<void> {
  const { port, captures, recording, identity, files } = options;
  const record = await readIfAny(files, startRecordPath);
  if (!record) return;
  const origin = parseStartRecord(record);
  const place = (await port.listWorktrees()).find(({ id }) => id === liveCheckoutId);
  // The checkout must be on a branch that has no revision yet. Otherwise nothing is saved, but the
  // record is still deleted below.
  const isFirst = place?.branch !== undefined && place.baseRevisionId === undefined;
  if (origin && isFirst && (await port.listRemotes()).length === 0) {
    // Both files are written before the capture, so that the first revision has them.
    await writeGenerated(files, '.gitignore', firstIgnoreContent);
    await writeGenerated(files, attributesFileName, generatedGitattributesContent);
    const captured = await captures.capture(place);
    const { tree, attributesOnDisk } = await recording.recordable(captured, undefined);
    if (attributesOnDisk) {
      // Without its lines, Git would take each large file for changed, and record it whole.
      const lines = Buffer.from(tree.get(attributesFileName)!).toString();
      const before = Buffer.from(attributesOnDisk).toString();
      // Writes the lines only if the file is still as recordable found it, so an edit made
      // meanwhile stays.
      await writeGenerated(files, attributesFileName, (now) => (now === before ? lines : now));
    }
    const { commitId } = await port.writeRevision({
      tree,
      parents: [],
      provenance: {
        source: origin === 'create' ? 'user' : 'import',
        actor: await identity.resolve({ trigger: origin }),
        capture: origin,
        via: identity.via,
        createdAt: Date.now(),
      },
      summary: { generated: summaries[origin] },
    });
    const { status } = await port.updateRef({ name: place.branch!, head: commitId });
    // Throwing here skips the unlink, so the start can be tried again.
    if (status !== 'updated') {
      throw new RevisionPortError(
        'CHECKOUT_CONFLICT',
        `${place.branch} moved while the Start version was recorded.`,
      );
    }
    captures.headSaved(place.id, commitId);
  }
  await files.unlink(startRecordPath);
}

async function writeGenerated(
  files: Files,
  path: string,
  contentOf: (existing: string | undefined) => string | undefined,
): Promise<void> {
  const bytes = await readIfAny(files, path);
  const existing = bytes && Buffer.from(bytes).toString();
  const content = contentOf(existing);
  // Undefined leaves the file alone, and equal content isn't written again.
  if (content !== undefined && content !== existing) await files.writeFile(path, content);
}

async function readIfAny(files: Files, path: string): Promise<Uint8Array | undefined> {
  return files.readFile(path).catch((error: unknown) => {
    // Only a missing file counts as none. Any other failure goes on to the caller, or an
    // unreadable file would pass for an absent one and could be written over.
    if (codeOf(error) !== 'ENOENT') throw error;
    return undefined;
  });
}
