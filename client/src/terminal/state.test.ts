/*
 * Tests `TerminalState` without a shell: the state gets one port of a message channel, and the
 * test plays the host at the other. What the host posts arrives later, so its effects are awaited
 * with `eventually`, whereas those of the state's own methods are checked at once. The tests cover
 * refused access, the set-up of a sandbox and the holding of the window.
 */
import { eventually } from '@zorlen/core/testing';
import type { TerminalHostFrame } from '@zorlen/shell-service/terminal';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Scope } from '../scope.ts';
import { TerminalState } from './state.ts';

/** A terminal, and the channels of its first two shells. */
function createTerminal() {
  const channels = [new MessageChannel(), new MessageChannel()];
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const screen = { write: () => undefined, clear: () => undefined };
  let connections = 0;
  // Each start takes the next channel, so a test can tell the shells apart; a third start would
  // find none and fail.
  const connect = async () => channels[connections++]!.port1;
  const state = new TerminalState('/box', screen, connect, scope);
  return { state, scope, channels };
}

test('a person who allows access too late is told so, and keeps the shell', async () => {
  const { state, channels } = createTerminal();
  await state.start({ columns: 80, rows: 24 });
  const send = (frame: TerminalHostFrame) => channels[0]!.port2.postMessage(frame);
  const access = { read: [], write: [], domains: [] };
  send({ type: 'opened', session: { id: 's', projectLabel: 'box', access } });
  // This refusal comes after the shell was opened, so the view stays 'running', and message and
  // recovery become one notice.
  send({
    type: 'refused',
    code: 'request-expired',
    message: 'That access request expired.',
    recovery: 'Request access again from the pane.',
  });
  await eventually(() =>
    expect(state.view.value).toEqual({
      name: 'running',
      access,
      notice: 'That access request expired. Request access again from the pane.',
    }),
  );
  // A new request clears the old notice at once, before the host has answered.
  state.askFor('read', '/data');
  expect(state.view.value).toEqual({ name: 'running', access });
});

test('a sandbox that has to be set up is so only when the person says it', async () => {
  const { state, channels } = createTerminal();
  const frames: unknown[] = [];
  for (const { port2 } of channels) {
    port2.addEventListener('message', ({ data }) => frames.push(data));
    // A port with listeners added this way keeps its messages back until it is started; without
    // this, `frames` would stay empty.
    port2.start();
  }
  const size = { columns: 80, rows: 24 };
  await state.start(size);
  channels[0]!.port2.postMessage({
    type: 'refused',
    code: 'provisioning-required',
    message: 'It is not set up.',
    recovery: 'Choose "Set up".',
  } satisfies TerminalHostFrame);
  await eventually(() => expect(state.view.value).toMatchObject({ needsSetUp: true }));
  // The second argument alone makes the difference: the first frame has no `setUp`, although the
  // host answered it by asking for one.
  await state.start(size, true);
  await eventually(() =>
    expect(frames).toEqual([
      { type: 'open', size },
      { type: 'open', size, setUp: true },
    ]),
  );
});

test('the window is held from the first line until the shell ends or its pane is closed', async () => {
  const holdWindow = vi.fn<(hold: boolean) => void>();
  // The state calls the page's bridge, which doesn't exist in this test, so a mock records the
  // calls.
  vi.stubGlobal('qivPage', { holdWindow });
  // The last call counts, and a window that was never held or released counts as free.
  const isHeld = () => holdWindow.mock.lastCall?.[0] ?? false;
  const { state, channels, scope } = createTerminal();
  const access = { read: [], write: [], domains: [] };
  const session = { id: 's', projectLabel: 'box', access };
  const start = async (port: MessagePort) => {
    await state.start({ columns: 80, rows: 24 });
    port.postMessage({ type: 'opened', session } satisfies TerminalHostFrame);
    // Typing has to meet a running shell, so the helper waits until the host's frame has arrived.
    await eventually(() => expect(state.view.value.name).toBe('running'));
  };

  await start(channels[0]!.port2);
  state.type('sleep 9');
  expect(isHeld()).toBe(false);
  // Enter is what holds the window; the words typed before it have started nothing yet.
  state.type('\r');
  expect(isHeld()).toBe(true);
  channels[0]!.port2.postMessage({ type: 'exited', reason: 'shell-exited', exitCode: 0 });
  await eventually(() => expect(isHeld()).toBe(false));

  await start(channels[1]!.port2);
  // The new shell begins without the hold of the one before, and below, a line that comes in one
  // piece with its Enter counts too.
  expect(isHeld()).toBe(false);
  state.type('sleep 9\r');
  expect(isHeld()).toBe(true);
  // Closing the scope frees the window at once, without a word from the host.
  scope.close();
  expect(isHeld()).toBe(false);
});
