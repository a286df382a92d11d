/*
 * Runs the provider as if on Windows and checks that the one watch it opens itself is on the root,
 * and that changes to a file two folders further down are still told. The platform is faked before
 * the provider is imported, while the file system stays the real one.
 */
import * as fs from 'node:fs';
import { rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { qivPathPolicy } from '../../policy.ts';

// Spying leaves the real functions in place and records their calls, so events still arrive.
vi.mock('node:fs', { spy: true });

test('holds no folder of a project on Windows, and hears all the same', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  const { NodeFsProvider } = await import('../provider.ts'); // it looks at once where it runs
  const folder = await temporaryFolder();
  await fill(folder, { 'parts/lid/lid.ts': '', 'other/a.ts': '' });
  const files = new NodeFsProvider(folder, { policy: qivPathPolicy });
  onTestFinished(() => files.dispose());
  const events: object[] = [];
  await files.watch({ paths: ['parts/lid/lid.ts'] }, (event) => events.push(event));
  // On Linux, Node.js itself opens one for each folder below, but says nothing of "recursive" there.
  const own = vi
    .mocked(fs.watch)
    .mock.calls.filter(([, options]) => Object.hasOwn(options as object, 'recursive'));
  expect(own.map(([path]) => path)).toEqual([folder]);

  // Written before the watched file, so that a wrongly told event has had its chance to come
  // first.
  await writeFile(join(folder, 'other/a.ts'), 'changed');
  await writeFile(join(folder, 'parts/lid/lid.ts'), 'changed');
  const change = { type: 'change', path: 'parts/lid/lid.ts' };
  await eventually(() => expect(events).toContainEqual(expect.objectContaining(change)));
  expect(JSON.stringify(events)).not.toContain('other');
  // Emptied so that earlier events cannot pass for those of the rename.
  events.length = 0;
  await rename(join(folder, 'parts'), join(folder, 'pieces'));
  await eventually(() => expect(events).not.toEqual([]));
});
