/*
 * Lets a plugin's own seal hook work on the unpacked closure, then makes rows for the files it has
 * added. A refusal from the hook ends the step before the tree is listed. Otherwise known paths
 * are dropped from the listing and the rest are hashed in lanes. A path that is already in `files`
 * isn't hashed again here.
 */
import { chmodSync, lstatSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import type {
  InstalledFile,
  PreparationPlugin,
  PreparationRefusal,
  SealInput,
} from '../contract.ts';
import { createBreaks } from '../store/breaks.ts';
import { launchIndexPath, receiptPath } from '../store/layout.ts';
import { byPath, hashConcurrency, hashFile, listTree } from '../store/tree.ts';

type Sealing = Omit<SealInput, 'package'> & { readonly plugin: PreparationPlugin };

/** Has the package try what was unpacked for it, and answers the rows of the files that it has added. */
export async function runSealStep({
  plugin,
  ...input
}: Sealing): Promise<
  { readonly rows: InstalledFile[] } | { readonly refusal: PreparationRefusal }
> {
  if (!plugin.seal) return { rows: [] };
  const refusal = await plugin.seal({ package: plugin.package, ...input });
  // The hook may return normally after an abort; this makes it a throw instead of a refusal or
  // rows.
  input.signal.throwIfAborted();
  return refusal ? { refusal } : { rows: await receiptAddedFiles(input) };
}

async function receiptAddedFiles({
  root,
  files,
  signal,
}: Pick<SealInput, 'root' | 'files' | 'signal'>): Promise<InstalledFile[]> {
  // The host's two files are left out as well, so they never count as additions of the plugin.
  const known = new Set([receiptPath, launchIndexPath, ...files.map(({ path }) => path)]);
  const added = (await listTree(root)).filter((path) => !known.has(path));
  const giveWay = createBreaks(signal);
  const rows = await mapInLanes(added, hashConcurrency, async (path): Promise<InstalledFile> => {
    await giveWay();
    const place = join(root, ...path.split('/'));
    // Links are handled first because chmod follows them and would change the target's mode.
    if (lstatSync(place).isSymbolicLink()) {
      return { path, ...(await hashFile(place, signal)), symlinkTarget: readlinkSync(place) };
    }
    const found = await hashFile(place, signal);
    // One execute bit is enough: 0o700 becomes 0o755, 0o600 becomes 0o644. The disk is changed
    // too, so that row and file agree.
    const mode = (found.mode & 0o111) === 0 ? 0o644 : 0o755;
    if (mode !== found.mode) chmodSync(place, mode);
    return { path, ...found, mode };
  });
  return rows.toSorted(byPath);
}
