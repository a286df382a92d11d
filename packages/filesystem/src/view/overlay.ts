import type { ContentFacts, FileStat, MountProvenance } from '@zorlen/types';
import { FileSystemError, refusal } from '../errors.ts';

/** A read-only tree that a view shows beside the project's own files. */
export interface ViewOverlay {
  /** Where the overlay is mounted. */
  readonly root: string;
  /** The provenance of everything that it serves. */
  readonly source: string;
  /** What the path belongs to. A unit is contributed whole: a project entry at its root replaces all of it. */
  unit(path: string): OverlayUnit | undefined;
  node(path: string): OverlayNode | undefined;
  read(path: string, options?: { readonly signal?: AbortSignal }): Promise<Uint8Array>;
}

export interface OverlayUnit {
  readonly root: string;
  /** Names the unit and its version. */
  readonly identity: string;
}

export type OverlayNode =
  | { readonly type: 'dir'; readonly children: readonly string[] }
  | ({ readonly type: 'file'; readonly size: number } & ContentFacts);

/** Something that tells where it comes from. */
export type Proven<Value> = Value & { readonly provenance: MountProvenance };

export function overlayChildren(overlay: ViewOverlay, path: string): readonly string[] {
  const node = nodeAt(overlay, path);
  if (node.type === 'dir') return node.children;
  throw refusal('ENOTDIR', 'not a directory', path);
}

export async function readOverlayFile(
  overlay: ViewOverlay,
  path: string,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  const node = nodeAt(overlay, path);
  if (node.type === 'dir') throw new FileSystemError('EISDIR', `EISDIR: ${path}`);
  const bytes = await overlay.read(path, signal && { signal });
  if (bytes.length === node.size) return bytes;
  throw new FileSystemError('EIO', `EIO: ${path} did not match its declared length.`);
}

export function overlayStat(overlay: ViewOverlay, path: string): Proven<FileStat> {
  const node = nodeAt(overlay, path);
  return {
    type: node.type,
    size: node.type === 'file' ? node.size : 0,
    mtimeMs: 0, // nobody knows
    ...overlayFacts(node),
    provenance: overlayProvenance(overlay, path),
  };
}

export function overlayFacts(node: OverlayNode | undefined): ContentFacts | undefined {
  if (node?.type !== 'file') return undefined;
  if (node.contentKind === 'binary') return { contentKind: 'binary' };
  const { contentKind, lineCount } = node;
  return { contentKind, ...(lineCount !== undefined && { lineCount }) };
}

function overlayProvenance(overlay: ViewOverlay, path: string): MountProvenance {
  const unit = overlay.unit(path);
  return { source: overlay.source, ...(unit && { identity: unit.identity }) };
}

function nodeAt(overlay: ViewOverlay, path: string): OverlayNode {
  const node = overlay.node(path);
  if (node) return node;
  throw refusal('ENOENT', 'no such file or directory', path);
}
