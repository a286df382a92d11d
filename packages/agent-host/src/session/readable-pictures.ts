import { sniffedMediaType } from '../contract/media-types.ts';

const MOST_KEPT = 100; // as many as one request holds

/**
 * Gives pictures in a form that a model's server can read. Qiv's own are WebP, which the servers that people run
 * themselves don't know.
 */
export class ReadablePictures {
  readonly #toJpeg: ((webp: Uint8Array) => Promise<Uint8Array>) | undefined;
  /** The JPEGs by the paths of their pictures, the latest at the end. Each turn sends those before it again. */
  readonly #converted = new Map<string, Promise<Uint8Array>>();

  constructor(toJpeg?: (webp: Uint8Array) => Promise<Uint8Array>) {
    this.#toJpeg = toJpeg;
  }

  /** `path` names the bytes for good. */
  async forWire(api: string, path: string, bytes: Uint8Array): Promise<Uint8Array> {
    const isReadable = api !== 'openai-completions' || sniffedMediaType(bytes) !== 'image/webp';
    if (isReadable || !this.#toJpeg) return bytes;
    const converted = this.#converted.getOrInsertComputed(path, () => this.#toJpeg!(bytes));
    const [oldest] = this.#converted.keys();
    if (this.#converted.size > MOST_KEPT) this.#converted.delete(oldest!);
    try {
      return await converted;
    } catch (error) {
      this.#converted.delete(path);
      console.warn(`Qiv could not convert ${path}; its model gets it as it is.`, error);
      return bytes;
    }
  }
}
