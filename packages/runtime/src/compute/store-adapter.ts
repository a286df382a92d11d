import type { ContentDigest } from '@zorlen/core';
import type { ActionDigest, CanonicalAction, ComputeStoreEntry } from '../contracts/compute.ts';
import { contentAction, digestAction } from './canonical-action.ts';
import { MAX_CLOSURE_BYTES, MAX_CLOSURE_ENTRIES } from './owned-encoding.ts';
import { createPublicationStaging } from './publication-staging.ts';
import type {
  ActionStore,
  CachedActionRecord,
  ContentStore,
  StoreRejection,
} from './store-contract.ts';
import { StoreReads, type StoreAccess, type StoreReadsOptions } from './store-reads.ts';

/** What a record needs besides its contents to become an entry of a store. */
export interface PublicationSource {
  readonly action: CanonicalAction;
  readonly determinism: string;
  /** The store's generation when the evaluation began. */
  readonly generation: number;
}

export interface StoreAdapterOptions extends StoreReadsOptions {
  /** The sources by the action that is evaluated or waits to be stored. */
  readonly publications: { get(digest: ActionDigest): PublicationSource | undefined };
}

export interface StoreAdapter {
  readonly contentStore: ContentStore;
  readonly actionStore: ActionStore;
  /** Reads what is stored anew, instead of remembering it. */
  forget(): void;
  /** What waits in memory to be stored. */
  heldBytes(): number;
}

/** A required result may be stored while a deferred one is. */
const STAGING_BYTES = 2 * MAX_CLOSURE_BYTES;

/**
 * Lets the reuse service work with a compute store: a record with its contents is one entry for each leaf and one for
 * the root, and they are stored together or not at all.
 */
export function adaptSession(options: StoreAdapterOptions): StoreAdapter {
  const { session, publications } = options;
  const staging = createPublicationStaging(STAGING_BYTES);
  const reads = new StoreReads(options, staging);

  const publish = async (
    record: CachedActionRecord,
    access: StoreAccess,
  ): ReturnType<ActionStore['publish']> => {
    const source = publications.get(record.actionDigest);
    if (source?.generation !== access.generation) return rejected('unavailable');
    const closure = closureOf(record, source, staging.peek);
    if ('status' in closure) return closure;
    const { generation, signal } = access;
    const request = { entries: closure, generation, durability: 'disposable' } as const;
    const answer = await session.put({ ...request, ...(signal && { signal }) });
    if (answer.status !== 'committed') return rejected(answer.status);
    if (!answer.published.includes(record.actionDigest)) return rejected('conflict');
    if (!reads.isCurrent(access)) return rejected('stale-generation');
    await reads.keep(
      record,
      closure.map(({ contentDigest, bytes }) => [contentDigest, bytes]),
    );
    return { status: 'published' };
  };

  return {
    contentStore: {
      read: ({ digest, signal }) => reads.readContent(digest, signal),
      write: staging.write,
      maintenance: staging.maintenance,
    },
    actionStore: {
      read: ({ digest, signal }) => reads.readRecord(digest, signal),
      async publish({ record, signal }) {
        try {
          return await publish(record, reads.begin(signal));
        } finally {
          staging.release([record.output.digest, ...(record.requiredContent ?? [])]);
        }
      },
      maintenance: { status: 'unsupported' },
    },
    forget: () => reads.forget(),
    heldBytes: staging.heldBytes,
  };
}

/** The entries that the record becomes, the leaves first. */
function closureOf(
  { actionDigest, output, requiredContent = [] }: CachedActionRecord,
  { action, determinism }: PublicationSource,
  staged: (digest: ContentDigest) => Uint8Array | undefined,
): readonly ComputeStoreEntry[] | StoreRejection {
  const root = staged(output.digest);
  if (root?.length !== output.size) return rejected('unavailable');
  if (requiredContent.length + 1 > MAX_CLOSURE_ENTRIES) return rejected('entry-too-large');

  let total = root.length;
  const entries: ComputeStoreEntry[] = [];
  for (const contentDigest of requiredContent) {
    const bytes = staged(contentDigest);
    if (!bytes) return rejected('unavailable');
    total += bytes.length;
    if (total > MAX_CLOSURE_BYTES) return rejected('entry-too-large');
    entries.push(leafEntry(contentDigest, bytes));
  }
  if (total > MAX_CLOSURE_BYTES) return rejected('unavailable');
  entries.push({
    action,
    actionDigest,
    contentDigest: output.digest,
    mediaType: output.mediaType,
    bytes: root,
    determinism,
    ...(requiredContent.length > 0 && { requiredContent }),
  });
  return entries;
}

export function leafEntry(contentDigest: ContentDigest, bytes: Uint8Array): ComputeStoreEntry {
  const action = contentAction(contentDigest);
  return {
    action,
    actionDigest: digestAction({ action }),
    contentDigest,
    mediaType: 'application/octet-stream',
    bytes,
    determinism: 'byte-exact',
  };
}

function rejected(reason: StoreRejection['reason']): StoreRejection {
  return { status: 'rejected', reason };
}
