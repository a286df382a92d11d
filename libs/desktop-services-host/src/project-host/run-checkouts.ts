import type { InternalAuthority } from '@zorlen/filesystem';
import type { ServicesToMainFrame } from '@zorlen/services-frames';
import type { RunCheckout } from '../parts.ts';
import type { ParameterActors } from './parameter-actors.ts';

export interface RunCheckoutsOptions {
  /** The project's own folder. */
  readonly projectRoot: string;
  readonly files: Pick<InternalAuthority, 'admit'>;
  readonly parameters: Pick<ParameterActors, 'releaseRoot'>;
  /** The main process gives kernel hosts only for folders that it knows. */
  readonly post: (frame: ServicesToMainFrame) => void;
}

/**
 * The folders in which the runs of a project work, by run id. The folder of a "candidate" is served as long as it
 * is in here, and its models can be looked at.
 */
export class RunCheckouts extends Map<string, RunCheckout> {
  // Map's own constructor would call `set` before these exist, so it is given no entries.
  readonly #options: RunCheckoutsOptions;
  readonly #admissions = new Map<string, () => void>();

  constructor(options: RunCheckoutsOptions) {
    super();
    this.#options = options;
  }

  override set(runId: string, checkout: RunCheckout): this {
    if (checkout.mode === 'candidate') {
      this.#admissions.getOrInsertComputed(runId, () => this.#admit(checkout.cwd));
    }
    return super.set(runId, checkout);
  }

  override delete(runId: string): boolean {
    const checkout = this.get(runId);
    const release = this.#admissions.get(runId);
    this.#admissions.delete(runId);
    const wasThere = super.delete(runId);
    if (!checkout || !release) return wasThere;
    if (this.#isInUse(checkout.cwd)) release();
    else void this.#options.parameters.releaseRoot(checkout.cwd, release);
    return wasThere;
  }

  override clear(): void {
    for (const runId of Array.from(this.keys())) this.delete(runId);
  }

  #admit(workspaceRoot: string): () => void {
    const { projectRoot, files, post } = this.#options;
    const release = files.admit(workspaceRoot);
    if (!this.#isInUse(workspaceRoot)) {
      post({ type: 'checkout-registered', workspaceRoot, projectRoot });
    }
    return () => {
      release();
      if (!this.#isInUse(workspaceRoot)) {
        post({ type: 'checkout-released', workspaceRoot, projectRoot });
      }
    };
  }

  #isInUse(folder: string): boolean {
    return this.values().some(({ mode, cwd }) => mode === 'candidate' && cwd === folder);
  }
}
