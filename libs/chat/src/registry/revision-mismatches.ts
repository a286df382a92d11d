/*
 * Compares the digests that a stored result carries with those of the files as they are now. The
 * result is untyped, so the readers check its shape and yield nothing for a part that doesn't fit.
 * The recorded pairs of path and digest are gathered first, then each distinct path is read once,
 * and the pairs that differ come back.
 */
import { codeOf, contentDigestOf, isPlainRecord } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';

export interface RevisionMismatch {
  /** What the file is now; the digest may be "missing" or "unavailable". */
  readonly expected: PathDigest;
  /** What the result was computed from. */
  readonly actual: PathDigest;
}

interface PathDigest {
  readonly path: string;
  readonly digest: string;
}

/** Tells which sources of a tool's result have changed since it was computed. For whoever shows an old result again. */
export async function revisionMismatches(
  result: unknown,
  files: Pick<ToolFileSystem, 'readBinaryFile'>,
): Promise<RevisionMismatch[]> {
  const recorded = recordedDigests(result);
  const paths = new Set(recorded.map(({ path }) => path));
  const current = new Map(
    await Promise.all(
      Array.from(paths, async (path) => [path, await currentDigest(files, path)] as const),
    ),
  );
  // Keyed by path, so a file gives at most one mismatch, the last that differs. A match removes
  // nothing: with digests 1 and 2 recorded and 2 current, the entry for 1 stays.
  const mismatches = new Map<string, RevisionMismatch>();
  for (const actual of recorded) {
    const { path } = actual;
    const digest = current.get(path)!;
    if (digest !== actual.digest) mismatches.set(path, { expected: { path, digest }, actual });
  }
  return Array.from(mismatches.values());
}

function recordedDigests(result: unknown): PathDigest[] {
  if (!isPlainRecord(result)) return [];
  const { sourceRevision, sourceRevisions, lineage } = result;
  return [
    ...digestsOf(sourceRevision),
    ...recordsIn(sourceRevisions).flatMap(digestsOf),
    ...recordsIn(lineage).flatMap(({ lineage: sources }) => {
      if (!isPlainRecord(sources)) return [];
      const { modules, loads } = sources;
      const loaded = recordsIn(loads).flatMap(({ evidence }) => digestsOfEvidence(evidence));
      return [...recordsIn(modules).flatMap(digestsOf), ...loaded];
    }),
  ];
}

function digestsOfEvidence(evidence: unknown): PathDigest[] {
  if (!isPlainRecord(evidence)) return [];
  const { sourceRevision, exportOptions, sourcePath } = evidence;
  const digests = digestsOf(sourceRevision);
  // Without export options the artifacts are the sources themselves.
  if (exportOptions !== undefined) return digests;
  const artifacts = recordsIn(evidence['artifacts']);
  // The hash of the first artifact also stands for the evidence's own sourcePath. Where that path
  // is no string, digestOf adds no pair.
  return [
    ...digests,
    ...artifacts.flatMap((artifact) => digestOf(artifact['sourcePath'], artifact['sha256'])),
    ...artifacts.slice(0, 1).flatMap(({ sha256 }) => digestOf(sourcePath, sha256)),
  ];
}

function digestsOf(revision: unknown): PathDigest[] {
  const files = isPlainRecord(revision) ? revision['files'] : undefined;
  if (!isPlainRecord(files)) return [];
  return Object.entries(files).flatMap(([path, digest]) =>
    typeof digest === 'string' ? [{ path, digest }] : [],
  );
}

function digestOf(path: unknown, sha256: unknown): PathDigest[] {
  // The hash is recorded bare and needs the prefix before it is compared with a current digest.
  const isKnown = typeof path === 'string' && typeof sha256 === 'string';
  return isKnown ? [{ path, digest: `sha256:${sha256}` }] : [];
}

function recordsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isPlainRecord) : [];
}

async function currentDigest(
  files: Pick<ToolFileSystem, 'readBinaryFile'>,
  path: string,
): Promise<string> {
  try {
    return contentDigestOf(await files.readBinaryFile(path));
  } catch (error) {
    // A failed read becomes a word, so that one unreadable file doesn't reject the whole
    // Promise.all. A source recorded as "missing" that is still missing counts as unchanged.
    return codeOf(error) === 'ENOENT' ? 'missing' : 'unavailable';
  }
}
