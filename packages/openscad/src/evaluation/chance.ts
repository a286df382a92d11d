import { recordDigestOf, repeatableNumbers } from '@zorlen/core';
import type { ModelFiles } from '../files/model-files.ts';
import type { Position } from '../language/syntax.ts';

/**
 * What a model gets by chance. It depends on the model's text and values alone: a model runs again for its files, its
 * prints and its tests.
 */
export class Chance {
  readonly #files: ModelFiles;
  readonly #parameters: ReadonlyMap<string, string>;
  #seed: number | undefined;
  readonly #calls = new Map<number, number>();

  constructor(files: ModelFiles, parameters: ReadonlyMap<string, string>) {
    this.#files = files;
    this.#parameters = parameters;
  }

  /**
   * A sequence for the next call at this place. Where `$preview` is false, models may call more often, or want more
   * numbers. Calls at other places aren't moved by that.
   */
  sequenceAt(position: Position): () => number {
    this.#seed ??= this.#findSeed();
    const place = this.#files.offsetOf(position);
    const calls = this.#calls.get(place) ?? 0;
    this.#calls.set(place, calls + 1);
    return repeatableNumbers(this.#seed, place, calls);
  }

  #findSeed(): number {
    // Files are drawn finer than pictures, which special variables such as $fn say.
    const values = [...this.#parameters].filter(([name]) => !name.startsWith('$'));
    const digest = recordDigestOf({
      text: this.#files.entry.text,
      values: Object.fromEntries(values),
    });
    return Number.parseInt(digest.slice(-8), 16);
  }
}
