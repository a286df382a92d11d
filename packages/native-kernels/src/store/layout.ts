import { join } from 'node:path';

/** The folders of a store. All are below one root, so that finished files and folders can be renamed into place. */
export interface StoreLayout {
  readonly root: string;
  /** Files as they were downloaded, named by their SHA-256. */
  readonly blobs: string;
  /** Where each of them came from. */
  readonly sources: string;
  /** Which blob belongs to a pin of another digest. */
  readonly aliases: string;
  /** The unpacked files of each dependency. */
  readonly closures: string;
  /** What each installation of Qiv uses. */
  readonly links: string;
  /** What isn't finished yet, and what is being removed. */
  readonly staging: string;
}

export function storeLayout(root: string): StoreLayout {
  return {
    root,
    blobs: join(root, 'blobs', 'sha256'),
    sources: join(root, 'blobs', 'source'),
    aliases: join(root, 'aliases'),
    closures: join(root, 'closures'),
    links: join(root, 'links'),
    staging: join(root, 'staging'),
  };
}

/** Both stand at the root of a closure, and the store writes them itself. */
export const receiptPath = 'receipt.json';
export const launchIndexPath = 'launch-index.json';

/** What stays behind after a crash is removed when it is this old, and nothing younger is. */
export const abandonedAge = 24 * 60 * 60 * 1000; // milliseconds
