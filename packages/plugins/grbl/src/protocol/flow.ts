import type { GrblStatus } from './lines.ts';

const GRBL_BUFFER_BYTES = 128; // the receive buffer of Grbl 1.1; grblHAL reports a larger one

const encoder = new TextEncoder();

/** How many bytes a line takes of the controller's buffer, with the line feed behind it. */
export const costOf = (line: string) => encoder.encode(line).length + 1;

/** Knows how full the controller's receive buffer is: each answer frees the place of the oldest line. */
export class GrblCharacterCounter {
  capacity = GRBL_BUFFER_BYTES;
  used = 0;
  readonly #costs: number[] = [];

  /** How many lines are written and not answered. */
  get pending(): number {
    return this.#costs.length;
  }

  fits(line: string): boolean {
    return this.used + costOf(line) <= this.capacity;
  }

  sent(line: string): void {
    const cost = costOf(line);
    this.#costs.push(cost);
    this.used += cost;
  }

  acknowledged(): void {
    this.used -= this.#costs.shift() ?? 0;
  }

  clear(): void {
    this.#costs.length = 0;
    this.used = 0;
  }

  /** The free bytes are the whole buffer only while nothing lies in it. */
  learn({ buffer }: GrblStatus): void {
    if (buffer && buffer.bytes > 0 && this.pending === 0) this.capacity = buffer.bytes;
  }
}
