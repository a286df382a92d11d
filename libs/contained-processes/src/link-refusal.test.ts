/*
 * Checks the refusal of links on three levels: the bytes of the assembled filter, a real
 * bubblewrap sandbox that runs under it, and the rewriting of Seatbelt command lines. The first
 * and the last need no sandbox and run on any platform.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { assembleLinkRefusal, linkRefusalProgram, refuseLinkCreation } from './link-refusal.ts';

const bwrapPath = '/usr/bin/bwrap';

test('the filter looks up the architecture, then the call', () => {
  const bytes = assembleLinkRefusal([
    { architecture: 7, mask: 15, calls: [1, 2] },
    { architecture: 8, calls: [3] },
  ]);
  // Takes the bytes apart into instructions of eight: a 16-bit operation, two jump distances of a
  // byte each, and a 32-bit operand, all little-endian.
  const code = Array.from({ length: bytes.length / 8 }, (_, index) => {
    const view = new DataView(bytes.buffer, bytes.byteOffset + index * 8, 8);
    return [view.getUint16(0, true), view.getUint8(2), view.getUint8(3), view.getUint32(4, true)];
  });
  const [allow, refuse] = [0x7fff0000, 0x50001];
  // Jumps count from the instruction after them. The third entry, index 2, jumps 3 from index 3 to
  // 6, where the calls of architecture 7 begin. A match at index 8 skips 5 from index 9 to the
  // last entry, 14, which refuses. Index 5 refuses architectures that are not in the table.
  expect(code).toEqual([
    [0x20, 0, 0, 4],
    [0x15, 0, 1, 7],
    [0x05, 0, 0, 3],
    [0x15, 0, 1, 8],
    [0x05, 0, 0, 6],
    [0x06, 0, 0, refuse],
    [0x20, 0, 0, 0],
    [0x54, 0, 0, 15],
    [0x15, 5, 0, 1],
    [0x15, 4, 0, 2],
    [0x06, 0, 0, allow],
    [0x20, 0, 0, 0],
    [0x15, 1, 0, 3],
    [0x06, 0, 0, allow],
    [0x06, 0, 0, refuse],
  ]);
});

test('a sandboxed program makes files and folders, but no links', async (context) => {
  context.skip(!canRun('bwrap'));
  const folder = await mkdtemp(join(tmpdir(), 'qiv-links-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Semicolons let the script go on after each failed `ln`, so `done` is printed either way and
  // the folder's content tells the result.
  const script = 'touch a; mkdir d; ln a hard; ln -s a soft; echo done';
  const line = `${bwrapPath} --bind / / --dev /dev sh -c '${script}'`;
  const [shell, ...rest] = refuseLinkCreation(['sh', '-c', line], { platform: 'linux', bwrapPath });
  // The fourth entry of `stdio` becomes descriptor 3, where the added `--seccomp 3` looks for the
  // filter.
  const child = spawn(shell, rest, { cwd: folder, stdio: ['ignore', 'pipe', 'pipe', 'pipe'] });
  // The stream has to be ended, as bubblewrap reads the filter up to its end.
  (child.stdio[3] as NodeJS.WritableStream).end(linkRefusalProgram());
  // Both are awaited together, so `close` cannot pass unheard while the output is collected.
  const [output] = await Promise.all([child.stdout!.toArray(), once(child, 'close')]);
  expect(Buffer.concat(output).toString()).toBe('done\n');
  expect((await readdir(folder)).toSorted()).toEqual(['a', 'd']);
});

test('rules are added at the end of a Seatbelt profile', () => {
  // The closing quote is left off for the cases to add. `'"'"'` is how a shell writes a quote
  // within single quotes, so it must not be taken for the end.
  const profile = `/usr/bin/sandbox-exec -p '(version 1)(a "it'"'"'s")`;
  const refuse = (line: string, platform: NodeJS.Platform = 'darwin') =>
    refuseLinkCreation(['sh', '-c', line], { platform })[2];
  // The rules go in before the closing quote, and what follows the profile stays as it was.
  expect(refuse(`env ${profile}' sh`)).toMatch(/it'"'"'s"\) \(deny file-link\).*SYMLINK\)\)' sh$/);
  expect(() => refuse(`${profile}' ${profile}'`)).toThrow('did not pass one Seatbelt profile');
  expect(() => refuse(profile)).toThrow('is not closed');
  // `bwrapper` begins with `bwrap` but is another program; the space after the path tells them
  // apart.
  expect(() => refuse('bwrapper --x', 'linux')).toThrow('did not start bwrap');
  expect(() => refuseLinkCreation(['sh', '-c'])).toThrow('cannot refuse links in');
});
