import { constants, lstatSync, readdirSync } from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { createSynced, syncName } from '@zorlen/filesystem/atomic-write';
import type { PreparedInstallation } from '../controller.ts';
import { releaseDigest } from '../release-digest.ts';
import { readHealth, retainImage } from './health.ts';
import { copyCandidate, ownedRegularFile } from './image-file.ts';
import { acquireAppImageLease } from './lease.ts';
import { validateAppImageLocation } from './location.ts';

/** A downloaded release, and what its signed descriptor says of it. */
export interface AppImageCandidate {
  readonly path: string;
  readonly sha512: string;
  readonly size: number;
  readonly version: string;
}

export interface AppImageInstallation {
  readonly current: string;
  /** The digest of the running image. */
  readonly expectedCurrent: string;
  readonly candidate: AppImageCandidate;
  /** The running image need not have been written down as healthy. */
  readonly allowUnacknowledged: boolean;
}

/**
 * Puts a copy of the release beside the image, which takes its place at once when it is committed. Whenever the process
 * ends, the image is whole: the old one or the new one.
 */
export async function prepareAppImageInstallation(
  installation: AppImageInstallation,
): Promise<PreparedInstallation> {
  const current = validateAppImageLocation(installation.current);
  const releaseLease = await acquireAppImageLease(current);
  const staged = `${current}${STAGED}${randomUuid()}`;
  const release = async () => {
    try {
      await rm(staged, { force: true });
    } finally {
      await releaseLease();
    }
  };
  try {
    await removeAbandonedCopies(current);
    await checkRunningImage(current, installation);
    await stage(installation.candidate, staged, ownedRegularFile(current).mode);
  } catch (error) {
    await release();
    throw error;
  }
  const prepared = stateOf(current);
  return {
    async commit() {
      if (stateOf(current) !== prepared) {
        throw new Error('AppImage changed while the update was prepared');
      }
      await rename(staged, current);
      await syncName(current).catch(() => {}); // after a power cut it may be the old image, but a whole one
    },
    release,
  };
}

async function checkRunningImage(
  current: string,
  { expectedCurrent, allowUnacknowledged }: AppImageInstallation,
): Promise<void> {
  if ((await releaseDigest(current)) !== expectedCurrent) {
    throw new Error('AppImage changed since it was authenticated');
  }
  if (allowUnacknowledged) return;
  const health = await readHealth(current);
  if (health?.healthy.sha512 !== expectedCurrent) {
    throw new Error('AppImage health record does not name the running image');
  }
  await retainImage(current, expectedCurrent);
}

async function stage(
  { path, size, sha512 }: AppImageCandidate,
  staged: string,
  mode: number,
): Promise<void> {
  await using source = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW);
  await createSynced(staged, (mode & 0o777) | 0o100, (output) =>
    copyCandidate(source, output, size),
  );
  if ((await releaseDigest(staged)) !== sha512) throw new Error('Staged AppImage bytes disagree');
}

const STAGED = '.staged-';

/** A process that was killed left them. Nobody else writes here now. */
async function removeAbandonedCopies(current: string): Promise<void> {
  const folder = dirname(current);
  const prefix = `${basename(current)}${STAGED}`;
  for (const name of readdirSync(folder)) {
    if (name.startsWith(prefix)) await rm(join(folder, name), { force: true });
  }
}

function stateOf(path: string): string {
  const { dev, ino, size, mtimeNs } = lstatSync(path, { bigint: true });
  return [dev, ino, size, mtimeNs].join();
}
