/*
 * Writes a batch of results within one change, in the order given, and answers which actions now
 * hold exactly the offered content. An entry that loses to an earlier result throws nothing and is
 * merely left out of the answer. Discovery rows are added at the end, for the accepted actions
 * alone.
 */
import {
  computeDiscoveryKey,
  type ActionDigest,
  type ComputePutRequest,
  type ComputeStoreEntry,
} from '@zorlen/runtime/compute';
import type { Change } from './counters.ts';
import { deleteRecord, insertRecord } from './records.ts';

/** Keeps the first result of each action. Answers the actions whose results are stored as they are in the entries. */
export async function publishEntries(
  change: Change,
  entries: readonly ComputeStoreEntry[],
  { discovery, signal }: Pick<ComputePutRequest, 'discovery' | 'signal'>,
): Promise<readonly ActionDigest[]> {
  const published: ActionDigest[] = [];
  for (const entry of entries) {
    signal?.throwIfAborted();
    if (await publishEntry(change, entry)) published.push(entry.actionDigest);
  }
  if (discovery !== undefined) {
    const key = computeDiscoveryKey(discovery);
    for (const digest of published) {
      // An action may be published again under the same key, and the unique pair would otherwise
      // refuse the second row.
      change.sql.run`INSERT OR IGNORE INTO discovery VALUES (${digest}, ${key})`;
    }
  }
  return published;
}

async function publishEntry(change: Change, entry: ComputeStoreEntry): Promise<boolean> {
  const { sql, counters } = change;
  const known = sql.get`
    SELECT generation, content_digest, EXISTS (
      SELECT 1 FROM retained_content WHERE content_digest = record.content_digest
    ) AS is_retained
    FROM record WHERE action_digest = ${entry.actionDigest}`;
  const isCurrent = known?.['generation'] === counters.generation;
  const isSame = known?.['content_digest'] === entry.contentDigest;
  // With X stored in this generation, X again answers true without a write, and Y answers false.
  // An older record whose content is retained refuses Y too, but X replaces it and so moves it
  // into the current generation.
  if (isCurrent || (known?.['is_retained'] && !isSame)) return isSame;
  deleteRecord(change, entry.actionDigest); // the old record is from before the store was cleared
  await insertRecord(change, entry);
  return true;
}
