/** A Brotli stream that can't be decoded. */
export class BrotliError extends RangeError {
  override name = 'BrotliError';
}
