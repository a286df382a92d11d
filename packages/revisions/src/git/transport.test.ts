/*
 * Exercises the port's work with remotes against bare repositories in temporary folders, a local
 * HTTP server, and a script that plays `ssh`. Tests open devices whose remote is called `backup`,
 * save trees, push them, and then check both the port's answer and what the remote has. Failures
 * are brought about on the remote's side, by refusals, redirects, cut connections or objects
 * written there directly. Tests that need Git LFS are skipped where it is not installed.
 */
import { randomBytes } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RevisionPort } from '../contract/port.ts';
import { writeEndlessTree } from '../fixtures/endless-tree.ts';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';

const main = 'refs/heads/main';

/**
 * Both `push` and the expected tracking refs, such as `refs/remotes/backup/main`, rely on the name
 * `backup` given here. Without an authorization the callback answers undefined, and the port has
 * none to send.
 */
async function openDevice(url: string, authorization?: string) {
  const device = openProject({ authorizationFor: async () => authorization });
  await device.port.initStore({ createSetupFiles: false });
  await device.port.setRemote({ name: 'backup', url });
  return device;
}

/**
 * The initial branch is named so that HEAD points to the branch the tests push. A later clone of
 * this folder checks it out.
 */
function createFolderRemote(): string {
  const folder = join(temporaryFolder(), 'backup.git');
  mkdirSync(folder);
  gitIn(folder)('init', '--quiet', '--bare', '--initial-branch=main');
  return folder;
}

/**
 * Pushes one ref and returns its result. `expected` is the head the remote should still have, and
 * the key is left out altogether when there is none.
 */
const push = async (port: RevisionPort, name: string, expected?: string) => {
  const ref = expected === undefined ? { name } : { name, expected };
  return (await port.push({ remote: 'backup', refs: [ref] })).refs[0];
};

test.each(['folder', 'server'])('two devices share revisions over a %s', async (kind) => {
  // Only the server asks for the token. Both devices are given it in either case, so the rest of
  // the test is the same for both kinds.
  const server = kind === 'server' ? await openRemoteServer({ token: 't' }) : undefined;
  const url = server?.urlOf('a.git') ?? `file://${createFolderRemote()}`;
  const one = await openDevice(url, 'Bearer t');
  const other = await openDevice(url, 'Bearer t');
  const first = await one.save(treeOf({ a: '1' }));
  expect(await one.port.listRemoteRefs('backup')).toEqual([]);
  expect(await push(one.port, main)).toEqual({ status: 'updated', name: main, head: first });
  expect(await push(one.port, main, first)).toMatchObject({ status: 'upToDate' });

  // A ref outside `refs/heads`, whose copy is kept below `refs/qiv/remotes` and not where Git
  // keeps those of branches.
  const chat = 'refs/qiv/chats/c';
  await one.port.updateRef({ name: chat, head: first });
  expect(await push(one.port, chat)).toMatchObject({ status: 'updated' });
  const advertised = await other.port.listRemoteRefs('backup');
  expect(advertised).toEqual([main, chat].map((name) => ({ name, head: first })));
  const refs = [main, chat];
  // The refs come back without a `before`, as this device had no copies of them until now.
  expect(await other.port.fetch({ remote: 'backup', refs, advertised })).toEqual({
    refs: advertised,
  });
  expect(await other.port.readRef('refs/remotes/backup/main')).toBe(first);

  // Whatever the other device doesn't contain stays.
  const second = await one.save(treeOf({ a: '2' }));
  await push(one.port, main, first);
  const fork = await other.save(treeOf({ a: '3' }));
  // No expectation, an outdated one, and the right one. Even `second` is refused, since the other
  // device has never fetched that revision and would drop it unseen.
  for (const expected of [undefined, first, second]) {
    expect(await push(other.port, main, expected)).toEqual({
      status: 'rejected',
      name: main,
      reason: 'leaseLost',
    });
  }
  expect(await one.port.listRemoteRefs('backup')).toContainEqual({ name: main, head: second });
  expect(fork).not.toBe(second);

  // What the remote no longer has is forgotten, and makes room for what is called alike.
  const gitThere = server?.gitOf('a.git') ?? gitIn(url.slice('file://'.length));
  // Git can't have `c` and `c/new` at once, because a ref is no folder for others. The other
  // device therefore has to drop its copy of `c` before it can write the new one.
  gitThere('update-ref', '-d', chat);
  gitThere('update-ref', `${chat}/new`, first);
  const now = await other.port.listRemoteRefs('backup');
  await other.port.fetch({ remote: 'backup', refs: [main, `${chat}/new`], advertised: now });
  // Only the new copy is left below this prefix. The copy of main is not listed, as it lies in
  // `refs/remotes`.
  expect(await other.port.listRefs('refs/qiv/remotes')).toEqual([
    { name: 'refs/qiv/remotes/backup/qiv/chats/c/new', head: first },
  ]);
});

test('a save reaches a folder where a drive has left a second file of the branch since the last look', async () => {
  const remote = createFolderRemote();
  const { port, save } = await openDevice(`file://${remote}`);
  const first = await save(treeOf({ a: '1' }));
  await push(port, main);
  // Copies the file of the branch next to itself, as programs that sync folders do. Its name has
  // spaces, which Git allows in no ref.
  cpSync(join(remote, main), join(remote, `${main} (conflicted copy)`));
  const head = await save(treeOf({ a: '2' }));
  expect(await push(port, main, first)).toEqual({ status: 'updated', name: main, head });
});

test('large files go before the revisions that speak of them, and a full remote says which', async (context) => {
  context.skip(!canRun('git-lfs'));
  const server = await openRemoteServer();
  const { port, save, git } = await openDevice(server.urlOf('a.git'));
  // The attributes send both `.bin` files through Git LFS, so the revision has only pointers and
  // their contents travel apart from it.
  const tree = treeOf({
    '.gitattributes': '*.bin filter=lfs diff=lfs merge=lfs -text\n',
    'small.bin': 'x',
    'large.bin': 'xxx',
  });
  await save(tree);
  const message = 'Your storage plan is full.';
  // Refuses at the LFS batch request, where the client announces which objects it wants to send.
  server.refusal = { path: /objects\/batch/, status: 413, body: JSON.stringify({ message }) };
  await expect(push(port, main)).rejects.toMatchObject({
    code: 'REMOTE_TOO_LARGE',
    paths: ['large.bin', 'small.bin'],
    message,
  });
  // The branch has not moved either. Otherwise others would get pointers to contents that the
  // remote lacks.
  expect(await port.listRemoteRefs('backup')).toEqual([]);
  server.refusal = undefined;
  expect(await push(port, main)).toMatchObject({ status: 'updated' });
  const copy = join(temporaryFolder(), 'copy');
  gitIn(temporaryFolder())('clone', '--quiet', `file://${server.folderOf('a.git')}`, copy);
  gitIn(copy)('lfs', 'install', '--local');
  gitIn(copy)('lfs', 'pull');
  expect(gitIn(copy)('status', '--porcelain')).toBe('');
  // The star marks files whose contents are there. A dash would mean that only the pointer was
  // checked out.
  expect(gitIn(copy)('lfs', 'ls-files')).toMatch(/\* large.bin\n.*\* small.bin$/);
  expect(git('lfs', 'fsck')).toContain('OK');
});

/** Reaches hosts as SSH does, but on this computer, with these commands besides Git's own. */
function playSsh(script: string): void {
  // Each call puts a new folder in front of the PATH, so the latest script wins over earlier ones
  // and over the real `ssh`. The old PATH stays behind it, where Git and the shell are still
  // found.
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'ssh'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
}

test('a host without Git LFS gets everything else, and the large files once it takes them', async (context) => {
  context.skip(!canRun('git-lfs'));
  const remote = createFolderRemote();
  const { port, save } = await openDevice(`git@example.org:${remote}`);
  // Drops the options up to the host and then the host itself. What remains is the command meant
  // for the other side, which runs here, so the path in the address is a local one.
  const run = 'while [ "$1" != git@example.org ]; do shift; done; shift; exec sh -c "$*"';
  playSsh(run);
  const attributes = { '.gitattributes': '*.bin filter=lfs diff=lfs merge=lfs -text\n' };
  const first = await save(treeOf({ ...attributes, 'a.bin': 'a' }));
  const pushed = await port.push({ remote: 'backup', refs: [{ name: main }] });
  // The branch arrives although the large file can't, and the answer names what was left behind.
  expect(pushed).toMatchObject({
    refs: [{ status: 'updated', head: first }],
    largeFilesLeft: [{ path: 'a.bin', size: 1 }],
  });
  await save(treeOf({ ...attributes, 'a.bin': 'a', b: 'small' }));
  const later = await port.push({ remote: 'backup', refs: [{ name: main, expected: first }] });
  // `[{}]` stands for exactly one entry with any contents. `a.bin` is reported again although this
  // save did not change it, because the remote still lacks it.
  expect(later).toMatchObject({ refs: [{ status: 'updated' }], largeFilesLeft: [{}] });

  const server = await openRemoteServer();
  // Git LFS asks an SSH host through `git-lfs-authenticate` where to send objects. This answer
  // leads it to the HTTP server, while Git's own commands still reach the folder.
  const answer = JSON.stringify({ href: `${server.urlOf('a.git')}/info/lfs` });
  playSsh(`case "$*" in *git-lfs-authenticate*) echo '${answer}'; exit;; esac; ${run}`);
  // No refs are given, so this push has only the leftover files to deliver.
  const asked = await port.push({ remote: 'backup', refs: [], isAsked: true });
  expect(asked.largeFilesLeft).toEqual([]);
  expect(readdirSync(join(server.folderOf('a.git'), 'lfs/objects'))).toHaveLength(1);
});

test('a connection that says nothing any more is given up, with all that was started for it', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { port } = await openDevice('git@example.org:plate.git');
  const log = join(temporaryFolder(), 'log');
  // The sleep runs in the background because a shell handles a signal only once its foreground
  // command has ended, whereas `wait` is interrupted at once. The log then shows whether the
  // script was told to stop.
  playSsh(`trap "echo ended >> ${log}; exit" TERM; sleep 100000 & echo began >> ${log}; wait`);
  const said = () => readFileSync(log, 'utf8');
  // Only timeouts are faked, so the processes run in real time while two minutes of silence pass
  // in an instant.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const largeObject = { oid: 'a'.repeat(64), size: 5_000_000 };
  for (const ask of [
    () => port.listRemoteRefs('backup'),
    () => port.fetchLargeObjectsByOid([largeObject]),
  ]) {
    // The script appends, so the log is emptied before the second request is tried.
    writeFileSync(log, '');
    // Turns the rejection into a value right away, so it does not count as unhandled while the
    // test is still waiting for the log.
    const failure = ask().then(String, (error: unknown) => error);
    // The clock may only jump once the script runs, or there would be no silent connection to give
    // up.
    await eventually(() => expect(said()).toBe('began\n'));
    vi.advanceTimersByTime(120_000);
    expect(await failure).toMatchObject({ code: 'REMOTE_UNAVAILABLE' });
    // `ended` shows that the signal reached the script that plays `ssh`, and not just the Git
    // process that started it.
    await eventually(() => expect(said()).toBe('began\nended\n'));
  }
});

test.each([
  [401, 'REMOTE_UNAUTHENTICATED'],
  [403, 'REMOTE_FORBIDDEN'],
  [404, 'REMOTE_NOT_FOUND'],
  [413, 'REMOTE_TOO_LARGE'],
  [429, 'REMOTE_RATE_LIMITED'],
  [500, 'REMOTE_UNAVAILABLE'],
])('a remote that answers %i is understood', async (status, code) => {
  const server = await openRemoteServer();
  const { port, save } = await openDevice(server.urlOf('a.git'));
  await save(treeOf({ a: '1' }));
  // Covers the first request of a push as well as that of a listing, so both fail with the same
  // status and have to give the same code.
  server.refusal = { path: /receive-pack|info\/refs/, status };
  await expect(push(port, main)).rejects.toMatchObject({ code });
  await expect(port.listRemoteRefs('backup')).rejects.toMatchObject({ code });
});

test('the person’s own remotes stay, and a backup starts no programs', async () => {
  const { port, git, save } = openProject();
  await port.initStore();
  // Added with plain Git and not through the port, which makes it a remote the port may neither
  // change nor remove.
  git('remote', 'add', 'origin', 'https://example.org/own.git');
  const own = { name: 'origin', url: 'file:///elsewhere' };
  await expect(port.setRemote(own)).rejects.toMatchObject({ code: 'INVALID_TRANSPORT' });
  await expect(port.removeRemote('origin')).rejects.toThrow('remote of your own');
  const remote = createFolderRemote();
  const proof = join(remote, 'proof');
  writeFileSync(join(remote, 'hooks/pre-receive'), `#!/bin/sh\ntouch ${proof}\n`, { mode: 0o755 });
  await port.setRemote({ name: 'backup', url: `file://${remote}`, fetchOnly: true });
  expect(await port.listRemotes()).toMatchObject([
    { name: 'backup', isConnected: true, fetchOnly: true },
    { name: 'origin', isConnected: false },
  ]);
  await save(treeOf({ a: '1' }));
  // `fetchOnly` is set on this remote, and the port's own push still goes through.
  expect(await push(port, main)).toMatchObject({ status: 'updated' });
  expect(existsSync(proof)).toBe(false);
  await port.removeRemote('backup');
  expect(git('remote')).toBe('origin');
  // Removing the remote forgets the connection only. The repository behind it keeps its files.
  expect(readdirSync(remote)).toContain('HEAD');
  // A ref that is this computer's own, an option and a pattern: each breaks another rule of
  // assertTransportValue.
  for (const name of ['refs/remotes/backup/main', '--all', 'refs/heads/*']) {
    await expect(port.push({ remote: 'origin', refs: [{ name }] })).rejects.toMatchObject({
      code: 'INVALID_TRANSPORT',
    });
  }
  // `ext::` makes Git run a command as its transport. The text breaks none of the rules for
  // addresses, hence the other error code.
  const address = { name: 'x', url: 'ext::sh -c true' };
  await expect(port.listRemoteRefs(address)).rejects.toMatchObject({ code: 'ENGINE_FAILED' });
});

test('the person’s own Git signs in, with what it has for this folder, and never with what the folder has', async (context) => {
  context.skip(!canRun('git-lfs'));
  const server = await openRemoteServer({ token: 'work' });
  const url = server.urlOf('a.git');
  const home = temporaryFolder();
  // Git looks for the person's settings in these two places, so the test neither sees nor depends
  // on those of whoever runs it.
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', home);
  const signIn = '[http]\n\textraHeader = Authorization: Bearer work\n';
  const atWork = await openDevice(url);
  const elsewhere = await openDevice(url);
  // The same header, but in the settings of the folder itself. The second device has nothing else
  // to sign in with and has to fail.
  writeFileSync(join(elsewhere.folder, '.git/config'), signIn, { flag: 'a' });
  writeFileSync(join(home, 'work'), signIn);
  // The slash at the end makes the condition hold for everything below the first device's folder.
  // `work` is relative to the file that includes it, so it is found in `home`.
  const condition = `[includeIf "gitdir:${atWork.folder}/"]\n\tpath = work\n`;
  // `explicit` makes Git refuse bare repositories that it only comes across, so the port has to
  // name those it uses.
  writeFileSync(join(home, '.gitconfig'), `${condition}[safe]\n\tbareRepository = explicit\n`);
  const tree = treeOf({
    '.gitattributes': '*.bin filter=lfs diff=lfs merge=lfs -text\n',
    'a.bin': 'a',
  });
  for (const { save } of [atWork, elsewhere]) await save(tree);
  expect(await push(atWork.port, main)).toMatchObject({ status: 'updated' });
  await expect(push(elsewhere.port, main)).rejects.toMatchObject({
    code: 'REMOTE_UNAUTHENTICATED',
  });
});

test('a clone without its older revisions is backed up, and follows', async () => {
  const remote = createFolderRemote();
  const one = await openDevice(`file://${remote}`);
  await one.save(treeOf({ a: '1' }));
  const second = await one.save(treeOf({ a: '2' }));
  await push(one.port, main);
  const folder = join(temporaryFolder(), 'copy');
  gitIn(remote)('clone', '--quiet', '--depth=1', `file://${remote}`, folder);
  const copy = openProject({ repositoryPath: folder });
  await copy.port.setRemote({ name: 'backup', url: `file://${remote}` });
  const third = await copy.save(treeOf({ a: '3' }));
  // The push needs only what is new since `second`, so it works although this clone lacks the
  // first revision.
  expect(await push(copy.port, main, second)).toMatchObject({ status: 'updated', head: third });

  await one.port.fetch({ remote: 'backup', refs: [main] });
  // The fetch has moved only the copy of the remote's branch. The device's own branch follows
  // here, so that the next save builds on `third`.
  await one.port.updateRef({ name: 'main', expectedHead: second, head: third });
  const fourth = await one.save(treeOf({ a: '4' }));
  await push(one.port, main, third);
  const { refs } = await copy.port.fetch({ remote: 'backup', refs: [main] });
  // `before` is `third`, which this clone knows as the remote's head from its own push.
  expect(refs).toEqual([{ name: main, head: fourth, before: third }]);
  // Second, third and fourth: the fetch has added one revision and has not brought in the first.
  expect(copy.git('rev-list', '--count', fourth)).toBe('3');
});

test('a revision with a billion files is refused by its id, also behind the latest one', async () => {
  const server = await openRemoteServer();
  const { port, save } = await openDevice(server.urlOf('a.git'));
  const first = await save(treeOf({ a: '1' }));
  await push(port, main);
  const there = server.gitOf('a.git');
  // Written straight into the remote's repository, with `first` as parent, so to the device it
  // looks like an ordinary next revision.
  const endless = there('commit-tree', writeEndlessTree(there), '-p', first, '-m', 'x');
  // This one has the small tree of `first` again. A look at the latest revision alone would find
  // nothing wrong, yet its parent comes along with it.
  const latest = there('commit-tree', `${first}^{tree}`, '-p', endless, '-m', 'y');
  for (const head of [endless, latest]) {
    there('update-ref', main, head);
    await expect(port.fetch({ remote: 'backup', refs: [main] })).rejects.toThrow(
      `Revision ${endless.slice(0, 10)} in ${new URL(server.origin).host} has more than 5 million files`,
    );
    // The copy still points to what the push left there, so the refused revision is not reachable
    // through it.
    expect(await port.readRef('refs/remotes/backup/main')).toBe(first);
  }
});

test('what Git refuses is told in its own words, and nothing of it stays', async () => {
  const remote = createFolderRemote();
  const { port, folder, save } = await openDevice(`git@example.org:${remote}`);
  await save(treeOf({ a: '1' }));
  const run = 'while [ "$1" != git@example.org ]; do shift; done; shift; exec sh -c "$*"';
  playSsh(run);
  await push(port, main);
  const there = gitIn(remote);
  const tree = there('rev-parse', 'main^{tree}');
  const person = 'Eve <eve@example.org>';
  // The author line has `x` where the time belongs, which is what Git's check of received objects
  // reports as badDate.
  const input = `tree ${tree}\nauthor ${person} x\ncommitter ${person} 1 +0000\n\nx\n`;
  // `--literally` lets Git write an object that it would otherwise refuse as malformed.
  const bad = there('hash-object', '-t', 'commit', '-w', '--stdin', '--literally', { input });
  writeFileSync(join(remote, 'refs/heads/bad'), `${bad}\n`);
  const fetchBad = () => port.fetch({ remote: 'backup', refs: ['refs/heads/bad'] });
  await expect(fetchBad()).rejects.toThrow(
    /^Git could not talk to example.org. object \w+: badDate/,
  );

  // The connection is lost in the middle of many files.
  const files = Array.from({ length: 200 }, (_, index) => [`${index}`, randomBytes(5000)]);
  const other = await openDevice(`file://${remote}`);
  await other.save(treeOf(Object.fromEntries(files)), 'large');
  await push(other.port, 'refs/heads/large');
  // Lets through at most 300 × 1024 = 307,200 bytes, so the transfer breaks off within the files
  // and after the conversation has begun.
  playSsh(`${run.replace('exec ', '')} | dd bs=1024 count=300 status=none`);
  const fetchLarge = port.fetch({ remote: 'backup', refs: ['refs/heads/large'] });
  await expect(fetchLarge).rejects.toMatchObject({ code: 'REMOTE_UNAVAILABLE' });
  // Git receives into files whose names start with `tmp_`. An interrupted fetch must not leave
  // them to fill the disk.
  const left = readdirSync(join(folder, '.git/objects'), { recursive: true });
  expect(left.filter((name) => String(name).includes('tmp_'))).toEqual([]);
});

test('large objects that outgrow their pointers are ended, and the others arrive', async (context) => {
  context.skip(!canRun('git-lfs'));
  const server = await openRemoteServer();
  const { port, save, folder } = await openDevice(server.urlOf('a.git'));
  const attributes = { '.gitattributes': '*.bin filter=lfs diff=lfs merge=lfs -text\n' };
  const names = Array.from({ length: 6 }, (_, index) => `${index}.bin`);
  // Each file contains its own name, so the ids and sizes below can be worked out without asking
  // Git LFS.
  await save(treeOf({ ...attributes, ...Object.fromEntries(names.map((name) => [name, name])) }));
  await push(port, main);
  const objects = join(folder, '.git/lfs/objects');
  // Without the local copies, all six objects have to come from the server again.
  rmSync(objects, { recursive: true });
  // Git LFS names an object by the SHA-256 of its contents. Each of these is five bytes long, such
  // as `3.bin`.
  const pointers = names.map((name) => ({ oid: sha256Hex(Buffer.from(name)), size: name.length }));
  const path = new RegExp(`objects-of-lfs/${pointers[3]!.oid}`);
  // Only the fourth object never ends. Its pointer promises five bytes, so the download can be
  // stopped as soon as more arrive.
  server.refusal = { path, isEndless: true };
  const arrived: string[] = [];
  const onLargeObject = (oid: string) => void arrived.push(oid);
  await expect(port.fetchLargeObjectsByOid(pointers, { onLargeObject })).rejects.toThrow(
    'bytes that are not its own',
  );
  // Six objects without the endless one: a single bad download does not keep the others from
  // arriving.
  expect(arrived).toHaveLength(5);
  // Git LFS collects unfinished downloads here, and the part of the endless one must be gone as
  // well.
  expect(readdirSync(join(folder, '.git/lfs/incomplete'))).toEqual([]);
});

test('a token and what is saved go to no other host, and the person hears that the repository has moved', async (context) => {
  context.skip(!canRun('git-lfs'));
  const [server, other] = [await openRemoteServer(), await openRemoteServer()];
  const { port, save } = await openDevice(server.urlOf('a.git'), 'Bearer t');
  const attributes = { '.gitattributes': '*.bin filter=lfs diff=lfs merge=lfs -text\n' };
  await save(treeOf({ ...attributes, 'a.bin': '1' }));
  server.redirect = other.origin;
  const message = `${new URL(server.origin).host} has this repository at another address now. Connect that one.`;
  for (const ask of [
    () => port.listRemoteRefs('backup'),
    () => port.fetch({ remote: 'backup', refs: [main] }),
    () => push(port, main),
  ]) {
    await expect(ask()).rejects.toThrow(message);
  }
  // Checked before Git LFS is tried, as that does follow the redirect and would leave requests
  // here.
  expect(other.requests).toEqual([]);
  // Git LFS goes there to fetch, and what comes is checked.
  await expect(
    port.fetchLargeObjectsByOid([{ oid: 'a'.repeat(64), size: 5 }]),
  ).rejects.toMatchObject({ code: 'MISSING_LARGE_OBJECT' });
  // The other host was asked for the object, but no authorization came with it.
  expect([...other.authorizations]).toEqual([undefined]);
});
