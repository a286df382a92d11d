import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openChat } from './fixtures/open-chat.ts';

test('an agent changes a file once the person has agreed, and its steps stand in the chat', async () => {
  const chat = await openChat();
  expect(await chat.start('r1', 'Make it thicker')).toMatchObject({ status: 'applied' });
  const asked = await chat.asked('r1');
  expect(asked.payload).toMatchObject({
    kind: 'approval',
    agentId: 'codex',
    prompt: expect.stringContaining('Allow Edit plate.jscad.js'),
    context: { options: [{ optionId: 'yes' }, { optionId: 'always' }, { optionId: 'no' }] },
  });
  const { interruptId } = asked;
  const decision = { runId: 'r1', interruptId, outcome: 'approved', optionId: 'yes' };
  expect(await chat.send('resolve-interrupt', decision)).toMatchObject({ status: 'applied' });
  expect(await chat.ended('r1')).toMatchObject({ state: 'completed', stopReason: 'end_turn' });
  expect(await readFile(join(chat.root, 'plate.jscad.js'), 'utf8')).toContain('thickness = 10');
  const messages = await chat.messages();
  expect(messages.map(({ role }) => role)).toEqual([
    'user',
    'assistant', // the session
    'assistant',
    'tool-input',
    'tool-output',
    'assistant',
  ]);
  expect(messages[4]).toMatchObject({
    content: { revision: { path: 'plate.jscad.js' }, diffStats: { linesAdded: 1 } },
  });
  expect(await chat.said()).toBe('I make it thicker. \nIt is thicker now.');
});

test('the next turn goes on in the same process, with other settings', async () => {
  const chat = await openChat();
  await chat.start('r1', 'Hello');
  await chat.ended('r1');
  await chat.start('r2', 'Again', { model: 'large', configuration: { mode: 'free' } });
  await chat.ended('r2');
  const [first, second] = (await chat.said()).split('\n');
  const process = /of (\d+)/.exec(first!)![1];
  expect(first).toBe(`Turn 1 of ${process} with small in ask: Hello, qiv://agent-guidance`);
  expect(second).toBe(`Turn 2 of ${process} with large in free: Again`);
});
