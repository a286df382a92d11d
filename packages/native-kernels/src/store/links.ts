import { hash } from 'node:crypto';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError, isPlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import { readJson, renderJson } from './json-file.ts';
import type { StoreLayout } from './layout.ts';
import { withStoreLock } from './store-lock.ts';

/** The closures that an installation uses, by package and dependency (`linkEntryOf`). */
export type LinkedClosures = Readonly<Record<string, string>>;

interface HostLink {
  readonly schemaVersion: 1;
  readonly hostPath: string;
  readonly closures: LinkedClosures;
}

export function linkEntryOf(owner: string, dependency: string): string {
  return `${owner}#${dependency}`;
}

export async function readLink(layout: StoreLayout, hostPath: string): Promise<LinkedClosures> {
  return (await readLinkFile(linkPathOf(layout, hostPath)))?.closures ?? {};
}

/** Keeps closures from being collected, and makes them those of this installation. */
export async function writeLink(
  layout: StoreLayout,
  hostPath: string,
  closures: LinkedClosures,
): Promise<void> {
  const isWritten = (linked: LinkedClosures) =>
    Object.entries(closures).every(([entry, key]) => linked[entry] === key);
  if (isWritten(await readLink(layout, hostPath))) return;
  await mkdir(layout.links, { recursive: true });
  await withStoreLock(layout, async () => {
    // The links are read again: another preparation of this installation may have added its own.
    const linked = await readLink(layout, hostPath);
    if (isWritten(linked)) return;
    const link: HostLink = { schemaVersion: 1, hostPath, closures: { ...linked, ...closures } };
    await writeFileAtomic(linkPathOf(layout, hostPath), renderJson(link));
  });
}

export interface LiveClosures {
  readonly live: ReadonlySet<string>;
  /** The names of links whose installation is gone, or that are broken. */
  readonly deadLinks: readonly string[];
}

/** Fails when a link can't be read: its closures may be in use. */
export async function liveClosures(
  layout: StoreLayout,
  signal?: AbortSignal,
): Promise<LiveClosures> {
  const names = await readdir(layout.links).catch((error: unknown) => {
    if (isNotFoundError(error)) return [];
    throw error;
  });
  const live = new Set<string>();
  const deadLinks: string[] = [];
  for (const name of names.filter((one) => one.endsWith('.json'))) {
    signal?.throwIfAborted();
    const link = await readLinkFile(join(layout.links, name));
    if (link && (await isThere(link.hostPath))) {
      for (const key of Object.values(link.closures)) live.add(key);
    } else deadLinks.push(name);
  }
  return { live, deadLinks };
}

async function readLinkFile(path: string): Promise<HostLink | undefined> {
  const link = await readJson(path);
  const isLink =
    isPlainRecord(link) &&
    typeof link['hostPath'] === 'string' &&
    isPlainRecord(link['closures']) &&
    Object.values(link['closures']).every((key) => typeof key === 'string');
  return isLink ? (link as unknown as HostLink) : undefined;
}

function linkPathOf(layout: StoreLayout, hostPath: string): string {
  return join(layout.links, `${hash('sha256', hostPath)}.json`);
}

function isThere(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    (error: unknown) => {
      if (isNotFoundError(error)) return false;
      throw error;
    },
  );
}
