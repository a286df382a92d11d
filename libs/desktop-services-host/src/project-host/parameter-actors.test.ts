/*
 * Lets several connections edit the saved parameters of one model, on a played disk that keeps a
 * single record in memory. Each connection has a session of its own, but all go through the same
 * ParameterActors, so their edits of box.ts meet in a shared actor and can hold one another up.
 * What a session reports and writes gathers in arrays, which the tests poll because edits settle
 * asynchronously.
 */
import type { InternalAuthority, NodeFsProviderClient } from '@zorlen/filesystem';
import { defaultParameterRecord, serializeParameterRecord } from '@zorlen/parameters';
import type { CheckedWrite, WatchEvent } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { EntryReport } from '../agent-channel.ts';
import { describeBox } from '../fixtures/played-kernel-host.ts';
import type { RuntimeClients } from '../runtime-clients.ts';
import { ParameterActors } from './parameter-actors.ts';
import { ParameterSession } from './parameter-session.ts';

/** The saved parameters of a project whose only file is the record of "box.ts". */
function openProject({ losesFirstWrite = false, changesDuringWrite = false } = {}) {
  let record: Uint8Array | undefined;
  let isLost = losesFirstWrite;
  let tell: (event: WatchEvent) => void;
  // Never settles, so a look at the model that begins with it never ends. As a mock it also tells
  // the last test when that look has begun.
  const hangs = vi.fn(() => new Promise(() => undefined));
  const describe = vi.fn<() => Promise<unknown>>(describeBox);
  const files = {
    id: 'disk',
    exists: async () => record !== undefined,
    async readFile() {
      if (!record) throw new Error('There is no such file.');
      return record;
    },
    async writeFileChecked({ path, data }: CheckedWrite) {
      // The model must hang before its change is told, or the look that follows could still
      // finish. The conflict leaves the edit unwritten. A watch must have begun by now, since it
      // is what sets tell.
      if (changesDuringWrite) {
        describe.mockImplementation(hangs);
        tell({ type: 'change', path: 'box.ts' });
        return { status: 'conflict', conflicts: [{ path, actual: null }] };
      }
      // The lossy first write stores the defaults instead of the edit and then throws, so the
      // writer has no answer and the record doesn't show the edit either. Later writes go through.
      record = isLost ? serializeParameterRecord(defaultParameterRecord) : data;
      if (isLost) {
        isLost = false;
        throw new Error('The answer was lost.');
      }
      return { status: 'applied', content: data };
    },
    async watch(_: unknown, onEvent: typeof tell) {
      tell = onEvent;
      return async () => undefined;
    },
  } as unknown as NodeFsProviderClient;
  const runtimes = {
    clientFor: async () => ({ describe }),
    close: () => undefined,
  } as unknown as RuntimeClients;
  const actors = new ParameterActors(
    { open: () => files } as unknown as InternalAuthority,
    runtimes,
  );
  // The last test has called closeAll already. This second call finds no actor left, since each is
  // taken from the map before it is closed.
  onTestFinished(() => actors.closeAll());

  return {
    actors,
    hangs,
    connect() {
      const writes: CheckedWrite[] = [];
      const session = new ParameterSession(
        (entry) => actors.open('/project', entry),
        (write) => writes.push(write),
      );
      const reports: EntryReport['event'][] = [];
      // Runs up to the subscription in events() at once, so no report of a later submit is missed.
      void (async () => {
        for await (const { event } of session.events()) reports.push(event);
      })();
      return {
        reports,
        writes,
        close: () => session.close(),
        submit(requestId: string, operation: object) {
          const request = {
            requestId,
            operation: { group: 'default', pointer: '/width', ...operation },
          };
          session.request({ entry: 'box.ts', event: { type: 'submit', request } as never });
        },
      };
    },
  };
}

const setWidth = { kind: 'native-value', value: 5 };
const committed = { type: 'settled', outcome: { requestId: 'edit', status: 'committed' } };

test('a change that waits for the confirmation of a page that is gone holds up nobody', async () => {
  const { connect } = openProject();
  const [gone, other] = [connect(), connect()];
  gone.submit('unit', { kind: 'source-unit', unit: 'mm' });
  await expect.poll(() => gone.reports.at(-1)?.type).toBe('confirmation-required');
  other.submit('edit', setWidth);
  // Closing the session cancels the unit change that it alone could confirm. Without that, the
  // edit of the other page would stay behind it.
  gone.close();
  await expect.poll(() => other.reports.at(-1)).toMatchObject(committed);
});

test('of two pages, each has only its own changes told as written there', async () => {
  const { connect } = openProject();
  const [page, other] = [connect(), connect()];
  other.submit('first', { kind: 'native-value', value: 4 });
  await expect.poll(() => other.writes.length).toBe(1);
  page.submit('edit', setWidth);
  await expect.poll(() => page.writes.length).toBe(1);
  expect(other.writes.length).toBe(1);
  const [write] = page.writes;
  // The second edit must build on the bytes of the first: width 4 is what it expects to find,
  // width 5 is what it writes.
  const expected = other.writes[0]!.data;
  expect(write!.preconditions).toEqual([{ path: write!.path, expected }]);
  expect(Buffer.from(write!.data).toString()).toContain('"width": 5');
});

test('an edit after one whose outcome nobody knows is saved', async () => {
  const { connect } = openProject({ losesFirstWrite: true });
  const page = connect();
  page.submit('lost', setWidth);
  await expect
    .poll(() => page.reports.at(-1))
    .toMatchObject({ type: 'settled', outcome: { status: 'indeterminate' } });
  // The session asks for the actor anew with each request. An uncertain one is replaced there, and
  // the session follows the new one too, because it keys its subscriptions by actor.
  page.submit('edit', setWidth);
  await expect.poll(() => page.reports.at(-1)).toMatchObject(committed);
});

test('a close tells of an edit whose model changed and hangs, although it was being written', async () => {
  const { actors, hangs, connect } = openProject({ changesDuringWrite: true });
  connect().submit('edit', setWidth);
  await expect.poll(() => hangs).toHaveBeenCalled();
  // The edit waits for the model and not for a confirmation, so its cancellation counts as a loss
  // and closeAll rejects.
  await expect(actors.closeAll()).rejects.toThrow('of box.ts could not be saved');
});
