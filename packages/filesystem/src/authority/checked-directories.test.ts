/*
 * Runs `mkdirChecked` and `rmdirChecked` on temporary folders and checks their answers as well as
 * what is on the disk afterwards. `projectOf` gives each test a folder and provider of its own.
 * They share a signal that is never aborted and a writer whose claim always holds; the test of a
 * lost claim brings its own writer.
 */
import { expect, test } from 'vitest';
import { NodeFsProvider } from '../disk/provider.ts';
import { fill, temporaryFolder } from '../fixtures/folders.ts';
import { checkedRenameLimits } from './bounded-observation.ts';
import { mkdirChecked, rmdirChecked } from './checked-directories.ts';

const { signal } = new AbortController();
const writer = { assertCurrent: () => undefined };
const bytes = (text: string) => Buffer.from(text);

async function projectOf(entries: Parameters<typeof fill>[1]) {
  const folder = await temporaryFolder();
  await fill(folder, entries);
  return new NodeFsProvider(folder);
}

test('creates a folder only where nothing is, in a folder that exists', async () => {
  const project = await projectOf({ src: null, file: 'text', link: { link: 'src' } });
  const create = (path: string) => mkdirChecked(project, writer, { path, signal });
  expect(await create('src/new')).toEqual({ status: 'applied' });
  expect((await project.stat('src/new')).type).toBe('dir');
  // Each row has the path asked for, the path the conflict names and what is there. In the last
  // two rows the target is absent, so the conflict names the parent.
  for (const [path, found, actual] of [
    ['src/new', 'src/new', 'directory'],
    ['', '', 'directory'],
    ['file', 'file', bytes('text')],
    ['link', 'link', 'symlink'],
    ['file/new', 'file', bytes('text')],
    ['lib/new', 'lib', null],
  ] as const) {
    const conflicts = [
      { path: found, actual: actual instanceof Buffer ? new Uint8Array(actual) : actual },
    ];
    expect(await create(path)).toEqual({ status: 'conflict', conflicts });
  }
});

test('removes a folder only when it is empty', async () => {
  const project = await projectOf({ 'src/a': 'text', 'src/lib': null });
  const remove = (path: string) => rmdirChecked(project, writer, { path, signal });
  const result = await remove('src');
  expect(result).toMatchObject({ status: 'conflict' });
  expect(result).toHaveProperty('conflicts.length', 2);
  // The order of the conflicts is left open; the length checked above rules out extra ones.
  expect(result).toHaveProperty(
    'conflicts',
    expect.arrayContaining([
      { path: 'src/a', actual: new Uint8Array(bytes('text')) },
      { path: 'src/lib', actual: 'directory' },
    ]),
  );
  expect(await remove('src/lib')).toEqual({ status: 'applied' });
  // Removing what is already gone is a conflict with null, not a success.
  expect(await remove('src/lib')).toEqual({
    status: 'conflict',
    conflicts: [{ path: 'src/lib', actual: null }],
  });
  await expect(remove('')).rejects.toMatchObject({ code: 'EINVAL' });
});

test('changes nothing once the claim is lost', async () => {
  const project = await projectOf({ src: null });
  // Each operation asks twice, on entry and right before the change. The claim is lost at the
  // second question, after the disk was looked at, so the count must start anew for the second
  // operation.
  let asked = 0;
  const losing = {
    assertCurrent() {
      asked += 1;
      if (asked > 1) throw new Error('lost');
    },
  };
  await expect(mkdirChecked(project, losing, { path: 'new', signal })).rejects.toThrow('lost');
  asked = 0;
  await expect(rmdirChecked(project, losing, { path: 'src', signal })).rejects.toThrow('lost');
  // One listing covers both: 'new' was not created and 'src' was not removed.
  expect(await project.readdir('')).toEqual(['src']);
});

test('gives up on more than it may look at', async () => {
  // The two halves add up to the whole limit of 64 MiB, so the single byte of 'big/c' is already
  // too much.
  const half = 'x'.repeat(checkedRenameLimits.bytes / 2);
  const project = await projectOf({ 'big/a': half, 'big/b': half, 'big/c': 'x' });
  const removed = rmdirChecked(project, writer, { path: 'big', signal });
  // Should the removal resolve after all, the failure shows a short status instead of 64 MiB of
  // contents.
  await expect(removed.then(({ status }) => status)).rejects.toThrow(
    'EFBIG: too large to be checked: big',
  );
});
