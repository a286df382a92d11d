import type { RasterImage } from '../raster/raster-image.ts';
import type { Rasterizer } from '../rasterizer.ts';

/** Lays SVG markup over an opaque image, in place. */
export function annotate(
  rasterizer: Rasterizer,
  { data, width, height }: RasterImage,
  markup: string,
): void {
  if (markup === '') return;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${markup}</svg>`;
  rasterizer.render(svg, ({ pixels }) => {
    for (let pixel = 0; pixel < data.length; pixel += 4) {
      const alpha = pixels[pixel + 3]!;
      if (alpha === 0) continue;
      for (let channel = pixel; channel < pixel + 3; channel += 1) {
        // The colours of the markup are already weighted by its alpha.
        data[channel] = pixels[channel]! + (data[channel]! * (255 - alpha)) / 255;
      }
    }
  });
}
