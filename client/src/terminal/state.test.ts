import { eventually } from '@zorlen/core/testing';
import type { TerminalHostFrame } from '@zorlen/shell-service/terminal';
import { expect, onTestFinished, test } from 'vitest';
import { Scope } from '../scope.ts';
import { TerminalState } from './state.ts';

test('a person who allows access too late is told so, and keeps the shell', async () => {
  const { port1, port2 } = new MessageChannel();
  const scope = new Scope();
  onTestFinished(() => scope.close());
  const screen = { write: () => undefined, clear: () => undefined };
  const state = new TerminalState('/box', screen, async () => port1, scope);
  await state.start({ columns: 80, rows: 24 });
  const send = (frame: TerminalHostFrame) => port2.postMessage(frame);
  const access = { read: [], write: [], domains: [] };
  send({ type: 'opened', session: { id: 's', projectLabel: 'box', access } });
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
  state.askFor('read', '/data');
  expect(state.view.value).toEqual({ name: 'running', access });
});
