import { writeFileSync } from 'node:fs';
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
  await one.append(ada, entry(0));
  await Promise.all([1, 2, 3].map((at) => (at === 2 ? one : other).append(ada, entry(at))));
  const noted = await one.read({ kind: 'agent', id: 'a', runId: 'r', onBehalfOf: ada });
  expect(noted.map(({ at }) => at).toSorted()).toEqual([0, 1, 2, 3]);

  const [ref] = await port.listRefs('refs/qiv/ops/');
  const successor = await one.retire(ref!.name.slice(opsRefName('').length));
  expect(await port.readRef(opsRefName(successor!))).toBe(ref!.head);
  expect(await other.read(ada)).toHaveLength(4);
});

test('what can’t be read of the sync queue is left out', async () => {
  const { folder, port } = openProject();
  await port.initStore();
  const queue = openSyncQueue(join(folder, '.git'));
  const owed = { ref: 'refs/heads/main', reason: 'Not backed up yet.' };
  expect((await queue.read()).entries).toEqual([]);
  await queue.write({ version: 1, entries: [owed, { ref: 'x' } as never] });
  expect((await queue.read()).entries).toEqual([owed]);
  writeFileSync(join(folder, '.git/sync-pending'), '{');
  expect((await queue.read()).entries).toEqual([]);
});
