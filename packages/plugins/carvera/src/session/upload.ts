/*
 * Holds the bytes of one program and serves them as the mill asks: the checksum, the packet count
 * and size, then single packets by number. The mill sets the pace, and each of its frames restarts
 * a silence timer. The outcome settles once, by an end or cancel frame from the mill, by a failed
 * write, by silence or by a call to fail from outside.
 */
import { after, CodedError, md5Hex } from '@zorlen/core';
import { carveraFrameType, carveraUploadPacketSize } from '../device-values.ts';
import { encodeCarveraFrame, type CarveraFrame } from '../link/frames.ts';

const SILENCE_MILLISECONDS = 30_000;
const encoder = new TextEncoder();

export type UploadOutcome = 'done' | 'refused';

/** A program on its way to the mill, which asks for it piece by piece. */
export class CarveraUpload {
  readonly #bytes: Uint8Array;
  readonly #md5: string;
  readonly #write: (frame: Uint8Array) => Promise<void>;
  readonly #settled = Promise.withResolvers<UploadOutcome>();
  #callOff: () => void = () => undefined;

  constructor(bytes: Uint8Array, write: (frame: Uint8Array) => Promise<void>) {
    this.#bytes = bytes;
    this.#md5 = md5Hex(bytes);
    this.#write = write;
    this.#settled.promise.catch(() => undefined); // it may fail before anybody waits
    this.#watch();
  }

  get outcome(): Promise<UploadOutcome> {
    return this.#settled.promise;
  }

  fail(error: unknown): void {
    this.#callOff();
    this.#settled.reject(error);
  }

  async onFrame(frame: CarveraFrame): Promise<void> {
    try {
      await this.#answer(frame);
    } catch (error) {
      // A failed write ends the upload through its outcome, so whoever passes frames in gets no
      // rejection from here.
      this.fail(error);
    }
  }

  async #answer({ type, payload }: CarveraFrame): Promise<void> {
    this.#watch();
    // An empty program still counts as one packet, with no bytes in it. With a packet size of 100,
    // 250 bytes would make 3.
    const packets = Math.max(1, Math.ceil(this.#bytes.length / carveraUploadPacketSize));
    if (type === carveraFrameType.fileMd5) {
      await this.#write(encodeCarveraFrame(type, encoder.encode(this.#md5)));
    } else if (type === carveraFrameType.fileView) {
      const view = new DataView(new ArrayBuffer(6));
      // DataView writes big-endian unless told otherwise: four bytes for the count, then two for
      // the size.
      view.setUint32(0, packets);
      view.setUint16(4, carveraUploadPacketSize);
      await this.#write(encodeCarveraFrame(type, new Uint8Array(view.buffer)));
    } else if (type === carveraFrameType.fileData && payload.length >= 4) {
      const number = payload.subarray(0, 4);
      // The payload may be a view into a larger buffer, so its own offset has to be given.
      const sequence = new DataView(payload.buffer, payload.byteOffset).getUint32(0);
      if (sequence < 1 || sequence > packets) return;
      // Packets count from 1. With a size of 100, packet 3 begins at byte 200, and of 250 bytes
      // subarray gives the last 50.
      const from = (sequence - 1) * carveraUploadPacketSize;
      const packet = this.#bytes.subarray(from, from + carveraUploadPacketSize);
      const answer = new Uint8Array(4 + packet.length);
      answer.set(number);
      answer.set(packet, 4);
      await this.#write(encodeCarveraFrame(type, answer));
    } else if (type === carveraFrameType.fileEnd || type === carveraFrameType.fileCancel) {
      this.#callOff();
      this.#settled.resolve(type === carveraFrameType.fileEnd ? 'done' : 'refused');
    }
  }

  #watch(): void {
    // Ends the timer before, so that just one runs at a time.
    this.#callOff();
    this.#callOff = after(SILENCE_MILLISECONDS, () => {
      this.fail(
        new CodedError('CARVERA_UPLOAD_SILENT', 'The mill stopped asking for the program.'),
      );
    });
  }
}
