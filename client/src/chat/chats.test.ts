/*
 * Writes four chat folders into a temporary directory and checks which of them ProjectChats lists,
 * in what order, and with what title and time. A plain object over Node's file functions takes the
 * place of the project's files, so read() works on real bytes from the disk. One comparison at the
 * end covers all four folders.
 */
import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { chatsDirectory } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { ProjectChats } from './chats.ts';

test('lists the chats with something in them by their last words, whichever device has written them', async () => {
  const root = await mkdtemp(join(tmpdir(), 'qiv-chats-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const add = async (chat: string, path: string, text: string) => {
    const file = join(root, chatsDirectory, chat, path);
    await mkdir(join(file, '..'), { recursive: true });
    await writeFile(file, text);
  };
  // Each é takes two bytes, so the text alone is 10,000 bytes, more than the 4096 that lastRowTime
  // reads. With 55 bytes after the text, that window begins in the middle of an é, and the time
  // must still be found.
  const said = (time: string) =>
    `${JSON.stringify({ text: 'é'.repeat(5000), recordedAt: time, runId: 'r' })}\n`;
  // As after a copy that keeps no dates, the files are all new.
  await add('own', 'events.jsonl', said('2026-03-01T10:00:00.000Z'));
  await add('empty', 'events.jsonl', '');
  // No events.jsonl here: the time comes from the two device logs, and the later one, February,
  // counts.
  await add('far', 'events/desk.jsonl', said('2026-01-01T10:00:00.000Z'));
  await add('far', 'events/lap.jsonl', said('2026-02-01T10:00:00.000Z'));
  await add('far', 'chat.json', '{"title": "From the desk"}');
  // Without a recordedAt the file's own time would count, so it is the purged record that keeps
  // this chat out.
  await add('gone', 'events/desk.jsonl', '{}');
  await add('gone', 'chat.json', '{"purged": true}');

  const files = {
    readdir: (path: string) => readdir(join(root, path)),
    readdirEntries: (path: string) => readdir(join(root, path), { withFileTypes: true }),
    readFile: (path: string) => readFile(join(root, path)),
    stat: (path: string) => stat(join(root, path)),
    readFileStream: (path: string, { position }: { position: number }) =>
      Readable.toWeb(createReadStream(join(root, path), { start: position })),
  };
  // This follow never calls back, so the list is filled by the awaited read() below.
  const project = { root, files: Promise.resolve(files), follow: () => () => undefined };
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const chats = new ProjectChats(project as unknown as Project, scope);
  await chats.read();
  expect(chats.all.value).toEqual([
    { id: 'own', title: '', changedAt: Date.parse('2026-03-01T10:00:00.000Z') },
    { id: 'far', title: 'From the desk', changedAt: Date.parse('2026-02-01T10:00:00.000Z') },
  ]);
});
