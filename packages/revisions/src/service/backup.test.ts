import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { CloudAccount } from '../cloud/service.ts';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';

function createProject(files: Readonly<Record<string, string>>) {
  const { folder, git } = createRepository();
  for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text);
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  return folder;
}

/** A project as one device has it open. */
async function openDevice(folder: string, cloudAccount?: () => CloudAccount) {
  const revisions = await openHistory(folder, 50, { ...(cloudAccount && { cloudAccount }) });
  const events: { readonly type: string; readonly [field: string]: unknown }[] = [];
  revisions.frames.subscribe((frame) => frame.kind === 'event' && events.push(frame.value));
  const { send } = revisions;
  const stateIs = (state: string) =>
    eventually(() => expect(revisions.status.sync).toMatchObject({ state }));
  return {
    folder,
    revisions,
    events,
    git: gitIn(folder),
    write: (path: string, text: string) => writeFileSync(join(folder, path), text),
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    stateIs,
    async connect(url?: string) {
      const kind = url === undefined ? 'qiv' : 'folder';
      send({ type: 'remote', event: { type: 'connect', kind, url } });
      await eventually(() => expect(revisions.status.remote).toMatchObject({ phase: 'connected' }));
      await stateIs('backedUp');
    },
    /** Until the backup has what was saved last. */
    pushed: () =>
      eventually(() => {
        const heads = gitIn(folder)('rev-parse', 'main', 'refs/remotes/backup/main').split('\n');
        expect(heads[0]).toBe(heads[1]);
      }),
    look: () => send({ type: 'sync', event: { type: 'retry' } }),
  };
}

async function openTwo(files: Readonly<Record<string, string>>) {
  const backup = temporaryFolder();
  const one = await openDevice(createProject(files));
  await one.connect(backup);
  const copy = join(temporaryFolder(), basename(one.folder));
  const kept = `file://${join(backup, `${basename(one.folder)}.git`)}`;
  gitIn(backup)('clone', '--quiet', kept, copy);
  const other = await openDevice(copy);
  await other.connect(backup);
  return { backup, one, other };
}

test('a save reaches the other device over a folder', async () => {
  const { one, other, backup } = await openTwo({ a: '1\n', b: '1\n' });
  expect(one.events).toContainEqual(
    expect.objectContaining({ type: 'toast.remote', message: 'This project is backed up.' }),
  );
  one.write('a', '2\n');
  await eventually(() => expect(one.git('show', 'refs/remotes/backup/main:a')).toBe('2'));
  other.write('b', '2\n'); // not yet saved when the other one comes
  other.look();
  await eventually(() => expect(other.read('a')).toBe('2\n'));
  await eventually(() => expect(other.git('show', 'main:b')).toBe('2'));
  await other.pushed();
  one.look();
  await eventually(() => expect(one.read('b')).toBe('2\n'));
  await one.pushed();
  expect(one.git('rev-parse', 'main')).toBe(other.git('rev-parse', 'main'));

  // Another project can't be kept in the same place.
  const foreign = await openDevice(createProject({ c: '1' }));
  const url = join(backup, `${basename(one.folder)}.git`);
  foreign.revisions.send({ type: 'remote', event: { type: 'connect', kind: 'folder', url } });
  await eventually(() =>
    expect(foreign.revisions.status.remote).toMatchObject({
      phase: 'failed',
      error: expect.stringContaining('Another project is kept there'),
    }),
  );
  expect(foreign.git('remote')).toBe('');
  for (const { revisions } of [one, other, foreign]) await revisions.close();
});

test('two edits of one line become a conflict that either device can decide', async () => {
  const { one, other } = await openTwo({ a: '1\n' });
  one.write('a', 'one\n');
  await eventually(() => expect(one.git('show', 'refs/remotes/backup/main:a')).toBe('one'));
  other.write('a', 'other\n');
  await other.stateIs('conflicted');
  await eventually(() => expect(other.revisions.status.conflicts).toHaveLength(1));
  expect(other.read('a')).toBe('other\n');
  one.look();
  await eventually(() => expect(one.revisions.status.conflicts).toHaveLength(1));
  const [conflict] = one.revisions.status.conflicts;
  expect(conflict).toMatchObject({ into: 'main', foreign: true });
  expect(await one.revisions.conflicts.readConflict(conflict!.revisionId)).toMatchObject({
    files: [{ path: 'a', ours: 'one\n', theirs: 'other\n' }],
  });

  const { revisionId } = conflict!;
  const decide = (event: object) =>
    one.revisions.send({ type: 'resolution', revisionId, event } as never);
  decide({ type: 'choose', path: 'a', side: 'theirs' });
  decide({ type: 'finish' });
  await eventually(() => expect(one.git('show', 'main:a')).toBe('other'));
  await one.pushed();
  other.look();
  await other.stateIs('backedUp');
  await eventually(() => expect(other.revisions.status.conflicts).toEqual([]));
  expect(other.git('rev-parse', 'main')).toBe(one.git('rev-parse', 'main'));
  for (const { revisions } of [one, other]) await revisions.close();
});

test('chats travel too, and stay deleted, and exports where the person wants that', async () => {
  const manifest = JSON.stringify({ name: 'a', syncLargeExports: true });
  const { one, other } = await openTwo({ a: '1\n', 'qiv.json': manifest });
  const exported = '.qiv/artifacts/call-1/part.stl';
  for (const [device, text] of [
    [one, 'solid one'],
    [other, 'solid other'],
  ] as const) {
    mkdirSync(join(device.folder, exported, '..'), { recursive: true });
    device.write(exported, text);
  }
  const say = (device: typeof one, line: string) => {
    mkdirSync(join(device.folder, '.qiv/chats/c'), { recursive: true });
    device.write('.qiv/chats/c/events.jsonl', line);
  };
  say(one, '{"said":1}\n{"hal');
  one.write('.qiv/chats/c/chat.json', '{"title":"Wider"}');
  one.look();
  await eventually(() => expect(one.git('for-each-ref', 'refs/qiv/remotes')).toContain('chats/c'));
  other.look();
  await eventually(() => expect(other.read('.qiv/chats/c/chat.json')).toContain('Wider'));
  await eventually(() => expect(other.read(exported)).toBe('solid one'));
  const kept = `.qiv/artifacts/sync-conflicts/${encodeURIComponent(exported)}`;
  expect(other.read(kept)).toBe('solid other');
  const device = one.git('ls-tree', '--name-only', 'refs/qiv/chats/c:events');
  expect(other.read(`.qiv/chats/c/events/${device}`)).toBe('{"said":1}\n');
  say(other, '{"said":2}\n');
  other.look();
  await eventually(() =>
    expect(
      other.git('ls-tree', '--name-only', 'refs/qiv/remotes/backup/qiv/chats/c:events').split('\n'),
    ).toHaveLength(2),
  );
  one.write('.qiv/chats/c/chat.json', '{"purged":true}');
  one.look();
  await eventually(() =>
    expect(one.git('show', 'refs/qiv/remotes/backup/qiv/chats/c:chat.json')).toContain('purged'),
  );
  other.look();
  await eventually(() =>
    expect(JSON.parse(other.read('.qiv/chats/c/chat.json'))).toEqual({ purged: true }),
  );
  expect(() => other.read('.qiv/chats/c/events.jsonl')).toThrow('ENOENT');
  for (const { revisions } of [one, other]) await revisions.close();
});

test('the cloud tells the other device of a save, and gives a link to a version', async () => {
  const server = await openRemoteServer({ token: 't' });
  const account = () => ({ origin: server.origin, token: 't' });
  const one = await openDevice(createProject({ 'plate.scad': 'cube(1);' }), account);
  await one.connect();
  const copy = join(temporaryFolder(), 'copy');
  gitIn(temporaryFolder())('clone', '--quiet', `file://${server.folderOf('project.git')}`, copy);
  const other = await openDevice(copy, account);
  await other.connect();
  await eventually(() =>
    expect(server.requests.filter((request) => request.endsWith('/moves'))).not.toHaveLength(0),
  );
  one.write('plate.scad', 'cube(2);');
  await eventually(() => expect(other.read('plate.scad')).toBe('cube(2);')); // sooner than it would ask by itself

  const draft = { name: 'First', projectName: 'Plate', entryPath: 'plate.scad' };
  one.revisions.send({ type: 'publish', event: { type: 'publish', requestId: 'p', draft } });
  await eventually(() => expect(one.revisions.status.publish).toMatchObject({ phase: 'success' }));
  const revisionId = one.git('rev-parse', 'main');
  expect(server.publications).toEqual([
    { projectId: 'project', projectName: 'Plate', tag: 'v2', revisionId, entryPath: 'plate.scad' },
  ]);
  expect(server.gitOf('project.git')('rev-parse', 'v2^{commit}')).toBe(revisionId);

  // Without a connection, everything is saved all the same, and sent later.
  server.setOnline(false);
  one.write('plate.scad', 'cube(3);');
  const offline = { state: 'queued', reason: 'offline', pendingCount: 1 };
  await eventually(() => expect(one.revisions.status.sync).toMatchObject(offline));
  server.setOnline(true);
  one.look();
  await eventually(() => expect(other.read('plate.scad')).toBe('cube(3);'));
  expect(server.authorizations).toEqual(new Set(['Bearer t']));
  for (const { revisions } of [one, other]) await revisions.close();
});
