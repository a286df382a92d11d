import { addAbortListener } from 'node:events';
import type { ClaimedResource } from './claimed-resource.ts';

interface Claim {
  readonly paths: ReadonlySet<string>;
  readonly over: Promise<void>;
}

/** Lets claims that may touch the same files run one after the other, in the order they came. */
export class ClaimQueue {
  readonly #claims = new Set<Claim>();

  /** Settles when it is this claim's turn, which lasts until the answer is disposed. */
  async enter(resources: readonly ClaimedResource[], signal: AbortSignal): Promise<Disposable> {
    const { promise: over, resolve: finish } = Promise.withResolvers<void>();
    const claim = { paths: new Set(resources.map(({ collision }) => collision)), over };
    const earlier = Array.from(this.#claims).filter((other) => mayCollide(claim, other));
    this.#claims.add(claim);
    const leave = () => {
      this.#claims.delete(claim);
      finish();
    };
    try {
      await unlessAborted(Promise.all(earlier.map((other) => other.over)), signal);
    } catch (error) {
      leave();
      throw error;
    }
    return { [Symbol.dispose]: leave };
  }
}

/** One claim on a folder covers everything below it. */
function mayCollide(first: Claim, second: Claim): boolean {
  return coversAny(first.paths, second.paths) || coversAny(second.paths, first.paths);
}

/** Claims may have hundreds of paths, so none is compared with each of the others. */
function coversAny(folders: ReadonlySet<string>, paths: ReadonlySet<string>): boolean {
  for (const path of paths) {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) {
      if (folders.has(path.slice(0, end))) return true;
    }
  }
  return false;
}

async function unlessAborted(event: Promise<unknown>, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  using _ = addAbortListener(signal, () => reject(signal.reason as Error));
  void event.then(() => resolve());
  await promise;
}
