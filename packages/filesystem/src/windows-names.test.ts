/*
 * Checks against a real temporary folder that `writeFile` refuses names Windows can't have, with
 * `process.platform` faked so that the rule applies on other systems too.
 */
import { readdir } from 'node:fs/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { NodeFsProvider } from './disk/provider.ts';
import { temporaryFolder } from './fixtures/folders.ts';

test('writes nothing on Windows under a name that would lead to a device or to another file', async () => {
  const folder = await temporaryFolder();
  const files = new NodeFsProvider(folder);
  onTestFinished(() => files.dispose());
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  for (const path of ['part:1.scad', 'con', 'NUL.txt', 'lid.', 'parts /lid.scad']) {
    await expect(files.writeFile(path, 'text'), path).rejects.toThrow('Windows can’t have');
  }
  // `console` merely begins with the device name `con`, so it must pass; as the only file left, it
  // shows that the refused writes made none.
  await files.writeFile('console.scad', 'text');
  expect(await readdir(folder)).toEqual(['console.scad']);
});
