/*
 * Swaps the file references in messages for the files' bytes. Images go inline as base64, while
 * other files become whatever buildDocument returns and are also gathered in a table by key. The
 * messages are worked on concurrently and share one table, one list of unreadable paths and one
 * count of malformed references. A message that holds neither references nor stored images passes
 * through as the same object.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { RequestDocument } from '../context/documents.ts';
import { sniffedMediaType } from '../contract/media-types.ts';
import {
  fileRefBlockSchema,
  type FileRefBlock,
  type ProviderMessage,
  type TextBlock,
} from '../contract/messages.ts';
import { holdsStoredImages, restoreScreenshotImages } from '../messages/screenshots.ts';

export interface Materialized {
  readonly messages: readonly ProviderMessage[];
  readonly documents: Readonly<Record<string, RequestDocument>>;
  /** The paths whose bytes couldn't be read. */
  readonly absent: readonly string[];
  /** How many references to files were none. */
  readonly malformed: number;
}

/** Makes what stands in a message for a document that is no image. */
export type BuildDocument = (
  key: string,
  document: RequestDocument,
  reference: FileRefBlock,
) => object | readonly object[];

const absentAttachment: TextBlock = {
  type: 'text',
  text: '[An attachment of this message is not available.]',
};

/** Reads back the files that messages only name. What can't be read is left out and told. */
export async function materializeAttachments(
  messages: readonly ProviderMessage[],
  read: (path: string) => Promise<Uint8Array>,
  buildDocument: BuildDocument,
): Promise<Materialized> {
  const documents: Record<string, RequestDocument> = {};
  // Reads run side by side, so paths stand here in the order in which they fail, and a path named
  // by two blocks can stand here twice.
  const absent: string[] = [];
  let malformed = 0;

  const replaceBlock = async (block: PlainRecord): Promise<unknown> => {
    if (block.type !== 'file-ref') return block;
    const { data: reference } = fileRefBlockSchema.safeParse(block);
    if (!reference) {
      malformed += 1;
      // The empty array vanishes when the blocks are flattened, so a bad reference costs its own
      // block and not the message.
      return [];
    }
    const { path, filename } = reference;
    let bytes: Uint8Array;
    try {
      bytes = await read(path);
    } catch {
      absent.push(path);
      return [];
    }
    const data = Buffer.from(bytes).toString('base64');
    // What the bytes show outranks the type that the reference claims, which counts only where
    // sniffing finds nothing.
    const mediaType = sniffedMediaType(bytes) ?? reference.mimeType;
    if (mediaType.startsWith('image/')) return { type: 'image', mimeType: mediaType, data };
    const key = documentKeyOf(path);
    const document = { data, mediaType, ...(filename !== undefined && { filename }) };
    documents[key] = document;
    return buildDocument(key, document, reference);
  };

  const materialize = async (message: ProviderMessage): Promise<ProviderMessage> => {
    if (holdsStoredImages(message)) return restoreScreenshotImages(message, read, absent);
    if (!holdsReferences(message)) return message;
    const blocks = message.content as unknown as readonly PlainRecord[];
    // Promise.all keeps the order of the blocks whichever read ends first, and flattening by one
    // level lets a block become none, one or several.
    const content = (await Promise.all(blocks.map(replaceBlock))).flat();
    return {
      ...message,
      content: content.length > 0 ? content : [absentAttachment],
    } as ProviderMessage;
  };

  const materialized = await Promise.all(messages.map(materialize));
  return { messages: materialized, documents, absent, malformed };
}

export function holdsAttachments(message: ProviderMessage): boolean {
  return holdsStoredImages(message) || holdsReferences(message);
}

function holdsReferences({ role, content }: ProviderMessage): boolean {
  if (role === 'tool-input' || !Array.isArray(content)) return false;
  return content.some((block: unknown) => isPlainRecord(block) && block.type === 'file-ref');
}

/** The digest in the path of an attachment. */
function documentKeyOf(path: string): string {
  // Cuts the leading folder and everything from the first dot on, so "attachments/ab12.pdf" gives
  // "ab12". Paths that differ only in their extension share a key.
  return path.replace(/^attachments\/|\..*$/g, '');
}
