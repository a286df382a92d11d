/*
 * Moves base64 images and documents out of chat rows into attachment files. The store walks the
 * rows, decodes each piece of media it recognises, brings it to a storable form, writes it under
 * the hash of its bytes, and puts a file reference in its place. What can't be decoded or isn't an
 * admitted type stays in the row unchanged. One map of data to references serves all calls of a
 * store, so repeated media is written once.
 */
import { join } from 'node:path';
import {
  attachmentExtensionOf,
  isAttachmentMediaType,
  type FileRefBlock,
} from '@zorlen/agent-host/contract';
import {
  chatFolderOf,
  createNodeAttachmentReader,
  normalizeImageAttachment,
  type OpenImageConverter,
} from '@zorlen/agent-host';
import { isPlainRecord, sha256Hex, type PlainRecord } from '@zorlen/core';
import { detectImageFormat, imageFormats } from '@zorlen/core/images';

interface InlineMedia {
  /** base64 */
  readonly data: string;
  readonly mimeType: string;
  readonly uri?: string;
}

const SHORTEST_DATA = 256; // characters; a shorter text may mean something by itself

/** Takes images and documents out of rows: they are stored once, and the rows name their files. */
export function createAcpMediaStore(
  workspaceRoot: string,
  chatId: string,
  transcoder?: OpenImageConverter,
): <Row>(rows: readonly Row[]) => Promise<Row[]> {
  // Keyed by the base64 text. The promise itself is kept, so a second request during the write
  // waits for the first and doesn't write again.
  const stored = new Map<string, Promise<FileRefBlock | undefined>>();

  const store = (media: InlineMedia): Promise<FileRefBlock | undefined> =>
    stored.getOrInsertComputed(media.data, async () => {
      const bytes = decodeBase64(media.data);
      if (!bytes) return undefined;
      const canonical = await canonicalOf(bytes, media.mimeType, transcoder);
      const { mimeType, converted } = canonical;
      // Undefined makes rewrite keep the record and walk its members like those of any other.
      if (!isAttachmentMediaType(mimeType)) return undefined;
      const attachment = await writeChatAttachment({
        workspaceRoot,
        chatId,
        bytes: canonical.bytes,
        mimeType,
      });
      const { path, byteLength } = attachment;
      const named = filenameOf(media.uri);
      const extension = `.${attachmentExtensionOf(mimeType)}`;
      // A converted file takes the extension of its new type: "photo.heic" stored with extension
      // "png" becomes "photo.png". Unconverted media keeps its name.
      const filename = converted ? named?.replace(/\.[^.]*$/, extension) : named;
      return { type: 'file-ref', path, mimeType, byteLength, ...(filename && { filename }) };
    });

  const rewrite = async (value: unknown): Promise<unknown> => {
    if (typeof value === 'string') {
      // The same data may recur as a bare string outside a media record. It is replaced by the
      // path if it was stored before and has at least 256 characters.
      const known = value.length >= SHORTEST_DATA ? await stored.get(value) : undefined;
      return known?.path ?? value;
    }
    if (Array.isArray(value)) {
      const items: unknown[] = [];
      // Items are taken one after another, so that media stored from an earlier item is known when
      // a later one repeats its data.
      for (const item of value) items.push(await rewrite(item));
      return items;
    }
    if (!isPlainRecord(value)) return value;
    const media = inlineMediaOf(value);
    const reference = media && (await store(media));
    if (reference) return reference;
    const entries: [string, unknown][] = [];
    for (const [key, member] of Object.entries(value)) entries.push([key, await rewrite(member)]);
    return Object.fromEntries(entries);
  };

  // The walk builds new arrays and records, so the caller's rows are not changed.
  return async <Row>(rows: readonly Row[]) => (await rewrite(rows)) as Row[];
}

export function inlineMediaOf(record: PlainRecord): InlineMedia | undefined {
  const { type, resource } = record;
  // An image carries data on the record itself. A resource carries blob, in a nested record where
  // there is one.
  const source = type === 'resource' && isPlainRecord(resource) ? resource : record;
  const data = type === 'image' ? source.data : type === 'resource' ? source.blob : undefined;
  const { mimeType, uri } = source;
  if (typeof data !== 'string' || data === '' || typeof mimeType !== 'string') return undefined;
  return { data, mimeType, ...(typeof uri === 'string' && { uri }) };
}

interface CanonicalMedia {
  readonly bytes: Uint8Array;
  readonly mimeType: string;
  readonly converted: boolean;
}

/** The form in which media is stored: as the chat admits what people attach, where that can be had. */
export async function canonicalOf(
  bytes: Uint8Array,
  mimeType: string,
  transcoder?: OpenImageConverter,
): Promise<CanonicalMedia> {
  // The fallback for each way in which conversion can't be had: the same bytes, with their
  // detected type.
  const unchanged = { bytes, mimeType: labelOf(bytes, mimeType), converted: false };
  if (!transcoder) return unchanged;
  // Tried without a converter first, so that the converter is opened just for media that needs it.
  const plain = await normalizeImageAttachment({ bytes });
  if (plain.status === 'stored') {
    return { bytes: plain.bytes, mimeType: plain.mediaType, converted: false };
  }
  const isLarge = plain.reason === 'too-large';
  // Conversion can help with an image that is too large or of an unsupported format. PDFs and
  // other refusals keep their bytes.
  if (plain.format === 'pdf' || !(isLarge || plain.reason === 'unsupported-format')) {
    return unchanged;
  }
  // A converter that fails to open counts as none.
  const means = await transcoder().catch(() => undefined);
  if (!means) return unchanged;
  const { transcode, transcodeSources } = means;
  const admitted = await normalizeImageAttachment({ bytes, transcode, transcodeSources });
  if (admitted.status !== 'stored') return unchanged;
  const { mediaType, converted } = admitted;
  return { bytes: admitted.bytes, mimeType: mediaType, converted };
}

export async function writeChatAttachment({
  workspaceRoot,
  chatId,
  bytes,
  mimeType,
}: {
  readonly workspaceRoot: string;
  readonly chatId: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}): Promise<{
  readonly path: string;
  readonly absolutePath: string;
  readonly byteLength: number;
  readonly sha256: string;
}> {
  // The id becomes part of a file path, so separators and dots are refused: "../x" throws, as does
  // an empty id.
  if (!/^[\w-]+$/.test(chatId)) throw new Error('Chat attachment has an invalid chat id.');
  if (!isAttachmentMediaType(mimeType)) {
    throw new Error(`Chat attachment media type ${mimeType} is unsupported.`);
  }
  const sha256 = sha256Hex(bytes);
  // Equal bytes of one type get the same path, whichever row they came from.
  const path = `attachments/${sha256}.${attachmentExtensionOf(mimeType)}`;
  await createNodeAttachmentReader(workspaceRoot).write(chatId, path, bytes);
  const absolutePath = join(chatFolderOf(workspaceRoot, chatId), path);
  return { path, absolutePath, byteLength: bytes.length, sha256 };
}

/** What the bytes are counts more than what an agent says of them. */
function labelOf(bytes: Uint8Array, declared: string): string {
  const format = detectImageFormat(bytes);
  if (format) return imageFormats[format].mediaType;
  // The five bytes of the PDF signature are enough to overrule the declared type.
  const isPdf = new TextDecoder().decode(bytes.subarray(0, 5)) === '%PDF-';
  return isPdf ? 'application/pdf' : declared;
}

function filenameOf(uri: string | undefined): string | undefined {
  // Query and fragment are cut before the last segment is taken: "a/my%20part.png?x=1" gives
  // "my%20part.png", decoded below to "my part.png". A trailing slash gives no name.
  const last = uri?.split(/[?#]/, 1)[0]!.split('/').at(-1);
  if (!last) return undefined;
  try {
    return decodeURIComponent(last);
  } catch {
    // A stray percent sign, as in "100%.png", makes decoding throw; the raw segment then serves as
    // the name.
    return last;
  }
}

function decodeBase64(text: string): Uint8Array | undefined {
  try {
    return Uint8Array.fromBase64(text);
  } catch {
    return undefined;
  }
}
