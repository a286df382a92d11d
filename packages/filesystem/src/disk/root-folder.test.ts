/*
 * Checks on real folders that `RootFolder` and the reads built on it reach nothing outside the
 * root, however links are laid or swapped. Most tests run with each way of holding an entry that
 * the platform offers, and both ways have to give the same codes and listings. A last test, for
 * Linux alone, lets a second process swap a folder while this one reads. Folders come from
 * `temporaryFolder` and `fill`, so tests share no state on disk.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir, rename, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { fill, temporaryFolder } from '../fixtures/folders.ts';
import { qivPathPolicy } from '../policy.ts';
import { hashFilesInside } from './reads/hash.ts';
import { listBounded, listEntries, listNames, listWithStats } from './reads/list.ts';
import { readFileInside } from './reads/read.ts';
import { statEntry, writeFileMode } from './reads/stat.ts';
import { RootFolder } from './root-folder.ts';

/**
 * The root is a subfolder, so that 'outside' lies next to it and links can lead there. The links
 * cover relative and absolute targets, a hidden folder, the root itself, a missing target and a
 * circle.
 */
async function projectWithLinks(): Promise<string> {
  const folder = await temporaryFolder();
  await fill(folder, {
    'outside/secret.txt': 'secret',
    'root/.git/config': '[core]',
    'root/src/part.kcl': 'part',
    'root/out': { link: '../outside' },
    'root/secret.txt': { link: '../outside/secret.txt' },
    'root/git': { link: '.git' },
    'root/part.kcl': { link: 'src/part.kcl' },
    'root/source': { link: join(folder, 'root/src') },
    'root/self': { link: '.' },
    'root/nowhere': { link: 'missing' },
    'root/circle': { link: 'circle' },
  });
  return folder;
}

const onLinux = process.platform === 'linux';

// Linux reads through held descriptors; the other way is what the remaining platforms do.
describe.each([
  ...(onLinux ? [['held descriptors', true] as const] : []),
  ['proved paths', false] as const,
])('with %s', (_, holdsDescriptors) => {
  const open = (folder: string) => new RootFolder(folder, qivPathPolicy, holdsDescriptors);

  test('reads what lies inside the root and nothing else', async () => {
    const root = open(join(await projectWithLinks(), 'root'));
    // These spellings all end at the same file: directly, through a link to the file, through an
    // absolute link to its folder, and through a link to the root followed by '..'.
    for (const path of ['src/part.kcl', 'part.kcl', 'source/part.kcl', 'self/src/../part.kcl']) {
      expect(await readFileInside(root, path)).toEqual(bytesOf('part'));
    }
    // What is outside answers ENOENT whether it exists or not, and what is behind the link to
    // '.git' answers ELOOP in both cases. So the code doesn't tell which files are there.
    for (const [path, code] of [
      ['secret.txt', 'ENOENT'],
      ['out/secret.txt', 'ENOENT'],
      ['out/missing.txt', 'ENOENT'],
      ['nowhere', 'ENOENT'],
      ['src/part.kcl/below', 'ENOTDIR'],
      ['src', 'EISDIR'],
      ['circle', 'ELOOP'],
      ['git/config', 'ELOOP'],
      ['git/missing', 'ELOOP'],
      ['../outside/secret.txt', 'PATH_OUTSIDE_ROOT'],
    ] as const) {
      await expect(readFileInside(root, path), path).rejects.toMatchObject({ code });
    }
  });

  test('names the rooted path in errors, never the absolute one', async () => {
    const folder = await temporaryFolder();
    // If the read succeeded, `failure` would be the bytes, which have no message, and the next
    // line would fail.
    const failure = await readFileInside(open(folder), 'missing.kcl').catch((error) => error);
    expect(failure.message).toBe('ENOENT: no such file or directory: missing.kcl');
    expect(failure.message).not.toContain(folder);
  });

  test('every listing shows the same children: those that resolution reaches', async () => {
    const folder = await projectWithLinks();
    await fill(folder, {
      [`root/.part.kcl.1.${crypto.randomUUID()}.tmp`]: 'half a fi',
      'root/back\\slash': 'no rooted path can name this',
    });
    // In latin1 the two letters become the single bytes F6 and DF, which are not valid UTF-8 here.
    // No string path can name this file, so listings have to leave it out.
    if (onLinux) await writeFile(Buffer.from(join(folder, 'root/gr\xf6\xdfe'), 'latin1'), '');
    const root = open(join(folder, 'root'));
    // Links appear with the kind of their target. Missing are those that lead outside, into
    // '.git', nowhere or in circles, and also the temporary file and the name with a backslash.
    const kinds = { '.git': 'dir', 'part.kcl': 'file', self: 'dir', source: 'dir', src: 'dir' };

    expect((await listNames(root, '')).toSorted()).toEqual(Object.keys(kinds));
    const entries = await listEntries(root, '');
    expect(Object.fromEntries(entries.map((row) => [row.name, row.kind]))).toEqual(kinds);
    const rows = await listWithStats(root, '');
    expect(Object.fromEntries(rows.map((row) => [row.name, row.type]))).toEqual(kinds);
    // Four is the length of 'part', so the size is that of the target and not of the link.
    expect(rows.find((row) => row.name === 'part.kcl')?.size).toBe(4);
  });

  test('lists a folder as it is within an allowance', async () => {
    const folder = await temporaryFolder();
    const sibling = `.a.1.${crypto.randomUUID()}.tmp`;
    await fill(folder, { [sibling]: '', d: null, l: { link: 'd' } });
    const root = open(folder);
    // Exactly enough: three entries, and the long name plus one byte each for 'd' and 'l'. One
    // entry or one byte less has to fail below.
    const all = { maximumEntries: 3, maximumBytes: sibling.length + 2 };

    const rows = await listBounded(root, '', all);
    // The order on disk is not fixed, so rows are sorted by length of name and then by name. The
    // link 'l' counts as a file although it leads to a folder, as this listing doesn't follow it.
    expect(
      rows.toSorted((a, b) => a.name.length - b.name.length || (a.name < b.name ? -1 : 1)),
    ).toEqual([
      { name: 'd', kind: 'dir' },
      { name: 'l', kind: 'file' },
      { name: sibling, kind: 'file' },
    ]);
    await expect(listBounded(root, '', { ...all, maximumEntries: 2 })).rejects.toMatchObject({
      code: 'EOVERFLOW',
    });
    await expect(
      listBounded(root, '', { ...all, maximumBytes: all.maximumBytes - 1 }),
    ).rejects.toMatchObject({ code: 'EFBIG' });
  });

  test('refuses pipes and sockets instead of waiting for them', async () => {
    const folder = await temporaryFolder();
    execFileSync('mkfifo', [join(folder, 'pipe')]);
    // Listening on a path creates a socket entry in the folder.
    const server = createServer().listen(join(folder, 'socket'));
    await once(server, 'listening');
    onTestFinished(() => void server.close());
    const root = open(folder);
    for (const path of ['pipe', 'socket']) {
      await expect(readFileInside(root, path)).rejects.toMatchObject({ code: 'EOPNOTSUPP' });
      // A stat row knows only 'dir' and 'file', so a pipe or socket can be looked at as a file
      // even though it can't be read as one.
      expect(await statEntry(root, path)).toMatchObject({ type: 'file' });
    }
  });

  test('a change through a link needs the rights of the place that it leads to', async () => {
    const folder = await temporaryFolder();
    await fill(folder, { 'locked/a.txt': 'a', way: { link: 'locked' }, hidden: { link: '.git' } });
    const row = qivPathPolicy.classify('');
    // Places under 'locked' may be read but not changed by the agent, while 'way' keeps the rights
    // of an ordinary path. Only the real place can show the difference.
    const policy = {
      classify: (path: string) =>
        path.startsWith('locked')
          ? { ...row, agentAccess: 'read-only' as const }
          : qivPathPolicy.classify(path),
    };
    await fill(folder, { '.git/config': '' });
    const root = new RootFolder(folder, policy, holdsDescriptors);

    expect(await readFileInside(root, 'way/a.txt')).toEqual(bytesOf('a'));
    await expect(root.resolve('way/a.txt', 'mutate')).rejects.toThrow(
      'refusing to change a path whose real row grants less than its spelling',
    );
    await expect(writeFileMode(root, 'way/a.txt', '100755')).rejects.toMatchObject({
      code: 'ELOOP',
    });
    // The file doesn't exist yet, so the refusal has to come from the folder that the link leads
    // to.
    await expect(root.resolve('way/new.txt', 'mutate')).rejects.toMatchObject({ code: 'ELOOP' });
    await expect(root.resolve('hidden/config', 'mutate')).rejects.toThrow(
      'refusing to follow a symbolic link into a hidden path',
    );
    expect(await root.resolve('locked/a.txt', 'mutate')).toBe(join(folder, 'locked/a.txt'));
    // Neither the folder nor the file exists, yet a path for a change resolves, so that it can be
    // created.
    expect(await root.resolve('new/a.txt', 'mutate')).toBe(join(folder, 'new/a.txt'));
  });

  test('hashes files, and answers "missing" for what is not there', async () => {
    const folder = await projectWithLinks();
    await fill(folder, { 'root/large.bin': 'x'.repeat(600_000), 'root/empty': '' });
    const root = open(join(folder, 'root'));
    const sha256 = (path: string) =>
      execFileSync('sha256sum', [join(folder, 'root', path)], { encoding: 'utf8' }).slice(0, 64);

    // 'large.bin' is asked for twice, but the answer is keyed by path and has it once. A link out
    // of the root and a path below a file are both merely missing.
    const paths = ['large.bin', 'empty', 'secret.txt', 'empty/below', 'large.bin'];
    expect(await hashFilesInside(root, paths)).toEqual({
      'large.bin': sha256('large.bin'),
      empty: sha256('empty'),
      'secret.txt': 'missing',
      'empty/below': 'missing',
    });
    // A folder is no missing file: it fails the whole call, even beside one that could be hashed.
    await expect(hashFilesInside(root, ['empty', 'src'])).rejects.toMatchObject({ code: 'EISDIR' });
  });

  test('what was looked at through a folder that became a link meanwhile is not answered', async () => {
    const folder = await temporaryFolder();
    await fill(folder, { 'outside/secret': '', 'root/way/a': '' });
    const root = open(join(folder, 'root'));
    const names = root.read('way', async (way) => {
      // The swap happens inside the callback, after the entry was resolved and before it is
      // listed, which is the moment that `confirm` has to cover.
      if (way.stats.isDirectory()) await replaceByLink(join(folder, 'root/way'), '../outside');
      const found = await readdir(way.reach);
      await way.confirm();
      return found;
    });
    // A descriptor stays with the folder that was moved aside, so its own 'a' is listed. Without
    // one the read has to fail, and 'secret' is given out in neither case.
    if (holdsDescriptors) expect(await names).toEqual(['a']);
    else await expect(names).rejects.toMatchObject({ code: 'ENOENT' });
  });
});

async function replaceByLink(folder: string, target: string): Promise<void> {
  // Between the two calls nothing has this name, and the old folder lives on with its entries
  // under the other one.
  await rename(folder, `${folder}.aside`);
  await symlink(target, folder);
}

test.runIf(onLinux)(
  'reads nothing outside while another program swaps a folder for a link',
  async () => {
    const folder = await temporaryFolder();
    await fill(folder, { 'outside/a': 'secret', 'outside/b': '', 'root/way/a': 'inside' });
    const root = new RootFolder(join(folder, 'root'));
    const swapper = spawn(process.execPath, [
      join(import.meta.dirname, '../fixtures/swap-for-link.ts'),
      join(folder, 'root/way'),
      join(folder, 'outside'),
    ]);
    onTestFinished(() => void swapper.kill());
    // The first output shows that the other program is running, so the rounds don't pass before it
    // starts.
    await once(swapper.stdout, 'data');

    // Keeps each distinct outcome once, so 1500 rounds of three reads shrink to a few lines.
    const seen = new Set<string>();
    const reads = {
      file: async () => new TextDecoder().decode(await readFileInside(root, 'way/a')),
      size: async () => String((await statEntry(root, 'way/a')).size),
      names: async () => String(await listNames(root, 'way')),
    };
    for (let round = 0; round < 1500; round += 1) {
      for (const [what, read] of Object.entries(reads)) {
        seen.add(`${what}: ${await read().catch((error) => error.code)}`);
      }
    }
    // A read may lose the race and fail with one of these codes. They are taken out because their
    // number depends on timing.
    for (const code of ['ENOENT', 'ESTALE'])
      for (const what in reads) seen.delete(`${what}: ${code}`);
    // Each read has to succeed at least once, and only with what is inside. A leak would add
    // 'file: secret' or 'names: a,b', and any other error code would remain here too.
    expect(Array.from(seen).toSorted()).toEqual(['file: inside', 'names: a', 'size: 6']);
  },
);

function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}
