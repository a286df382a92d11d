/**
 * Collects numbers in a typed array that is replaced by a larger one whenever it is full, so
 * adding stays cheap on average. The length counts the numbers added, not the room there is, and
 * toArray() cuts the spare room off.
 */
type Numbers = Float32Array<ArrayBuffer> | Float64Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;

/** Numbers whose count isn't known before they are read. */
export class GrowingArray<Array extends Numbers> {
  #values: Array;
  length = 0;

  constructor(empty: Array) {
    this.#values = empty;
  }

  add(value: number): void {
    if (this.length === this.#values.length) this.#grow();
    this.#values[this.length] = value;
    this.length += 1;
  }

  push(a: number, b: number, c: number): void {
    this.add(a);
    this.add(b);
    this.add(c);
  }

  #grow(): void {
    // Taking the constructor from the current array keeps the kind of number.
    const Type = this.#values.constructor as new (length: number) => Array;
    // Twice an empty array is still empty, hence the minimum: the room goes from 0 to 1024, then
    // 2048.
    const larger = new Type(Math.max(this.#values.length * 2, 1024));
    larger.set(this.#values);
    this.#values = larger;
  }

  /** The numbers so far, in memory of their own. */
  toArray(): Array {
    return this.#values.slice(0, this.length) as Array;
  }

  /**
   * The index must be below length, as the spare room behind it reads as 0.
   */
  at(index: number): number {
    return this.#values[index]!;
  }
}

export function growingDoubles(): GrowingArray<Float64Array<ArrayBuffer>> {
  return new GrowingArray(new Float64Array());
}

export function growingFloats(): GrowingArray<Float32Array<ArrayBuffer>> {
  return new GrowingArray(new Float32Array());
}

export function growingIndices(): GrowingArray<Uint32Array<ArrayBuffer>> {
  return new GrowingArray(new Uint32Array());
}
