/*
 * Runs watchProgram, with its real thread, on a small program tree that is made anew for each
 * test. The tests change files and then look at what the watch tells by itself, through its digest
 * and changed promises, and at what it answers when asked. Each test closes its watches before the
 * folder is removed.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { watchProgram } from './program-watch.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'qiv-program-'));
  mkdirSync(join(folder, 'libs'));
  write('package-lock.json', '{}');
  write('packages/plugins/lattice/src/kernel.ts', 'one');
});
afterEach(() => rmSync(folder, { recursive: true }));

function write(path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}

test('a program is another one with each change of what its kernels run', async () => {
  // A watch settles its digest only once, so each change gets a new watch, which is closed even if
  // the digest fails.
  const digestWith = async (path: string, text: string) => {
    write(path, text);
    const program = watchProgram(folder);
    return program.digest.finally(program.close);
  };
  const first = await digestWith('packages/plugins/lattice/src/kernel.ts', 'one');
  expect(await digestWith('packages/plugins/lattice/src/kernel.test.ts', 'one')).toBe(first);
  expect(await digestWith('packages/node_modules/mesh/index.js', 'one')).toBe(first);

  const others = [
    await digestWith('packages/plugins/lattice/src/kernel.ts', 'two'),
    await digestWith('package-lock.json', '{ "version": 2 }'),
    await digestWith('host-build.json', '{ "build": "0123456789ab" }'),
    await digestWith('host-build.json', '{ "build": "0123456789ac" }'),
  ];
  expect(new Set([first, ...others]).size).toBe(5);
});

test('a program has changed for good once another version lay in its place', async () => {
  const program = watchProgram(folder);
  await program.digest;
  write('packages/plugins/lattice/src/kernel.test.ts', 'one more test');
  // These stand for what file managers and editors leave: names that begin with a dot or end with
  // a tilde are passed over at any depth.
  for (const left of ['.DS_Store', 'plugins/.entry.ts.swp', 'plugins/lattice/src/kernel.ts~']) {
    write(`packages/${left}`, '');
  }
  expect(await program.isUnchanged()).toBe(true);

  write('packages/plugins/lattice/src/kernel.ts', 'faulty');
  expect(await program.isUnchanged()).toBe(false); // at once, or results of the faulty kernel would be stored
  await program.changed;
  // The old text is back, but the thread never returns to being the same once it has seen a
  // difference.
  write('packages/plugins/lattice/src/kernel.ts', 'one');
  expect(await program.isUnchanged()).toBe(false);
  await program.close();
});

// No question forces a look here, so the thread's own watches have to lead to one. The new folder
// appears inside packages/plugins, which is already watched, and the lock file lies in the program
// folder, which is watched too.
test.each([
  ['a new file', 'packages/plugins/mesh/src/kernel.ts'],
  ['a new lock file', 'package-lock.json'],
])('%s is noticed without a question', async (_, path) => {
  const program = watchProgram(folder);
  await program.digest;
  write(path, '{ "version": 3 }');
  await program.changed;
  await program.close();
});

test('whoever asks is answered, also when files change while the program is read, or after the end', async () => {
  write('libs/large.ts', '');
  truncateSync(join(folder, 'libs/large.ts'), 2 ** 26); // so that there is time for a change
  let version = 0;
  // A new number each millisecond makes sure that some write falls after the thread has first
  // described the files.
  const saving = setInterval(() => write('libs/size.ts', `${(version += 1)}`), 1);
  const program = watchProgram(folder);
  await program.changed;
  clearInterval(saving);
  const port = program.connect();
  port.postMessage('unchanged?');
  expect(await once(port, 'message')).toEqual([false]);

  await program.close();
  // The thread takes no more ports by now, so connect closes the other end itself, and this port
  // hears of it instead of waiting.
  await once(program.connect(), 'close');
});
