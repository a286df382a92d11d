import { isEqual, type Unsubscribe } from '@zorlen/core';
import type { DescribeResult } from '../../contracts/document-protocol/calls.ts';
import type { SourceRevision } from '../../contracts/results.ts';
import type { WaitOptions } from '../waiting.ts';
import { CurrentValue } from './current-value.ts';

/** The model's parameters, described again for those who listen when the sources have changed. */
export class DocumentDescription {
  readonly #describe: (signal: AbortSignal) => Promise<DescribeResult>;
  readonly #described = new CurrentValue<DescribeResult>('document-described');
  readonly #end = new AbortController();
  #sources: SourceRevision | undefined;
  #isDue = false;

  constructor(describe: (signal: AbortSignal) => Promise<DescribeResult>) {
    this.#describe = describe;
  }

  subscribe(handler: (description: DescribeResult) => void, options?: WaitOptions): Unsubscribe {
    const leave = this.#described.subscribe(handler, options);
    void this.#refresh();
    return leave;
  }

  /** Takes the sources of each lasting evaluation; without them, they count as changed. */
  follow(sources: SourceRevision | undefined): void {
    if (sources && isEqual(sources, this.#sources)) return;
    this.#sources = sources;
    this.#isDue = true;
    void this.#refresh();
  }

  dispose(): void {
    this.#end.abort();
    this.#described.dispose();
  }

  async #refresh(): Promise<void> {
    if (!this.#isDue || !this.#described.isWatched) return;
    this.#isDue = false;
    try {
      this.#described.set(await this.#describe(this.#end.signal));
    } catch {
      this.#isDue = true; // the next listener or evaluation tries again
    }
  }
}
