import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SyncFacet } from '../channel/status.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';
import { openRemoteServer } from '../fixtures/remote-server.ts';

test('the backup tells what is wrong with its host, and is whole by itself once that is over', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const server = await openRemoteServer();
  const { folder, git } = createRepository();
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  write('plate.scad', 'cube(1);');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  const revisions = await openHistory(folder);
  const url = server.urlOf('plate.git');
  const { host } = new URL(url);
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  const says = (sync: Partial<SyncFacet>) =>
    eventually(() => expect(revisions.status.sync).toMatchObject(sync));
  const saying = (error: string) => says({ error: expect.stringContaining(error) });
  await says({ state: 'backedUp' });

  const there = server.gitOf('plate.git');
  const hook = join(server.folderOf('plate.git'), 'hooks/pre-receive');
  const fail = (status: number) => () => void (server.refusal = { path: /./, status });
  const faults: readonly (readonly [fault: () => void, error: string])[] = [
    [fail(401), `Sign in to ${host} again.`],
    [fail(404), `The repository of ${host} was not found.`],
    [
      () =>
        writeFileSync(
          hook,
          '#!/bin/sh\necho "fatal: write error: No space left on device" >&2\nexit 1\n',
          { mode: 0o755 },
        ),
      `There is no space left in ${host}.`,
    ],
  ];
  const repair = () => {
    server.refusal = undefined;
    rmSync(hook, { force: true });
  };
  /** Lets the time pass in which the host is left alone. */
  const isWhole = () =>
    eventually(() => {
      const { state } = revisions.status.sync;
      if (state === 'failed' || state === 'queued') vi.advanceTimersByTime(5 * 60_000);
      expect(state).toBe('backedUp');
    });
  for (const [index, [fault, error]] of faults.entries()) {
    fault();
    write('plate.scad', `cube(${index});`);
    await saying(error);
    repair();
    await isWhole();
    expect(there('show', 'main:plate.scad')).toBe(`cube(${index});`);
  }

  server.refusal = { path: /receive-pack/ }; // by silence
  server.requests.length = 0;
  write('plate.scad', 'sphere(1);');
  await eventually(() => expect(server.requests.at(-1)).toContain('git-receive-pack'));
  vi.advanceTimersByTime(2 * 60_000);
  await saying('Backup is taking too long.');
  repair();
  await isWhole();

  server.refusal = { path: /info\/lfs/, status: 404 };
  write('scan.stl', 'solid '.repeat(1_000_000));
  await saying(`1 large file isn’t backed up, since ${host} takes none: scan.stl.`);
  write('plate.scad', 'sphere(2);');
  await eventually(() => expect(there('show', 'main:plate.scad')).toBe('sphere(2);'));
  await says({ state: 'queued', reason: 'largeFiles' });
  repair();
  await isWhole();
  expect(there('lfs', 'fsck', '--objects', 'main')).toContain('OK');
  await revisions.close();
});
