import type { RealmGroup, RealmHold } from '@zorlen/runtime';
import { realmResources, startHostThread, type HostThread } from '@zorlen/runtime/kernel-services';
import type { CodecAnswer, CodecCall, CodecResults } from './codec-thread.ts';
import type { RasterImage } from './raster-image.ts';

/** Every image that is read or written goes through these. They are loaded by the first one. */
export interface RasterCodecs {
  /** Reads JPEG (print colours too), PNG, WebP, AVIF, GIF and TIFF: the first frame, upright and in sRGB. */
  decode(bytes: Uint8Array, maxPixels: number): Promise<RasterImage>;
  resize(image: RasterImage, width: number, height: number): Promise<RasterImage>;
  encodeJpeg(image: RasterImage, quality: number): Promise<Uint8Array<ArrayBuffer>>;
  encodePng(image: RasterImage): Promise<Uint8Array<ArrayBuffer>>;
  encodeWebp(image: RasterImage, quality: number): Promise<Uint8Array<ArrayBuffer>>;
  dispose(): Promise<void>;
}

/** The codecs couldn't be loaded, or ended before they had answered. */
export class CodecsUnavailableError extends Error {}

/** The codecs' thread takes a hundred megabytes, so all transcoders of a host share one. */
const threadGroup: RealmGroup = { name: 'raster-codecs' };

export function createRasterCodecs(): RasterCodecs {
  let held: Promise<RealmHold<CodecThread>> | undefined;
  const call = async <Call extends CodecCall>(
    request: Call,
  ): Promise<CodecResults[Call['type']]> => {
    held ??= realmResources.hold({
      group: threadGroup,
      key: 'sharp',
      create: () => new CodecThread(),
      dispose: (thread) => thread.end(),
    });
    return (await held).value.call(request);
  };
  return {
    decode: (bytes, maxPixels) => call({ type: 'decode', bytes, maxPixels }),
    resize: (image, width, height) => call({ type: 'resize', image, width, height }),
    encodeJpeg: (image, quality) => call({ type: 'encode', image, to: 'jpeg', quality }),
    encodePng: (image) => call({ type: 'encode', image, to: 'png' }),
    encodeWebp: (image, quality) => call({ type: 'encode', image, to: 'webp', quality }),
    async dispose() {
      const release = (await held)?.release;
      held = undefined;
      release?.();
    },
  };
}

type Answer = PromiseWithResolvers<never>;

interface RunningThread {
  readonly thread: HostThread;
  /** The answers that are waited for, by the number of their call. */
  readonly answers: Map<number, Answer>;
}

/** Starts its thread with the first call, and again when it has failed. */
class CodecThread {
  #running: RunningThread | undefined;
  #calls = 0;

  call<Call extends CodecCall>(request: Call): Promise<CodecResults[Call['type']]> {
    const { thread, answers } = (this.#running ??= this.#start());
    const answer: Answer = Promise.withResolvers();
    this.#calls += 1;
    answers.set(this.#calls, answer);
    thread.postMessage({ id: this.#calls, request }, []);
    return answer.promise;
  }

  end(): void {
    void this.#running?.thread.terminate();
  }

  #start(): RunningThread {
    const answers = new Map<number, Answer>();
    const thread = startHostThread(new URL('./codec-thread.ts', import.meta.url));
    const running: RunningThread = { thread, answers };
    thread.onMessage((message) => {
      const { id, result, failure } = message as CodecAnswer;
      const answer = answers.get(id);
      answers.delete(id);
      if (failure === undefined) answer?.resolve(result as never);
      else answer?.reject(new Error(failure));
    });
    void this.#rejectWhenEnded(running);
    return running;
  }

  async #rejectWhenEnded(running: RunningThread): Promise<void> {
    const failure = await running.thread.ended;
    if (this.#running === running) this.#running = undefined;
    const message = failure
      ? `The image codecs failed: ${failure.message}`
      : 'The image codecs have ended.';
    const reason = new CodecsUnavailableError(message, { cause: failure });
    for (const answer of running.answers.values()) answer.reject(reason);
  }
}
