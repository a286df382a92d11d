import { MillFacts } from './session/facts.ts';

const MAX_MILLS = 32;

/**
 * What is known of the mills that were connected before, by their ids. The host opens a new session after
 * every lost link, while the mill goes on with the program that was started here.
 */
export class KnownMills {
  readonly #facts = new Map<string, MillFacts>();

  factsOf(id: string): MillFacts {
    const facts = this.#facts.get(id) ?? new MillFacts();
    this.#facts.delete(id); // the latest one comes last
    this.#facts.set(id, facts);
    if (this.#facts.size > MAX_MILLS) this.#facts.delete([...this.#facts.keys()][0]!);
    return facts;
  }
}
