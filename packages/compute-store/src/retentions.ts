/*
 * Keeps the rows that hold results for a named retention, and the sum of the bytes so held. A root
 * pairs a retention with an action, and the contents that the action's record needs get rows of
 * their own, so one content may be held several times. The sum counts it once: it is added with
 * the first row and taken off with the last.
 */
import type { ActionDigest } from '@zorlen/runtime/compute';
import type { Change } from './counters.ts';

/** Holds a record with everything that it needs under the retention's name. */
export function addRoot({ sql, counters }: Change, retention: string, action: ActionDigest): void {
  sql.run`INSERT OR IGNORE INTO root VALUES (${retention}, ${action})`;
  const closure = sql.all`
    SELECT content_digest, byte_length FROM content WHERE content_digest IN (
      SELECT content_digest FROM record WHERE action_digest = ${action}
      UNION SELECT content_digest FROM dependency WHERE action_digest = ${action}
    )`;
  for (const { content_digest: content, byte_length: bytes } of closure) {
    // Has to be asked before the insert, whose own row would be found. A 4-byte content held for
    // 'a' and then for 'b' adds 4 once.
    const known = sql.get`SELECT 1 FROM retained_content WHERE content_digest = ${content!}`;
    sql.run`INSERT OR IGNORE INTO retained_content VALUES (${retention}, ${action}, ${content!})`;
    if (!known) counters.pinnedBytes += Number(bytes);
  }
}

/** Lets go of everything that a retention holds, or that is held for a record. */
export function removeMemberships(
  { sql, counters }: Change,
  of: { readonly retention?: string; readonly action?: ActionDigest },
): void {
  // The side that is not given becomes NULL, and as a comparison with NULL is never true in SQL,
  // it matches no rows.
  const { retention, action } = { retention: null, action: null, ...of };
  // Read before the delete, after which nothing tells which contents were held.
  const held = sql.all`
    SELECT DISTINCT content_digest, byte_length
    FROM retained_content JOIN content USING (content_digest)
    WHERE retention = ${retention} OR root_action = ${action}`;
  sql.run`DELETE FROM retained_content WHERE retention = ${retention} OR root_action = ${action}`;
  sql.run`DELETE FROM root WHERE retention = ${retention} OR action_digest = ${action}`;
  for (const { content_digest: content, byte_length: bytes } of held) {
    const other = sql.get`SELECT 1 FROM retained_content WHERE content_digest = ${content!}`;
    if (!other) counters.pinnedBytes -= Number(bytes);
  }
}
