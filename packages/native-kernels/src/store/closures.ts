import { mkdir, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, isNotFoundError, isPlainRecord, randomUuid } from '@zorlen/core';
import { renameOver, writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { ClosureReceipt, LaunchView } from '../contract.ts';
import { closureKeyOf } from './integrity.ts';
import { readJson, renderJson } from './json-file.ts';
import { parseLaunchIndex } from './launch-index.ts';
import { launchIndexPath, receiptPath, type StoreLayout } from './layout.ts';
import { createStaging } from './staging.ts';

export type StoredReceipt = ClosureReceipt & {
  /** The folder of the closure. */
  readonly root: string;
};

export interface StoredLaunch {
  readonly launch: LaunchView;
  /** The Qiv that sealed the closure, or has last verified it. */
  readonly qivVersion: string;
}

const STAMP_BYTES = 512; // a version is some 10 characters long
const stamp = /^\{\s*"qivVersion":\s*"([^"\\]+)"/;

export async function readReceipt(
  layout: StoreLayout,
  key: string,
): Promise<StoredReceipt | undefined> {
  const root = join(layout.closures, key);
  const receipt = await readJson(join(root, receiptPath)).catch(() => undefined);
  return isReceipt(receipt) ? { ...receipt, root } : undefined;
}

/** The version stands first: starts of the application read only the head of this file. */
export async function writeReceipt(root: string, receipt: ClosureReceipt): Promise<void> {
  const { qivVersion, ...rest } = receipt;
  await writeFileAtomic(join(root, receiptPath), renderJson({ qivVersion, ...rest }), 0o644);
}

/** What a launch needs of a closure, without reading thousands of rows where the launch index has the few that count. */
export async function readLaunch(
  layout: StoreLayout,
  key: string,
): Promise<StoredLaunch | undefined> {
  const root = join(layout.closures, key);
  const [head, indexed] = await Promise.all([
    readStamp(root),
    readJson(join(root, launchIndexPath)).catch(() => undefined),
  ]);
  if (!head) return undefined;
  const index = parseLaunchIndex(indexed);
  if (head.qivVersion !== undefined && index && closureKeyOf(index.closureIntegrity) === key) {
    const { schemaVersion: _, ...launch } = index;
    return { launch: { ...launch, root }, qivVersion: head.qivVersion };
  }
  const receipt = await readReceipt(layout, key);
  return receipt && { launch: receipt, qivVersion: receipt.qivVersion };
}

/** The version in the head of a receipt, where that tells it. Undefined when there is no receipt. */
async function readStamp(root: string): Promise<{ readonly qivVersion?: string } | undefined> {
  try {
    await using file = await open(join(root, receiptPath));
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(STAMP_BYTES) });
    const qivVersion = stamp.exec(buffer.toString('utf8', 0, bytesRead))?.[1];
    return qivVersion === undefined ? {} : { qivVersion };
  } catch {
    return undefined;
  }
}

/** Puts a complete folder in its place. When another process was faster, its closure stays. */
export async function sealClosure(
  layout: StoreLayout,
  staged: string,
  key: string,
): Promise<StoredReceipt> {
  await mkdir(layout.closures, { recursive: true });
  const target = join(layout.closures, key);
  const refusal = await renameFolder(staged, target);
  if (refusal === undefined) return readSealed(layout, key);
  if (!(await readReceipt(layout, key))) {
    await retireClosure(layout, key); // what lies there is broken
    if ((await renameFolder(staged, target)) === undefined) return readSealed(layout, key);
  }
  const winner = await readReceipt(layout, key);
  if (!winner) throw refusal;
  await rm(staged, { recursive: true, force: true });
  return winner;
}

/** Answers the error when something may lie at the target already. */
async function renameFolder(from: string, to: string): Promise<unknown> {
  try {
    await renameOver(from, to);
    return undefined;
  } catch (error) {
    if (['EEXIST', 'ENOTEMPTY', 'EPERM'].includes(codeOf(error) ?? '')) return error;
    throw error;
  }
}

async function readSealed(layout: StoreLayout, key: string): Promise<StoredReceipt> {
  const receipt = await readReceipt(layout, key);
  if (receipt) return receipt;
  const target = join(layout.closures, key);
  throw new Error(`The closure sealed at ${target} has no readable receipt.`);
}

/** The closure is gone at once, however long it takes to delete its files. */
export async function retireClosure(layout: StoreLayout, key: string): Promise<void> {
  await rm(await discardClosure(layout, key), { recursive: true, force: true });
}

/** Moves a closure to a folder that is yet to be deleted, and answers the folder. */
export async function discardClosure(layout: StoreLayout, key: string): Promise<string> {
  const trash = await createStaging(layout, `gc-${randomUuid()}`);
  await renameOver(join(layout.closures, key), join(trash, key)).catch((error: unknown) => {
    if (!isNotFoundError(error)) throw error;
  });
  return trash;
}

function isReceipt(value: unknown): value is ClosureReceipt {
  if (!isPlainRecord(value)) return false;
  const texts = ['package', 'dependency', 'closureIntegrity', 'treeIntegrity', 'qivVersion'];
  return (
    texts.every((name) => typeof value[name] === 'string') &&
    Array.isArray(value['files']) &&
    Array.isArray(value['dependencyFiles'])
  );
}
