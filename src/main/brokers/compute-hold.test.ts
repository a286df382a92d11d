/*
 * Runs ComputeStores against real worker threads and a real folder on disk. The tests cover
 * sharing and releasing connections, the stop of storing once the program's files have changed,
 * and the replacement of a thread that failed. They share one headless shell and one database
 * directory, while each makes its own ComputeStores and closes it at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MessageChannel } from 'node:worker_threads';
import { createComputeStoreChannelClient } from '@zorlen/compute-store';
import { openShell } from '@zorlen/desktop-shell';
import { wrapMessagePortMain } from '@zorlen/rpc';
import { afterAll, expect, test } from 'vitest';
import { leafOf } from '../../../packages/compute-store/src/fixtures/results.ts';
import { ComputeStores } from './compute-hold.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-compute-hold-'));
const shell = openShell({ dataFolder: folder, headless: true });
// The shell was opened on this folder, so it closes before the folder goes. Removal is tried again
// when a file is still busy.
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

const workerEntry = new URL('../../utility/fixtures/roomy-compute-store.ts', import.meta.url);
const directory = join(folder, 'compute');

test('the hosts of a project share a connection until the last one lets go', async () => {
  const log = { log: () => {} };
  const stores = new ComputeStores({ shell, workerEntry, directory, log });
  const [one, two] = [stores.holdComputeConnection('/p'), stores.holdComputeConnection('/p')];
  expect(two.connection === one.connection).toBe(true);
  expect(stores.holdComputeConnection('/q').connection === one.connection).toBe(false);
  expect(await one.connection.control.inspect()).toMatchObject({ entries: 0 });

  // Two holds make a count of 2. The first call lowers it to 1 and the second is ignored; if it
  // counted, the connection would be dropped while `two` still uses it.
  one.release();
  one.release();
  expect(stores.holdComputeConnection('/p').connection === two.connection).toBe(true);
  await stores.close();

  // Closing emptied the map, so this hold starts another thread. `two` belongs to the earlier
  // entry, whose count falls from 2 to 1 without touching the new one.
  const later = stores.holdComputeConnection('/p');
  two.release();
  expect(await later.connection.control.inspect()).toMatchObject({ entries: 0 });
  later.release();
  // `later` was the sole holder, so its release took the count to 0 and removed the entry. This
  // hold has to connect again.
  expect(stores.holdComputeConnection('/p').connection === later.connection).toBe(false);
  await stores.close();
});

test('nothing is stored any more once the files of the program have changed', async () => {
  const { port1: program, port2 } = new MessageChannel();
  let isUnchanged = true;
  // Plays the watching thread: each question is answered with the value that `isUnchanged` has at
  // that moment.
  program.on('message', () => program.postMessage(isUnchanged, []));
  const log = { log: () => {} };
  const stores = new ComputeStores({
    shell,
    workerEntry,
    directory,
    watchProgram: () => port2,
    log,
  });
  const { connection } = stores.holdComputeConnection('/changing');
  const { store, dispose } = createComputeStoreChannelClient(
    wrapMessagePortMain(connection.store()),
  );
  const { put, generation } = await store.open({ workspace: 'worker' });
  const storing = async (content: string) =>
    put({ entries: [await leafOf(content)], generation, durability: 'disposable' });
  expect(await storing('right')).toMatchObject({ status: 'committed' });
  isUnchanged = false;
  // A refused write comes back as a status and doesn't throw.
  expect(await storing('wrong')).toEqual({ status: 'quota' });
  program.close(); // as when the thread that watches has failed
  expect(await storing('unsure')).toEqual({ status: 'quota' });
  // Of the three attempts only 'right' was stored.
  expect(await connection.control.inspect()).toMatchObject({ entries: 1 });
  dispose();
  await stores.close();
});

test('a thread that fails is told, and the next hold starts another one', async () => {
  const failures: unknown[] = [];
  const log = { log: (_level: string, event: string) => failures.push(event) };
  // The module throws while it loads, so the thread reports an error and then exits.
  const broken = new URL('data:text/javascript,throw new Error("No database.")');
  const stores = new ComputeStores({ shell, workerEntry: broken, directory, log });
  const hold = stores.holdComputeConnection('/p');
  // Listening starts before the polling below, so that the close can't be missed.
  const isLost = new Promise<void>((resolve) => {
    hold.connection.store().on('close', resolve).start();
  });
  // Until the exit of the thread is noticed, each try gets the same connection back. Later tries
  // start threads that fail as well, which is why only the first log entry is checked.
  await expect
    .poll(() => stores.holdComputeConnection('/p').connection === hold.connection)
    .toBe(false);
  expect(failures[0]).toBe('compute.worker');
  await isLost; // else its host would wait for results for ever
  await stores.close();
});
