/*
 * Runs the operation log and the sync queue on a Git repository from openProject, with their
 * records in files below .git. Logs that share one devices.json act as hosts of one computer.
 * Later tests damage objects or files directly and expect the next call to cope.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ada, openProject } from '../fixtures/revisions.ts';
import { openControlRecord } from './control-record.ts';
import { createOperationLog, opsRefName, recordDevicesOf, type OpsEntry } from './operation-log.ts';
import { openSyncQueue } from './sync-queue.ts';

const entry = (at: number): OpsEntry => ({
  v: 1,
  ref: 'refs/heads/main',
  kind: 'save',
  actor: 'ada',
  at,
});

test('notes of two hosts of one computer all arrive, and a retired device goes on under another name', async () => {
  const { port, folder } = openProject();
  await port.initStore();
  const open = () =>
    createOperationLog(
      port,
      openControlRecord(join(folder, '.git/qiv/devices.json'), recordDevicesOf),
    );
  const [one, other] = [open(), open()];
  // Finishes first, so that devices.json holds one device name before both hosts write; otherwise
  // each could draw its own.
  await one.append(ada, entry(0));
  // A log queues only its own appends. Between the two, updateRef refuses an outdated
  // expectedHead, and the slower one reads the log again and retries.
  await Promise.all([1, 2, 3].map((at) => (at === 2 ? one : other).append(ada, entry(at))));
  const noted = await one.read({ kind: 'agent', id: 'a', runId: 'r', onBehalfOf: ada });
  expect(noted.map(({ at }) => at).toSorted()).toEqual([0, 1, 2, 3]);

  const [ref] = await port.listRefs('refs/qiv/ops/');
  const successor = await one.retire(ref!.name.slice(opsRefName('').length));
  expect(await port.readRef(opsRefName(successor!))).toBe(ref!.head);
  expect(await other.read(ada)).toHaveLength(4);
});

test('a log that lost a part while somebody cleaned up begins anew with what can be read', async () => {
  const { port, folder, git } = openProject();
  await port.initStore();
  const devices = openControlRecord(join(folder, '.git/qiv/devices.json'), recordDevicesOf);
  const log = createOperationLog(port, devices);
  for (const at of [1, 2, 3]) await log.append(ada, entry(at));
  const [ref] = await port.listRefs('refs/qiv/ops');
  const copy = `refs/qiv/remotes/backup/qiv/ops/${ref!.name.slice(opsRefName('').length)}`;
  // This copy also reaches the tree that gets lost, so mending has to drop it too, or gc would
  // still fail.
  git('update-ref', copy, ref!.head);
  // The tree of the second of three revisions. The newest still has all three lines, as its
  // segment contains the earlier ones.
  const lost = git('rev-parse', `${ref!.head}~1^{tree}`);
  rmSync(join(folder, '.git/objects', lost.slice(0, 2), lost.slice(2)));
  expect(() => git('gc', '--quiet')).toThrow('bad tree object');

  // A log looks for missing parts once, before its first line, so it takes a new one to notice the
  // loss.
  const reopened = createOperationLog(port, devices);
  await reopened.append(ada, entry(4));
  expect((await reopened.read(ada)).map(({ at }) => at)).toEqual([1, 2, 3, 4]);
  git('reflog', 'expire', '--expire=now', '--all');
  git('gc', '--quiet', '--prune=now');
});

test('what can’t be read of the sync queue is left out', async () => {
  const { folder, port } = openProject();
  await port.initStore();
  const queue = openSyncQueue(join(folder, '.git'));
  const owed = { ref: 'refs/heads/main', reason: 'Not backed up yet.' };
  expect((await queue.read()).entries).toEqual([]);
  // The second entry has no reason, so isEntry drops it and keeps the first.
  await queue.write({ version: 1, entries: [owed, { ref: 'x' } as never] });
  expect((await queue.read()).entries).toEqual([owed]);
  writeFileSync(join(folder, '.git/sync-pending'), '{');
  expect((await queue.read()).entries).toEqual([]);
});
