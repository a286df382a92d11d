import { lstat, realpath } from 'node:fs/promises';
import { basename } from 'node:path';
import { randomUuid } from '@zorlen/core';
import type { ImportChoice } from '@zorlen/page-channels';
import type { PublishedImportGrant } from '@zorlen/services-frames';

/** What pages may import: exactly the files and folders that a person chose, each for the page that asked. */
export interface ImportGrants {
  /** Grants what the path leads to. A page that has too many loses its oldest one. */
  mint(path: string, kind: PublishedImportGrant['kind'], owner: string): Promise<ImportChoice>;
  /** Grants of other owners are left alone. */
  release(grants: readonly string[], owner: string): void;
  releaseOwner(owner: string): void;
  list(): PublishedImportGrant[];
}

export interface ImportGrantOptions {
  /** Hears the whole list after each change. */
  publish(grants: readonly PublishedImportGrant[]): void;
  readonly maxGrants: number;
}

export function createImportGrants({ publish, maxGrants }: ImportGrantOptions): ImportGrants {
  const grants = new Map<string, PublishedImportGrant>(); // the oldest first
  const list = () => Array.from(grants.values());
  const heldBy = (owner: string) => list().filter((grant) => grant.owner === owner);
  const release = (released: readonly PublishedImportGrant[]) => {
    for (const { grant } of released) grants.delete(grant);
    if (released.length > 0) publish(list());
  };

  return {
    async mint(chosen, kind, owner) {
      const path = await realpath(chosen);
      const identity = await identityOf(path, kind);
      const grant = randomUuid();
      grants.set(grant, { grant, path, kind, identity, owner });
      for (const { grant } of heldBy(owner).slice(0, -maxGrants)) grants.delete(grant);
      publish(list());
      return { grant, name: basename(path) };
    },
    release: (released, owner) =>
      release(heldBy(owner).filter(({ grant }) => released.includes(grant))),
    releaseOwner: (owner) => release(heldBy(owner)),
    list,
  };
}

/** The identity shows the services host when something else took the place of what was chosen. */
async function identityOf(
  path: string,
  kind: PublishedImportGrant['kind'],
): Promise<PublishedImportGrant['identity']> {
  const entry = await lstat(path, { bigint: true });
  if (kind === 'directory' && !entry.isDirectory()) {
    throw new Error('Qiv can import only the folder that was chosen.');
  }
  if (kind === 'file' && !entry.isFile()) {
    throw new Error('Qiv can import only the file that was chosen.');
  }
  return { dev: String(entry.dev), ino: String(entry.ino) };
}
