import { AssimpError } from '../backend/contract.ts';

/** Objects that are made of objects can stand for more shapes than anybody could see. */
const MAX_PLACED_OBJECTS = 100_000;
const MAX_DEPTH = 50;

/** Counts the objects that a file places, each in as many others as its depth tells. */
export class PlacementLimit {
  readonly #name: string;
  #placed = 0;

  constructor(name: string) {
    this.#name = name;
  }

  count(depth: number): void {
    this.#placed += 1;
    if (this.#placed <= MAX_PLACED_OBJECTS && depth <= MAX_DEPTH) return;
    const message = `${this.#name} is made of more objects than can be shown.`;
    throw new AssimpError('LIMIT_EXCEEDED', message);
  }
}
