/*
 * Remembers beside the image which release last worked and which one worked before it, and keeps a
 * copy of both. An acknowledgement takes the lease, compares the image with the digest that its
 * caller saw, links the copy, writes the record and only then deletes copies that the record
 * doesn't name. In that order the newest image is recorded only once its copy has been checked.
 */
import { constants, existsSync, readdirSync } from 'node:fs';
import { link, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codeOf } from '@zorlen/core';
import { syncName, writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { z } from 'zod';
import { versionPattern } from '../identity/release.ts';
import { releaseDigest } from '../release-digest.ts';
import { ownedRegularFile } from './image-file.ts';
import { acquireAppImageLease } from './lease.ts';
import { validateAppImageLocation } from './location.ts';

const MAX_RECORD_BYTES = 4096;

/**
 * A SHA-512 digest has 64 bytes, which make 88 characters of base64 with the padding.
 */
const healthyImageSchema = z.strictObject({
  sha512: z.base64().length(88),
  version: z.string().regex(versionPattern),
});
const recordSchema = z.object({
  schemaVersion: z.literal(1),
  healthy: healthyImageSchema,
  previousHealthy: healthyImageSchema.optional(),
});

/** The images that have worked here: the last one, and the one before it. */
export type AppImageHealthRecord = z.infer<typeof recordSchema>;

export async function readHealth(current: string): Promise<AppImageHealthRecord | undefined> {
  const path = healthPath(current);
  if (!existsSync(path)) return undefined;
  ownedRegularFile(path);
  // A link that took this place after the check above makes the open fail.
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW);
  if ((await file.stat()).size > MAX_RECORD_BYTES) {
    throw new Error('AppImage health record is oversized');
  }
  try {
    return recordSchema.parse(JSON.parse(await file.readFile('utf8')));
  } catch (cause) {
    throw new Error('AppImage health record is invalid', { cause });
  }
}

export interface HealthyStart {
  readonly current: string;
  /** The digest that the image had when it was last looked at. */
  readonly expectedCurrent: string;
  readonly version: string;
}

/** Writes down that the image works, and keeps a copy of it for the time when a later one doesn't. */
export async function acknowledgeHealthyAppImage(start: HealthyStart): Promise<void> {
  const { expectedCurrent, version } = start;
  const current = validateAppImageLocation(start.current);
  const healthy = { sha512: expectedCurrent, version };
  // The record is read back through the same schema, so an identity that it would refuse is
  // stopped before anything is written.
  if (!healthyImageSchema.safeParse(healthy).success) {
    throw new Error('Invalid AppImage startup identity');
  }
  const release = await acquireAppImageLease(current);
  try {
    if ((await releaseDigest(current)) !== expectedCurrent) {
      throw new Error('AppImage changed before healthy startup acknowledgement');
    }
    const previous = await readHealth(current);
    await retainImage(current, expectedCurrent);
    // An image may be acknowledged more than once. If A worked, then B, then B again, the entry
    // before B stays A; without the comparison B would stand in both places.
    const previousHealthy =
      previous?.healthy.sha512 === expectedCurrent ? previous.previousHealthy : previous?.healthy;
    const record: AppImageHealthRecord = {
      schemaVersion: 1,
      healthy,
      ...(previousHealthy && { previousHealthy }),
    };
    await writeFileAtomic(healthPath(current), `${JSON.stringify(record)}\n`, 0o600);
    await removeOtherCopies(current, record);
  } finally {
    await release();
  }
}

/** Keeps the image under a second name, which outlives the replacement of the first. */
export async function retainImage(current: string, expected: string): Promise<void> {
  const retained = recoveryPath(current, expected);
  // The link copies no bytes, and it fails with EEXIST when a copy was kept before. What stands
  // under that name may differ, so its digest is compared below.
  await link(current, retained).catch((error: unknown) => {
    if (codeOf(error) !== 'EEXIST') throw error;
  });
  ownedRegularFile(retained);
  if ((await releaseDigest(retained)) !== expected) {
    throw new Error('Retained AppImage recovery bytes disagree');
  }
  await syncName(retained);
}

/** Each has the size of a whole release. */
async function removeOtherCopies(current: string, record: AppImageHealthRecord): Promise<void> {
  const { healthy, previousHealthy = healthy } = record;
  const kept = [healthy, previousHealthy].map(({ sha512 }) => recoveryPath(current, sha512));
  // The image's own name is part of the prefix, so copies of a differently named image in the
  // folder stay.
  const prefix = `${basename(current)}${RECOVERY}`;
  for (const name of readdirSync(dirname(current))) {
    const path = join(dirname(current), name);
    if (name.startsWith(prefix) && !kept.includes(path)) await rm(path, { force: true });
  }
}

export function healthPath(current: string): string {
  return `${current}.health.json`;
}

const RECOVERY = '.recovery-';

/**
 * Base64 may contain a slash, which no file name can. The first 16 bytes give 32 hex digits;
 * digests that agree in them would share a name, and retainImage then refuses the second.
 */
export function recoveryPath(current: string, digest: string): string {
  return `${current}${RECOVERY}${Buffer.from(digest, 'base64').toString('hex', 0, 16)}`;
}
