/*
 * Sets claims on one project folder against each other: from a second process, from a second host
 * in this process, and from one host that is asked several times. All but the last test get a
 * fresh project, a metadata directory and a host from `setUp`, and work on real files. Most of
 * what they check goes through `host.claim`, which looks up what the paths cover, waits for its
 * turn among this host's claims, and then takes or reuses the lock file of the root before it runs
 * the body. The remaining tests look at the steps beneath: finding the root, naming the claimed
 * resources, choosing the way to lock.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder } from '../fixtures/folders.ts';
import { canonicalResource, canonicalResources } from './claimed-resource.ts';
import { lockCommand, lockWay } from './file-lock.ts';
import { NodeFsAuthorityHost, resolveAuthorityRoot } from './host.ts';

/**
 * Nothing can abort this signal, so claims that get it wait for their turn as long as it takes.
 */
const { signal } = new AbortController();

/**
 * The metadata directory lies beside the project, since a host refuses roots that overlap. It is
 * merely named here: the first claim creates it.
 */
async function setUp() {
  const folder = await temporaryFolder();
  await fill(folder, { 'project/src/a': '', 'other/a': '' });
  const authority = join(folder, 'authority');
  const root = join(folder, 'project');
  return { folder, authority, root, host: new NodeFsAuthorityHost(authority) };
}

test.each(['tool', 'database'])(
  'a second process writes to a folder only once the first has ended (%s)',
  async (way) => {
    // The rival inherits the stubbed variable. Both processes have to lock in the same way,
    // because the two ways don't notice each other.
    vi.stubEnv('QIV_FILE_LOCK', way);
    onTestFinished(() => void vi.unstubAllEnvs());
    const { authority, root, host } = await setUp();
    const rival = spawn(process.execPath, [
      join(import.meta.dirname, '../fixtures/rival-writer.ts'),
      authority,
      root,
    ]);
    onTestFinished(() => void rival.kill('SIGKILL'));
    // Waits for the rival's first output. Without that, the claim below could come first and get
    // the lock itself.
    await once(rival.stdout, 'data');

    const claim = () => host.claim({ root, paths: ['src/a'] }, async () => 'written', signal);
    // The second attempt shows that a refused claim leaves no lock behind in the host that would
    // let the next one pass.
    for (const _ of [1, 2]) {
      await expect(claim()).rejects.toMatchObject({ code: 'AUTHORITY_ALREADY_OWNED' });
    }
    // SIGKILL leaves the rival no chance to release anything, so it is the system that lets go of
    // the lock.
    rival.kill('SIGKILL');
    await once(rival, 'exit');
    expect(await claim()).toBe('written');
  },
);

test('a folder is kept between claims, until the last server has detached', async () => {
  const { authority, root, host } = await setUp();
  const claimFrom = (from: NodeFsAuthorityHost) =>
    from.claim({ root, paths: [''] }, async () => 'written', signal);
  // A claim attaches for its own duration too: the count goes from 2 to 3 and back to 2, so the
  // lock stays after the claim.
  const detach = [host.attach(), host.attach()];
  await claimFrom(host);

  // Another host has its own map of locks. It must take the file anew and is refused, although it
  // runs in the same process.
  const rival = new NodeFsAuthorityHost(authority);
  await detach[0]!();
  // If this counted again, the count would fall to 0, the lock would be released, and the rival
  // would get through too early.
  await detach[0]!(); // counts once
  await expect(claimFrom(rival)).rejects.toMatchObject({ code: 'AUTHORITY_ALREADY_OWNED' });
  await detach[1]!();
  expect(await claimFrom(rival)).toBe('written');
});

test('claims that may touch one file take turns, others run side by side', async () => {
  const { root, host } = await setUp();
  const running = new Set<string>();
  // The body takes its own path out before it answers, so the result names the other claims that
  // were inside at that moment.
  const claim = (path: string, until?: Promise<void>) =>
    host.claim(
      { root, paths: [path] },
      async () => {
        running.add(path);
        await until;
        running.delete(path);
        return Array.from(running);
      },
      signal,
    );
  const release = Promise.withResolvers<void>();
  const first = claim('src/new.txt', release.promise);
  expect(await claim('lib/new.txt')).toEqual(['src/new.txt']);

  // Differs from the first path in case alone, which may mean the same file, so it has to wait for
  // the first claim.
  const alias = claim('src/NEW.txt');
  const impatient = new AbortController();
  const whole = host.claim({ root, paths: [''] }, async () => 'never', impatient.signal);
  // The claim on the whole root still waits behind the first one. Aborting ends the waiting, and
  // its body never runs.
  impatient.abort(new Error('enough'));
  await expect(whole).rejects.toThrow('enough');
  release.resolve();
  expect(await Promise.all([first, alias, claim('')])).toEqual([[], [], []]);
});

test('claims keep the order of their calls, however long it takes to find out what they cover', async () => {
  const { root, host } = await setUp();
  const order: string[] = [];
  const claim = (path: string) =>
    host.claim({ root, paths: [path] }, async () => order.push(path), signal);
  // The system is asked for each missing folder, and for the last path only once.
  const paths = ['src/no/such/folder/yet/a', 'src/none/a', 'src'];
  // All three claims are made before any lookup settles. Were they queued as their lookups finish,
  // `src` could overtake the longer paths.
  await Promise.all(paths.map(claim));
  expect(order).toEqual(paths);
});

test('a writer is current only while its claim lasts and the lock is held', async () => {
  const { authority, root, host } = await setUp();
  const lost = expect.objectContaining({ code: 'AUTHORITY_CLAIM_LOST' });
  const writer = await host.claim(
    { root, paths: [''] },
    async (writer) => {
      await writer.assertCurrent();
      return writer;
    },
    signal,
  );
  // `assertCurrent` throws at once instead of returning a rejected promise, hence the function
  // around it.
  expect(() => writer.assertCurrent()).toThrow(lost);

  await host.claim(
    { root, paths: [''] },
    async (writer) => {
      // The lock file goes with the directory, so `isHeld` finds nothing at its path although the
      // descriptor is still open.
      await rm(authority, { recursive: true });
      expect(() => writer.assertCurrent()).toThrow(lost);
    },
    signal,
  );
  // The next claim creates the directory again and locks a new file.
  await host.claim({ root, paths: [''] }, async (writer) => writer.assertCurrent(), signal);
});

test.for([
  ['a root that holds the metadata', '.', 'AUTHORITY_ROOT_OVERLAP'],
  ['a host without a directory', undefined, 'AUTHORITY_HOST_UNCONFIGURED'],
])('refuses %s', async ([, directory, code]) => {
  const { root } = await setUp();
  // "." puts the metadata into the root itself, while undefined stays undefined and fails once the
  // metadata directory is asked for.
  const host = new NodeFsAuthorityHost(directory && join(root, directory));
  await expect(resolveAuthorityRoot(host, root, () => undefined)).rejects.toMatchObject({ code });
});

test('tells which new names may turn out to be one file', async () => {
  const { root } = await setUp();
  await fill(root, { out: { link: '../other' }, lib: { link: 'src' } });
  const resource = (path: string) => canonicalResource(root, path);
  const [one, other] = [await resource('src/New/Part'), await resource('lib/new/part')];
  // The exact path follows the link from `lib` to `src`, but keeps the spelling of the parts that
  // don't exist yet.
  expect([one.exact, other.exact]).toEqual([
    join(root, 'src/New/Part'),
    join(root, 'src/new/part'),
  ]);
  expect(one.collision).toBe(other.collision);
  // This new name shares its collision with the folder above it, so it contends with claims on
  // `src` itself.
  expect((await resource('src/Größe')).collision).toBe((await resource('src')).collision);
  await expect(resource('out/a')).rejects.toMatchObject({ code: 'PATH_OUTSIDE_ROOT' });

  const paths = ['src/New/Part', 'src/Größe', 'New/Größe/part', 'lib/a'];
  // Looking up many paths together must give the same collisions as looking up each alone.
  expect(await canonicalResources(root, paths)).toMatchObject(
    (await Promise.all(paths.map(resource))).map(({ collision }) => ({ collision })),
  );
});

test('locks files without the tool where there is none, or none that takes a descriptor', () => {
  // A variable set outside would otherwise decide the way before platform and release are looked
  // at.
  vi.stubEnv('QIV_FILE_LOCK', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  const systems = [
    ['linux', '6.1.0', 'tool'],
    ['darwin', '24.0.0', 'tool'],
    ['darwin', '23.6.0', 'database'],
    ['win32', '10.0.26100', 'database'],
  ] as const;
  for (const [platform, release, way] of systems) expect(lockWay(platform, release)).toBe(way);
  expect(() => lockCommand('win32')).toThrow(
    'Filesystem authority writer ownership is unsupported on win32.',
  );
});
