/*
 * Exercises writes, moves, removals and file modes on a real disk, mostly through NodeFsProvider.
 * Tests that need to step into the middle of a write use Publisher or the functions of
 * atomic-write directly, and interfere through a callback, a child process or a mocked `link`.
 * Folder and provider are made anew before each test and shared with the helpers through two
 * variables. Many checks list the folder with Node.js itself, since the provider's own listing
 * hides temporary siblings.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import promises, {
  chmod,
  link,
  lstat,
  mkdir,
  readdir,
  readlink,
  rename,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { playScanner } from '@zorlen/core/testing';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import { qivPathPolicy } from '../../policy.ts';
import { descriptorsAreReachable } from '../descriptors.ts';
import { NodeFsProvider } from '../provider.ts';
import { RootFolder } from '../root-folder.ts';
import { placeIfFree, removeOldName, writeFileAtomic } from './atomic-write.ts';
import { fillWithBytes } from './fill.ts';
import { Publisher, type FileWrite } from './publish.ts';

let folder: string;
let files: NodeFsProvider;

beforeEach(async () => {
  folder = await temporaryFolder();
  files = new NodeFsProvider(folder, { policy: qivPathPolicy });
});

/**
 * The mask drops the file type, which `mode` holds as well.
 */
const permissionsOf = async (path: string) => (await stat(join(folder, path))).mode & 0o777;

test('writes text and bytes, creates folders and keeps permissions', async () => {
  await files.writeFile('a/b/part.kcl', 'größer');
  expect(await textOf(folder, 'a/b/part.kcl')).toBe('größer');
  // With a umask of 0o022, for example, this is 0o644.
  expect(await permissionsOf('a/b/part.kcl')).toBe(0o666 & ~process.umask());

  // A new file made from 0o666 has no execute bits, so finding 0o757 after the second write shows
  // that the permissions came from the replaced file.
  await chmod(join(folder, 'a/b/part.kcl'), 0o757);
  await files.writeFile('a/b/part.kcl', new Uint8Array([1, 2]));
  expect(await files.readFile('a/b/part.kcl')).toEqual(new Uint8Array([1, 2]));
  expect(await permissionsOf('a/b/part.kcl')).toBe(0o757);
  expect(await readdir(join(folder, 'a/b'))).toEqual(['part.kcl']);
});

test('writes the bytes as they were when it was called', async () => {
  const bytes = Buffer.from('part');
  const written = files.writeFile('part.kcl', bytes);
  // The buffer changes before the write is awaited. If the provider still read from it later, the
  // file would hold `xxxx`.
  bytes.fill('x');
  await written;
  expect(await textOf(folder, 'part.kcl')).toBe('part');
});

// `я` takes two bytes, so the first name has 254 bytes and the second 251 + 4 = 255. Neither
// leaves room for the ending of a temporary sibling, so temporarySiblingOf has to cut the name.
// With a process number of five digits, 255 - 1 - 47 = 207 bytes remain: 103 whole letters and
// half of one, which must be dropped.
test.each(['я'.repeat(127), `${'x'.repeat(251)}.kcl`])(
  'writes a file whose name fills 255 bytes',
  async (name) => {
    await files.writeFile(name, 'long');
    expect(await files.readdir('')).toEqual([name]);
  },
);

test('writes a stream without holding it, and takes everything back when it fails', async () => {
  // Each chunk is filled with its own index, so that a lost, repeated or swapped one changes the
  // result.
  const chunks = Array.from({ length: 5 }, (_, index) => new Uint8Array(200_000).fill(index));
  await files.writeFileStream('deep/er/large.bin', ReadableStream.from(chunks));
  expect(Buffer.concat(chunks).equals(await files.readFile('deep/er/large.bin'))).toBe(true);

  await files.writeFile('kept/old.txt', 'old');
  // The first path has an old file that must survive, the second needs two new folders that must
  // be gone again.
  for (const path of ['kept/old.txt', 'new/folder/file.txt']) {
    await expect(files.writeFileStream(path, broken())).rejects.toThrow('the network went away');
  }
  // The folder name is longer than a file system takes, so here the folders fail and not the
  // stream. The listing at the end shows that `new` doesn't stay behind either.
  const nameless = `new/${'x'.repeat(300)}/file.txt`;
  await expect(files.writeFileStream(nameless, broken())).rejects.toMatchObject({
    code: 'ENAMETOOLONG',
  });
  expect(await textOf(folder, 'kept/old.txt')).toBe('old');
  expect(await readdir(join(folder, 'kept'))).toEqual(['old.txt']);
  expect((await readdir(folder)).toSorted()).toEqual(['deep', 'kept']);
});

function broken(): ReadableStream<Uint8Array> {
  // Some bytes arrive before the error, so that the source breaks off in the middle and not at
  // once.
  return ReadableStream.from(
    (async function* () {
      yield new Uint8Array(10);
      throw new Error('the network went away');
    })(),
  );
}

describe('refuses to write', () => {
  test.each([
    ['the root', '', 'EISDIR'],
    ['a folder', 'folder', 'EISDIR'],
    ['a link', 'link.txt', 'ELOOP'],
    ['a link that leads out of the root', 'out/new.txt', 'ENOENT'],
    ['below a file', 'file.txt/below', 'ENOTDIR'],
    ['through a link to a hidden folder', 'git/config', 'ELOOP'],
    ['outside the root', '../new.txt', 'PATH_OUTSIDE_ROOT'],
  ])('%s', async (_, path, code) => {
    await fill(folder, {
      folder: null,
      '.git/config': '[core]',
      'file.txt': 'text',
      'link.txt': { link: 'file.txt' },
      out: { link: '..' },
      git: { link: '.git' },
    });
    // The listing includes hidden names, so a temporary sibling or a new folder left in the root
    // by a refused write would show.
    const before = await readdir(folder);
    await expect(files.writeFile(path, 'new')).rejects.toMatchObject({
      code,
      applicationState: 'known-not-applied',
    });
    expect(await readdir(folder)).toEqual(before);
    expect(await readlink(join(folder, 'link.txt'))).toBe('file.txt');
    expect(await textOf(folder, 'file.txt')).toBe('text');
  });
});

/**
 * Goes past the provider and its policy. The given fields are spread last and win over the
 * defaults, so a test names only the step that it disturbs.
 */
function publish(write: Partial<FileWrite>): Promise<void> {
  return new Publisher(new RootFolder(folder)).publishOne({
    path: 'way/part.kcl',
    fillTemporary: fillWithBytes(new TextEncoder().encode('new')),
    ...write,
  });
}

describe('while others change the folder', () => {
  test('publishes nothing through a parent that became a link', async () => {
    await fill(folder, { 'way/part.kcl': 'old', other: null });
    // Swaps the parent once the sibling is full and before putInPlace asks whether the path still
    // leads to the held folder. From then on `way` leads to `other`, and the held folder is called
    // `aside`.
    const fillAndSwap: FileWrite['fillTemporary'] = async (sibling) => {
      const filled = await fillWithBytes(new Uint8Array(3))(sibling);
      await rename(join(folder, 'way'), join(folder, 'aside'));
      await symlink('other', join(folder, 'way'));
      return filled;
    };
    await expect(publish({ fillTemporary: fillAndSwap })).rejects.toThrow(
      'refusing to replace a file through a changed parent',
    );
    expect(await textOf(folder, 'aside/part.kcl')).toBe('old');
    // A path through a descriptor follows the folder to its new name, so the sibling can still be
    // removed. A plain path would now look for it in `other`.
    if (descriptorsAreReachable) {
      expect(await readdir(join(folder, 'aside'))).toEqual(['part.kcl']);
    }
    expect(await readdir(join(folder, 'other'))).toEqual([]);
  });

  test('a file that must be new never replaces one that appeared in the last moment', async () => {
    // Runs after admitTarget has found the name free, so only placeIfFree can notice this file.
    const beforeReplace = () => writeFile(join(folder, 'way/part.kcl'), 'theirs');
    await expect(publish({ create: true, beforeReplace })).rejects.toMatchObject({
      code: 'EEXIST',
    });
    expect(await textOf(folder, 'way/part.kcl')).toBe('theirs');
    expect(await readdir(join(folder, 'way'))).toEqual(['part.kcl']);
  });

  test.each([
    [
      'another file',
      async (target: string) => {
        // The rename puts another entry at the target, so findWritten no longer finds the one that
        // was written.
        await writeFile(`${target}.new`, 'theirs');
        await rename(`${target}.new`, target);
      },
    ],
    [
      'other bytes', // like another file that got the same inode number
      async (target: string) => {
        // Writing in place keeps the inode, so the changed modification time has to tell that
        // someone else wrote.
        await writeFile(target, 'theirs');
        await utimes(target, 1, 1);
      },
    ],
  ])(
    'a write that was overtaken by %s right after it landed counts as applied',
    async (_, overtake) => {
      // `isIntact` is called after the rename, which makes it the place to overtake a write that
      // has landed. The sibling is really filled, since putInPlace needs a file to rename.
      const fillAndBeOvertaken: FileWrite['fillTemporary'] = async (sibling) => {
        await fillWithBytes(new Uint8Array(3))(sibling);
        return {
          isIntact: async () => {
            await overtake(join(folder, 'way/part.kcl'));
            return false;
          },
        };
      };
      await publish({ fillTemporary: fillAndBeOvertaken });
      expect(await textOf(folder, 'way/part.kcl')).toBe('theirs');
    },
  );

  test('tells when the bytes in place are not those that were written', async () => {
    // Nobody else touches the target here. Entry and modification time still match what was
    // written, so verifyPublished has no other writer to blame and passes the failure on.
    const fillWrongly = publish({
      fillTemporary: async (sibling) => {
        await fillWithBytes(new Uint8Array(3))(sibling);
        return { isIntact: async () => false };
      },
    });
    await expect(fillWrongly).rejects.toMatchObject({
      code: 'WRITE_VERIFICATION_FAILED',
      message: 'committed bytes could not be verified',
      applicationState: 'potentially-applied',
    });
  });
});

/**
 * Has to match the pattern in siblings.ts, or the sweep would pass over these files.
 */
function siblingOf(writer: number): string {
  return `.part.kcl.${writer}.${crypto.randomUUID()}.tmp`;
}

test('removes what crashed writers left behind, once for each folder', async () => {
  const gone = 2 ** 22 + 1; // no system gives a process so large a number
  const [orphan, fresh] = [siblingOf(gone), siblingOf(gone)];
  const [own, abandoned] = [siblingOf(process.pid), siblingOf(process.pid)];
  // Sets the time after writing, since the write itself would renew it.
  const age = async (name: string, minutes: number) => {
    const then = new Date(Date.now() - minutes * 60_000);
    await writeFile(join(folder, name), 'half');
    await utimes(join(folder, name), then, then);
  };
  // For a writer that is gone the limit is one minute: 2 minutes are enough, 0 are not. For one
  // that is alive, here this process, it is 24 hours: 23 are too few, 25 are enough.
  await age(orphan, 2);
  await age(fresh, 0);
  await age(own, 23 * 60);
  await age(abandoned, 25 * 60);

  await mkdir(join(folder, 'empty'));
  // Listings hide this sibling, so the folder looks empty and rmdir has to succeed all the same.
  await age(`empty/${orphan}`, 2);
  await files.rmdir('empty');
  await files.writeFile('part.kcl', 'new');
  expect((await readdir(folder)).toSorted()).toEqual([fresh, own, 'part.kcl'].toSorted());
  expect(await files.readdir('')).toEqual(['part.kcl']);

  // The first write has swept this folder already, so an orphan that turns up now stays.
  await age(orphan, 2);
  await files.writeFile('part.kcl', 'newer');
  expect(await readdir(folder)).toContain(orphan);
});

test('a writer that is killed leaves whole files', async () => {
  const program = join(import.meta.dirname, '../../fixtures/write-forever.ts');
  const killAfter = async (milliseconds: number) => {
    const project = join(folder, String(milliseconds));
    await mkdir(project);
    const writer = spawn(process.execPath, [program, project]);
    await once(writer.stdout, 'data');
    // The delay counts from the first output, as the start of a process takes a varying time.
    await wait(milliseconds); // somewhere in the middle
    writer.kill('SIGKILL');
    await once(writer, 'exit');
    // One digit and 999999 repeats of it: a file cut short or mixed from two writes with different
    // digits doesn't match.
    expect(await textOf(project, 'part.kcl')).toMatch(/^(\d)\1{999999}$/);
  };
  await Promise.all([0, 7, 20].map(killAfter)); // side by side, since a busy machine takes long to start each
});

test('renames over a file, does nothing for the same path, and refuses places that cannot be', async () => {
  await fill(folder, { 'a/file': 'a', b: 'b' });
  await files.rename('a/file', 'b');
  expect(await textOf(folder, 'b')).toBe('a');
  await files.rename('b', './b');
  // A folder can't go below itself, and the root can be neither moved nor replaced.
  for (const [from, to] of [
    ['a', 'a/below'],
    ['', 'b'],
    ['b', ''],
    ['', ''],
  ] as const) {
    await expect(files.rename(from, to)).rejects.toMatchObject({ code: 'EINVAL' });
  }
});

test.each(['from', 'to'])(
  'a save under the name "%s" between the two steps of a move is kept',
  async (name) => {
    const [from, to, saved] = [join(folder, 'from'), join(folder, 'to'), join(folder, name)];
    await writeFile(from, 'old');
    const moved = await lstat(from);
    expect(await placeIfFree(from, to, 'to')).toBe(true);
    // Saving by rename puts a new entry under the name, which removeOldName can tell from `moved`.
    // Saved under `from`, it has to end up at `to`; saved under `to`, it has to stay there while
    // the old name goes.
    await writeFile(`${saved}.new`, 'saved');
    await rename(`${saved}.new`, saved);
    await removeOldName(from, to, moved);
    expect(await textOf(to)).toBe('saved');
    expect(await readdir(folder)).toEqual(['to']);
  },
);

test('makes and moves files on a disk without links, and replaces none', async () => {
  vi.spyOn(promises, 'link').mockRejectedValue(Object.assign(new Error(), { code: 'EISDIR' }));
  // Without this call, modules that import `link` by name would keep the real function. After the
  // mock is restored, the same holds the other way round.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const outcomes: string[] = [];
  // The order matters: the first move takes the name `c`, so the second must fail and leave `b`
  // where it is.
  for (const entry of [
    { op: 'write', path: 'a', data: new Uint8Array(), create: true },
    { op: 'write', path: 'b', data: new Uint8Array() },
    { op: 'move', from: 'a', to: 'c' },
    { op: 'move', from: 'b', to: 'c' },
  ] as const) {
    const [receipt] = await files.applyBatch([entry]);
    outcomes.push(receipt!.outcome);
  }
  expect(outcomes).toEqual(['applied', 'applied', 'applied', 'failed']);
  expect(await readdir(folder)).toEqual(['b', 'c']);
});

test('a virus scanner delays changes on Windows, and refuses none', async () => {
  // The scanner starts here, and the function that playScanner returns is called when the test
  // ends.
  onTestFinished(playScanner());
  for (const entry of [
    { op: 'write', path: 'new', data: Buffer.from('old'), create: true },
    { op: 'write', path: 'new', data: Buffer.from('text') },
    { op: 'move', from: 'new', to: 'moved' },
    { op: 'write', path: 'gone', data: new Uint8Array() },
    { op: 'delete', path: 'gone' },
  ] as const) {
    expect(await files.applyBatch([entry])).toMatchObject([{ outcome: 'applied' }]);
  }
  await writeFileAtomic(join(folder, 'own'), 'record');
  expect(await readdir(folder)).toEqual(['moved', 'own']);
  expect(await textOf(join(folder, 'moved'))).toBe('text');
});

test('moves a file to another letter case where both are one name', async () => {
  await fill(folder, { 'Box.ts': '' });
  // A second hard link gives one inode both names, so the target exists and is the source itself.
  // The move must not take it for another file in the way.
  await link(join(folder, 'Box.ts'), join(folder, 'box.ts')); // as such a disk finds it
  const [receipt] = await files.applyBatch([{ op: 'move', from: 'Box.ts', to: 'box.ts' }]);
  expect(receipt).toMatchObject({ outcome: 'applied' });
});

test('reads and sets whether a file is executable', async () => {
  await fill(folder, { tool: '', folder: null });
  // Only the owner may execute this file, and that is enough for `100755`.
  await chmod(join(folder, 'tool'), 0o744);
  expect(await files.getFileMode('tool')).toBe('100755');
  await files.setFileMode('tool', '100644');
  expect(await permissionsOf('tool')).toBe(0o644);
  expect(await files.getFileMode('tool')).toBe('100644');
  await expect(files.getFileMode('folder')).rejects.toMatchObject({ code: 'EINVAL' });
});

test('removes links and not what they lead to', async () => {
  await fill(folder, { 'a/file': 'a', way: { link: 'a' } });
  // lstat tells of the link itself, which counts as a file, while stat follows it to the folder.
  expect(await files.lstat('way')).toMatchObject({ type: 'file' });
  expect(await files.stat('way')).toMatchObject({ type: 'dir' });
  expect(await files.lstat('')).toMatchObject({ type: 'dir' });
  await files.unlink('way');
  expect(await files.exists('way')).toBe(false);
  expect(await files.exists('a/file')).toBe(true);
  await expect(files.rmdir('a')).rejects.toMatchObject({ code: 'ENOTEMPTY' });
});

test("replaces the application's own files in one step", async () => {
  const target = join(folder, 'window-state.json');
  await writeFileAtomic(target, '{}', 0o600);
  // The second name keeps the first file within reach. Had the next write changed that file in
  // place, `.old` would show the new text too.
  await link(target, `${target}.old`);
  await writeFileAtomic(target, '{"width":800}', 0o600);
  expect(await textOf(target)).toBe('{"width":800}');
  expect(await textOf(`${target}.old`)).toBe('{}'); // a new file, so whoever reads the old one still can
  expect((await lstat(target)).mode & 0o777).toBe(0o600);
  // The target and `.old`, with no temporary file beside them.
  expect((await readdir(folder)).length).toBe(2);
});
