/*
 * Works out where a pinned file may be had, as an ordered list that the caller goes through. The
 * store comes first, then a seed folder, then either the file's package or a mirror followed by
 * the original URLs. Seeds and mirrors are listed only if their index has a key for the file's
 * integrity. `pathOf` then tells what can be read from disk from what needs the network, and
 * `locallyAvailable` uses the same list with the network left out.
 */
import { access, readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readBoundedStream } from '@zorlen/verified-download';
import { PreparationError, type DependencyFile } from '../contract.ts';
import { blobKey } from '../store/blobs.ts';
import type { AcquisitionContext } from './context.ts';
import { indexedKey, seedIndexName } from './seed-index.ts';

/** A place that a file may be got from. */
export type AcquisitionCandidate =
  | { readonly kind: 'store'; readonly key: string }
  | { readonly kind: 'seed'; readonly path: string; readonly key: string }
  | {
      readonly kind: 'mirror';
      readonly url: string;
      readonly key: string;
      /**
       * False for a mirror whose address starts with "file:". It is read from disk and stays
       * usable offline.
       */
      readonly network: boolean;
    }
  | { readonly kind: 'package'; readonly path: string }
  | { readonly kind: 'origin'; readonly url: string };

const INDEX_BYTES = 16 * 1024 * 1024; // a row for each file of each kernel fits many times
/**
 * Holds for the whole request, including the reading of its body.
 */
const INDEX_MILLISECONDS = 30_000;

/** The places to try, in their order: the nearest first. */
export async function candidatesOf(
  file: DependencyFile,
  context: AcquisitionContext,
): Promise<AcquisitionCandidate[]> {
  const { layout, seed, mirror, offline } = context;
  const { integrity, origin } = file;
  const candidates: AcquisitionCandidate[] = [];

  const stored = await blobKey(layout, integrity);
  if (stored !== undefined) candidates.push({ kind: 'store', key: stored });

  if (seed !== undefined) {
    // Handed over as a function, so the index is read only when `indexedKey` calls for it.
    const load = () => readText(join(seed, seedIndexName));
    const key = await indexedKey(context, { location: `seed:${seed}`, load }, integrity);
    if (key !== undefined) {
      candidates.push({ kind: 'seed', path: join(seed, 'blobs', 'sha256', key), key });
    }
  }

  // A packaged file ends the list here: neither a mirror nor a URL is tried for it.
  if (origin.kind !== 'url') {
    return [...candidates, { kind: 'package', path: packagedPath(file, context) }];
  }
  const mirrored = mirror && (await mirrorCandidate(integrity, context));
  if (mirrored) candidates.push(mirrored);
  // URLs keep the order of the file's origin. A mirror without fallback shuts them out even if its
  // index lacks the file, and the list may then be empty.
  if (!offline && !mirror?.noFallback) {
    candidates.push(...origin.urls.map((url) => ({ kind: 'origin', url }) as const));
  }
  return candidates;
}

/** Whether a file could be had without a network. Its bytes aren't checked. */
export async function locallyAvailable(
  file: DependencyFile,
  context: AcquisitionContext,
): Promise<boolean> {
  // Offline, no candidate needs the network, so `pathOf` has a path for each. A packaged file on a
  // host without a package folder still throws, and doesn't count as unavailable.
  for (const candidate of await candidatesOf(file, { ...context, offline: true })) {
    const isReadable = await access(pathOf(candidate, context)!).then(
      () => true,
      () => false,
    );
    if (isReadable) return true;
  }
  return false;
}

/** The file of a candidate that lies on this computer. */
export function pathOf(
  candidate: AcquisitionCandidate,
  { layout }: Pick<AcquisitionContext, 'layout'>,
): string | undefined {
  switch (candidate.kind) {
    case 'store':
      return join(layout.blobs, candidate.key);
    case 'mirror':
      return candidate.network ? undefined : fileURLToPath(candidate.url);
    case 'origin':
      return undefined;
    default:
      return candidate.path;
  }
}

/** The mirror's address, with the slash that makes it a folder. */
export function mirrorBase({ mirror }: Pick<AcquisitionContext, 'mirror'>): string {
  // Index and blob names are simply appended, so the slash must be there exactly once: "files/m"
  // and "files/m/" both give "files/m/". Without a mirror the result is empty.
  return mirror?.baseUrl.replace(/\/?$/, '/') ?? '';
}

async function mirrorCandidate(
  integrity: string,
  context: AcquisitionContext,
): Promise<AcquisitionCandidate | undefined> {
  const base = mirrorBase(context);
  const network = !base.startsWith('file:');
  if (network && context.offline) return undefined;
  const index = `${base}${seedIndexName}`;
  const load = () => (network ? fetchText(index, context) : readText(fileURLToPath(index)));
  const key = await indexedKey(context, { location: `mirror:${base}`, load }, integrity);
  // Without a row in the index the mirror is skipped, and the search goes on with what comes after
  // it.
  return key === undefined
    ? undefined
    : { kind: 'mirror', url: `${base}blobs/sha256/${key}`, key, network };
}

function packagedPath(
  { name, origin }: DependencyFile,
  { directory }: Pick<AcquisitionContext, 'directory'>,
): string {
  if (directory === undefined) {
    const message = `${name} is read from its package, and this host has no folder for that package.`;
    throw new PreparationError('MANIFEST_INVALID', message);
  }
  // An asset is found by the module resolution of Node.js, starting from the folder's manifest, so
  // it may lie in a dependency. Other packaged files are at a fixed path within the folder.
  return origin.kind === 'packageAsset'
    ? createRequire(join(directory, 'package.json')).resolve(origin.specifier)
    : join(directory, (origin as { readonly path: string }).path);
}

function readText(path: string): Promise<string | undefined> {
  // Any failure to read, not just a missing file, counts as having no index.
  return readFile(path, 'utf8').catch(() => undefined);
}

async function fetchText(
  url: string,
  { fetch, signal }: Pick<AcquisitionContext, 'fetch' | 'signal'>,
): Promise<string | undefined> {
  try {
    // Ends with whichever comes first, the caller's abort or the 30 seconds.
    const patience = AbortSignal.any([signal, AbortSignal.timeout(INDEX_MILLISECONDS)]);
    const response = await fetch(url, { signal: patience, credentials: 'omit' });
    if (!response.ok || !response.body) return undefined;
    return new TextDecoder().decode(await readBoundedStream(response.body, INDEX_BYTES));
  } catch {
    // The caller's abort has to go up. A timeout leaves `signal` untouched, so it ends like a
    // network error: without an index, and the next place is tried.
    signal.throwIfAborted();
    return undefined;
  }
}
