import { setImmediate as breathe } from 'node:timers/promises';
import type { ContentDigest } from '@zorlen/core';
import { digestContent, type ActionDigest } from '@zorlen/runtime/compute';
import { readContent } from './contents.ts';
import type { Change } from './counters.ts';
import { deleteRecord } from './records.ts';
import { removeMemberships } from './retentions.ts';

/** How many records are looked up at once, before other work has its turn. */
const collectChunk = 256;

const COLLECTED_AT_ONCE = 64 * 1024 * 1024;

/**
 * Deletes records until their bytes reach the target, first those from before the store was cleared, then those that
 * were used longest ago. What a retention holds stays. Answers the bytes deleted, which may be fewer.
 */
export async function evictUnleased(change: Change, target: number): Promise<number> {
  const { sql } = change;
  let reclaimed = 0;
  while (reclaimed < target) {
    const candidates = sql.all`
      SELECT action_digest FROM evictable ORDER BY generation, used_at LIMIT ${collectChunk}`;
    if (candidates.length === 0) break;
    for (const { action_digest: digest } of candidates) {
      if (reclaimed >= target) break;
      reclaimed += deleteWithLeaves(change, digest as ActionDigest);
    }
    await breathe();
  }
  return reclaimed;
}

function deleteWithLeaves(change: Change, digest: ActionDigest): number {
  const { sql } = change;
  const required = sql.all`SELECT content_digest FROM dependency WHERE action_digest = ${digest}`;
  let reclaimed = deleteRecord(change, digest);
  for (const { content_digest: content } of required) {
    const leaves = sql.all`SELECT action_digest FROM evictable WHERE content_digest = ${content!}`;
    for (const leaf of leaves) {
      reclaimed += deleteRecord(change, leaf['action_digest'] as ActionDigest);
    }
  }
  return reclaimed;
}

/**
 * Deletes some of the records from before the store was last cleared, whether or not others need their contents, which
 * then stay. Answers the bytes deleted, or nothing when no such record is left.
 */
export function collectCleared(change: Change): number | undefined {
  const cleared = change.sql.all`
    SELECT action_digest FROM unleased
    WHERE generation < ${change.counters.generation} LIMIT ${collectChunk}`;
  if (cleared.length === 0) return undefined;
  let reclaimed = 0;
  for (const { action_digest: digest } of cleared) {
    reclaimed += deleteRecord(change, digest as ActionDigest);
    if (reclaimed >= COLLECTED_AT_ONCE) break;
  }
  return reclaimed;
}

/** The bytes of records from before the store was last cleared, as far as no retention holds them. */
export function pendingBytes({ sql, counters }: Change): number {
  const pending = sql.get`
    SELECT total(byte_length) AS bytes FROM unleased WHERE generation < ${counters.generation}`;
  return Number(pending!['bytes']);
}

/** Deletes whatever needs a content that is damaged, so that it is computed and stored again. */
export async function discardIfDamaged(change: Change, digest: ContentDigest): Promise<void> {
  const { sql } = change;
  const content = sql.get`SELECT byte_length FROM content WHERE content_digest = ${digest}`;
  if (!content) return;
  const bytes = await readContent(sql, digest, Number(content['byte_length']));
  if ((await digestContent({ bytes })) === digest) return; // it was deleted during a read, and stored again since

  const users = sql.all`
    SELECT action_digest FROM record WHERE content_digest = ${digest}
    UNION SELECT action_digest FROM dependency WHERE content_digest = ${digest}`;
  for (const user of users) {
    const action = user['action_digest'] as ActionDigest;
    removeMemberships(change, { action });
    deleteRecord(change, action);
  }
}
