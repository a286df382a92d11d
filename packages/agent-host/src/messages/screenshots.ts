// Pictures that a tool took. The chat's log names them, the model gets their bytes.

import type { ImageContent, TextContent } from '@earendil-works/pi-ai';
import { isPlainRecord, sha256Hex, type JsonValue, type PlainRecord } from '@zorlen/core';
import {
  attachmentExtensionOf,
  attachmentMedia,
  isAttachmentPath,
} from '../contract/attachments.ts';
import { sniffedMediaType } from '../contract/media-types.ts';
import type { ProviderMessage, ToolOutputMessage } from '../contract/messages.ts';

/**
 * Shared by two functions: screenshotContent ends its text with this sentence, and withoutPictures
 * finds it again by exact match to cut it out.
 */
const inspection =
  'You are now a quality inspector, not the designer. Examine every surface for defects, discontinuities, artifacts, or geometry that does not match design intent.';

/** What the model gets of a screenshot: nothing when the content holds no image. */
export function screenshotContent(content: unknown): (TextContent | ImageContent)[] | undefined {
  // Only inline pictures count here. One that is stored as a file has no dataUrl and is skipped,
  // so a stored message has to be restored before it comes here.
  const images = imagesOf(content).flatMap(({ dataUrl }): ImageContent[] => {
    const inline = inlineImage(dataUrl);
    return inline ? [{ type: 'image', ...inline }] : [];
  });
  if (images.length === 0) return undefined;
  // The cast holds because imagesOf finds pictures only in a plain record.
  const { message } = content as PlainRecord;
  const said = typeof message === 'string' ? ` ${message}` : '';
  const text = `Captured ${images.length} screenshot(s).${said} ${inspection}`;
  return [{ type: 'text', text }, ...images];
}

const unseenText =
  '[You can’t see pictures, so what this one shows is unknown to you. Go by what evaluate_model and test_model tell, or ask the person to look.]';

/** Returns the content of a result as a model gets it that reads text alone. */
export function withoutPictures(
  content: readonly (TextContent | ImageContent)[],
): (TextContent | ImageContent)[] {
  const texts = content.filter((block) => block.type === 'text');
  const told = texts.map((block) => {
    // A model that sees nothing must not be told to inspect: "Captured 2 screenshot(s). Two. You
    // are now…" becomes "Captured 2 screenshot(s). Two.", and trimEnd takes the space that was
    // left.
    return { ...block, text: block.text.replace(inspection, '').trimEnd() };
  });
  return [...told, { type: 'text', text: unseenText }];
}

/** Moves the pictures of a result into files of the chat. One that can't be written stays where it is. */
export async function storeScreenshotImages(
  message: ProviderMessage,
  write: (path: string, bytes: Uint8Array) => Promise<void>,
): Promise<ProviderMessage> {
  const isStorable = ({ dataUrl }: PlainRecord): boolean => {
    const mimeType = inlineImage(dataUrl)?.mimeType;
    return mimeType !== undefined && attachmentMedia[mimeType]?.kind === 'image';
  };
  // With nothing to move, the very same message object comes back, not a copy.
  if (!isScreenshot(message) || !imagesOf(message.content).some(isStorable)) return message;
  return withImages(message, async (image) => {
    if (!isStorable(image)) return image;
    const { mimeType, data } = inlineImage(image.dataUrl)!;
    const bytes = Buffer.from(data, 'base64');
    const sha256 = sha256Hex(bytes);
    // The name comes from the bytes, so equal pictures share one file. The pictures are handled
    // side by side, so write can be called twice at once with the same path and bytes.
    const path = `attachments/${sha256}.${attachmentExtensionOf(mimeType)}`;
    try {
      await write(path, bytes);
    } catch (error) {
      console.warn(`Qiv could not store a screenshot as ${path}; it stays inline.`, error);
      return image;
    }
    // Other fields, such as view, stay with the picture; only the inline bytes give way to the
    // path and its facts.
    const { dataUrl: _, ...facts } = image;
    return { ...facts, path, mimeType, byteLength: bytes.length, sha256 };
  });
}

/** Puts the bytes back. A picture that can't be read is dropped, and its path told. */
export async function restoreScreenshotImages(
  message: ProviderMessage,
  read: (path: string) => Promise<Uint8Array>,
  absent: string[],
): Promise<ProviderMessage> {
  if (!isScreenshot(message) || !imagesOf(message.content).some(isStored)) return message;
  return withImages(message, async (image) => {
    if (!isStored(image)) return image;
    // The fields that storing added are taken off again, so that a restored picture equals the one
    // before it was stored.
    const { path, mimeType, byteLength: _length, sha256: _digest, ...facts } = image;
    try {
      const bytes = await read(path);
      const data = Buffer.from(bytes).toString('base64');
      // The type read from the bytes wins over the recorded one, which serves only when the bytes
      // tell nothing.
      return { ...facts, dataUrl: `data:${sniffedMediaType(bytes) ?? mimeType};base64,${data}` };
    } catch {
      absent.push(path);
      return undefined;
    }
  });
}

export function holdsStoredImages(message: ProviderMessage): boolean {
  return isScreenshot(message) && imagesOf(message.content).some(isStored);
}

function isScreenshot(message: ProviderMessage): message is ToolOutputMessage {
  return message.role === 'tool-output' && imagesOf(message.content).length > 0;
}

function imagesOf(content: unknown): readonly PlainRecord[] {
  const images = isPlainRecord(content) ? content.images : undefined;
  return Array.isArray(images) ? images.filter(isPlainRecord) : [];
}

/**
 * A path that isn't an attachment path doesn't count as stored, so such a picture passes through
 * unread.
 */
function isStored(image: PlainRecord): image is PlainRecord & { readonly path: string } {
  return typeof image.path === 'string' && isAttachmentPath(image.path);
}

function inlineImage(dataUrl: unknown) {
  // The base64 mark must follow the media type directly. "data:image/png;base64,AAAA" gives
  // image/png and AAAA; a URL with a further parameter in between doesn't match and counts as not
  // inline.
  const match = typeof dataUrl === 'string' && /^data:([^;,]+);base64,/.exec(dataUrl);
  return match ? { mimeType: match[1]!, data: match.input.slice(match[0].length) } : undefined;
}

async function withImages(
  message: ToolOutputMessage,
  change: (image: PlainRecord) => Promise<PlainRecord | undefined>,
): Promise<ToolOutputMessage> {
  const content = message.content as PlainRecord & { readonly images: readonly unknown[] };
  // Promise.all keeps the order of the pictures but fails as a whole when one change rejects, so
  // both callers catch their failed reads and writes themselves. Entries that aren't records pass
  // unchanged.
  const changed = await Promise.all(
    content.images.map((image) => (isPlainRecord(image) ? change(image) : image)),
  );
  const images = changed.filter((image) => image !== undefined);
  return { ...message, content: { ...content, images } as JsonValue };
}
