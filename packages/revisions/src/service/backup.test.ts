/*
 * Opens real project folders as devices and lets them back up to a folder, a Git address or a
 * local server. A device writes files the way a person would, and the test then waits for a
 * status, a ref or a file, because saving and sending go on in the background. Tests with two
 * devices share one backup and call `look` on the one that should fetch. Devices are closed before
 * their folders are copied or opened again, and at the end of each test.
 */
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { formatProjectIdentity } from '@zorlen/project';
import { expect, test } from 'vitest';
import type { CloudAccount } from '../cloud/service.ts';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';
import { openProject, revisionOf, treeOf } from '../fixtures/revisions.ts';
import type { ProjectRevisions } from './service.ts';

/**
 * Takes paths without folders, since it makes none, and at least one file, as there would be
 * nothing to commit otherwise.
 */
function createProject(files: Readonly<Record<string, string>>) {
  const { folder, git } = createRepository();
  for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text);
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  return folder;
}

/** A project as one device has it open. */
async function openDevice(
  folder: string,
  cloudAccount?: () => CloudAccount,
  projectId = 'project',
) {
  // The computer is called by its folder's path. That is how the tests tell the sides of a
  // conflict apart, and how they look for the name where it must not be.
  const options = { projectId, computer: folder, ...(cloudAccount && { cloudAccount }) };
  const revisions = await openHistory(folder, 50, options);
  const events: { readonly type: string; readonly [field: string]: unknown }[] = [];
  // Collects from here on and is not emptied, so a search in `events` also finds what came long
  // before the step being tested.
  revisions.frames.subscribe((frame) => frame.kind === 'event' && events.push(frame.value));
  const { send, port } = revisions;
  /** Git keeps what has moved lately in files of their own. Its commands, over and over, would slow down the project. */
  const headOf = (ref: string) => {
    // A ref that is packed and one that isn't there both give `undefined`. Those who wait take it
    // as not yet moved.
    try {
      return readFileSync(join(folder, '.git', ref), 'utf8').trim();
    } catch {
      return undefined;
    }
  };
  const stateIs = (state: string) =>
    eventually(() => expect(revisions.status.sync).toMatchObject({ state }));
  return {
    folder,
    revisions,
    events,
    git: gitIn(folder),
    // Makes no folders. A test that writes deeper has to create them first.
    write: (path: string, text: string) => writeFileSync(join(folder, path), text),
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    stateIs,
    // Without an address it connects to the service of the account, with one to a folder. Both
    // waits are needed: being connected comes before the first sending is done, and tests go on to
    // clone or move the backup. Tests that expect a refusal send the event themselves, since this
    // would wait in vain.
    async connect(url?: string) {
      const kind = url === undefined ? 'qiv' : 'folder';
      send({ type: 'remote', event: { type: 'connect', kind, url } });
      await eventually(() => expect(revisions.status.remote).toMatchObject({ phase: 'connected' }));
      await stateIs('backedUp');
    },
    headOf,
    /** Waits until the revision that the ref names has this text. */
    async has(ref: string, path: string, text: string) {
      // The head that was compared last. While the ref still names it, a try ends at once without
      // reading the tree again: after `h1` with the wrong text, only `h2` is read. A head is
      // therefore compared once.
      let seen: string | undefined;
      await eventually(async () => {
        const head = headOf(ref);
        if (head === undefined || head === seen) throw new Error(`${ref} stays at ${head}.`);
        seen = head;
        const tree = await port.readTree(head, { paths: [path], largeObjects: 'local' });
        // A path that the tree lacks is read as empty text, so waiting for "" would not tell an
        // empty file from a missing one.
        expect(String(tree && Buffer.from(tree.get(path) ?? []))).toBe(text);
      });
    },
    /** Waits until both devices stand at the same revision. */
    follows: (other: { readonly headOf: (ref: string) => string | undefined }) =>
      eventually(() => expect(headOf('refs/heads/main')).toBe(other.headOf('refs/heads/main'))),
    /** Waits until the backup has the log of this device, which may follow what it tells of. */
    logIsKept: () =>
      eventually(() => {
        // Looks at the first log there is, and only at whether the backup has one by that name. It
        // doesn't wait for later entries. Before the first log exists the line throws, which
        // `eventually` takes as not yet.
        const [log] = readdirSync(join(folder, '.git/refs/qiv/ops'));
        expect(existsSync(join(folder, '.git/refs/qiv/remotes/backup/qiv/ops', log!))).toBe(true);
      }),
    // Has the device ask the backup now, rather than when it would by itself.
    look: () => send({ type: 'sync', event: { type: 'retry' } }),
  };
}

type Device = Awaited<ReturnType<typeof openDevice>>;

/** Where a device notes what the backup has. */
const kept = 'refs/remotes/backup/main';
/**
 * What the backup has of `refs/qiv/chats/c` is noted under `refs/qiv/remotes/backup/`, followed by
 * the ref without its leading `refs/`.
 */
const keptChat = 'refs/qiv/remotes/backup/qiv/chats/c';
const keptExports = 'refs/qiv/remotes/backup/qiv/evidence/exports';

/**
 * The first device has to be connected before the clone, because connecting is what creates the
 * repository in the backup folder. The clone gets the same folder name, after which that
 * repository is called.
 */
async function openTwo(files: Readonly<Record<string, string>>) {
  const backup = temporaryFolder();
  const one = await openDevice(createProject(files));
  await one.connect(backup);
  const copy = join(temporaryFolder(), basename(one.folder));
  // An address here, not the ref that the same name stands for outside this function.
  const kept = `file://${join(backup, `${basename(one.folder)}.git`)}`;
  gitIn(backup)('clone', '--quiet', kept, copy);
  const other = await openDevice(copy);
  await other.connect(backup);
  return { one, other };
}

test('a save reaches the other device over a folder', async () => {
  // Each device edits a file of its own, so the two saves can be merged without a question.
  const { one, other } = await openTwo({ a: '1\n', b: '1\n' });
  expect(one.events).toContainEqual(
    expect.objectContaining({ type: 'toast.remote', message: 'This project is backed up.' }),
  );
  one.write('a', '2\n');
  await one.has(kept, 'a', '2\n');
  other.write('b', '2\n'); // not yet saved when the other one comes
  other.look();
  await eventually(() => expect(other.read('a')).toBe('2\n'));
  await other.has(kept, 'b', '2\n');
  one.look();
  await eventually(() => expect(one.read('b')).toBe('2\n'));
  await one.follows(other);

  for (const { revisions } of [one, other]) await revisions.close();
});

test('a backup that only the folder names stays a question until the person answers', async () => {
  const folder = createProject({ a: '1' });
  const url = 'http://127.0.0.1:9/plate.git'; // nobody listens there
  const git = gitIn(folder);
  git('remote', 'add', 'backup', url);
  // The setting claims a connection, but it came with the folder. The test expects it to count as
  // a proposal only.
  git('config', 'remote.backup.qivConnected', 'true');
  const { revisions } = await openDevice(folder);
  const proposed = { kind: 'git', url };
  await eventually(() => expect(revisions.status.remote).toMatchObject({ proposed }));
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  // A failed try leaves the proposal standing, and the remote is still listed as not connected.
  // Only `disconnect` takes it out of Git's settings.
  const failed = { phase: 'failed', proposed };
  await eventually(() => expect(revisions.status.remote).toMatchObject(failed));
  expect(await revisions.port.listRemotes()).toMatchObject([{ isConnected: false, url }]);
  revisions.send({ type: 'remote', event: { type: 'disconnect' } });
  await eventually(() => expect(revisions.status.remote.proposed).toBeUndefined());
  expect(git('remote')).toBe('');
  await revisions.close();
});

test.for([
  ['on the same drive', '', ''],
  ['on a drive with another path', '1', ''],
  ['that somebody has renamed', '', 'rotary-'],
  ['that somebody has put into a folder', '', 'knobs/rotary-'],
] as const)('a backup %s gets no second one beside it unasked', async ([, ending, prefix]) => {
  const drive = join(temporaryFolder(), 'drive');
  mkdirSync(drive);
  const { folder, revisions, connect } = await openDevice(createProject({ a: '1' }));
  await connect(drive);
  await revisions.close();
  // For a project `p` the last case gives `knobs/rotary-p.git`, the first two plain `p.git`.
  const name = `${prefix}${basename(folder)}.git`;
  mkdirSync(dirname(join(drive, name)), { recursive: true });
  renameSync(join(drive, `${basename(folder)}.git`), join(drive, name));
  // Ends like a repository but is an empty file. It must neither be taken for a backup nor vanish.
  writeFileSync(join(drive, 'notes.git'), '');
  // The copy brings its Git settings along, but its own folder name no longer leads to the backup.
  const copy = join(temporaryFolder(), 'called otherwise');
  cpSync(folder, copy, { recursive: true });
  const moved = `${drive}${ending}`;
  // Comes after the copy, so the settings still name the old path. With no ending the drive keeps
  // its name, and the call changes nothing.
  renameSync(drive, moved);

  const device = await openDevice(copy);
  await eventually(() => expect(device.revisions.status.remote.proposed).toBeDefined());
  const wish = { type: 'connect', kind: 'folder', url: moved } as const;
  device.revisions.send({ type: 'remote', event: wish });
  const error = expect.stringContaining(`Choose “${name}” itself`);
  await eventually(() => expect(device.revisions.status.remote).toMatchObject({ error }));
  // Nothing was created beside the backup. For `knobs/rotary-p.git` the drive shows `knobs`, hence
  // the first part of the name. Both lists are sorted, as the order of a folder's entries isn't
  // fixed.
  expect(readdirSync(moved).toSorted()).toEqual(['notes.git', name.split('/')[0]].toSorted());
  await device.connect(join(moved, name));
  await device.revisions.close();
});

test('a place that keeps another project is refused, and nothing goes there', async () => {
  const other = createProject({ c: '1' });
  const { revisions, git } = await openDevice(createProject({ a: '1' }));
  const url = `file://${other}`;
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  const error = expect.stringContaining('Another project is kept there');
  await eventually(() => expect(revisions.status.remote).toMatchObject({ phase: 'failed', error }));
  expect(git('remote')).toBe('');
  // After the refusal a chat isn't shared either. That comes as an answer with a code, not as an
  // error thrown.
  const answer = await sharingOf({ revisions }).publish!({ requestId: 'r', chatId: 'c' });
  expect(answer).toMatchObject({ code: 'CHAT_NOT_SHARED' });
  await revisions.close();
});

test('an empty folder becomes the project that is kept where it is connected, and no other does', async () => {
  const server = await openRemoteServer();
  const account = () => ({ origin: server.origin, token: 't' });
  const kept = { 'qiv.identity.json': identityOf('plate'), 'plate.scad': 'cube(1);' };
  const one = await openDevice(createProject(kept), account, 'plate');
  await one.connect();
  const name = basename(one.folder);
  const project = { id: 'plate', name };

  // One file of its own, even an empty one, is enough: no projects are offered, connecting to one
  // fails, and the file stays.
  const begun = await openDevice(createProject({ 'gear.scad': '' }), account, 'gear');
  expect(await begun.revisions.cloudProjects()).toEqual([]);
  begun.revisions.send({ type: 'remote', event: { type: 'connect', kind: 'qiv', project } });
  await eventually(() => expect(begun.revisions.status.remote).toMatchObject({ phase: 'failed' }));
  expect(readdirSync(begun.folder)).toContain('gear.scad');

  const folder = temporaryFolder();
  writeFileSync(join(folder, 'qiv.identity.json'), identityOf('new'));
  const empty = await openDevice(folder, account, 'new');
  // Opening has already made a first commit in the new folder. It is noted here because the
  // arriving project takes its place on `main`, and it must still be found under
  // `refs/qiv/replaced`.
  const start = empty.git('rev-parse', 'main');
  expect(await empty.revisions.cloudProjects()).toEqual([project]);
  empty.revisions.send({ type: 'remote', event: { type: 'connect', kind: 'qiv', project } });
  const arrived = expect.objectContaining({ type: 'toast.projectArrived' });
  await eventually(() => expect(empty.events).toContainEqual(arrived));
  // The folder now has the identity of `plate`, so it is closed and later opened again under that
  // id. That time it is backed up without being connected anew.
  await empty.revisions.close();
  expect(empty.read('qiv.identity.json')).toBe(identityOf('plate'));
  expect(empty.git('rev-parse', 'main')).toBe(one.git('rev-parse', 'main'));
  expect(empty.git('status', '--porcelain')).toBe('');
  expect(empty.git('for-each-ref', '--format=%(objectname)', 'refs/qiv/replaced')).toBe(start);

  const other = await openDevice(folder, account, 'plate');
  await other.stateIs('backedUp');
  other.write('plate.scad', 'cube(2);');
  await eventually(() => expect(one.read('plate.scad')).toBe('cube(2);'));
  for (const { revisions } of [one, begun, other]) await revisions.close();
});

test('another device opens the branch that a person has saved to last, whatever agents did since', async () => {
  const { folder: url, port } = openProject();
  await port.initStore({ createSetupFiles: false });
  let parents: readonly string[] = [];
  // By time alone the agent's `rounder` would win, and by habit `main`. The last one with the
  // source `user` is `wider`, so only a choice that looks at both source and time passes. Each
  // file holds the name of its branch, which shows what was opened.
  for (const [branch, source, createdAt] of [
    ['main', 'user', 1_700_000_001_000],
    ['wider', 'user', 1_700_000_002_000],
    ['rounder', 'agent', 1_700_000_003_000],
  ] as const) {
    const tree = treeOf({ 'qiv.identity.json': identityOf('plate'), 'plate.scad': branch });
    const revision = revisionOf(tree, parents);
    const provenance = { ...revision.provenance, source, createdAt };
    const { commitId } = await port.writeRevision({ ...revision, provenance });
    await port.updateRef({ name: branch, head: commitId });
    // The next revision stands on this one, so `rounder` contains `wider` and is ahead of it.
    parents = [commitId];
  }
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'qiv.identity.json'), identityOf('new'));
  const { revisions, read, git } = await openDevice(folder, undefined, 'new');
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url: `file://${url}` } });
  await eventually(() => expect(read('plate.scad')).toBe('wider'));
  await eventually(() => expect(revisions.status.remote).toMatchObject({ phase: 'connected' }));
  expect(git('branch', '--show-current')).toBe('wider');
  await revisions.close();
});

/**
 * Stands below tests that use it. That works because their bodies run after the whole module has
 * been evaluated.
 */
const identityOf = (projectId: string) =>
  Buffer.from(formatProjectIdentity({ projectId })).toString();

test('what is published at GitHub goes there when the person pushes it, without chats', async () => {
  const server = await openRemoteServer();
  const { revisions, folder, write, git, stateIs } = await openDevice(createProject({ a: '1' }));
  mkdirSync(join(folder, '.qiv/chats/c'), { recursive: true });
  write('.qiv/chats/c/events.jsonl', '{"said":1}\n');
  const url = server.urlOf('plate.git');
  // The provider is what makes this a GitHub repository here, as the address is that of the local
  // server.
  const repository = { kind: 'git', provider: 'github', repositoryId: '42', url } as const;
  revisions.send({ type: 'remote', event: { type: 'connect', ...repository } });
  await stateIs('manual');
  await revisions.save();
  const refsThere = () => server.gitOf('plate.git')('for-each-ref', '--format=%(refname)');
  // A save alone sends nothing in this mode. After the push `main` is the only ref there, so
  // neither the chat nor a log went along.
  expect(refsThere()).toBe('');
  await revisions.push(url);
  expect(refsThere()).toBe('refs/heads/main');
  expect(server.gitOf('plate.git')('rev-parse', 'main')).toBe(git('rev-parse', 'main'));

  // Only the connected address can be pushed to. Another one is rejected although the same server
  // would answer.
  await expect(revisions.push(server.urlOf('other.git'))).rejects.toThrow('Wait for repository');
  // Refuses just the service that a push talks to.
  server.refusal = { path: /git-receive-pack/, status: 403 };
  write('a', '2');
  await revisions.save();
  await expect(revisions.push(url)).rejects.toThrow('GitHub did not accept this push.');
  server.refusal = undefined;
  await revisions.push(url); // without another word
  await revisions.close();
});

test('two edits of one line become a conflict that either device can decide', async () => {
  const { one, other } = await openTwo({ a: '1\n' });
  one.write('a', 'one\n');
  await one.has(kept, 'a', 'one\n');
  // The log has to be in the backup before the other device meets the conflict, since the names of
  // the computers are checked further down. The same holds for the other log below.
  await one.logIsKept();
  other.write('a', 'other\n');
  await other.stateIs('conflicted');
  await eventually(() => expect(other.revisions.status.conflicts).toHaveLength(1));
  await other.logIsKept();
  // The conflict leaves the file of the device as its person wrote it.
  expect(other.read('a')).toBe('other\n');
  one.look();
  await eventually(() => expect(one.revisions.status.conflicts).toHaveLength(1));
  const [conflict] = one.revisions.status.conflicts;
  expect(conflict).toMatchObject({ into: 'main', foreign: true });
  expect(await one.revisions.conflicts.readConflict(conflict!.revisionId)).toMatchObject({
    files: [{ path: 'a', ours: 'one\n', theirs: 'other\n' }],
  });
  await tellSidesApart(one, other);
  await tellSidesApart(other, one);
  // Looks through the messages of the commits that touch `a`, from any ref. The name of the
  // computer must not have got into them.
  expect(other.git('log', '--all', '--format=%B', '--', 'a')).not.toContain(one.folder);

  const { revisionId } = conflict!;
  // Takes a plain object and casts it, so the compiler doesn't check these events.
  const decide = (event: object) =>
    one.revisions.send({ type: 'resolution', revisionId, event } as never);
  // The side is chosen before finishing. `theirs` is "other\n" as seen from the first device, and
  // this text must come out at both.
  decide({ type: 'choose', path: 'a', side: 'theirs' });
  decide({ type: 'finish' });
  await one.has(kept, 'a', 'other\n');
  other.look();
  await other.stateIs('backedUp');
  await eventually(() => expect(other.revisions.status.conflicts).toEqual([]));
  await other.follows(one);
  for (const { revisions } of [one, other]) await revisions.close();
});

/** Waits until a computer with a conflict tells its own side from that of the other one. */
async function tellSidesApart(here: Device, there: Device) {
  // The own side comes first and is marked with `isHere`. The other one has no such field and is
  // known by the name of its computer.
  const computers = () => here.revisions.status.conflicts[0]?.resolution?.computers;
  await expect.poll(computers).toMatchObject([{ isHere: true }, { computer: there.folder }]);
  expect(computers()![1]!.isHere).toBeUndefined();
}

/**
 * Both callbacks do nothing, as the tests use only `publish` and `pull` of what comes back.
 */
const sharingOf = ({ revisions }: { readonly revisions: ProjectRevisions }) =>
  revisions.turns.placement({ open: () => undefined, leave: () => undefined });

test('chats travel too, and stay deleted, and exports where the person wants that', async (context) => {
  context.skip(!canRun('git-lfs'));
  const manifest = JSON.stringify({ name: 'a', syncLargeExports: true });
  const { one, other } = await openTwo({ a: '1\n', 'qiv.json': manifest });
  const exported = '.qiv/artifacts/call-1/part.stl';
  // Both devices have a different file at the same path. The one that gets to the backup first
  // keeps the path, and the other text is moved aside, not lost.
  for (const [device, text] of [
    [one, 'solid one'],
    [other, 'solid other'],
  ] as const) {
    mkdirSync(join(device.folder, exported, '..'), { recursive: true });
    device.write(exported, text);
  }
  // Six characters a million times over, so 6,000,000 bytes.
  const large = 'solid '.repeat(1_000_000);
  one.write('.qiv/artifacts/call-1/large.stl', large);
  const say = (device: typeof one, line: string) => {
    mkdirSync(join(device.folder, '.qiv/chats/c'), { recursive: true });
    device.write('.qiv/chats/c/events.jsonl', line);
  };
  // The last line is cut short, as when an agent is still writing. Only the finished line may
  // arrive at the other device.
  say(one, '{"said":1}\n{"hal');
  one.write('.qiv/chats/c/chat.json', '{"title":"Wider"}');
  // While an agent works, its host gives the chat to the others, who ask for it.
  const request = { requestId: 'r', chatId: 'c' };
  expect(await sharingOf(one).publish!(request)).toMatchObject({ status: 'applied' });
  expect(await sharingOf(other).pull!(request)).toMatchObject({ status: 'applied' });
  expect(other.read('.qiv/chats/c/chat.json')).toContain('Wider');
  one.look();
  await one.has(keptExports, exported, 'solid one');
  other.look();
  await eventually(() => expect(other.read(exported)).toBe('solid one'));
  const asideFolder = '.qiv/artifacts/sync-conflicts';
  const [aside = ''] = readdirSync(join(other.folder, asideFolder));
  // The whole path is encoded into the name, so the slashes become `%2F` and the file lies
  // directly in the folder.
  expect(aside).toContain(encodeURIComponent(exported));
  expect(other.read(`${asideFolder}/${aside}`)).toBe('solid other');
  // Compares to a boolean, so that a failure doesn't print the six million characters.
  await eventually(() =>
    expect(other.read('.qiv/artifacts/call-1/large.stl') === large).toBe(true),
  );
  // Events are kept in one file for each device that has spoken. So far there is one, so the
  // output is its name; once the other has written, there are two.
  const device = one.git('ls-tree', '--name-only', 'refs/qiv/chats/c:events');
  expect(other.read(`.qiv/chats/c/events/${device}`)).toBe('{"said":1}\n');
  const before = other.headOf(keptChat);
  say(other, '{"said":2}\n');
  other.look();
  await eventually(() => expect(other.headOf(keptChat)).not.toBe(before));
  expect(other.git('ls-tree', '--name-only', `${keptChat}:events`).split('\n')).toHaveLength(2);
  // Deleting is a change to `chat.json` that travels like others. The other device then drops its
  // events.
  one.write('.qiv/chats/c/chat.json', '{"purged":true}');
  one.look();
  await one.has(keptChat, 'chat.json', '{"purged":true}');
  other.look();
  await eventually(() =>
    expect(JSON.parse(other.read('.qiv/chats/c/chat.json'))).toEqual({ purged: true }),
  );
  expect(() => other.read('.qiv/chats/c/events.jsonl')).toThrow('ENOENT');
  await eventually(() => expect(one.revisions.status.sync.state).toBe('backedUp'));
  mkdirSync(join(one.folder, '.qiv/chats/last'));
  // No `look` follows. Closing alone has to send this chat, which the last line checks by its ref.
  one.write('.qiv/chats/last/events.jsonl', '{"said":3}\n'); // and then the person quits
  for (const { revisions } of [one, other]) await revisions.close();
  expect(one.headOf('refs/qiv/remotes/backup/qiv/chats/last')).toMatch(/^[0-9a-f]{40}/);
});

test('two copies of a project, as after a move to a new computer, hear what is said and done at the other', async () => {
  const folderOf = (device: Device, chatId: string) => join(device.folder, '.qiv/chats', chatId);
  // Gathers the texts of a chat whatever its files are called, and sorts them so that the devices
  // can be compared.
  const said = (device: Device, chatId: string) =>
    readdirSync(folderOf(device, chatId), { recursive: true, encoding: 'utf8' })
      .filter((name) => name.endsWith('.jsonl'))
      .map((name) => readFileSync(join(folderOf(device, chatId), name), 'utf8'))
      .toSorted();
  const say = async (device: Device, chatId: string, line: string) => {
    appendFileSync(join(folderOf(device, chatId), 'events.jsonl'), `${line}\n`);
    await sharingOf(device).publish!({ requestId: 'r', chatId }); // as an agent's turn does
  };
  const backup = temporaryFolder();
  const first = await openDevice(createProject({ a: '1\n' }));
  await first.connect(backup);
  // `one` and `two` are continued at both copies, `heard` only at the new one, and `quiet` at
  // neither.
  for (const chatId of ['one', 'two', 'heard', 'quiet']) {
    mkdirSync(folderOf(first, chatId), { recursive: true });
    await say(first, chatId, '"before"');
  }
  first.write('a', '2\n');
  await first.revisions.save();
  await first.logIsKept();
  // Closed before copying, so both copies start from the same finished state.
  await first.revisions.close();

  const copy = join(temporaryFolder(), basename(first.folder));
  cpSync(first.folder, copy, { recursive: true });
  const moved = await openDevice(copy);
  await eventually(() => expect(moved.revisions.status.remote.proposed).toBeDefined());
  await moved.connect(backup);
  const old = await openDevice(first.folder);
  await old.stateIs('backedUp');
  for (const chatId of ['one', 'two', 'heard']) await say(moved, chatId, '"at the new one"');
  // Noted to show at the end that hearing a chat doesn't move its ref.
  const heard = moved.headOf('refs/qiv/chats/heard');
  renameSync(backup, `${backup}-away`); // the old one is offline for a while
  // The line is in the file before sending fails. It is therefore still there when the backup
  // returns.
  for (const chatId of ['one', 'two']) {
    await expect(say(old, chatId, '"at the old one"')).rejects.toThrow('Is its disk connected');
  }
  renameSync(`${backup}-away`, backup);
  for (const device of [old, moved]) {
    device.look();
    await eventually(() => {
      for (const chatId of ['one', 'two']) {
        // Both lines were added to the same beginning, so "before" stands in both files. Neither
        // device has overwritten what the other one said.
        expect(said(device, chatId)).toEqual([
          '"before"\n"at the new one"\n',
          '"before"\n"at the old one"\n',
        ]);
        const ref = `qiv/chats/${chatId}`;
        // The chat has settled when its own ref and the one noted of the backup are the same.
        expect(device.headOf(`refs/qiv/remotes/backup/${ref}`)).toBe(device.headOf(`refs/${ref}`));
      }
    });
  }
  expect(said(old, 'heard')).toEqual(['"before"\n', '"before"\n"at the new one"\n']);

  moved.write('a', 'new\n');
  await moved.has(kept, 'a', 'new\n');
  old.write('a', 'old\n');
  await old.stateIs('conflicted');
  await tellSidesApart(old, moved);
  for (const device of [old, moved]) {
    await device.revisions.close();
    expect(readdirSync(folderOf(device, 'quiet'))).toEqual(['events.jsonl']); // with its time
    expect(device.headOf('refs/qiv/chats/heard')).toBe(heard);
  }
});

test('the cloud tells the other device of a save, and gives a link to a version', async () => {
  const server = await openRemoteServer({ token: 't' });
  const account = () => ({ origin: server.origin, token: 't' });
  const first = await openDevice(createProject({ 'plate.scad': 'cube(1);' }), account);
  await first.connect();
  await first.revisions.close();
  // Opened under another id than the one it was connected with. Requests and the publication below
  // must still carry `project`.
  const one = await openDevice(first.folder, account, 'by-another-id'); // the cloud keeps the one that it knows
  const copy = join(temporaryFolder(), 'copy');
  gitIn(temporaryFolder())('clone', '--quiet', `file://${server.folderOf('project.git')}`, copy);
  const other = await openDevice(copy, account);
  await other.connect();
  // The edit waits until a request for moves has reached the server, so the news can come from
  // there.
  await eventually(() =>
    expect(server.requests.filter((request) => request.endsWith('/moves'))).not.toHaveLength(0),
  );
  expect(server.requests.join()).not.toContain('by-another-id');
  one.write('plate.scad', 'cube(2);');
  await eventually(() => expect(other.read('plate.scad')).toBe('cube(2);')); // sooner than it would ask by itself

  const wish = {
    projectName: 'Plate',
    entryPath: 'plate.scad',
    description: 'For the pump',
    visibility: 'private',
    defaultVisibility: 'private',
  } as const;
  const draft = { ...wish, name: 'First' };
  one.revisions.send({ type: 'publish', event: { type: 'publish', requestId: 'p', draft } });
  await eventually(() => expect(one.revisions.status.publish).toMatchObject({ phase: 'success' }));
  const revisionId = one.git('rev-parse', 'main');
  // The name of the draft isn't among what is published, and the revision is the present head of
  // `main`.
  expect(server.publications).toEqual([{ ...wish, projectId: 'project', tag: 'v2', revisionId }]);
  // The suffix leads from a tag to its commit, whether or not the tag is an object of its own.
  expect(server.gitOf('project.git')('rev-parse', 'v2^{commit}')).toBe(revisionId);

  // A set with one entry: no request came with another token.
  expect(server.authorizations).toEqual(new Set(['Bearer t']));
  for (const { revisions } of [one, other]) await revisions.close();
});

test('without a connection everything is saved all the same, and sent later', async () => {
  const server = await openRemoteServer();
  const account = () => ({ origin: server.origin, token: 't' });
  const { write, connect, has, look, revisions } = await openDevice(
    createProject({ a: '1' }),
    account,
  );
  await connect();
  server.setOnline(false);
  write('a', '2');
  const offline = { state: 'queued', reason: 'offline', pendingCount: 1 };
  await eventually(() => expect(revisions.status.sync).toMatchObject(offline));
  server.setOnline(true);
  look();
  // The remote of the account is called `qiv`, not `backup` as with a folder, so `kept` wouldn't
  // fit.
  await has('refs/remotes/qiv/main', 'a', '2');
  // The server can be reached but says no. That counts as failed for want of access, not as queued
  // like being offline. The project can still be closed with this save unsent.
  server.refusal = { path: /git-receive-pack/, status: 403 };
  write('a', '3');
  const refused = { state: 'failed', reason: 'access' };
  await eventually(() => expect(revisions.status.sync).toMatchObject(refused));
  await revisions.close();
});
