import { toImage, type RasterImage } from './raster-image.ts';

export type Resize = (image: RasterImage, width: number, height: number) => Promise<RasterImage>;

/** Scales an image down until its longer edge fits. */
export async function fit(
  image: RasterImage,
  maxEdge: number | undefined,
  resize: Resize,
): Promise<RasterImage> {
  const { width, height } = image;
  const scale = Math.min(1, (maxEdge ?? Infinity) / Math.max(width, height));
  if (scale === 1) return image;
  const [targetWidth, targetHeight] = [width, height].map((side) =>
    Math.max(1, Math.round(side * scale)),
  ) as [number, number];
  // Most of a large reduction is a plain mean, so that the careful filter never sees the whole image.
  const factor = Math.floor(Math.min(width / targetWidth, height / targetHeight));
  const reduced = factor >= 2 ? boxReduce(image, factor) : image;
  return toImage(await resize(reduced, targetWidth, targetHeight), 'resize');
}

/** Each pixel becomes the mean of a square of pixels. What is transparent gives no colour to its neighbours. */
export function boxReduce({ data, width, height }: RasterImage, factor: number): RasterImage {
  const reducedWidth = Math.floor(width / factor);
  const reducedHeight = Math.floor(height / factor);
  const reduced = new Uint8ClampedArray(reducedWidth * reducedHeight * 4); // rounds what it is given
  const area = factor * factor;
  let target = 0;
  for (let y = 0; y < reducedHeight; y += 1) {
    for (let x = 0; x < reducedWidth; x += 1) {
      let red = 0;
      let green = 0;
      let blue = 0;
      let alpha = 0;
      for (let row = 0; row < factor; row += 1) {
        let source = ((y * factor + row) * width + x * factor) * 4;
        for (let column = 0; column < factor; column += 1, source += 4) {
          const weight = data[source + 3]!;
          red += data[source]! * weight;
          green += data[source + 1]! * weight;
          blue += data[source + 2]! * weight;
          alpha += weight;
        }
      }
      if (alpha > 0) {
        reduced[target] = red / alpha;
        reduced[target + 1] = green / alpha;
        reduced[target + 2] = blue / alpha;
        reduced[target + 3] = alpha / area;
      }
      target += 4;
    }
  }
  return { data: reduced, width: reducedWidth, height: reducedHeight };
}

/** Lays the image onto a colour, in place. */
export function matte({ data }: RasterImage, background: string): void {
  const behind = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16));
  for (let pixel = 0; pixel < data.length; pixel += 4) {
    const alpha = data[pixel + 3]!;
    if (alpha === 255) continue;
    for (let channel = 0; channel < 3; channel += 1) {
      const sample = data[pixel + channel]!;
      data[pixel + channel] = (sample * alpha + behind[channel]! * (255 - alpha)) / 255;
    }
    data[pixel + 3] = 255;
  }
}
