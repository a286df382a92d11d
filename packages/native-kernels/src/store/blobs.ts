import { access, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { renameOver, writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { integrityToHex } from '@zorlen/verified-download/integrity';
import type { StoreLayout } from './layout.ts';

/** Where a file was got. Files that a package ships are of the kind "origin". */
export interface SourceRecord {
  readonly kind: 'store' | 'seed' | 'mirror' | 'origin';
  readonly location: string;
}

interface PublishedBlob {
  readonly bytes: Uint8Array;
  /** The SHA-256 of the bytes. */
  readonly key: string;
  /** The pin that the bytes were checked against. */
  readonly integrity: string;
  /** The folder of the attempt. */
  readonly staging: string;
}

/** Keeps verified bytes for all who need them later. Answers their path. */
export async function publishBlob(
  layout: StoreLayout,
  { bytes, key, integrity, staging }: PublishedBlob,
): Promise<string> {
  await mkdir(layout.blobs, { recursive: true });
  const target = join(layout.blobs, key);
  const temporary = join(staging, `blob-${key}-${randomUuid()}`);
  try {
    await writeFile(temporary, bytes, { mode: 0o644, flag: 'wx' });
    await renameOver(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    if (!(await exists(target))) throw error; // otherwise somebody else has published the same
  }
  const alias = aliasPath(layout, integrity);
  if (alias !== undefined) {
    await mkdir(layout.aliases, { recursive: true });
    await writeFileAtomic(alias, `${key}\n`);
  }
  return target;
}

export async function recordSource(
  layout: StoreLayout,
  key: string,
  source: SourceRecord,
): Promise<void> {
  await mkdir(layout.sources, { recursive: true });
  await writeFileAtomic(join(layout.sources, `${key}.json`), JSON.stringify(source));
}

/** The name of the blob for a pin, if the store has it. */
export async function blobKey(layout: StoreLayout, integrity: string): Promise<string | undefined> {
  const alias = aliasPath(layout, integrity);
  const key =
    alias === undefined
      ? integrityToHex(integrity).hex
      : await readFile(alias, 'utf8').then(
          (text) => text.trim(),
          () => undefined,
        );
  if (key === undefined || !/^[\da-f]{64}$/.test(key)) return undefined;
  return (await exists(join(layout.blobs, key))) ? key : undefined;
}

/** Pins of SHA-256 need none: they name the blob themselves. */
function aliasPath(layout: StoreLayout, integrity: string): string | undefined {
  const { algorithm, hex } = integrityToHex(integrity);
  return algorithm === 'sha256' ? undefined : join(layout.aliases, `${algorithm}-${hex}`);
}

function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
