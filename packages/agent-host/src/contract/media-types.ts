import { detectImageFormat, imageFormats } from '@zorlen/core/images';

/** What the bytes themselves say they are: an image, a PDF, or nothing that we know. */
export function sniffedMediaType(bytes: Uint8Array): string | undefined {
  if (Buffer.from(bytes.subarray(0, 5)).toString('latin1') === '%PDF-') return 'application/pdf';
  const format = detectImageFormat(bytes);
  return format && imageFormats[format].mediaType;
}
