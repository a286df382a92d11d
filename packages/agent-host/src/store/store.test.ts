/*
 * Runs the chat store, its writers and their lock files against real temporary folders and real
 * processes. Most tests take a fresh project from openProject, open a writer or put a lock file
 * there by hand, and then compare what is left on the disk. Listing the folder at the end is how
 * they prove that neither a lock nor a temporary file beside it stays behind. Nothing is shared
 * between tests but the constants, and cleanup is registered with onTestFinished, so it also
 * happens after a failure.
 */
import { spawn, spawnSync } from 'node:child_process';
import { on } from 'node:events';
import {
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { eventually, playScanner } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { expect, onTestFinished, test, vi } from 'vitest';
import { jpegPathOf } from '../contract/attachments.ts';
import { appends, says, write } from '../contract/fixtures/rows.ts';
import { createNodeChatStore } from './chat-store.ts';
import { openWriter } from './open-writer.ts';
import { processMarkOf } from './process-mark.ts';
import { acquireWriterLock, isStaleLock } from './writer-lock.ts';

const locked = { code: 'WRITER_LOCKED' };
const [row] = write([appends(says('m1'))]).rows as [ReturnType<typeof write>['rows'][0]];

/**
 * Makes the chat's folder but not its log. The root is resolved first because isStaleLock compares
 * the path in a lock with the log's real path: where the temporary folder is itself reached
 * through a link, a lock written by hand would otherwise seem to come from a copied project.
 */
async function openProject() {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'qiv-chats-')));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const folder = join(root, '.qiv/chats/c1');
  await mkdir(folder, { recursive: true });
  return { root, folder, logPath: join(folder, 'events.jsonl') };
}

test('a chat has one writer at a time', async () => {
  const { folder, logPath } = await openProject();
  const log = await openWriter(logPath);
  await expect(openWriter(logPath)).rejects.toMatchObject(locked);
  await log.append(row);
  await log.close();
  expect(await readdir(folder)).toEqual(['events.jsonl']);
  const next = await openWriter(logPath);
  expect(next.read()).toEqual([row]);
  await next.close();
});

test.each(['tool', 'database'])(
  'each way to lock files (%s) ends with its process',
  async (way) => {
    vi.stubEnv('QIV_FILE_LOCK', way);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { folder, logPath } = await openProject();
    // The process runs and the path fits, but the third line is empty, so isStaleLock can only
    // give its `otherwise`. That is true just for a caller that has the system's lock already, and
    // without it this file would block the open below.
    await writeFile(`${logPath}.lock`, `${process.pid}\n${logPath}\n\n`); // as where nobody says when a process began
    const log = await openWriter(logPath);
    await log.append(row);
    await readFile(logPath); // readers must not end the lock
    await expect(openWriter(logPath)).rejects.toMatchObject(locked);
    // A refused attempt must leave the first writer's lock as it was, so the next attempt has to
    // fail as well.
    await expect(openWriter(logPath)).rejects.toMatchObject(locked);
    await log.close();
    expect(await readdir(folder)).toEqual(['events.jsonl']);
  },
);

test('goes on behind a writer that was killed, with all that was durable', async () => {
  const { folder, logPath } = await openProject();
  const writer = spawn(
    process.execPath,
    [join(import.meta.dirname, 'fixtures/endless-writer.ts'), logPath],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  onTestFinished(() => void writer.kill('SIGKILL'));
  let durable = 0;
  for await (const [text] of on(writer.stdout, 'data', { close: ['close'] })) {
    // One piece of output can hold several lines, and the last has the newest number: "19\n20\n"
    // gives 20.
    durable = Number(String(text).trim().split('\n').at(-1));
    // After the kill the loop still reads what was in the pipe, so `durable` rises to the last
    // number the writer reported. The loop ends when the stream closes.
    if (durable < 20 || writer.killed) continue;
    await expect(openWriter(logPath)).rejects.toMatchObject(locked);
    writer.kill('SIGKILL');
  }
  expect(await readdir(folder)).toContain('events.jsonl.lock');

  const log = await openWriter(logPath);
  // There can be more rows than reported, since the writer may be killed between storing a row and
  // printing its number.
  expect(log.read().length).toBeGreaterThanOrEqual(durable);
  expect(log.health()).toMatchObject({ historyIntact: true, anomalies: [] });
  await log.close();
  expect(await readdir(folder)).toEqual(['events.jsonl']);
});

test('locks come and go also while a virus scanner has them open', async () => {
  const { folder, logPath } = await openProject();
  const { pid } = spawnSync(process.execPath, ['--version']); // it has ended
  await writeFile(`${logPath}.lock`, `${pid}\n${logPath}\n\n`);
  onTestFinished(playScanner());
  const lock = await acquireWriterLock(logPath);
  // The lock now has this process's id and real path, so it isn't stale, and a second attempt
  // within the same process is refused like one from another program.
  await expect(acquireWriterLock(logPath)).rejects.toMatchObject(locked);
  await lock.release();
  expect(await readdir(folder)).toEqual([]);
});

test('leaves no lock behind a chat that cannot be opened', async () => {
  const { folder, logPath } = await openProject();
  // A folder in the log's place makes the open fail. The one name found at the end is this folder.
  await mkdir(logPath, { recursive: true });
  await expect(openWriter(logPath)).rejects.toMatchObject({ code: 'EISDIR' });
  expect(await readdir(folder)).toEqual(['events.jsonl']);
});

test('tells locks whose writers are gone', async () => {
  const { logPath } = await openProject();
  const lockPath = `${logPath}.lock`;
  await mkdir(dirname(logPath), { recursive: true });
  const gone = spawn(process.execPath, ['--version'], { stdio: 'ignore' });
  // The id counts as gone only once the process has ended, so the table waits for that.
  await new Promise((resolve) => gone.once('close', resolve));
  const own = process.pid;
  const mark = await processMarkOf(own);
  // A foreign path makes a lock stale even though its process runs. Where the first line isn't a
  // positive whole number, as with "0", "-1" or "ada", the answer is `otherwise`, here false,
  // before the path is looked at: "/copied" changes nothing there.
  for (const [text, isStale] of [
    [`${gone.pid}\n${logPath}\n`, true],
    [`${own}\n${logPath}\n`, false],
    [`${own}\n${logPath}\n${mark}\n`, false],
    [`${own}\n${logPath}\nbefore the restart\n`, true],
    [`${own}\n/copied/from/events.jsonl\n`, true],
    [`${own}`, false],
    ['', false],
    ['0\n/copied\n', false],
    ['-1\n/copied\n', false],
    ['ada\n/copied\n', false],
  ] as const) {
    await writeFile(lockPath, text);
    expect([text, await isStaleLock(lockPath, logPath)]).toEqual([text, isStale]);
  }
  await rm(lockPath);
  // A lock that can't be read counts as an empty text, so a missing one isn't stale.
  expect(await isStaleLock(lockPath, logPath)).toBe(false);
});

test('only one of several gets a stale lock', async () => {
  const { logPath } = await openProject();
  await mkdir(dirname(logPath), { recursive: true });
  // Stale by its path alone, as the process in it is the running one.
  await writeFile(`${logPath}.lock`, `${process.pid}\n/copied/from/events.jsonl\n`);
  // All three can judge the old lock stale before one replaces it. A loser then finds a lock that
  // is in use, or sees after the takeover wait that the file in place isn't its own.
  const attempts = await Promise.allSettled([1, 2, 3].map(() => acquireWriterLock(logPath)));
  const locks = attempts.filter(({ status }) => status === 'fulfilled');
  expect(locks).toHaveLength(1);
  await (locks[0] as PromiseFulfilledResult<{ release(): Promise<void> }>).value.release();
  expect(await readdir(dirname(logPath))).toEqual([]);
});

test('a copied project can be written while the first one is open', async () => {
  const { root, logPath } = await openProject();
  const log = await openWriter(logPath);
  const copy = await openProject();
  // The lock of the open writer is copied too. It names the first project's log, so the copy's
  // writer may replace it although the process in it still runs.
  await cp(root, copy.root, { recursive: true });
  const copied = await openWriter(copy.logPath);
  await Promise.all([log.close(), copied.close()]);
});

test('stores a file of a message once, under the name of its bytes', async () => {
  const { root, folder } = await openProject();
  const { attachments } = createNodeChatStore({ workspaceRoot: root });
  const bytes = Buffer.from('a sketch');
  const path = `attachments/${sha256Hex(bytes)}.png`;
  await attachments.write('c1', path, bytes);
  // Writing the same bytes again succeeds and changes nothing, while other bytes under that path
  // are a conflict.
  await attachments.write('c1', path, bytes);
  expect(Buffer.from(await attachments.read('c1', path))).toEqual(bytes);
  await expect(attachments.write('c1', path, Buffer.from('other'))).rejects.toMatchObject({
    code: 'ATTACHMENT_CONFLICT',
  });
  // A stored file that no longer fits its name isn't repaired, even when the right bytes are
  // offered.
  await writeFile(join(folder, path), 'damaged');
  await expect(attachments.write('c1', path, bytes)).rejects.toThrow('left as it is');
  expect(await readdir(join(folder, 'attachments'))).toHaveLength(1);
  onTestFinished(playScanner());
  await attachments.write('c1', jpegPathOf(path), Buffer.from('its JPEG'));
  expect(Buffer.from(await attachments.read('c1', jpegPathOf(path))).toString()).toBe('its JPEG');
  // The second path starts in the attachments but resolves to chat.json, and the third is inside
  // the chat's folder yet no attachment.
  for (const outside of ['../c2/events.jsonl', 'attachments/../chat.json', 'events.jsonl']) {
    await expect(attachments.read('c1', outside)).rejects.toMatchObject({
      code: 'STORAGE_PATH_INVALID',
    });
  }
});

test('keeps chats in their folders, and deleted ones as they are', async () => {
  const { root, folder } = await openProject();
  const store = createNodeChatStore({ workspaceRoot: root });
  // Joined to the folder of chats, ".." would be .qiv itself, and "." or an empty id the folder of
  // all chats. A backslash separates folders on Windows.
  for (const chatId of ['..', '.', 'a/b', 'a\\b', '', 'a\nb']) {
    await expect(store.openWriter(chatId)).rejects.toMatchObject({ code: 'STORAGE_PATH_INVALID' });
  }
  expect(await store.readBytes('c1')).toBeUndefined();

  const log = await store.openWriter('c1');
  await log.append(row);
  // Marked as purged while the writer is open, so the writer has to notice it at an append and not
  // only when it opens.
  await writeFile(join(folder, 'chat.json'), '{"purged": true}');
  await expect(log.append(row)).rejects.toMatchObject({ code: 'CHAT_PURGED' });
  await log.close();
  await expect(store.openWriter('c1')).rejects.toMatchObject({ code: 'CHAT_PURGED' });
  // Just the first row is there: the refused append wrote nothing, and a purged chat can still be
  // read.
  expect(String(await store.readBytes('c1'))).toBe(`${JSON.stringify(row)}\n`);
  expect(await readFile(join(folder, 'events.jsonl'), 'utf8')).not.toBe('');
});

test('tells readers of new rows', async () => {
  const { root } = await openProject();
  const files = new NodeFsProvider(root);
  onTestFinished(() => files.dispose());
  const store = createNodeChatStore({
    workspaceRoot: root,
    watch: (request, handler) => files.watch(request, handler),
  });
  const changes = { c1: 0, c2: 0 };
  const leaving = new AbortController();
  for (const chatId of ['c1', 'c2'] as const) {
    await store.observeBytes!(chatId, {
      signal: leaving.signal,
      onChange: () => void (changes[chatId] += 1),
      onError: (error) => expect.unreachable(String(error)),
    });
  }
  const log = await store.openWriter('c1');
  await log.append(row);
  await log.close();
  // File events come late and several can arrive as one, so neither the moment nor the exact count
  // is certain.
  await eventually(() => expect(changes.c1).toBeGreaterThan(0));
  leaving.abort();
});

test.each(['.qiv', '.qiv/chats/c1', '.qiv/chats/c1/events.jsonl', '.qiv/chats/c1/attachments'])(
  'nothing is written or read through a link at %s',
  async (way) => {
    const { root } = await openProject();
    const elsewhere = await mkdtemp(join(tmpdir(), 'qiv-elsewhere-'));
    onTestFinished(() => rm(elsewhere, { recursive: true, force: true }));
    const bytes = Buffer.from('A key.');
    const attachment = `attachments/${sha256Hex(bytes)}.png`;
    const isFile = way.endsWith('.jsonl');
    // What the link leads to exists and is usable, so a store that followed it would succeed and
    // leave traces there.
    if (isFile) await writeFile(join(elsewhere, 'profile'), '');
    else await mkdir(join(elsewhere, 'attachments'));
    await rm(join(root, way), { recursive: true, force: true });
    await symlink(isFile ? join(elsewhere, 'profile') : elsewhere, join(root, way));
    const before = await readdir(elsewhere, { recursive: true });

    const { attachments, openWriter } = createNodeChatStore({ workspaceRoot: root });
    // The quotation mark after the target is left out on purpose: for the log the link leads to
    // "profile" inside that folder, and the text goes on.
    const refused = {
      message: expect.stringContaining(`“${way}” of this project is a link to “${elsewhere}`),
    };
    // Each operation is tried only where the link lies on its path: the log isn't below the
    // attachments, and attachments aren't below the log.
    if (!way.endsWith('attachments')) await expect(openWriter('c1')).rejects.toMatchObject(refused);
    if (!isFile) {
      await expect(attachments.write('c1', attachment, bytes)).rejects.toMatchObject(refused);
      await expect(attachments.read('c1', attachment)).rejects.toMatchObject(refused);
    }
    expect(await readdir(elsewhere, { recursive: true })).toEqual(before);
  },
);
