import type { SQLTagStore } from 'node:sqlite';
import { setImmediate as breathe } from 'node:timers/promises';
import type { ContentDigest } from '@zorlen/core';

const PART_BYTES = 1024 * 1024; // written in a few milliseconds

/** Adds a reference to a content, and the content itself where it is new. */
export async function addContent(
  sql: SQLTagStore,
  digest: ContentDigest,
  bytes: Uint8Array,
): Promise<void> {
  if (referToContent(sql, digest)) return;
  sql.run`INSERT INTO content VALUES (${digest}, ${bytes.length}, 1)`;
  for (let position = 0; position < bytes.length; position += PART_BYTES) {
    const part = bytes.subarray(position, position + PART_BYTES);
    sql.run`INSERT INTO content_part VALUES (${digest}, ${position}, ${part})`;
    if (part.length === PART_BYTES) await breathe();
  }
}

/** Whether the content is there. */
export function referToContent(sql: SQLTagStore, digest: ContentDigest): boolean {
  const { changes } = sql.run`UPDATE content SET refs = refs + 1 WHERE content_digest = ${digest}`;
  return changes === 1;
}

/** A content goes with its last reference. */
export function releaseContent(sql: SQLTagStore, digest: ContentDigest): void {
  sql.run`UPDATE content SET refs = refs - 1 WHERE content_digest = ${digest}`;
  sql.run`DELETE FROM content WHERE content_digest = ${digest} AND refs <= 0`;
}

/** Whoever reads checks the digest: meanwhile the content may have gone. */
export async function readContent(
  sql: SQLTagStore,
  digest: ContentDigest,
  byteLength: number,
): Promise<Uint8Array> {
  const content = new Uint8Array(byteLength);
  for (let position = 0; position < byteLength; position += PART_BYTES) {
    if (position > 0) await breathe();
    const part = sql.get`
      SELECT bytes FROM content_part WHERE content_digest = ${digest} AND position = ${position}`;
    if (part) content.set(part['bytes'] as Uint8Array, position);
  }
  return content;
}
