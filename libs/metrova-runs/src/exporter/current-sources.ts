import type { SourceFile } from '@zorlen/metrova';
import type { RuntimeClient } from '@zorlen/runtime/client';

/**
 * The files that a model is made of as they are now, or nothing where the client can't tell. Saved parameters are
 * among them: they are no sources of the model, but change its geometry all the same.
 */
export async function currentSources(
  client: Partial<Pick<RuntimeClient, 'snapshotSource'>>,
  file: string,
): Promise<readonly SourceFile[] | undefined> {
  const snapshot = await client.snapshotSource?.({ source: { path: file } });
  if (!snapshot?.success) return undefined;
  const { data, sourceRevision } = snapshot;
  const digests = new Map<string, string>();
  for (const { path, sha256 } of data.files) digests.set(path, plain(sha256));
  for (const [path, digest] of Object.entries(sourceRevision?.files ?? {})) {
    digests.set(path, plain(digest));
  }
  return Array.from(digests, ([path, sha256]) => ({ path, sha256 }));
}

const plain = (digest: string) => digest.replace(/^sha256:/, '');
