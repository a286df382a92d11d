import { assertRootedPath } from '@zorlen/core';
import type { PathPolicy } from '@zorlen/types';
import { refusal } from '../errors.ts';
import { isForGit } from '../policy.ts';

/** What one consumer may do with which paths. */
export class ViewAccess {
  readonly consumer: string;
  readonly #policy: PathPolicy;
  readonly #isMasked: boolean;
  readonly #agreed: string | undefined;

  constructor(consumer: string, policy: PathPolicy, isMasked: boolean, agreed?: string) {
    this.consumer = consumer;
    this.#policy = policy;
    this.#isMasked = isMasked;
    this.#agreed = agreed;
  }

  /** The canonical path, unless the consumer may not know of it. */
  readable(path: string): string {
    const rooted = assertRootedPath(path);
    if (!this.isHidden(rooted)) return rooted;
    throw refusal('ENOENT', `the ${this.consumer} view has no such path`, path);
  }

  /** The canonical path, unless the consumer may not change it. */
  writable(path: string): string {
    const rooted = assertRootedPath(path);
    if (this.mayChange(rooted)) return rooted;
    if (this.#policy.classify(rooted).consequence !== undefined) {
      throw refusal('CONSENT_REQUIRED', 'a person has to agree to changes there', path);
    }
    throw refusal('EACCES', `the ${this.consumer} view may not change this path`, path);
  }

  /** Whether the consumer may put something else there than a folder. */
  mayHoldFile(rooted: string): boolean {
    return !this.#isMasked || !isForGit(rooted);
  }

  assertMayHoldFile(path: string): void {
    if (this.mayHoldFile(assertRootedPath(path))) return;
    const reason = `the ${this.consumer} view may not write a file of this name, by which Git finds what it runs`;
    throw refusal('EACCES', reason, path);
  }

  isHidden(rooted: string): boolean {
    return this.#policy.classify(rooted).agentAccess === 'hidden';
  }

  mayChange(rooted: string): boolean {
    const { agentAccess } = this.#policy.classify(rooted);
    if (agentAccess === 'hidden') return false;
    return !this.#isMasked || agentAccess === 'read-write' || rooted === this.#agreed;
  }
}
