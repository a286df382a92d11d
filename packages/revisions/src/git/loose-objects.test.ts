/*
 * Checks that writing a loose object succeeds when the rename is refused because the same object
 * is already in place.
 */
import * as fs from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { writeLooseObject } from './loose-objects.ts';

// Spies keep the real functions, so only rename is replaced below and files are truly written.
vi.mock('node:fs/promises', { spy: true });

test('an object may be stored on Windows while another save stores the same', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  vi.mocked(fs.rename).mockImplementation(async (from, to) => {
    await fs.copyFile(from, to); // by the other one, and Windows replaces no file that can only be read
    throw Object.assign(new Error('not permitted'), { code: 'EPERM' });
  });
  const folder = temporaryFolder();
  const name = '0'.repeat(38);
  await writeLooseObject(folder, { type: 'blob', oid: `ab${name}`, body: Buffer.from('text') });
  // The draft would show up here beside the object if it were left behind.
  expect(await fs.readdir(join(folder, 'objects/ab'))).toEqual([name]);
});
