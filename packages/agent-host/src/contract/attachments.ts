// Files that a message names instead of holding them.

/** A larger file isn't looked at: no image has so many bytes, and each is held in memory. */
export const maxUploadBytes = 64 * 1024 * 1024;

interface AttachmentMedia {
  readonly kind: 'image' | 'document';
  readonly extension: string;
}

/** What a chat takes, by media type. */
export const attachmentMedia: Readonly<Record<string, AttachmentMedia>> = {
  'image/png': { kind: 'image', extension: 'png' },
  'image/jpeg': { kind: 'image', extension: 'jpg' },
  'image/webp': { kind: 'image', extension: 'webp' },
  'image/gif': { kind: 'image', extension: 'gif' },
  'application/pdf': { kind: 'document', extension: 'pdf' },
};

export function isAttachmentMediaType(mediaType: string): boolean {
  return Object.hasOwn(attachmentMedia, mediaType);
}

export function attachmentExtensionOf(mediaType: string): string {
  if (isAttachmentMediaType(mediaType)) return attachmentMedia[mediaType]!.extension;
  throw new TypeError(`A chat takes no files of the type ${mediaType}.`);
}

/** The JPEG of a picture, beside it. It stays on this computer, and can be made again. */
export function jpegPathOf(path: string): string {
  return `${path}.jpg`;
}

export function isJpegPath(path: string): boolean {
  return isAttachmentPath(path.replace(/\.jpg$/, ''));
}

/** A path below the chat's folder, named by the SHA-256 of the bytes. */
export function isAttachmentPath(path: string): boolean {
  return /^attachments\/[0-9a-f]{64}\.[a-z0-9]+$/.test(path);
}
