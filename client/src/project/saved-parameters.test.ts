/*
 * Drives `SavedParameters` against channel servers made in the test, each on its own
 * `MessageChannel`. A change goes in as a call, and what became of it comes back on the separate
 * event stream. The calls counted for each service and the list of entries that were answered show
 * how often a change was sent, and for which path.
 */
import { agentProtocol, type ParameterCall } from '@zorlen/desktop-services-host/agent-channel';
import { createChannelServer, createPushQueue, wrapMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import type { Project } from './project.ts';
import { SavedParameters } from './saved-parameters.ts';

const operation = { kind: 'native-value', group: 'default', pointer: '/width', value: 2 } as const;

/** A project whose changes are saved by services of which the first ones end over them. */
function openProject({ brokenServices }: { readonly brokenServices: number }) {
  const served: number[] = [];
  const entries: string[] = [];
  const connectService = async () => {
    const { port1, port2 } = new MessageChannel();
    const events = createPushQueue<object>(() => undefined);
    // `push` returns the new length, so the first service has index 0 and the second index 1.
    const service = served.push(0) - 1;
    createChannelServer({
      port: wrapMessagePort(port1),
      sessionKey: 'test',
      hello: { wire: 3, build: 'test' },
      protocolSchemas: agentProtocol,
      impl: {
        call(_context, _name, call) {
          served[service]! += 1;
          // The call is counted before the port closes, and no event tells its outcome. `#submit`
          // therefore takes the change as lost and makes its next attempt.
          if (service < brokenServices) return void port1.close();
          const { event, entry } = call as ParameterCall;
          // The outcome must carry this id, as `#settle` finds the waiting attempt by it.
          const { requestId } = (event as { request: { requestId: string } }).request;
          const status = entry === 'gone.js' ? 'rejected' : 'committed';
          const outcome = { status, requestId, message: 'There is no such model.' };
          entries.push(entry);
          events.push({ entry, event: { type: 'settled', outcome } });
        },
        listen: () => events.iterable,
      },
    });
    onTestFinished(() => port1.close());
    return port2;
  };
  vi.stubGlobal('qivPage', {
    connectService,
    attachAgentHost: async () => undefined,
    detachAgentHost: async () => undefined,
    holdWindow: () => undefined,
    onQuiesce: () => undefined,
  });
  vi.stubGlobal('localStorage', { getItem: () => 'p', setItem: () => undefined });
  onTestFinished(() => void vi.unstubAllGlobals());
  const files = Promise.resolve({ exists: () => Promise.reject(new Error('No files.')) });
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const project = { root: '/p', files } as unknown as Project;
  return { served, entries, saved: new SavedParameters(project, scope) };
}

test('values that are typed while the services end are saved by the next ones', async () => {
  const { served, saved } = openProject({ brokenServices: 1 });
  const saves = [saved.save('a.js', operation), saved.save('b.js', operation)];
  expect(await Promise.all(saves)).toEqual([undefined, undefined]);
  // Both saves share one connection at a time, so that the end of the first service leads to one
  // new service, not to one for each save.
  expect(served.length).toBe(2);
  expect(saved.isSaving('a.js')).toBe(false);
});

test('services that end over a change each time are given up, and the person is told', async () => {
  const { served, saved } = openProject({ brokenServices: Infinity });
  expect(await saved.save('a.js', operation)).toBe('Qiv’s services had to start again.');
  // Each of the three attempts meets a new service, which counts one call and closes. There is no
  // fourth.
  expect(served).toEqual([1, 1, 1]);
});

test('a value that is typed shortly before its model is moved goes along', async () => {
  const { entries, saved } = openProject({ brokenServices: 0 });
  const save = saved.save('gone.js', operation);
  // `save` enters the change in its map before it first waits, so the move finds it although no
  // service has answered yet. The rejection for the old path then gives way to the outcome at the
  // new one.
  saved.noteMove('gone.js', 'parts/lid.js');
  expect(await save).toBeUndefined();
  expect(entries).toEqual(['gone.js', 'parts/lid.js']);
  expect(await saved.save('gone.js', operation)).toContain('no such model');
});
