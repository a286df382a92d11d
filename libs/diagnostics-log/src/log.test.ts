/*
 * Checks the log by reading the files it leaves in a folder made anew for each test. Logging only
 * queues a line, so the tests await `flush` before they read. The way to open logs is state of the
 * module, which the last test sets and takes back.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createDiagnosticsLog, openDiagnosticsLog, provideDiagnosticsLog } from './index.ts';

let directory: string;
beforeEach(() => void (directory = mkdtempSync(join(tmpdir(), 'qiv-log-'))));
afterEach(() => rmSync(directory, { recursive: true }));

test('writes one line for each event, errors and odd details included', async () => {
  const log = createDiagnosticsLog({ directory: join(directory, 'logs'), producer: 'main' });
  const cyclic: { self?: unknown } = {};
  cyclic.self = cyclic;
  log.log('info', 'services.forked', { pid: 12 });
  // The line break must come out escaped, or the event would take two lines. `JSON.stringify`
  // throws on a bigint, so the cause has to become text first.
  log.log('error', 'main.failed', { error: new Error('broken\nin two', { cause: 1n }) });
  log.log('warn', 'main.odd', cyclic);
  await log.flush();

  const lines = readFileSync(log.filePath, 'utf8').trimEnd().split('\n');
  expect(lines).toHaveLength(3);
  expect(lines[0]).toMatch(/^\d{4}-.*Z info {2}main services\.forked {"pid":12}$/);
  expect(lines[1]).toContain('"message":"broken\\nin two"');
  expect(lines[2]).toContain('unreadable');
});

test('several processes write whole lines into one file', async () => {
  // With `-e` there is no script path, so the name is `process.argv[1]`. The longest text has
  // 4,990 characters and those of one process come to about 1.2 million, below the limits at which
  // lines are cut or dropped.
  const program = `
    import { createDiagnosticsLog } from ${JSON.stringify(new URL('./log.ts', import.meta.url).href)};
    const log = createDiagnosticsLog({ directory: ${JSON.stringify(directory)}, producer: process.argv[1] });
    for (let n = 0; n < 500; n += 1) log.log('info', 'test.line', { n, text: 'x'.repeat(n * 10) });
    await log.flush();`;
  await Promise.all(
    ['one', 'two', 'three'].map((name) =>
      once(spawn(process.execPath, ['--input-type=module', '-e', program, name]), 'exit'),
    ),
  );
  const lines = readFileSync(join(directory, 'qiv.log'), 'utf8').trimEnd().split('\n');
  expect(lines).toHaveLength(1500);
  expect(lines.every((line) => /^\S+Z info {2}(one|two|three) test\.line {.*}$/.test(line))).toBe(
    true,
  );
});

test('a large file is moved aside, by the main process alone', async () => {
  const filePath = join(directory, 'qiv.log');
  writeFileSync(filePath, '');
  // Extends the empty file to 9 MiB, above the limit of 8, without writing that much.
  truncateSync(filePath, 9 * 1024 * 1024);
  // The kernel goes first and must leave the large file in place; main then finds it still too
  // large and renames it.
  for (const [producer, files] of [
    ['kernel', ['qiv.log']],
    ['main', ['qiv.log', 'qiv.old.log']],
  ] as const) {
    const log = createDiagnosticsLog({ directory, producer });
    log.log('info', 'test.line');
    await log.flush();
    expect(readdirSync(directory)).toEqual(files);
  }
  // The kernel's line moved away with the old file, so main's stands alone.
  expect(readFileSync(filePath, 'utf8')).toMatch(/^\S+Z info {2}main test\.line\n$/);
});

test('a process opens logs only while it was given a way to write them', () => {
  expect(openDiagnosticsLog({ directory, producer: 'kernel' })).toBeUndefined();
  provideDiagnosticsLog(createDiagnosticsLog);
  expect(openDiagnosticsLog({ directory, producer: 'kernel' })?.filePath).toContain(directory);
  provideDiagnosticsLog(undefined);
  expect(openDiagnosticsLog({ directory, producer: 'kernel' })).toBeUndefined();
});
