/*
 * Checks reading, searching, hashing and measuring of many small files in one call, on real
 * temporary folders. What such a call can't take has to be left out or named in `left`, so that it
 * can be read by itself. The answers for many files also have to agree with those for each file
 * asked for alone.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { measureFacts } from '../../derived/measure-facts.ts';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { InternalAuthority } from '../../served/internal-authority.ts';
import { NodeFsProvider } from '../provider.ts';

test.runIf(process.platform === 'linux')(
  'reads and searches in one go what a consumer may read, and leaves out the rest',
  async () => {
    const folder = await temporaryFolder();
    await fill(folder, {
      outside: 'secret',
      'root/.git/config': '[core]',
      'root/git': { link: '.git' },
      'root/out': { link: '../outside' },
      'root/src/a': 'a',
      'root/src/binary': 'a\0',
      'root/src/empty': '',
      'root/src/large': 'x'.repeat(300_000),
      'root/way': { link: 'src' },
    });
    // A pipe without a writer would hold up a plain blocking open, so it shows that entries are
    // looked at before their contents are read.
    execFileSync('mkfifo', [join(folder, 'root/pipe')]);
    const authority = new InternalAuthority({ directory: await temporaryFolder() });
    onTestFinished(() => authority.close());
    authority.admit(join(folder, 'root'));
    const view = authority.executorViewFor(join(folder, 'root'));

    // The answers are keyed by the paths as they were spelled, so './src/empty' keeps its leading
    // dot.
    const readable = ['src/a', './src/empty'];
    const others = ['out', 'git/config', 'way/a', 'pipe', 'src', 'src/large', 'missing'];
    const contents = await view.readSmallFiles!([...others, ...readable]);
    expect(Array.from(contents, ([path, bytes]) => [path, textOf(bytes)])).toEqual([
      ['src/a', 'a'],
      ['./src/empty', ''],
    ]);
    // 'A' matches the file 'a' only because case is ignored.
    const sought = { anyOf: ['missing', 'A'], ignoresCase: true };
    const { left, ...search } = await view.searchSmallFiles!(
      [...others, 'src/binary', ...readable],
      sought,
    );
    expect(left.toSorted()).toEqual(others.toSorted());
    const found = new Map([['src/a', new TextEncoder().encode('a')]]);
    // The counts cover only files without a match: the empty text adds 0 bytes and 'a\0' adds 2.
    // The file that was found is not counted again.
    expect(search).toEqual({ found, texts: 1, binaries: 1, bytes: 2 });

    // One hidden path fails the whole call, though 'src/a' could be read alone.
    const hidden = ['src/a', '.git/config'];
    for (const refused of [view.readSmallFiles!(hidden), view.searchSmallFiles!(hidden, sought)]) {
      await expect(refused).rejects.toMatchObject({ code: 'ENOENT' });
    }
  },
);

test('hands on a few megabytes at once, and leaves the other files to be read by themselves', async () => {
  const folder = await temporaryFolder();
  const paths = Array.from({ length: 40 }, (_, index) => `${index}`);
  // Each file has 50,000 × 5 = 250,000 bytes. An answer of 4 MiB has room for 16 of them at most,
  // as 17 would need 4,250,000.
  await fill(folder, Object.fromEntries(paths.map((path) => [path, 'text '.repeat(50_000)])));
  const files = new NodeFsProvider(folder);
  const { found, left } = await files.searchSmallFiles(paths, {
    anyOf: ['text'],
    ignoresCase: false,
  });
  // Each path turns up exactly once, either found or left, so a full answer loses no file.
  expect([...found.keys(), ...left].toSorted()).toEqual(paths.toSorted());
  for (const contents of [found, await files.readSmallFiles(paths)]) {
    expect(contents.size).toBeLessThan(20);
  }
});

test('tells of many files what it tells of each', async () => {
  const folder = await temporaryFolder();
  const names = Array.from({ length: 60 }, (_, index) => `${index}`);
  await fill(folder, {
    ...Object.fromEntries(names.map((name) => [name, `line\n${name}`])),
    binary: '\0',
    large: 'x\n'.repeat(200_000),
    link: { link: '7' },
  });
  const files = new NodeFsProvider(folder);
  const paths = [...names, 'binary', 'large', 'link', 'missing'];
  const digests = await files.hashFiles(paths);
  const facts = await measureFacts(files, paths, { lineCount: true });
  for (const path of paths) {
    // The digests of all paths hold more keys than those of one, hence a match of a part instead
    // of equality.
    expect(digests).toMatchObject(await files.hashFiles([path]));
    const [alone] = (await measureFacts(files, [path], { lineCount: true })).values();
    expect(facts.get(path)).toEqual(alone);
  }
  expect(digests['7']).toBe(createHash('sha256').update('line\n7').digest('hex'));
  // The link is measured by what it leads to: file '7' holds 'line\n7', which is two lines.
  expect(facts.get('link')).toEqual({ contentKind: 'text', lineCount: 2 });
});

function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}
