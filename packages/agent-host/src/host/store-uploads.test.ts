/*
 * Runs small made-up files through storeUploads and compares the bytes written with the reference
 * that takes the file's place in the message. The files sit on both sides of a limit, such as 2000
 * and 2001 pixels, so that a shifted limit shows. Refusals are checked by their message, as the
 * person would read it.
 */
import { deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import type { SentMessage } from '../contract/messages.ts';
import { attachmentLimits } from './image-admission.ts';
import { storeUploads, type OpenImageConverter } from './store-uploads.ts';

/** The beginning of a PNG, which is all that is looked at. */
function png(width: number, height = 10): Uint8Array {
  const size = Buffer.alloc(8);
  size.writeUInt32BE(width);
  size.writeUInt32BE(height, 4);
  const header = Buffer.concat([size, Buffer.from([8, 2, 0, 0, 0]), Buffer.alloc(4)]);
  // The compressed data must stay below 256 bytes, because its length goes into the last of four
  // length bytes alone.
  const data = deflateSync(Buffer.alloc(1));
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1'),
    header,
    Buffer.from([0, 0, 0, data.length]),
    Buffer.from('IDAT'),
    data,
  ]);
}
/**
 * Latin-1 turns each character into one byte. In UTF-8, "\x89" would become two, and the signature
 * would no longer match.
 */
const text = (characters: string) => Buffer.from(characters, 'latin1');
const heic = text(
  '\0\0\0\x18ftypheic\0\0\0\0heicmif1' +
    '\0\0\0\x38meta\0\0\0\0\0\0\0\x2ciprp\0\0\0\x24ipco\0\0\0\x14ispe\0\0\0\0\0\0\0\x40\0\0\0\x40\0\0\0\x08free',
);
const { maxDocumentBytes, maxInputBytes } = attachmentLimits;
/**
 * The five bytes of "%PDF-" count towards the size, so pdf(n) is exactly n bytes long.
 */
const pdf = (bytes: number) => Buffer.concat([text('%PDF-'), Buffer.alloc(bytes - 5)]);

/**
 * Sends the bytes as the second block of a message and gives back what was written under the path
 * of its reference. Reading content[1] also relies on the blocks keeping their order.
 */
async function send(bytes: Uint8Array, openImageConverter?: OpenImageConverter) {
  const written = new Map<string, Uint8Array>();
  const message: SentMessage = {
    id: 'm',
    role: 'user',
    content: [
      { type: 'text', text: 'Look' },
      { type: 'upload', bytes, filename: 'a.file' },
    ],
  };
  const write = async (path: string, stored: Uint8Array) => void written.set(path, stored);
  const { content } = await storeUploads(message, { write, openImageConverter });
  const reference = content[1] as { readonly path: string; readonly mimeType: string };
  expect(reference).toMatchObject({ type: 'file-ref', filename: 'a.file' });
  return { mimeType: reference.mimeType, stored: written.get(reference.path) };
}

/**
 * Answers with the same output whatever it is given, so a test decides whether the converted image
 * fits.
 */
const converter =
  (output: Uint8Array): OpenImageConverter =>
  async () => ({ transcode: async () => output, transcodeSources: new Set(['heic', 'png']) });

test('files of a message are stored, and converted where a model could not see them', async () => {
  const small = png(2000);
  expect(await send(small)).toEqual({ mimeType: 'image/png', stored: small });
  const document = pdf(maxDocumentBytes);
  expect(await send(document)).toEqual({ mimeType: 'application/pdf', stored: document });
  // Both are refused at the first look, one for its format and one for a single pixel too many,
  // and are stored as what the converter returned.
  for (const given of [heic, png(2001)]) {
    expect(await send(given, converter(small))).toEqual({ mimeType: 'image/png', stored: small });
  }
});

// A converter doesn't help where its own output is still 2001 wide, where it can't be opened, or
// where the input is over the byte limit, as in the last row, whose image is only 10 wide.
test.each<[bytes: Uint8Array, converter: OpenImageConverter | undefined, message: string]>([
  [pdf(maxDocumentBytes + 1), undefined, 'The PDF is larger than'],
  [text('Hello'), undefined, 'The file is not an image or a PDF.'],
  [text('\x89PNG\r\n\x1a\n'), undefined, "The PNG image's header could not be read."],
  [png(20_000, 20_000), undefined, 'The PNG image is 20000×20000, more than'],
  [png(2001), undefined, 'this host cannot convert PNG images'],
  [heic, undefined, 'HEIC images are not supported here.'],
  [heic, converter(png(2001)), 'did not produce a JPEG within'],
  [heic, async () => Promise.reject(new Error('No host')), 'No host'],
  [Buffer.concat([png(10), Buffer.alloc(maxInputBytes)]), converter(png(1)), 'is larger than'],
])('a file that can’t be taken refuses the message (%#)', async (bytes, open, message) => {
  await expect(send(bytes, open)).rejects.toThrow(message);
});
