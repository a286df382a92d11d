/*
 * Backs a project up to a local Git server that can be made to refuse, stay silent or run a
 * failing hook. The tests wait for the status a person would see, lift the failure, and then look
 * in the server's repository for what arrived. Waiting times of minutes are skipped by moving a
 * faked clock, so a test must first be sure that the request or pause it wants to outlast has
 * begun.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SyncFacet } from '../channel/status.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';

/** A project, and a Git host that fails as told. */
async function openUnconnected() {
  // The faked clock also runs along with the real one, so ordinary waits still end, and a test can
  // jump minutes ahead when it needs to.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const server = await openRemoteServer();
  const { folder, git } = createRepository();
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  write('plate.scad', 'cube(1);');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  const revisions = await openHistory(folder);
  // Registered with the test, so the project is closed even if an expectation fails.
  onTestFinished(() => revisions.close());
  return { server, git, write, revisions };
}

/** The project is backed up to the host. */
async function openBackedUp() {
  const { server, git, write, revisions } = await openUnconnected();
  const url = server.urlOf('plate.git');
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  const says = (sync: Partial<SyncFacet>) =>
    eventually(() => expect(revisions.status.sync).toMatchObject(sync));
  // Everything below starts from a finished first backup, so a later state belongs to what the
  // test did.
  await says({ state: 'backedUp' });
  return {
    server,
    host: new URL(url).host,
    hook: join(server.folderOf('plate.git'), 'hooks/pre-receive'),
    git,
    there: server.gitOf('plate.git'),
    write,
    says,
    saying: (error: string) => says({ error: expect.stringContaining(error) }),
    /** Lets the time pass in which the host is left alone. */
    isWhole: () =>
      eventually(() => {
        const { state } = revisions.status.sync;
        // Time is moved only while the next try is pending. During a running backup, a jump of
        // five minutes could use up its time limit and make it fail again.
        if (state === 'failed' || state === 'queued') vi.advanceTimersByTime(5 * 60_000);
        expect(state).toBe('backedUp');
      }),
  };
}

type BackedUp = Awaited<ReturnType<typeof openBackedUp>>;

/**
 * Git passes what a hook prints to stderr on to whoever pushes, so this text reaches the project
 * as the host's answer. The exit code of 1 refuses the push.
 */
const fullDisk = '#!/bin/sh\necho "fatal: write error: No space left on device" >&2\nexit 1\n';

// Each row gives a name, a way to make the host fail, and the message, in which <host> is replaced
// once the server's address is known.
test.each([
  [
    'refuses the person',
    ({ server }: BackedUp) => void (server.refusal = { path: /./, status: 401 }),
    'Sign in to <host> again.',
  ],
  [
    'lacks the repository',
    ({ server }: BackedUp) => void (server.refusal = { path: /./, status: 404 }),
    'The repository of <host> was not found.',
  ],
  [
    'is full',
    ({ hook }: BackedUp) => writeFileSync(hook, fullDisk, { mode: 0o755 }),
    'There is no space left in <host>.',
  ],
])(
  'a host that %s is told of, and has everything once that is over',
  async (_what, fail, error) => {
    const project = await openBackedUp();
    const { server, host, hook, there, write, saying, isWhole } = project;
    fail(project);
    write('plate.scad', 'cube(2);');
    await saying(error.replace('<host>', host));
    // Both ways to fail are undone, whichever the row used. That is why removing the hook has to
    // tolerate that there is none.
    server.refusal = undefined;
    rmSync(hook, { force: true });
    await isWhole();
    expect(there('show', 'main:plate.scad')).toBe('cube(2);');
  },
);

test('a host that says nothing is given up, and asked again', async () => {
  const { server, there, write, saying, isWhole } = await openBackedUp();
  // Only the push gets no answer. Requests that read from the host still work.
  server.refusal = { path: /receive-pack/ }; // by silence
  // Emptied so that the request awaited below can only be one made from now on.
  server.requests.length = 0;
  write('plate.scad', 'sphere(1);');
  // The push has to be under way before the clock jumps, or its time limit would not have started
  // yet.
  await eventually(() => expect(server.requests.at(-1)).toContain('git-receive-pack'));
  vi.advanceTimersByTime(2 * 60_000);
  await saying('Backup is taking too long.');
  server.refusal = undefined;
  await isWhole();
  expect(there('show', 'main:plate.scad')).toBe('sphere(1);');
});

test('a host that says nothing while it is connected is left to the person', async () => {
  const { server, revisions } = await openUnconnected();
  server.refusal = { path: /./ }; // by silence
  const url = server.urlOf('plate.git');
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  await eventually(() => expect(server.requests).not.toEqual([]));
  vi.advanceTimersByTime(2 * 60_000);
  const error = `${new URL(url).host} has stopped answering. Check your connection, then connect it again.`;
  // The failure is in the remote's status and not in that of the sync, and the message asks the
  // person to connect again.
  await eventually(() => expect(revisions.status.remote).toMatchObject({ phase: 'failed', error }));
});

test('a host that takes no large files gets everything else', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { server, host, there, write, says, saying, isWhole } = await openBackedUp();
  // Just the addresses for large files fail, while ordinary pushes go through.
  server.refusal = { path: /info\/lfs/, status: 404 };
  write('.gitattributes', '*.stl filter=lfs -text\n');
  // Six characters a million times make a file of 6 MB.
  write('scan.stl', 'solid '.repeat(1_000_000));
  await saying(`${host} takes no large files. The new scan.stl is only on ${hostname()}.`);
  write('plate.scad', 'sphere(2);');
  // The later change arrives although the large file of the earlier one is still waiting.
  await eventually(() => expect(there('show', 'main:plate.scad')).toBe('sphere(2);'));
  await says({ state: 'queued', reason: 'largeFiles' });
  server.refusal = undefined;
  await isWhole();
  // Asked in the server's repository, so it proves that the large file itself arrived and not just
  // the pointer to it.
  expect(there('lfs', 'fsck', '--objects', 'main')).toContain('OK');
});

/** Lets nobody change "main", and refuses all that comes with it. */
const protectingMain = `#!/bin/sh
while read before after ref; do
  if [ "$ref" = refs/heads/main ]; then
    echo "GL-HOOK-ERR: You are not allowed to push code to protected branches on this project." >&2
    exit 1
  fi
done`;

test('a branch that nobody may change at the host keeps no other back', async () => {
  const { host, hook, git, there, write, says, isWhole } = await openBackedUp();
  writeFileSync(hook, protectingMain, { mode: 0o755 });
  for (const name of ['one', 'two', 'three']) git('branch', name);
  write('plate.scad', 'cube(2);');
  const error = `${host} lets nobody change main. Allow it there, or go on in a branch of your own.`;
  // One branch is pending, which is main. The other three must have gone in a push without it,
  // since the hook fails a push as a whole.
  await says({ state: 'failed', reason: 'access', error, pendingCount: 1 });
  // Git lists refs by name, hence three before two.
  const branches = 'main\none\nthree\ntwo';
  expect(there('for-each-ref', '--format=%(refname:short)', 'refs/heads')).toBe(branches);
  expect(there('show', 'main:plate.scad')).toBe('cube(1);');
  rmSync(hook);
  await isWhole();
  expect(there('show', 'main:plate.scad')).toBe('cube(2);');
});

test('a host that was away while nobody saved is looked at once a save reaches it', async () => {
  const { server, write, says } = await openBackedUp();
  server.refusal = { path: /./, status: 503 };
  // Each time it is left alone for longer.
  for (let looks = 0; looks < 6; looks += 1) {
    // Emptied in each round, so that the wait below sees a new look and not the last one.
    server.requests.length = 0;
    vi.advanceTimersByTime(5 * 60_000);
    await eventually(() => expect(server.requests).not.toEqual([]));
    await says({ state: 'queued', reason: 'offline' });
  }
  server.refusal = undefined;
  write('plate.scad', 'sphere(1);');
  // The clock is not moved here, so it must be the save that led to the new try.
  await says({ state: 'backedUp' }); // long before the next look is due
});
