/*
 * Observes entries in a real folder tree through an observer made anew for each test, and checks
 * kinds, contents, refusals and the spending of the byte budget. One test swaps entries in the
 * middle of an observation, using the budget's check callback as its clock. The last one drives
 * the bounded read directly.
 */
import { appendFileSync, renameSync, symlinkSync, unlinkSync } from 'node:fs';
import { open, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { fill, temporaryFolder } from '../../fixtures/folders.ts';
import { createEntryObserver } from './observe.ts';
import { readBounded } from './read-bounded.ts';

let folder: string;
let observer: ReturnType<typeof createEntryObserver>;

beforeEach(async () => {
  folder = await temporaryFolder();
  // The links take different routes through the observer. "absolute" begins with the root's own
  // path and is cut to "a", while "aliased" and "around" have to be resolved on disk first. So
  // does "a/up": its two steps up exceed the one folder it lies in, though it ends in "c".
  await fill(folder, {
    'outside/secret': 'secret',
    alias: { link: 'root' },
    'root/a/b/file': 'text',
    'root/a/up': { link: '../c//d/..' },
    'root/c/d/file': 'd',
    'root/c/file': 'c',
    'root/absolute': { link: join(folder, 'root/a') },
    'root/aliased': { link: join(folder, 'alias/a') },
    'root/around': { link: '../root/a' },
    'root/out': { link: '../outside' },
    'root/etc': { link: '/etc' },
    'root/broken': { link: 'missing' },
    'root/circle': { link: 'circle' },
    'root/control': { link: 'a\tb' },
  });
  observer = createEntryObserver({ root: join(folder, 'root') });
});

/**
 * Observations subtract from the object they are given, so each needs a fresh one.
 */
function budget(): { bytes: number } {
  return { bytes: 10_000 };
}

function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

// A link at the end of a path is reported and not followed, which is why "out" is a symlink here
// while "out/secret" is refused below. A file or a broken link on the way makes what follows
// absent.
test.each([
  ['', { kind: 'directory' }],
  ['a/b', { kind: 'directory' }],
  ['a/b/file', { kind: 'file', bytes: bytesOf('text') }],
  ['a/up', { kind: 'symlink' }],
  ['a/up/file', { kind: 'file', bytes: bytesOf('c') }],
  ['absolute/b/file', { kind: 'file', bytes: bytesOf('text') }],
  ['aliased/b/file', { kind: 'file', bytes: bytesOf('text') }],
  ['around/b/file', { kind: 'file', bytes: bytesOf('text') }],
  ['out', { kind: 'symlink' }],
  ['missing/below', { kind: 'absent' }],
  ['a/b/file/below', { kind: 'absent' }],
  ['broken/below', { kind: 'absent' }],
])('observes "%s"', async (path, expected) => {
  expect(await observer.observe(path, budget())).toMatchObject(expected);
});

// "circle" puts itself back on the way each time it is followed, and the 41st time exceeds the
// limit of 40.
test.each([
  ['out/secret', 'Symbolic link target escapes its admitted root.'],
  ['etc/passwd', 'Symbolic link target escapes its admitted root.'],
  ['circle/below', 'Too many symbolic links'],
  ['control/below', 'Link target is outside the rooted path grammar.'],
])('refuses "%s"', async (path, message) => {
  await expect(observer.observe(path, budget())).rejects.toThrow(message);
});

test('spends its budget on contents and links, and reads no more than is left', async () => {
  const left = budget();
  await observer.observe('a/b/file', left);
  expect(left.bytes).toBe(budget().bytes - 'text'.length);
  await expect(observer.observe('a/b/file', { bytes: 3 })).rejects.toMatchObject({ code: 'EFBIG' });
  // The target of "absolute" is longer than 3 bytes, so the link alone overdraws the budget,
  // although a folder costs nothing.
  await expect(observer.observe('absolute/b', { bytes: 3 })).rejects.toMatchObject({
    code: 'EFBIG',
  });
});

test.each([
  ['a folder on the way is replaced', 'a'],
  ['a link on the way leads elsewhere', 'absolute'],
  ['the file itself is replaced', 'a/b/file'],
])('whenever %s, the answer is of before, of after, or none', async (_, replaced) => {
  const target = join(folder, 'root', replaced);
  // Swaps the target for a link to "root/c" at the given check, and returns undefined once the
  // observation makes fewer checks than that.
  const outcomeWhenReplacedAt = async (moment: number) => {
    let checks = 0;
    const check = () => {
      checks += 1;
      if (checks !== moment) return;
      renameSync(target, `${target}.aside`);
      symlinkSync(join(folder, 'root/c'), target);
    };
    const observation = await observer
      .observe('absolute/b/file', { bytes: 10_000, check })
      .catch((error) => ({ kind: error.code }));
    if (checks < moment) return undefined;
    // The link has to go first, because a folder can't be renamed onto it.
    unlinkSync(target);
    renameSync(`${target}.aside`, target);
    return observation.kind;
  };

  const outcomes = new Set<string>();
  // Moves the swap one check later each round, until an observation ends before its moment comes.
  for (let moment = 1; ; moment += 1) {
    const outcome = await outcomeWhenReplacedAt(moment);
    if (!outcome) break;
    outcomes.add(outcome);
  }
  // After the swap, the first two cases lead into "c", which has no "b". In the third, the link
  // stands at the end of the path and is seen itself.
  const states = ['file', replaced === 'a/b/file' ? 'symlink' : 'absent'];
  expect(outcomes).toContain('ESTALE');
  expect(['ESTALE', ...states]).toEqual(expect.arrayContaining(Array.from(outcomes)));
});

test('a bounded read ends where the file ended when it began', async () => {
  const path = join(folder, 'log');
  await writeFile(path, 'x'.repeat(100_000));
  await using file = await open(path);
  const rules = { check: () => undefined, unchanged: () => true };
  expect((await readBounded(file, 100_000, rules)).length).toBe(100_000);
  await expect(readBounded(file, 99_999, rules)).rejects.toThrow(
    'File exceeds the remaining observation byte allowance.',
  );

  // The four added bytes still fit the allowance of 200,000, so only the growth can make this read
  // fail.
  let checks = 0;
  const grow = () => {
    checks += 1;
    if (checks === 3) appendFileSync(path, 'more');
  };
  await expect(readBounded(file, 200_000, { ...rules, check: grow })).rejects.toThrow(
    'File grew beyond its admitted observation size.',
  );
  const replaced = readBounded(file, 200_000, { ...rules, unchanged: () => false });
  await expect(replaced).rejects.toMatchObject({ code: 'ESTALE' });
});
