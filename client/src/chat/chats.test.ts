import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chatsDirectory } from '@zorlen/types';
import { expect, onTestFinished, test } from 'vitest';
import type { Project } from '../project/project.ts';
import { Scope } from '../scope.ts';
import { ProjectChats } from './chats.ts';

test('lists the chats with something in them, whichever device has written it', async () => {
  const root = await mkdtemp(join(tmpdir(), 'qiv-chats-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const add = async (chat: string, path: string, text: string) => {
    const file = join(root, chatsDirectory, chat, path);
    await mkdir(join(file, '..'), { recursive: true });
    await writeFile(file, text);
  };
  await add('own', 'events.jsonl', '{}');
  await add('empty', 'events.jsonl', '');
  await add('far', 'events/desk.jsonl', '{}');
  await add('far', 'chat.json', '{"title": "From the desk"}');
  await add('gone', 'events/desk.jsonl', '{}');
  await add('gone', 'chat.json', '{"purged": true}');

  const files = {
    readdir: (path: string) => readdir(join(root, path)),
    readdirEntries: (path: string) => readdir(join(root, path), { withFileTypes: true }),
    readFile: (path: string) => readFile(join(root, path)),
    stat: (path: string) => stat(join(root, path)),
  };
  const project = { root, files: Promise.resolve(files), follow: () => () => undefined };
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const chats = new ProjectChats(project as unknown as Project, scope);
  await chats.read();
  const titles = new Map(chats.all.value!.map(({ id, title }) => [id, title]));
  expect(titles).toEqual(
    new Map([
      ['own', ''],
      ['far', 'From the desk'],
    ]),
  );
});
