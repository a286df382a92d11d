import { sha256Hex, VirtualPathError, assertRootedPath } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import { isPlainPath } from '@zorlen/filesystem/policy';

export interface ArtifactSet {
  /** The id of the call that the files come from. Never taken from the model's arguments. */
  readonly toolCallId: string;
  /** The source of the files, or a label such as "tool-result". */
  readonly targetFile: string;
  readonly format: string;
  readonly files: readonly {
    /** A relative path inside the set. */
    readonly name: string;
    readonly mimeType: string;
    readonly bytes: Uint8Array;
  }[];
}

export interface ArtifactReference {
  readonly name: string;
  /** The file's path from the project folder. */
  readonly artifactPath: string;
  readonly mimeType: string;
  readonly byteLength: number;
}

export const artifactsDirectory = '.qiv/artifacts';

/** Stores what a tool has made in the project. Returns nothing unless the whole set is stored. */
export async function writeArtifactSet(
  { toolCallId, targetFile, format, files }: ArtifactSet,
  recordFiles: Pick<ToolFileSystem, 'writeBinaryFile'>,
): Promise<ArtifactReference[] | undefined> {
  const names = new Set(files.map(({ name }) => name));
  if (files.length === 0 || names.size < files.length || !files.every(hasSafeName)) {
    return undefined;
  }
  const folder = `${artifactsDirectory}/${callSlug(toolCallId)}__${slugOf(targetFile)}-${slugOf(format)}`;
  const references = files.map(({ name, mimeType, bytes }) => {
    return { name, artifactPath: `${folder}/${name}`, mimeType, byteLength: bytes.length };
  });
  try {
    for (const [index, { bytes }] of files.entries()) {
      await recordFiles.writeBinaryFile(references[index]!.artifactPath, bytes);
    }
  } catch {
    return undefined;
  }
  return references;
}

function hasSafeName({ name }: { readonly name: string }): boolean {
  try {
    return name !== '' && assertRootedPath(name) === name && isPlainPath(name);
  } catch (error) {
    if (error instanceof VirtualPathError) return false;
    throw error;
  }
}

/** Different calls have different folders, also where their ids hold what no file name may. */
function callSlug(toolCallId: string): string {
  const slug = slugOf(toolCallId);
  if (slug === toolCallId) return slug;
  return `${slug}-${sha256Hex(new TextEncoder().encode(toolCallId)).slice(0, 8)}`;
}

/** The longest slug. All three together have to fit into one name of a folder. */
const maximumSlug = 70;

function slugOf(text: string): string {
  return text.replace(/[^\w.-]+/g, '-').slice(-maximumSlug);
}
