/*
 * Walks a result through arrays and nested objects and writes each accepted data URL to a file of
 * the chat. The object around it keeps its other fields and gets a path; the rest is rebuilt
 * unchanged.
 */
import { join } from 'node:path';
import { isPlainRecord, sha256Hex, type JsonObject, type JsonValue } from '@zorlen/core';

/** Stores the images of a tool's result with the chat. In their place the result names the files. */
export async function storeMedia(
  workspaceRoot: string,
  chatId: string,
  content: JsonObject,
): Promise<JsonObject> {
  const { chatFolderOf, createNodeAttachmentReader } = await import('@zorlen/agent-host');
  const { attachmentExtensionOf, isAttachmentMediaType } =
    await import('@zorlen/agent-host/contract');
  const attachments = createNodeAttachmentReader(workspaceRoot);

  return (await stored(content)) as JsonObject;

  async function stored(value: JsonValue): Promise<JsonValue> {
    if (Array.isArray(value)) return Promise.all(value.map(stored));
    if (!isPlainRecord(value)) return value;
    const { dataUrl, ...others } = value as JsonObject;
    // "data:image/png;base64,AAAA" gives "image/png" and "AAAA". Without a match the media type
    // stays empty.
    const [, mediaType = '', base64 = ''] =
      typeof dataUrl === 'string' ? (/^data:([^;,]+);base64,(.*)$/s.exec(dataUrl) ?? []) : [];
    if (!isAttachmentMediaType(mediaType)) {
      const entries = Object.entries(value as JsonObject);
      const all = entries.map(async ([key, member]) => [key, await stored(member)] as const);
      return Object.fromEntries(await Promise.all(all));
    }
    const bytes = Buffer.from(base64, 'base64');
    // The name is the hash of the bytes, so equal images share one path.
    const path = `attachments/${sha256Hex(bytes)}.${attachmentExtensionOf(mediaType)}`;
    await attachments.write(chatId, path, bytes);
    // The other fields are taken as they are, without a search for media in them.
    return { ...others, path: join(chatFolderOf(workspaceRoot, chatId), path) };
  }
}
