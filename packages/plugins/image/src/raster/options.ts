import { z } from 'zod';
import { RasterImageError } from './raster-image.ts';

/** A larger file is refused. */
export const rasterMaxInputBytes = 64 * 1024 * 1024;

/** No request can raise it: the samples of such an image take 512 MiB. Phones take up to 108 million. */
export const rasterMaxPixels = 128 * 1024 * 1024;

const sharedOptions = {
  /** A source with more pixels is refused before it is decoded. */
  maxPixels: z.int().positive().default(rasterMaxPixels),
  /** Longer edges are scaled down to it; nothing is scaled up. */
  maxEdge: z.int().positive().optional(),
  /** Quality is given up for it, and at last size. */
  maxBytes: z.int().positive().optional(),
};
const quality = z.number().min(0).max(100).default(90);

export const rasterOptionsSchemas = {
  jpeg: z.strictObject({
    ...sharedOptions,
    quality,
    /** JPEG knows no transparency: this colour shows through. */
    background: z
      .string()
      .regex(/^#[0-9a-f]{6}$/i)
      .default('#ffffff'),
  }),
  png: z.strictObject(sharedOptions),
  webp: z.strictObject({ ...sharedOptions, quality }),
};

export type RasterTarget = keyof typeof rasterOptionsSchemas;
export type RasterOptions<Target extends RasterTarget = RasterTarget> = z.output<
  (typeof rasterOptionsSchemas)[Target]
>;

export function parseRasterOptions<Target extends RasterTarget>(
  to: Target,
  options: unknown = {},
): RasterOptions<Target> {
  const parsed = rasterOptionsSchemas[to].safeParse(options);
  if (parsed.success) return parsed.data as RasterOptions<Target>;
  throw new RasterImageError('input', z.prettifyError(parsed.error), { cause: parsed.error });
}
