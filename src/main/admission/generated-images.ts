/*
 * Turns a path of unknown type into image bytes and a short name to show. The text of the path is
 * checked first, then where it really leads, then the kind and size of the entry, and only then is
 * it read; a failed check throws.
 */
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { liesWithin } from '@zorlen/filesystem/location';
import type { GeneratedImage } from '@zorlen/page-channels';

const imageExtensions: ReadonlySet<string> = new Set(['.gif', '.jpeg', '.jpg', '.png', '.webp']);
const MAX_IMAGE_BYTES = 32 * 1024 * 1024;

/** Reads an image from the one folder in which an outside coding agent leaves them. */
export async function readGeneratedImage(path: unknown, home: string): Promise<GeneratedImage> {
  if (typeof path !== 'string' || !isAbsolute(path) || !isImage(path)) {
    throw new Error('Invalid generated image path.');
  }
  // Both paths are resolved, since a link within `home` would otherwise make files in the folder
  // seem to lie outside.
  const folder = await realpath(join(home, '.codex', 'generated_images'));
  const file = await realpath(path);
  // The extension is checked again because a link named `.png` may lead to another kind of file.
  if (file === folder || !liesWithin(file, folder) || !isImage(file)) {
    throw new Error('Generated image is outside the permitted directory.');
  }
  const entry = await stat(file);
  if (!entry.isFile() || entry.size === 0 || entry.size > MAX_IMAGE_BYTES) {
    throw new Error('Generated image is missing or exceeds the size limit.');
  }
  // The file may have grown. One byte too many tells.
  const bytes = await buffer(createReadStream(file, { end: MAX_IMAGE_BYTES }));
  // `end` is inclusive, so the stream gives at most `MAX_IMAGE_BYTES` + 1 bytes.
  if (bytes.length > MAX_IMAGE_BYTES) throw new Error('Generated image exceeds the size limit.');
  const parent = dirname(file);
  const name = basename(file);
  return { path: parent === folder ? name : `${basename(parent)}/${name}`, bytes };
}

function isImage(path: string): boolean {
  return imageExtensions.has(extname(path).toLowerCase());
}
