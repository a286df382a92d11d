/*
 * Checks which changes reach an observer of the person's changes when a page writes over a message
 * port. The page client and the authority share one temporary root, and `take` returns what was
 * told since its last call as short strings, then empties the list. The steps build on each
 * other's files, so their order matters.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { NodeFsChannel } from './channel.ts';
import { NodeFsProviderClient } from './client.ts';
import { InternalAuthority } from './internal-authority.ts';
import type { PersonsChange } from './persons-changes.ts';
import { toNodeFsPort } from './port.ts';

test('what a page changes in a folder is told, and nothing that others have written meanwhile', async () => {
  // The temporary folder may lie behind a symbolic link, so the root is given by its real path.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-persons-')));
  onTestFinished(() => {
    for (const folder of [root, `${root}-locks`]) rmSync(folder, { recursive: true, force: true });
  });
  const authority = new InternalAuthority({
    directory: `${root}-locks`,
    isTrustedRoot: () => true,
  });
  onTestFinished(() => authority.close());
  let told: readonly PersonsChange[] = [];
  let isNeeded = true;
  const end = authority.observePerson(root, {
    isNeeded: () => isNeeded,
    changed: (changes) => (told = [...told, ...changes]),
  });
  const { port1, port2 } = new MessageChannel();
  const server = authority.servePage(toNodeFsPort(port1));
  onTestFinished(() => server.close());
  const page = new NodeFsProviderClient(new NodeFsChannel(toNodeFsPort(port2)), root);
  // A move reads as `from > to`. Other changes read as path, before and after, so a new file with
  // the text one gives `parts/a null one`.
  const take = () => {
    const taken = told.map((change) =>
      'from' in change
        ? `${change.from} > ${change.to}`
        : [change.path, ...[change.before, change.after].map(textOf)].join(' '),
    );
    told = [];
    return taken;
  };

  // An empty folder has no place to compare, so only the batch below is told.
  await page.mkdir('parts');
  await page.applyBatch([{ op: 'write', path: 'parts/a', data: bytes('one'), create: true }]);
  expect(take()).toEqual(['parts/a null one']);
  await page.writeFile('parts/a', bytes('two'));
  // The second write leaves equal bytes, so one change is told for two calls.
  await page.writeFile('parts/a', bytes('two'));
  expect(take()).toEqual(['parts/a one two']);
  // This write goes past the authority. The page still expects `two`, so its checked write ends in
  // a conflict, and the bytes of others are not told as the person's.
  writeFileSync(join(root, 'parts/a'), 'others');
  const preconditions = [{ path: 'parts/a', expected: bytes('two') }];
  await page.writeFileChecked({ path: 'parts/a', data: bytes('three'), preconditions });
  expect(take()).toEqual([]);
  await page.applyBatch([{ op: 'move', from: 'parts', to: 'old' }]);
  await page.rename('old', 'new');
  // One byte over the limit of 1,000,000: the content is not read, and the change is told with
  // undefined after it.
  await page.writeFile('large', new Uint8Array(1_000_001));
  await page.applyBatch([{ op: 'delete', path: 'new', recursive: true }]);
  expect(take()).toEqual([
    'parts > old',
    'old > new',
    'large null undefined',
    'new undefined null',
  ]);

  await authority.open(root).writeFile('by-agent', 'text');
  expect(take()).toEqual([]);
  // The same kind of write as above is told once it runs in the person's name, for the paths
  // listed.
  await authority.inPersonsName(root, ['b'], () => authority.open(root).writeFile('b', 'text'));
  // Only the file inside the root is told, without its contents.
  authority.noteSaved([join(root, 'export.stl'), join(root, '..', 'elsewhere.stl')]);
  expect(take()).toEqual(['b null text', 'export.stl undefined undefined']);
  isNeeded = false;
  await page.unlink('b');
  end();
  expect(take()).toEqual([]);
});

const bytes = (text: string) => new TextEncoder().encode(text);

const textOf = (content: Uint8Array | null | undefined) =>
  content ? new TextDecoder().decode(content) : String(content);
