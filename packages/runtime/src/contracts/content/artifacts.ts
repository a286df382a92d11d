import { assertRootedPath } from '@zorlen/core';

/** What a view was rendered to. Known media are checked before anyone sees them, others pass as they are. */
export interface RuntimeArtifact {
  readonly mimeType: string;
  readonly content: unknown;
  /** Whatever else the producer says of it. */
  readonly [further: string]: unknown;
}

export type KnownArtifact =
  | (RuntimeArtifact & { readonly mimeType: 'image/svg+xml'; readonly content: string })
  | (RuntimeArtifact & { readonly mimeType: 'model/gltf-binary'; readonly content: Uint8Array });

/** An optional XML declaration, then one `svg` element up to the very end. */
const completeSvg =
  /^(?:<\?xml\s[^?]*\?>\s*)?<svg(?:\s(?:"[^"]*"|'[^']*'|[^"'>])*)?(?:\/>|>[^]*<\/svg\s*>)$/;

/** Narrows an artifact of a known media type, and answers nothing for any other. */
export function asKnownArtifact(artifact: RuntimeArtifact): KnownArtifact | undefined {
  const { mimeType, content } = artifact;
  if (mimeType === 'image/svg+xml') {
    const text = typeof content === 'string' ? content.trim() : '';
    if (!completeSvg.test(text)) {
      throw new TypeError('SVG artifact content must be a complete SVG string.');
    }
    return { ...artifact, mimeType, content: text };
  }
  if (mimeType === 'model/gltf-binary') {
    if (!(content instanceof Uint8Array) || content.length === 0) {
      throw new TypeError('GLB artifact content must be non-empty bytes.');
    }
    return { ...artifact, mimeType, content };
  }
  return undefined;
}

export interface ArtifactPathIssue {
  /** The file's place in the set. */
  readonly index: number;
  readonly name: string;
  readonly reason: 'unsafe-relative-path' | 'duplicate-path';
}

/** What keeps a set of files from being written into one folder under their own names. */
export function validateArtifactPaths(
  files: readonly { readonly name: string }[],
): ArtifactPathIssue[] {
  const seen = new Set<string>();
  return files.flatMap(({ name }, index) => {
    const issues: ArtifactPathIssue[] = [];
    if (!isSafeRelativePath(name)) issues.push({ index, name, reason: 'unsafe-relative-path' });
    if (seen.has(name)) issues.push({ index, name, reason: 'duplicate-path' });
    seen.add(name);
    return issues;
  });
}

/** Only the canonical spelling is safe, so that two spellings cannot mean one file. */
function isSafeRelativePath(name: string): boolean {
  try {
    return name !== '' && !/^[a-z]:/i.test(name) && assertRootedPath(name) === name;
  } catch {
    return false;
  }
}
