// Git keeps each new object in a file of its own, under its id. Writing a few of them takes no process, whose start alone
// would hold up the thread for longer.

import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { deflate } from 'node:zlib';
import { randomUuid } from '@zorlen/core';
import { createSynced, renameOver } from '@zorlen/filesystem/atomic-write';
import { existsAt } from './files.ts';

const compress = promisify(deflate);

export interface LooseObject {
  readonly type: 'blob' | 'commit' | 'tag' | 'tree';
  /** The id of exactly this type and body. */
  readonly oid: string;
  readonly body: Uint8Array;
}

export async function writeLooseObject(
  gitFolder: string,
  { type, oid, body }: LooseObject,
): Promise<void> {
  const target = join(gitFolder, 'objects', oid.slice(0, 2), oid.slice(2));
  if (await existsAt(target)) return;
  await mkdir(dirname(target), { recursive: true });
  // Git cleans such names up when a writer is killed.
  const draft = join(dirname(target), `tmp_obj_${randomUuid()}`);
  try {
    const bytes = await compress(Buffer.concat([Buffer.from(`${type} ${body.length}\0`), body]));
    await createSynced(draft, READ_ONLY, (file) => file.writeFile(bytes));
    await renameOver(draft, target);
  } finally {
    await rm(draft, { force: true });
  }
}

const READ_ONLY = 0o444;
