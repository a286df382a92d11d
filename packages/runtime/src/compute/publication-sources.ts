import type { ActionDigest } from '../contracts/compute.ts';
import type { PublicationSource } from './store-adapter.ts';

/** Keeps what storing a result takes for as long as somebody evaluates its action or waits to store it. */
export class PublicationSources {
  readonly #sources = new Map<
    ActionDigest,
    { readonly source: PublicationSource; callers: number }
  >();

  get(digest: ActionDigest): PublicationSource | undefined {
    return this.#sources.get(digest)?.source;
  }

  /** The first caller's source counts. */
  retain(digest: ActionDigest, source: PublicationSource): void {
    const known = this.#sources.get(digest);
    if (known) known.callers += 1;
    else this.#sources.set(digest, { source, callers: 1 });
  }

  release(digest: ActionDigest): void {
    const known = this.#sources.get(digest);
    if (!known) return;
    known.callers -= 1;
    if (known.callers === 0) this.#sources.delete(digest);
  }
}
