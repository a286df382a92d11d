import type { InternalAuthority } from '@zorlen/filesystem';
import type { RunCheckout } from '../parts.ts';
import type { ParameterActors } from './parameter-actors.ts';

/**
 * The folders in which the runs of a project work, by run id. The folder of a "candidate" is served as long as it
 * is in here.
 */
export class RunCheckouts extends Map<string, RunCheckout> {
  // Map's own constructor would call `set` before these exist, so it is given no entries.
  readonly #files: Pick<InternalAuthority, 'admit'>;
  readonly #parameters: Pick<ParameterActors, 'releaseRoot'>;
  readonly #admissions = new Map<string, () => void>();

  constructor(
    files: Pick<InternalAuthority, 'admit'>,
    parameters: Pick<ParameterActors, 'releaseRoot'>,
  ) {
    super();
    this.#files = files;
    this.#parameters = parameters;
  }

  override set(runId: string, checkout: RunCheckout): this {
    if (checkout.mode === 'candidate') {
      this.#admissions.getOrInsertComputed(runId, () => this.#files.admit(checkout.cwd));
    }
    return super.set(runId, checkout);
  }

  override delete(runId: string): boolean {
    const checkout = this.get(runId);
    const release = this.#admissions.get(runId);
    this.#admissions.delete(runId);
    const wasThere = super.delete(runId);
    if (!checkout || !release) return wasThere;
    const isShared = this.values().some(
      ({ mode, cwd }) => mode === 'candidate' && cwd === checkout.cwd,
    );
    if (isShared) release();
    else void this.#parameters.releaseRoot(checkout.cwd, release);
    return wasThere;
  }

  override clear(): void {
    for (const runId of Array.from(this.keys())) this.delete(runId);
  }
}
