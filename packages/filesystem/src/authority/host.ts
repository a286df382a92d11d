import { mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue, sha256Hex } from '@zorlen/core';
import { liesWithin, locate } from '../disk/location.ts';
import { onBehalfOf } from '../disk/system-errors.ts';
import type { ClaimWriter } from '../disk/writes/checked.ts';
import { PathQueue } from '../path-queue.ts';
import { ClaimQueue } from './claim-queue.ts';
import { canonicalResource, canonicalResources, type ClaimedResource } from './claimed-resource.ts';
import { NodeAuthorityWriterError } from './errors.ts';
import { FileLock } from './file-lock.ts';

export interface NodeFsClaim {
  readonly root: string;
  /** Rooted paths; the root itself, "", claims everything. */
  readonly paths: readonly string[];
  /** Nothing is changed through a link that lies at one of the paths. Then each folder is looked up only once. */
  readonly areOwn?: boolean;
  /** Nothing is looked up before it settles. When it fails, so does the claim. */
  readonly admission?: Promise<unknown>;
}

/**
 * Makes this process the one writer of a project folder, and its claims take turns. A folder stays this
 * process's own from its first claim until the last server has detached.
 */
export class NodeFsAuthorityHost {
  readonly #directory: string | undefined;
  readonly #arrivals = new PathQueue();
  readonly #claims = new ClaimQueue();
  readonly #locks = new Map<string, FileLock>();
  readonly #inTurn = createSerialQueue();
  #attachments = 0;

  /** The directory is where the authority keeps what it has to know about each root. */
  constructor(directory: string | undefined) {
    this.#directory = directory;
  }

  /** Answers the step that detaches again. */
  attach(): () => Promise<void> {
    this.#attachments += 1;
    let isAttached = true;
    return async () => {
      if (!isAttached) return;
      isAttached = false;
      this.#attachments -= 1;
      await this.#inTurn(() => this.#releaseUnused());
    };
  }

  identityOf(canonicalRoot: string): string {
    return sha256Hex(new TextEncoder().encode(canonicalRoot));
  }

  metadataDirectoryOf(identity: string): string {
    if (!this.#directory) {
      throw new NodeAuthorityWriterError(
        'AUTHORITY_HOST_UNCONFIGURED',
        'Node filesystem authority host is not configured.',
      );
    }
    return join(this.#directory, identity);
  }

  /** Runs the body while nobody else writes these paths. The signal only ends the waiting for that. */
  async claim<Result>(
    claim: NodeFsClaim,
    body: (writer: ClaimWriter) => Promise<Result>,
    signal: AbortSignal,
  ): Promise<Result> {
    const detach = this.attach();
    try {
      const { turn, authorityRoot } = await this.#queueUp(claim, signal);
      using _ = await turn;
      const lock = await this.#inTurn(() => this.#lock(authorityRoot));
      return await runCurrent(lock, body);
    } finally {
      await detach();
    }
  }

  /** The claims of a root queue up in the order of their calls, however long each takes to be looked up. */
  async #queueUp(
    claim: NodeFsClaim,
    signal: AbortSignal,
  ): Promise<{ readonly turn: Promise<Disposable>; readonly authorityRoot: string }> {
    const lookup = this.#lookUp(claim, signal);
    lookup.catch(() => undefined); // its turn to fail comes below
    return this.#arrivals.run(claim.root, async () => {
      const { resources, authorityRoot } = await lookup;
      return { turn: this.#claims.enter(resources, signal), authorityRoot };
    });
  }

  async #lookUp(
    { root, paths, areOwn, admission }: NodeFsClaim,
    signal: AbortSignal,
  ): Promise<{ readonly resources: ClaimedResource[]; readonly authorityRoot: string }> {
    await admission;
    const { canonicalRoot, authorityRoot } = await resolveAuthorityRoot(this, root, () =>
      signal.throwIfAborted(),
    );
    const resources = areOwn
      ? await canonicalResources(canonicalRoot, paths)
      : await Promise.all(paths.map((path) => canonicalResource(canonicalRoot, path)));
    return { resources, authorityRoot };
  }

  async #lock(authorityRoot: string): Promise<FileLock> {
    const known = this.#locks.get(authorityRoot);
    if (known?.isHeld()) return known;
    this.#locks.delete(authorityRoot);
    await known?.release();
    await mkdir(authorityRoot, { recursive: true, mode: 0o700 });
    const lock = await FileLock.take(join(authorityRoot, 'writer.lock'));
    this.#locks.set(authorityRoot, lock);
    return lock;
  }

  async #releaseUnused(): Promise<void> {
    if (this.#attachments > 0) return;
    const locks = Array.from(this.#locks.values());
    this.#locks.clear();
    await Promise.all(locks.map((lock) => lock.release()));
  }
}

/** The writer is current until the body has settled, unless the lock is lost before. */
async function runCurrent<Result>(
  lock: FileLock,
  body: (writer: ClaimWriter) => Promise<Result>,
): Promise<Result> {
  let isOver = false;
  const writer: ClaimWriter = {
    assertCurrent() {
      if (!isOver && lock.isHeld()) return;
      throw new NodeAuthorityWriterError(
        'AUTHORITY_CLAIM_LOST',
        'The claim on this folder has ended. Nothing more is written under it.',
      );
    },
  };
  try {
    return await body(writer);
  } finally {
    isOver = true;
  }
}

export interface AuthorityRoot {
  readonly canonicalRoot: string;
  readonly identity: string;
  /** The real path of the root's metadata directory, which the first claim creates. */
  readonly authorityRoot: string;
}

/** Finds where the authority keeps a root's metadata. `assertLive` can end that between its steps. */
export function resolveAuthorityRoot(
  authority: NodeFsAuthorityHost,
  requestedRoot: string,
  assertLive: () => void,
): Promise<AuthorityRoot> {
  return onBehalfOf('', async () => {
    assertLive();
    const canonicalRoot = await realpath(requestedRoot);
    assertLive();
    const identity = authority.identityOf(canonicalRoot);
    const { realPath: authorityRoot } = await locate(authority.metadataDirectoryOf(identity));
    assertLive();
    if (overlap(canonicalRoot, authorityRoot)) {
      throw new NodeAuthorityWriterError(
        'AUTHORITY_ROOT_OVERLAP',
        'Filesystem authority metadata and authored content roots must be disjoint.',
      );
    }
    return { canonicalRoot, identity, authorityRoot };
  });
}

function overlap(first: string, second: string): boolean {
  return liesWithin(first, second) || liesWithin(second, first);
}
