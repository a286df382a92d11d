/*
 * Recognises an image by its leading bytes and, where a parser is listed for the format, reads its
 * size, samples and animation from the headers. Both exported functions share the signature checks
 * in formatOf; probeImage then picks a parser from a table and hands it the same reader. An
 * unknown format and an unreadable header both come out as undefined.
 */
import { ByteReader } from './byte-reader.ts';
import type { ImageFormat } from './image-formats.ts';
import { isoFormat, probeIso } from './iso-images.ts';
import {
  probeBmp,
  probeGif,
  probeJpeg,
  probePng,
  probeTiff,
  probeWebp,
  type ImageHeader,
} from './raster-headers.ts';

export interface ImageProbe extends ImageHeader {
  readonly format: ImageFormat;
}

/** Tells the format by the first bytes, whatever the file is called. */
export function detectImageFormat(bytes: Uint8Array): ImageFormat | undefined {
  return formatOf(new ByteReader(bytes));
}

/** Reads the headers of an image. Nothing of what they say has been checked against the pixels. */
export function probeImage(bytes: Uint8Array): ImageProbe | undefined {
  const reader = new ByteReader(bytes);
  const format = formatOf(reader);
  // PSD is recognised but has no parser in the table, so detectImageFormat answers "psd" where
  // probeImage answers undefined.
  const header = format && probes[format]?.(reader);
  return format && header && { format, ...header };
}

const probes: Partial<Record<ImageFormat, (reader: ByteReader) => ImageHeader | undefined>> = {
  jpeg: probeJpeg,
  png: probePng,
  webp: probeWebp,
  gif: probeGif,
  bmp: probeBmp,
  tiff: probeTiff,
  heic: probeIso,
  heif: probeIso,
  avif: probeIso,
};

function formatOf(reader: ByteReader): ImageFormat | undefined {
  const startsWith = (text: string, offset = 0) => reader.ascii(offset, text.length) === text;
  if (startsWith('\xff\xd8\xff')) return 'jpeg';
  if (startsWith('\x89PNG\r\n\x1a\n')) return 'png';
  if (startsWith('RIFF') && startsWith('WEBP', 8)) return 'webp';
  if (startsWith('GIF87a') || startsWith('GIF89a')) return 'gif';
  // Two letters are a weak signature; 18 bytes reach just past the header size that probeBmp reads
  // at offset 14.
  if (startsWith('BM') && reader.length >= 18) return 'bmp';
  if (startsWith('II*\0') || startsWith('MM\0*')) return 'tiff';
  if (startsWith('8BPS')) return 'psd';
  return startsWith('ftyp', 4) ? isoFormat(reader) : undefined;
}
