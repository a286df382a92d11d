import { jpegPathOf } from '../contract/attachments.ts';
import { sniffedMediaType } from '../contract/media-types.ts';
import type { TurnChat } from '../contract/turn-engine.ts';

const MOST_KEPT = 100; // as many as one request holds

interface StoredPicture {
  /** Names the bytes for good. */
  readonly path: string;
  readonly bytes: Uint8Array;
  /** Keeps what was made of the picture for the next start. */
  readonly chat: Pick<TurnChat, 'readAttachment' | 'writeAttachment'>;
}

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

  async forWire(api: string, picture: StoredPicture): Promise<Uint8Array> {
    const { path, bytes } = picture;
    const isReadable = api !== 'openai-completions' || sniffedMediaType(bytes) !== 'image/webp';
    if (isReadable || !this.#toJpeg) return bytes;
    const converted = this.#converted.getOrInsertComputed(path, () => this.#jpegOf(picture));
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

  async #jpegOf({ path, bytes, chat }: StoredPicture): Promise<Uint8Array> {
    const kept = await chat.readAttachment(jpegPathOf(path)).catch(() => undefined);
    if (kept && sniffedMediaType(kept) === 'image/jpeg') return kept;
    const jpeg = await this.#toJpeg!(bytes);
    await chat.writeAttachment(jpegPathOf(path), jpeg).catch(() => undefined); // the next start makes it again
    return jpeg;
  }
}
