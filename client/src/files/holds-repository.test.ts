import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NodeFsProviderClient } from '@zorlen/filesystem/client';
import { expect, onTestFinished, test } from 'vitest';
import { holdsRepository } from './holds-repository.ts';

test('a folder with somebody’s project in it is told from one with files and packages alone', async () => {
  const root = mkdtempSync(join(tmpdir(), 'holds-repository-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  for (const path of ['handed-in/lamp/.git', 'own/parts', 'own/node_modules/gears/.git']) {
    mkdirSync(join(root, path), { recursive: true });
  }
  const readdirEntries = async (path: string) =>
    readdirSync(join(root, path)).map((name) => ({ name, kind: 'dir' }));
  const files = { readdirEntries } as unknown as NodeFsProviderClient;
  expect(await holdsRepository(files, 'handed-in')).toBe(true);
  expect(await holdsRepository(files, 'own')).toBe(false);
  expect(await holdsRepository(files, 'gone')).toBe(false);
});
