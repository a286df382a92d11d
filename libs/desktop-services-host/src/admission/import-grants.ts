import { isAbsolute } from 'node:path';
import { waitAtMost } from '@zorlen/core';
import type { ImportGrant } from '@zorlen/filesystem';
import type { PublishedImportGrant } from '@zorlen/services-frames';
import { z } from 'zod';

/** A page may use a grant before the list that names it has come here. */
const importGrantWaitMilliseconds = 2000;

const publishedGrant = z.object({
  grant: z.string(),
  path: z.string().refine(isAbsolute),
  kind: z.literal(['directory', 'file']),
  identity: z.object({ dev: z.string(), ino: z.string() }),
  owner: z.string(),
});

/** What people chose to import from, as the main process published it last. */
export class ImportGrants {
  #held: ReadonlyMap<string, PublishedImportGrant> = new Map();
  #nextList = Promise.withResolvers<void>();

  /** Takes the whole list. Entries that are no grants are left out. */
  publish(grants: readonly unknown[]): void {
    const held = grants.flatMap((entry) => publishedGrant.safeParse(entry).data ?? []);
    this.#held = new Map(held.map((grant) => [grant.grant, grant]));
    const { resolve } = this.#nextList;
    this.#nextList = Promise.withResolvers();
    resolve();
  }

  /** What the grant names, if it was given to this owner. */
  async find(grant: string, owner: string | undefined): Promise<ImportGrant | undefined> {
    if (owner === undefined) return undefined;
    const deadline = performance.now() + importGrantWaitMilliseconds;
    while (!this.#held.has(grant) && performance.now() < deadline) {
      await waitAtMost(deadline - performance.now(), this.#nextList.promise);
    }
    const held = this.#held.get(grant);
    if (held?.owner !== owner) return undefined;
    const { path, kind, identity } = held;
    return { path, kind, identity };
  }
}
