import type { FileHandle } from 'node:fs/promises';
import { createSerialQueue } from '@zorlen/core';

/** The model is shown the beginning and the end; an error mostly stands there. */
const headBytes = 6000;
const tailBytes = 18_000;
/** The rest is dropped: nobody reads more, and disks fill up. */
const logBytes = 64 * 1024 * 1024;

export interface CollectedOutput {
  readonly text: string;
  /** Bytes that are missing in the middle of the text. */
  readonly omitted: number;
}

/** Gathers what a command writes, in the order in which it comes. A slow disk slows the command down. */
export class CommandOutput {
  readonly #log: Pick<FileHandle, 'write'> | undefined;
  readonly #inOrder = createSerialQueue();
  #head = Buffer.alloc(0);
  #tail: Buffer[] = [];
  #tailLength = 0;
  #total = 0;

  constructor(log: Pick<FileHandle, 'write'> | undefined) {
    this.#log = log;
  }

  async take(output: AsyncIterable<Uint8Array>): Promise<void> {
    for await (const chunk of output) {
      this.#show(Buffer.from(chunk));
      await this.#inOrder(() => this.#write(chunk));
    }
  }

  collected(): CollectedOutput {
    const tail = Buffer.concat(this.#tail).subarray(-tailBytes);
    const omitted = this.#total - this.#head.length - tail.length;
    if (omitted === 0) {
      return { text: Buffer.concat([this.#head, tail]).toString('utf8'), omitted };
    }
    // A character that was cut in two is left out.
    const head = this.#head.toString('utf8').replace(/\uFFFD$/, '');
    const end = tail.toString('utf8').replace(/^\uFFFD+/, '');
    return { text: `${head}\n[… ${omitted} bytes not shown …]\n${end}`, omitted };
  }

  #show(chunk: Buffer): void {
    const room = headBytes - this.#head.length;
    if (room > 0) this.#head = Buffer.concat([this.#head, chunk.subarray(0, room)]);
    const rest = chunk.subarray(Math.max(0, room));
    this.#total += chunk.length;
    if (rest.length === 0) return;
    this.#tail.push(rest);
    this.#tailLength += rest.length;
    while (this.#tailLength - this.#tail[0]!.length >= tailBytes) {
      this.#tailLength -= this.#tail.shift()!.length;
    }
  }

  async #write(chunk: Uint8Array): Promise<void> {
    const isWithin = this.#total <= logBytes;
    if (isWithin) await this.#log?.write(chunk).catch(() => undefined); // the command counts, not its log
  }
}
