/** What decoders, the resizer and encoders exchange: red, green, blue and alpha, row by row from the top. */
export interface RasterImage {
  readonly data: Uint8ClampedArray<ArrayBuffer>;
  readonly width: number;
  readonly height: number;
}

export type RasterErrorKind =
  | 'limit' // larger than it may be
  | 'input' // no readable image of the declared format, or faulty options
  | 'decode'
  | 'encode'
  | 'unsupported';

export class RasterImageError extends Error {
  readonly kind: RasterErrorKind;

  constructor(kind: RasterErrorKind, message: string, options?: ErrorOptions) {
    super(message, options);
    this.name = 'RasterImageError';
    this.kind = kind;
  }
}

/** Takes what a codec gave only if it is a whole image. */
export function toImage(output: RasterImage | undefined, format: string): RasterImage {
  if (output) {
    const { data, width, height } = output;
    if (width > 0 && height > 0 && data.length === width * height * 4) return output;
  }
  throw new RasterImageError('decode', `The ${format} decoder returned no image`);
}
