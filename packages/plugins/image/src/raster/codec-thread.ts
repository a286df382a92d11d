/*
 * Receives numbered codec calls from the parent thread, runs each through sharp and posts back an
 * answer with the same number, holding either a result or the text of the failure. Decoding and
 * resizing both end as RGBA pixels, one byte a channel; resizing and encoding both start from such
 * pixels. Native loading has to be blocked before sharp is imported, and the listener is attached
 * after that.
 */
import { parentPort, type Transferable } from 'node:worker_threads';
import { asBuffer, messageOf } from '@zorlen/core';
import type { Sharp } from 'sharp';
import type { RasterImage } from './raster-image.ts';

// Runs in a thread of its own, since the library's WebAssembly build starts further threads. Kernel hosts load no
// native add-ons; without them the library takes that build everywhere, and tests show what people get.
process.dlopen = () => {
  throw new Error('The image codecs run as WebAssembly.');
};
/**
 * A static import would be evaluated before the statements above it, and so before
 * `process.dlopen` is replaced.
 */
const { default: sharp } = await import('sharp');
sharp.cache(false); // no image is converted twice

export type CodecCall =
  | { readonly type: 'decode'; readonly bytes: Uint8Array; readonly maxPixels: number }
  | {
      readonly type: 'resize';
      readonly image: RasterImage;
      readonly width: number;
      readonly height: number;
    }
  | {
      readonly type: 'encode';
      readonly image: RasterImage;
      readonly to: 'jpeg' | 'png' | 'webp';
      /** From 0 to 100. */
      readonly quality?: number;
    };

export interface CodecResults {
  readonly decode: RasterImage;
  readonly resize: RasterImage;
  readonly encode: Uint8Array<ArrayBuffer>;
}

export interface CodecAnswer {
  readonly id: number;
  readonly result?: CodecResults[keyof CodecResults];
  readonly failure?: string;
}

parentPort!.on('message', ({ id, request }: { id: number; request: CodecCall }) => {
  // Nothing waits for the call before it, so answers can leave in another order than the calls
  // came. The number ties them together.
  run(request).then(
    (result) =>
      answer({ id, result }, [('data' in result ? result.data : result).buffer as ArrayBuffer]),
    (error: unknown) => answer({ id, failure: messageOf(error) }),
  );
});

/**
 * Buffers in `transfers` are moved, not copied, and can't be used here afterwards.
 */
function answer(message: CodecAnswer, transfers: Transferable[] = []): void {
  parentPort!.postMessage(message, transfers);
}

async function run(call: CodecCall): Promise<CodecResults[CodecCall['type']]> {
  switch (call.type) {
    case 'decode':
      return readPixels(
        sharp(call.bytes, { limitInputPixels: call.maxPixels, failOn: 'error' }).autoOrient(),
      );
    case 'resize': {
      const { image, width, height } = call;
      // "fill" stretches to exactly this size, so keeping the proportions is up to the caller.
      return readPixels(ofPixels(image).resize(width, height, { fit: 'fill', kernel: 'lanczos3' }));
    }
    case 'encode': {
      const { image, to, quality } = call;
      // The library takes whole numbers from 1 on.
      const options = quality === undefined ? {} : { quality: Math.max(1, Math.round(quality)) };
      const encoded = ofPixels(image).toFormat(to, options);
      return asBuffer(await encoded.toBuffer());
    }
  }
}

function ofPixels({ data, width, height }: RasterImage): Sharp {
  return sharp(data, { raw: { width, height, channels: 4 }, limitInputPixels: false });
}

async function readPixels(image: Sharp): Promise<RasterImage> {
  const { data, info } = await image
    .toColourspace('srgb')
    .ensureAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer({ resolveWithObject: true });
  // The size comes from the output, since turning an image upright can swap width and height.
  const { width, height } = info;
  return { data: new Uint8ClampedArray(asBuffer(data).buffer), width, height };
}
