/*
 * Runs an agent against a model server with scripted replies, and checks how an answer is told
 * live, stored and ended. The rules given to openAgent choose the reply, say starts a run, and
 * ended waits for its final state, so history and rows are read only after that. Stalls, cancels
 * and unusable answers are played through the same path as a good answer.
 */
import { eventually } from '@zorlen/core/testing';
import type { Reply } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import type { AssistantMessage } from '../contract/messages.ts';
import { providerKinds } from '../gateway/fixtures/ask.ts';
import { openAgent } from './fixtures/open-agent.ts';

test.each(providerKinds)('an answer is told as it comes over the wire form of %s', async (kind) => {
  const agent = await openAgent({
    rules: [() => ({ thinking: 'Let me see.', text: 'All is well.' })],
    providerKind: kind,
  });
  await agent.say('run', 'How is it?');
  await agent.ended('run');
  // An event with neither delta nor content would give a line ending in "false" and so break the
  // comparison. Trimming leaves open on which side of a word its space comes.
  const told = agent.live.map((event) => {
    if ('delta' in event) return `${event.contentIndex} ${event.type} ${event.delta.trim()}`;
    return `${event.contentIndex} ${event.type} ${'content' in event && event.content}`;
  });
  expect(told).toEqual([
    '0 thinking-delta Let',
    '0 thinking-delta me',
    '0 thinking-delta see.',
    '0 thinking-end Let me see.', // when the text begins, also where a provider tells it at the end
    '1 text-delta All',
    '1 text-delta is',
    '1 text-delta well.',
    '1 text-end All is well.',
  ]);
  const answer = (await agent.history()).at(-1) as AssistantMessage;
  expect(new Set(agent.live.map(({ messageId }) => messageId))).toEqual(new Set([answer.id]));
  const ended = agent.live.find((event) => event.type === 'thinking-end');
  // The pump reads the clock once when a thought closes, and uses that value for both the live
  // event and the stored timing, so the two must be equal.
  expect(answer.metadata!.reasoningTimings).toEqual([
    { contentIndex: 0, startedAtMs: expect.any(Number), endedAtMs: ended!.timestamp },
  ]);
  expect(answer.metadata).not.toHaveProperty('usageUnsettled');
});

test('what a stopped answer said is kept, and that its cost isn’t known', async () => {
  const agent = await openAgent({
    rules: [() => ({ text: 'One two three', fault: { after: 4, type: 'stall' } })],
  });
  await agent.say('run', 'Count');
  // The cancel must wait for both deltas, or the stored text could be shorter than "One two".
  await eventually(() => expect(agent.live).toHaveLength(2));
  await agent.send('cancel', { runId: 'run' });
  await agent.ended('run');
  expect((await agent.history()).at(-1)).toMatchObject({
    content: [{ text: 'One two' }],
    metadata: { stopReason: 'aborted', usageUnsettled: { type: 'qiv.usage-unsettled' } },
  });
  await eventually(() => expect(agent.server.open).toBe(0));
});

test('a model that falls silent ends the run and loses its connection', async () => {
  const agent = await openAgent({
    rules: [() => ({ text: 'One two three', fault: { after: 4, type: 'stall' } })],
    clock: {
      // Ignores the delay asked for and fires after two seconds, so the test needn't sit through
      // the real bound.
      setTimeout: (task) => setTimeout(task, 2000),
      clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout),
    },
  });
  await agent.say('run', 'Count');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'MODEL_STREAM_STALLED' },
  });
  // The stall aborts the signal handed to the model call; failing the run alone would leave the
  // connection open.
  await eventually(() => expect(agent.server.open).toBe(0));
});

test('a model on this computer has an hour to read the request, and no more time for the rest', async () => {
  // A set keeps each distinct delay once, in the order first asked for. The tasks are dropped, so
  // no timer ever fires.
  const bounds = new Set<number>();
  const agent = await openAgent({
    rules: [() => ({ text: 'One two' })],
    clock: { setTimeout: (_, milliseconds) => bounds.add(milliseconds), clearTimeout: () => {} },
  });
  await agent.say('run', 'Count');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // One hour holds until the first event other than "start", then five minutes for each further
  // wait.
  expect([...bounds]).toEqual([3_600_000, 300_000]);
});

/**
 * Five characters a hundred thousand times: 500,000 characters that open objects and close none.
 */
const endless = '{"a":'.repeat(100_000);
/**
 * Each entry holds a label, the reply and the reason expected in the stored rows. In the last one
 * every "[[]," opens two lists and closes one, so the depth still grows by one each time.
 */
const unusable: readonly [string, Reply, RegExp][] = [
  [
    'with thousands of calls',
    { calls: Array.from({ length: 3000 }, () => ({ name: 'readFile', input: {} })) },
    /more than 500 texts and calls/,
  ],
  [
    'with an input that gets deeper with each piece',
    { calls: [{ name: 'readFile', input: '{"a": ['.concat('[ '.repeat(3000)) }] },
    /deeper than 200 levels/,
  ],
  ['with a deep input in one piece', { calls: [{ name: 'readFile', input: endless }] }, /lists/],
  [
    'with a deep input in which lists end, too',
    { calls: [{ name: 'readFile', input: `{"a":${'[[],'.repeat(100_000)}` }] },
    /lists/,
  ],
];
test.each(providerKinds)(
  'an answer that no model means is ended, from %s',
  async (providerKind) => {
    for (const [, reply, reason] of unusable) {
      // The first request holds one message and gets the unusable reply; later ones hold more and
      // get "Well."
      const agent = await openAgent({
        rules: [({ messages }) => (messages.length === 1 ? reply : { text: 'Well.' })],
        providerKind,
      });
      await agent.say('first', 'Go.');
      expect(await agent.ended('first')).toMatchObject({ state: 'failed' });
      expect(JSON.stringify(agent.rows())).toMatch(reason);
      // The endless input alone would reach this size, so it can't have been stored whole.
      expect(agent.storage.text.length).toBeLessThan(500_000);
      // A single request shows that the failed answer wasn't asked for again.
      expect(agent.server.requests).toHaveLength(1);

      // The failed answer must not keep the chat from going on.
      await agent.say('second', 'Once more.');
      expect(await agent.ended('second')).toMatchObject({ state: 'completed' });
    }
  },
);

test('commands in a file that open many brackets are no deep input', async () => {
  // A thousand "[" and no "]", far beyond 200 levels if brackets inside a JSON string were
  // counted.
  const content = '\u001B[31m'.repeat(1000);
  const agent = await openAgent({
    rules: [
      ({ messages }) =>
        messages.length === 1
          ? { calls: [{ name: 'createFile', input: { targetFile: 'a.txt', content } }] }
          : { text: 'Written.' },
    ],
  });
  await agent.say('run', 'Write it.');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
});
