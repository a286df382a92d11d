/*
 * Replaces the uploads and inline images of a message with references to files. Each block is
 * admitted first, as it is or converted, then written under a name made from its final bytes, and
 * only then referred to. A refusal becomes a thrown error, so no message comes back with some of
 * its files left out.
 */
import { CodedError, sha256Hex } from '@zorlen/core';
import { attachmentExtensionOf } from '../contract/attachments.ts';
import type {
  FileRefBlock,
  ImageBlock,
  SentMessage,
  UploadBlock,
  UserMessage,
} from '../contract/messages.ts';
import {
  normalizeImageAttachment,
  type AdmissionRequest,
  type AdmittedAttachment,
} from './image-admission.ts';

/** Starts the converter for the first image that needs it. */
export type OpenImageConverter = () => Promise<
  Required<Pick<AdmissionRequest, 'transcode' | 'transcodeSources'>>
>;

export interface UploadStore {
  readonly write: (path: string, bytes: Uint8Array) => Promise<void>;
  readonly openImageConverter?: OpenImageConverter | undefined;
}

/** Moves the files of a message into the chat's folder. One that can't be taken refuses the message as a whole. */
export async function storeUploads(
  { content, ...message }: SentMessage,
  { write, openImageConverter }: UploadStore,
): Promise<UserMessage> {
  if (typeof content === 'string') return { ...message, content };

  const store = async (block: UploadBlock | ImageBlock): Promise<FileRefBlock> => {
    const filename = block.type === 'upload' ? block.filename : undefined;
    const given = block.type === 'upload' ? block.bytes : Buffer.from(block.data, 'base64');
    const admitted = await admit(given, openImageConverter);
    if (admitted.status === 'refused') {
      const subject = filename === undefined ? '' : `The agent can’t take ${filename}. `;
      const options = admitted.cause === undefined ? undefined : { cause: admitted.cause };
      throw new CodedError('ATTACHMENT_REFUSED', subject + admitted.message, options);
    }
    const { mediaType: mimeType, bytes } = admitted;
    // The hash is taken after conversion, so the path names the stored bytes and not the given
    // ones. The same bytes and type twice in a message lead to one path, written twice with equal
    // content.
    const path = `attachments/${sha256Hex(bytes)}.${attachmentExtensionOf(mimeType)}`;
    await write(path, bytes);
    const name = filename !== undefined && { filename };
    return { type: 'file-ref', path, mimeType, byteLength: bytes.length, ...name };
  };

  // Promise.all keeps the order of the blocks. It rejects at the first refusal without waiting for
  // the others, so their writes may still finish.
  const stored = await Promise.all(
    content.map((block) =>
      block.type === 'upload' || block.type === 'image' ? store(block) : block,
    ),
  );
  return { ...message, content: stored };
}

async function admit(
  bytes: Uint8Array,
  openImageConverter: OpenImageConverter | undefined,
): Promise<AdmittedAttachment> {
  // The first try has no converter, so none is started for files that fit as they are.
  const admitted = await normalizeImageAttachment({ bytes });
  if (admitted.status === 'stored' || admitted.format === 'pdf' || !openImageConverter) {
    return admitted;
  }
  // Other reasons, such as a header that can't be read, stay as they are, since converting
  // wouldn't change them.
  const needsConverter =
    admitted.reason === 'unsupported-format' || admitted.reason === 'too-large';
  if (!needsConverter) return admitted;
  // A converter that fails to open rejects here with its own error, without the ATTACHMENT_REFUSED
  // code.
  return normalizeImageAttachment({ bytes, ...(await openImageConverter()) });
}
