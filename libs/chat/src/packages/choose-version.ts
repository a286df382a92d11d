/*
 * Decides which version of a package a dependency gets, and builds the lock entry to record for
 * it. Entries of an earlier lock become candidates first, grouped by package name. A candidate
 * that the spec accepts is taken without asking the registry; otherwise the package's metadata is
 * read and a version picked from it. Unreadable metadata and unmatched ranges come back as issues,
 * while an abort is thrown.
 */
import { getOwn, isPlainRecord, messageOf } from '@zorlen/core';
import { rcompare, valid } from 'semver';
import type { InstallIssue } from '../contract/index.ts';
import { accepts, type DependencySpec } from './dependency-spec.ts';
import type { DependencyEdge } from './edges.ts';
import { versionEntry, type LockEntry } from './lock-entry.ts';
import { isInstallPath, isPackageName, packageNameAt } from './package-names.ts';
import { pickVersion } from './packument.ts';
import type { PackageRegistry } from './registry.ts';

export interface Choice {
  readonly version: string;
  readonly entry: LockEntry;
}

/** What earlier installations pinned, by package name and the highest version first. */
export type LockedVersions = ReadonlyMap<string, readonly Choice[]>;

export interface VersionChoiceOptions {
  readonly registry: PackageRegistry;
  readonly locked: LockedVersions;
  /** The names whose locked versions are not kept. */
  readonly upgrade: ReadonlySet<string>;
  readonly signal: AbortSignal;
}

/** The versions that can be taken over from a lock: with all that a new one would record. */
export function lockedVersionsOf(
  packages: Readonly<Record<string, LockEntry>>,
  { isRegistryAddress }: Pick<PackageRegistry, 'isRegistryAddress'>,
): LockedVersions {
  const locked = new Map<string, Choice[]>();
  for (const [path, recorded] of Object.entries(packages)) {
    if (!isInstallPath(path) || !isPlainRecord(recorded)) continue;
    // A name in the entry goes before the one in its path. An entry without a version gets '', for
    // which valid returns null, so the next line drops it.
    const { name = packageNameAt(path), version = '', resolved, integrity }: LockEntry = recorded;
    if (!isPackageName(name) || valid(version, { loose: true }) === null) continue;
    // Brings the flat fields of the lock into the shape of registry metadata, so that versionEntry
    // can build entries from either source.
    const published = { ...recorded, name, dist: { tarball: resolved, integrity } };
    const entry = versionEntry(published, { name, version, isRegistryAddress });
    if (entry) locked.getOrInsertComputed(name, () => []).push({ version, entry });
  }
  // reusable takes the first match, so this order makes it the highest one: with 1.2.0 and 2.0.0
  // locked, '*' gets 2.0.0.
  for (const versions of locked.values()) {
    versions.sort((first, second) => rcompare(first.version, second.version, { loose: true }));
  }
  return locked;
}

/** The locked version to keep for a dependency. */
export function reusable(
  edge: Pick<DependencyEdge, 'name'>,
  spec: DependencySpec,
  { locked, upgrade }: Pick<VersionChoiceOptions, 'locked' | 'upgrade'>,
): Choice | undefined {
  // For an alias the two names differ: one is declared in the manifest, the other is the package's
  // own. Asking to upgrade either releases the version.
  if (upgrade.has(edge.name) || upgrade.has(spec.name)) return undefined;
  return locked.get(spec.name)?.find(({ version }) => accepts(spec, version));
}

/** Chooses the version for a dependency. "skip" leaves out a package that the others can do without. */
export async function choose(
  edge: DependencyEdge,
  spec: DependencySpec,
  path: string,
  options: VersionChoiceOptions,
): Promise<Choice | 'skip' | { readonly issue: InstallIssue }> {
  const kept = reusable(edge, spec, options);
  if (kept) return kept;

  const { registry, signal } = options;
  const { name } = spec;
  const unavailable = (message: string) => ({
    issue: { code: 'registry-unavailable', name, path, message } as const,
  });
  const read = await registry.packument(name, signal);
  if ('error' in read) {
    // An abort can show up as a failed read as well. It has to end the installation here, not
    // become an issue that advises a retry.
    signal.throwIfAborted();
    // Adds a full stop only where the reason ends without punctuation: "timed out" becomes "timed
    // out.", and "Gone!" stays.
    const reason = messageOf(read.error).replace(/[^.!?]$/, '$&.');
    return unavailable(
      `Could not read registry metadata for '${name}'. ${reason} Retry Install when online.`,
    );
  }
  const { packument } = read;
  const version = packument && pickVersion(packument, spec);
  if (!packument || version === undefined) {
    // This covers a missing package or version. Metadata that couldn't be read has returned an
    // issue above, even for an optional dependency.
    if (edge.kind === 'optional') return 'skip';
    const message = `No published version of '${name}' matches '${edge.raw}'. Change the range in package.json.`;
    return { issue: { code: 'no-matching-version', name, path, message } };
  }
  const document = getOwn(packument.versions, version);
  const entry = versionEntry(document, { ...registry, name, version });
  if (entry) return { version, entry };
  return unavailable(
    `Registry metadata for '${name}@${version}' lacks a registry tarball or integrity. Retry Install.`,
  );
}
