import { after, codeOf, onAbort } from '@zorlen/core';
import { manifestOf } from '@zorlen/parameters';
import type { DescribeInput } from '@zorlen/runtime/client';
import type { ParameterManifest, ParameterResolution } from '@zorlen/types';
import type { RuntimeClients } from '../runtime-clients.ts';

/** A host that works on a model for so long after it changed hangs, mostly in a loop that was mended since. */
const outdatedMilliseconds = 10_000;

/** Has a model described, by another kernel host when one hangs or ends over it. */
export class ModelDescriber {
  readonly #runtimes: Pick<RuntimeClients, 'clientFor' | 'close'>;
  readonly #root: string;
  readonly #entry: string;
  #outdated = new AbortController();

  constructor(runtimes: Pick<RuntimeClients, 'clientFor' | 'close'>, root: string, entry: string) {
    this.#runtimes = runtimes;
    this.#root = root;
    this.#entry = entry;
  }

  /** The model's files have changed. */
  outdate(): void {
    this.#outdated.abort();
  }

  async describe(
    signal: AbortSignal,
    resolution?: ParameterResolution,
  ): Promise<ParameterManifest> {
    const source = { path: this.#entry };
    const input = { source, ...(resolution && { resolution }), signal };
    let hasLostHost = false;
    for (;;) {
      this.#outdated = new AbortController();
      const outdated = this.#outdated.signal;
      try {
        return await this.#describe(input, outdated);
      } catch (error) {
        const isHostLost = codeOf(error) === 'RUNTIME_TERMINATED' && !signal.aborted;
        // A model that ends a second host is itself to blame, unless it is another one by now.
        if (!isHostLost || (hasLostHost && !outdated.aborted)) throw error;
        hasLostHost = true;
      }
    }
  }

  async #describe(input: DescribeInput, outdated: AbortSignal): Promise<ParameterManifest> {
    const client = await this.#runtimes.clientFor(this.#root);
    let keepHost: (() => void) | undefined;
    const forget = onAbort(outdated, () => {
      keepHost = after(outdatedMilliseconds, () => this.#runtimes.close(this.#root));
    });
    try {
      return manifestOf(await client.describe(input));
    } finally {
      forget();
      keepHost?.();
    }
  }
}
