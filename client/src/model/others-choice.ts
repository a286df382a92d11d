import type { ParameterRecord } from '@zorlen/types';
import { closeNotice, notice, showForNow, type Notice } from '../notice/state.ts';

/**
 * All who share a project have the same group of a model's values in force. This tells where others have chosen it for the
 * person, and leads back.
 */
export class OthersChoice {
  readonly #model: string;
  readonly #select: (group: string) => void;
  #notice: Notice | undefined;
  /** The group that the notice leads back to. */
  #own = '';

  constructor(model: string, select: (group: string) => void) {
    this.#model = model;
    this.#select = select;
  }

  /** Call it when others may have changed the record, with the group that was in force until then. */
  tell({ activeGroup, groups }: ParameterRecord, before: string): void {
    if (activeGroup === before) return;
    const own = this.#isTold ? this.#own : before; // others may look at one group after the other
    this.withdraw();
    if (own === activeGroup || !Object.hasOwn(groups, own)) return;
    if (notice.peek()) return; // perhaps the way back from a restore, which has brought this group
    this.#own = own;
    this.#show(`${this.#model} has the values “${activeGroup}” now.`);
  }

  /** Tells something else about the values, such as that what was being typed is refused, and still leads back. */
  tellInstead(message: string): () => void {
    return this.#isTold ? this.#show(message) : showForNow(message);
  }

  withdraw(): void {
    if (this.#isTold) closeNotice();
  }

  get #isTold(): boolean {
    return this.#notice !== undefined && notice.peek() === this.#notice;
  }

  #show(message: string): () => void {
    const own = this.#own;
    const back = { title: `Back to “${own}”`, run: () => this.#select(own) };
    const withdraw = showForNow(message, back);
    this.#notice = notice.peek();
    return withdraw;
  }
}
