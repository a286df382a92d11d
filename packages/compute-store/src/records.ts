/*
 * Adds and removes single records while keeping two tallies in step: the references that hold a
 * content, and the change's counts of entries and bytes. A record stands for one reference to its
 * own content and one to each distinct content it requires, and removing it releases the same
 * ones. The counters are altered in memory only, so whoever runs the change has to write them
 * back.
 */
import type { ContentDigest } from '@zorlen/core';
import {
  canonicalizeComputeAction,
  type ActionDigest,
  type ComputeStoreEntry,
} from '@zorlen/runtime/compute';
import { addContent, referToContent, releaseContent } from './contents.ts';
import type { Change } from './counters.ts';

/** Adds an entry whose action has no record. */
export async function insertRecord(
  { sql, counters }: Change,
  { actionDigest, contentDigest, bytes, requiredContent = [], ...entry }: ComputeStoreEntry,
): Promise<void> {
  // The record's foreign key needs the content's row to be there first.
  await addContent(sql, contentDigest, bytes);
  sql.run`
    INSERT INTO record VALUES (
      ${actionDigest}, ${contentDigest}, ${bytes.length}, ${counters.generation},
      ${canonicalizeComputeAction(entry.action)}, ${entry.mediaType}, ${entry.determinism}, ${Date.now()}
    )`;
  // A list of A, A, B gives two rows: the repeated A would break the primary key.
  for (const required of new Set(requiredContent)) {
    referToContent(sql, required);
    sql.run`INSERT INTO dependency VALUES (${actionDigest}, ${required})`;
  }
  counters.entries += 1;
  counters.logicalBytes += bytes.length;
}

/** Answers the record's bytes, 0 when there is none. */
export function deleteRecord({ sql, counters }: Change, digest: ActionDigest): number {
  const record = sql.get`
    SELECT content_digest, byte_length, generation FROM record WHERE action_digest = ${digest}`;
  if (!record) return 0;
  // Has to be read before the delete, whose cascade takes these rows along.
  const required = sql.all`SELECT content_digest FROM dependency WHERE action_digest = ${digest}`;
  sql.run`DELETE FROM record WHERE action_digest = ${digest}`; // what refers to the record goes with it
  for (const content of [record, ...required]) {
    releaseContent(sql, content['content_digest'] as ContentDigest);
  }
  const bytes = Number(record['byte_length']);
  // The counters cover the current generation only: a 5-byte record from before a clear answers 5
  // but lowers neither count.
  if (record['generation'] === counters.generation) {
    counters.entries -= 1;
    counters.logicalBytes -= bytes;
  }
  return bytes;
}
