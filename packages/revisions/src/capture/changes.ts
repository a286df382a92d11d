import { joinRootedPath, mapInLanes, sameBytes } from '@zorlen/core';
import type { FileSystemProvider, OwnEntry } from '@zorlen/types';
import { isFile, isLink, type TreeFolder, type TreeItem } from '../contract/tree.ts';
import { isUnchanged, type Capture } from './capture.ts';
import {
  createListing,
  groupsOf,
  listingLanes,
  type FolderDigests,
  type ListingOptions,
} from './listing.ts';

/** Of more changes than these, another capture of the whole folder tells sooner. */
const mostChanges = 500;

export interface ChangesSince {
  /** What has to be captured again. */
  readonly paths: readonly string[];
  /** The folders of the capture, with digests for some that lacked them. */
  readonly folders: FolderDigests;
}

/**
 * Looks through a whole folder for what has changed since its capture. Threads digest what the disk tells of the files, so that
 * only folders with another digest are compared file by file. Returns nothing where only another capture can tell.
 */
export async function changesSince(
  files: FileSystemProvider,
  { tree, folders }: Pick<Capture, 'tree' | 'folders'>,
  options: ListingOptions,
): Promise<ChangesSince | undefined> {
  const changed = await foldersWithChanges(files, folders);
  if (changed.length > mostChanges) return undefined;
  const listing = createListing(files, options);
  const paths: string[] = [];
  const compared = new Map(folders);
  const compare = (folder: string, children: readonly OwnEntry[]) => {
    const before = tree.folder(folder);
    const names = new Set(children.map(({ name }) => name));
    const found = children.filter((child) =>
      child.type === 'dir'
        ? !folders.has(joinRootedPath(folder, child.name))
        : !isAsCaptured(before?.files.get(child.name) ?? before?.others.get(child.name), child),
    );
    const gone = before ? namesIn(before).filter((name) => !names.has(name)) : [];
    const changes = [...found.map(({ name }) => name), ...gone];
    for (const name of changes) paths.push(joinRootedPath(folder, name));
    if (changes.length === 0) compared.set(folder, listing.folders.get(folder));
  };
  try {
    await listing.visit(changed, compare, { forDigests: folders.size > 1 });
  } catch {
    return undefined; // a folder may have become something else, such as a link that leads nowhere
  }
  const hasOddities =
    listing.unreadable.size > 0 || listing.unnameable.values().some((names) => names.length > 0);
  return hasOddities || paths.length > mostChanges ? undefined : { paths, folders: compared };
}

async function foldersWithChanges(
  files: FileSystemProvider,
  folders: FolderDigests,
): Promise<string[]> {
  const digested = [...folders].flatMap(([path, digest]) => (digest === undefined ? [] : path));
  const digests = new Map<string, string>();
  await mapInLanes(groupsOf(digested), listingLanes, async (group) => {
    for (const [path, digest] of (await files.digestFolders?.(group)) ?? []) {
      digests.set(path, digest);
    }
  });
  return [...folders.keys()].filter(
    (path) => folders.get(path) === undefined || folders.get(path) !== digests.get(path),
  );
}

/** The files, links and folders. Nothing on the disk tells of what else a revision can have. */
function namesIn({ files, folders, others }: TreeFolder): string[] {
  const links = [...others].flatMap(([name, other]) => (isLink(other) ? name : []));
  return [...files.keys(), ...folders.keys(), ...links];
}

function isAsCaptured(known: TreeItem | undefined, entry: OwnEntry): boolean {
  if (entry.linkTarget) return isLink(known) && sameBytes(known.content, entry.linkTarget);
  return isFile(known) && isUnchanged(known, entry);
}
