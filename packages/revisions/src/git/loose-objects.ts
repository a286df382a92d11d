// Git keeps each new object in a file of its own, under its id. Writing a few of them takes no process, whose start alone
// would hold up the thread for longer.

import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { constants, createDeflate, deflate } from 'node:zlib';
import { randomUuid } from '@zorlen/core';
import { createSynced } from '@zorlen/filesystem/atomic-write';
import { treeBody, type TreeObjectNode } from '../objects/tree-ids.ts';
import { existsAt, placeObject } from './files.ts';
import { makeRepositoryFolder } from '../records/repository-folder.ts';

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
  await makeRepositoryFolder(dirname(target));
  // Git cleans such names up when a writer is killed.
  const draft = join(dirname(target), `tmp_obj_${randomUuid()}`);
  try {
    const bytes = body.length < LARGE_BODY ? await packed(type, body) : packing(type, body);
    await createSynced(draft, READ_ONLY, (file) => file.writeFile(bytes));
    await placeObject(draft, target);
  } finally {
    await rm(draft, { force: true });
  }
}

const READ_ONLY = 0o444;

export function hasLooseObject(gitFolder: string, oid: string): Promise<boolean> {
  return existsAt(join(gitFolder, 'objects', oid.slice(0, 2), oid.slice(2)));
}

/**
 * The ids of all objects, or nothing where some lie in packs or elsewhere. Git would look through its folders once for
 * each object that is missing, which took a third of the first save of 50,000 files.
 */
export async function looseObjects(gitFolder: string): Promise<ReadonlySet<string> | undefined> {
  const objects = join(gitFolder, 'objects');
  const namesIn = (folder: string) => readdir(join(objects, folder)).catch(() => []);
  const hasPacks = (await namesIn('pack')).some((name) => name.endsWith('.pack'));
  if (hasPacks || (await existsAt(join(objects, 'info', 'alternates')))) return undefined;
  const folders = (await namesIn('')).filter((name) => /^[0-9a-f]{2}$/.test(name));
  const ids = await Promise.all(
    folders.map(async (folder) => (await namesIn(folder)).map((name) => folder + name)),
  );
  return new Set(ids.flat());
}

/** Writes a folder of files into a repository that is gone in a moment, so nothing waits for the disk. */
export async function writePassingTree(gitFolder: string, tree: TreeObjectNode): Promise<void> {
  const write = async (type: LooseObject['type'], oid: string, body: Uint8Array) => {
    const folder = join(gitFolder, 'objects', oid.slice(0, 2));
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, oid.slice(2)), await packed(type, body));
  };
  for (const entry of tree.entries) {
    if (entry.type === 'blob') await write('blob', entry.oid, entry.content);
  }
  await write('tree', tree.oid, treeBody(tree.entries));
}

const level = constants.Z_BEST_SPEED; // as Git does

function packed(type: LooseObject['type'], body: Uint8Array): Promise<Buffer> {
  return compress(Buffer.concat([headerOf(type, body), body]), { level });
}

/** Several of this size are written side by side, and would take three times as much memory if they were packed at once. */
const LARGE_BODY = 256 * 1024; // bytes

function packing(type: LooseObject['type'], body: Uint8Array): AsyncIterable<Buffer> {
  const pieces = createDeflate({ level, chunkSize: LARGE_BODY });
  pieces.write(headerOf(type, body));
  pieces.end(body);
  return pieces;
}

function headerOf(type: LooseObject['type'], body: Uint8Array): Buffer {
  return Buffer.from(`${type} ${body.length}\0`);
}
