/*
 * Takes one blob and then one closure through a store in a temporary folder while `playScanner` is
 * at work. The steps build on each other: the closure is staged in the attempt's folder, sealed
 * from there, and discarded from where it was sealed.
 */
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { playScanner } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import type { ClosureReceipt } from '../contract.ts';
import { publishBlob } from './blobs.ts';
import { discardClosure, sealClosure, writeReceipt } from './closures.ts';
import { storeLayout } from './layout.ts';
import { createStaging } from './staging.ts';

test('a virus scanner delays what is put into the store on Windows, and refuses nothing', async () => {
  const root = await mkdtemp(join(tmpdir(), 'qiv-store-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const layout = storeLayout(root);
  const staging = await createStaging(layout, 'attempt');
  onTestFinished(playScanner());

  const bytes = Buffer.from('a file of a kernel');
  const key = sha256Hex(bytes);
  // The pin is the key itself in base64, so `publishBlob` writes no alias.
  const integrity = `sha256-${Buffer.from(key, 'hex').toString('base64')}`;
  const blob = await publishBlob(layout, { bytes, key, integrity, staging });
  expect(await readFile(blob)).toEqual(bytes);

  const staged = join(staging, 'closure');
  await mkdir(staged);
  const receipt = { qivVersion: '1', package: 'p', dependency: 'd', closureIntegrity: 'c' };
  const lists = { treeIntegrity: 't', files: [], dependencyFiles: [] };
  await writeReceipt(staged, { ...receipt, ...lists } as unknown as ClosureReceipt);
  // `sealClosure` doesn't compare the key with `closureIntegrity`, so the blob's key serves as the
  // folder name.
  expect(await sealClosure(layout, staged, key)).toMatchObject(receipt);
  const trash = await discardClosure(layout, key);
  // A missing closure wouldn't make `discardClosure` fail; only the listing shows that the folder
  // was moved.
  expect(await readdir(trash)).toContain(key);
});
