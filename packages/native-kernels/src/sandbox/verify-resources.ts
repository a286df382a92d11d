/*
 * Compares the executable and the resources of a launch with the SHA-256 digests that it states,
 * once their paths are found to lie within the runtime root. A map holds one promise for each set
 * of paths and digests, so launches at the same time share a check and later ones reuse its
 * success.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { CodedError } from '@zorlen/core';
import { liesWithin } from '@zorlen/filesystem/location';
import type { NativeLaunch } from '../contract.ts';

/** The code of errors that a repair of the kernel's programs mends. */
export const runtimeDamaged = 'NATIVE_RUNTIME_DAMAGED';

const verified = new Map<string, Promise<void>>();

/** Checks the files that a launch runs, once for as long as this process lives. */
export async function verifyResources(launch: NativeLaunch): Promise<void> {
  const key = [
    launch.runtimePath,
    launch.executablePath,
    launch.executableSha256,
    ...launch.resources.flatMap(({ path, sha256 }) => [path, sha256]),
  ].join('\0');
  const verification = verified.get(key) ?? verifyResourceDigests(launch);
  // Stored before it is awaited, so that a second call meanwhile finds it.
  verified.set(key, verification);
  try {
    await verification;
  } catch (error) {
    // A failure is forgotten, so that a repaired file can pass. Another caller may have begun a
    // new check by now, which has to stay.
    if (verified.get(key) === verification) verified.delete(key);
    throw error;
  }
}

async function verifyResourceDigests(launch: NativeLaunch): Promise<void> {
  const files = [
    { path: launch.executablePath, sha256: launch.executableSha256, label: launch.executableName },
    ...launch.resources,
  ];
  for (const { path, label } of files) {
    if (!liesWithin(resolve(path), launch.runtimePath)) {
      throw new Error(`${label} is outside the native runtime root.`);
    }
  }
  const digests = await Promise.all(files.map(({ path }) => digestOfFile(path)));
  // The computed digests are in lower case.
  const damaged = files.find(({ sha256 }, index) => digests[index] !== sha256.toLowerCase());
  if (damaged) {
    const message = `${damaged.label} failed its SHA-256 integrity check.`;
    throw new CodedError(runtimeDamaged, message);
  }
}

async function digestOfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
