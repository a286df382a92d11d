// Which files a chat takes, and in what size: providers refuse larger ones, and every further call pays for them.

import { detectImageFormat, imageFormats, probeImage, type ImageFormat } from '@zorlen/core/images';
import { maxUploadBytes } from '../contract/attachments.ts';
import { sniffedMediaType } from '../contract/media-types.ts';

export const attachmentLimits = {
  /** Pixels of the longer edge. Providers scale larger images down, or refuse them among many. */
  maxEdge: 2000,
  /** 5 MB of base64, which is the most that a provider takes. */
  maxBytes: 3_750_000,
  maxInputBytes: maxUploadBytes,
  maxPixels: 128 * 1024 * 1024,
  /** The largest PDF: its base64 has to fit a request. */
  maxDocumentBytes: 17_000_000,
} as const;

/** Shows through where an image that becomes a JPEG is transparent. */
export const attachmentImageBackground = '#ffffff';

/** Images of these formats are stored as they are when they are small enough. */
const passThroughFormats: ReadonlySet<ImageFormat> = new Set(['jpeg', 'png', 'webp']);

/** Returns the bytes of the converted image. */
export type TranscodeImage = (request: {
  readonly from: ImageFormat;
  readonly to: 'jpeg';
  readonly files: readonly [
    { readonly name: string; readonly mimeType: string; readonly bytes: Uint8Array },
  ];
  readonly options: {
    readonly maxEdge: number;
    readonly maxBytes: number;
    readonly background: string;
  };
}) => Promise<Uint8Array>;

export interface AdmissionRequest {
  readonly bytes: Uint8Array;
  readonly transcode?: TranscodeImage;
  /** The formats that `transcode` accepts. */
  readonly transcodeSources?: ReadonlySet<string>;
}

export type AdmittedAttachment = StoredAttachment | RefusedAttachment;

export interface StoredAttachment {
  readonly status: 'stored';
  readonly mediaType: string;
  readonly bytes: Uint8Array;
  /** The format of the bytes that were given. */
  readonly format: ImageFormat | 'pdf';
  readonly converted: boolean;
}

export interface RefusedAttachment {
  readonly status: 'refused';
  readonly reason:
    | 'too-large'
    | 'not-an-image'
    | 'unreadable'
    | 'too-many-pixels'
    | 'animated'
    | 'unsupported-format'
    | 'transcode-failed';
  /** Tells the person who gave the file what is wrong with it. */
  readonly message: string;
  readonly format?: ImageFormat | 'pdf';
  readonly cause?: unknown;
}

/**
 * Takes a file as providers can read it, or refuses it. Never fails. Without a converter, only what fits already is
 * taken.
 */
export async function normalizeImageAttachment({
  bytes,
  transcode,
  transcodeSources = new Set(),
}: AdmissionRequest): Promise<AdmittedAttachment> {
  const { maxEdge, maxBytes, maxInputBytes, maxPixels, maxDocumentBytes } = attachmentLimits;
  if (sniffedMediaType(bytes) === 'application/pdf') {
    if (bytes.length <= maxDocumentBytes) {
      return stored({ mediaType: 'application/pdf', bytes, format: 'pdf', converted: false });
    }
    const message = `The PDF is larger than ${maxDocumentBytes} bytes.`;
    return { status: 'refused', reason: 'too-large', message, format: 'pdf' };
  }
  const format = detectImageFormat(bytes);
  if (!format) {
    const message = 'The file is not an image or a PDF.';
    return { status: 'refused', reason: 'not-an-image', message };
  }
  const { title } = imageFormats[format];
  const refuse = (reason: RefusedAttachment['reason'], message: string): RefusedAttachment => {
    return { status: 'refused', reason, message, format };
  };
  if (bytes.length > maxInputBytes) {
    return refuse('too-large', `The ${title} image is larger than ${maxInputBytes} bytes.`);
  }
  const image = probeImage(bytes);
  if (!image) return refuse('unreadable', `The ${title} image's header could not be read.`);
  const { width, height } = image;
  if (width * height > maxPixels) {
    const message = `The ${title} image is ${width}×${height}, more than ${maxPixels} pixels.`;
    return refuse('too-many-pixels', message);
  }
  if (format === 'webp' && image.animated) {
    return refuse('animated', 'Animated WebP images are not supported.');
  }
  if (fits(bytes)) {
    const { mediaType } = imageFormats[format];
    return stored({ mediaType, bytes, format, converted: false });
  }
  if (transcode && transcodeSources.has(format)) return convert(bytes, format, transcode);
  if (passThroughFormats.has(format)) {
    const message = `The ${title} image is larger than ${maxEdge} px or ${maxBytes} bytes, and this host cannot convert ${title} images.`;
    return refuse('too-large', message);
  }
  const message = `${title} images are not supported here. Export the image as JPEG or PNG and attach it again.`;
  return refuse('unsupported-format', message);
}

/** Converts an image for readers that know no other form. */
export async function jpegOf(bytes: Uint8Array, transcode: TranscodeImage): Promise<Uint8Array> {
  const converted = await convert(bytes, detectImageFormat(bytes)!, transcode);
  if (converted.status === 'stored') return converted.bytes;
  throw new Error(converted.message, { cause: converted.cause });
}

async function convert(
  bytes: Uint8Array,
  format: ImageFormat,
  transcode: TranscodeImage,
): Promise<AdmittedAttachment> {
  const { maxEdge, maxBytes } = attachmentLimits;
  const { title, mediaType, extensions } = imageFormats[format];
  const failed = { status: 'refused', reason: 'transcode-failed', format } as const;
  let output: Uint8Array;
  try {
    output = await transcode({
      from: format,
      to: 'jpeg',
      files: [{ name: `attachment.${extensions[0]}`, mimeType: mediaType, bytes }],
      options: { maxEdge, maxBytes, background: attachmentImageBackground },
    });
  } catch (cause) {
    const message = `The ${title} image could not be converted to JPEG.`;
    return { ...failed, message, cause };
  }
  if (fits(output)) {
    const outputType = sniffedMediaType(output) ?? 'image/jpeg';
    return stored({ mediaType: outputType, bytes: output, format, converted: true });
  }
  const message = `Converting the ${title} image did not produce a JPEG within ${maxEdge} px and ${maxBytes} bytes.`;
  return { ...failed, message };
}

/** Whether providers take the image as it is. */
function fits(bytes: Uint8Array): boolean {
  const { maxEdge, maxBytes } = attachmentLimits;
  const image = probeImage(bytes);
  return (
    image !== undefined &&
    passThroughFormats.has(image.format) &&
    !(image.format === 'webp' && image.animated) &&
    Math.max(image.width, image.height) <= maxEdge &&
    bytes.length <= maxBytes
  );
}

function stored(attachment: Omit<StoredAttachment, 'status'>): StoredAttachment {
  return { status: 'stored', ...attachment };
}
