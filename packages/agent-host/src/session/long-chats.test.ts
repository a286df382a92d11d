/*
 * Runs whole chats against a model server with a limited window, and checks that they go on when
 * they outgrow it, or end with a failure that says why. The server answers by a list of rules,
 * where one that returns undefined leaves the request to the next. Two windows are at play: the
 * one in serverOptions, which the server keeps to, and the one that the agent is told with the
 * model. Some tests let them differ, so that the agent learns of the limit only from a refusal.
 * The checks read the server's requests, the stored rows and the end of the run.
 */
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { resultOf, wishOf, type ModelRequest, type Rule } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import type { CompactionDetails } from '../contract/rows.ts';
import { providerKinds } from '../gateway/fixtures/ask.ts';
import { openAgent, type AgentFixture } from './fixtures/open-agent.ts';

const contextWindow = 20_000;
const CALLS = 150;
const wish = 'Count the files. The plate must stay 7 mm thick.';

/** All tools together take a good part of so small a window. */
const definitions = getProviderFacingToolInputSchemas().slice(0, 8);

/**
 * Summary requests are known only by how their system prompt begins. If that wording changes, it
 * has to change here too, or the rules and counts below take them for turns of the chat.
 */
const isSummaryRequest = ({ system }: ModelRequest) => system.startsWith('You summarize');

/** Reads one file after the other, and counts in its own words, since results come and go. */
const reader =
  (files: number): Rule =>
  ({ messages }) => {
    // The calls that are still shown, whose results may have been cleared.
    const read = messages.flatMap((message) =>
      message.role === 'assistant' ? message.calls.map(({ input }: any) => input.targetFile) : [],
    );
    const [, before = '0'] =
      /read until (\d+)/.exec(messages.map(({ text }) => text).join('\n')) ?? [];
    // The higher of summary and calls decides. With “read until 2” and calls for f3 and f4 the
    // next is f5; with neither it is f1.
    const next = Math.max(Number(before), ...read.map((path) => Number(path.slice(1)))) + 1;
    if (next > files) return { text: `There are ${files} files.` };
    return { calls: [{ name: 'read_file', input: { targetFile: `f${next}` } }] };
  };

const summarizer: Rule = (request) => {
  if (!isSummaryRequest(request)) return undefined;
  // Takes both the calls and an earlier summary, so the count survives a summary of a summary.
  // Each match fills just one of the two groups, hence the choice between them below.
  const read = request.messages[0]!.text.matchAll(/"targetFile":"f(\d+)"|read until (\d+)/g);
  const last = Math.max(...Array.from(read, ([, one, other]) => Number(one ?? other)));
  return { text: `The files were read until ${last}.` };
};

/**
 * For a count of 2 this gives f1 with the text and “ 1”, and f2 with the text and “ 2”.
 */
const filesOf = (count: number, text: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`f${i + 1}`, `${text} ${i + 1}`]));

/**
 * The options can replace what the server keeps to, and the selection what the agent is told.
 * Without either, both windows are 20,000.
 */
async function work(options: AgentFixture, selection: object = {}) {
  const agent = await openAgent({ serverOptions: { contextWindow }, definitions, ...options });
  const model = { modelId: 'm', providerKind: options.providerKind ?? 'anthropic', contextWindow };
  await agent.say('run', wish, { model: { ...model, maxTokens: 2000, ...selection } });
  const end = await agent.ended('run');
  // Only rows of a compaction are wanted, and those are the ones that carry details.
  const compactions = agent
    .rows()
    .flatMap((row) => ('details' in row && row.details ? [row.details as CompactionDetails] : []));
  return { ...agent, end, compactions };
}

test.each(providerKinds)(
  'more tool calls than fit stay inside the window of %s, and the wish is never lost',
  async (providerKind) => {
    // 150 files of about 1280 characters come to some 192,000, far more than clearing and one
    // window can hold without a summary.
    const agent = await work({
      providerKind,
      rules: [summarizer, reader(CALLS)],
      files: filesOf(CALLS, 'A line of text. '.repeat(80)),
    });
    expect(agent.end).toMatchObject({ state: 'completed' });
    // Both ways of compacting must have been used, and no third.
    const tiers = new Set(agent.compactions.map(({ tier }) => tier));
    expect(tiers).toEqual(new Set(['tool_result_clearing', 'summarization']));
    const asked = agent.server.requests.filter((request) => !isSummaryRequest(request));
    // A single request without the wish, or with another in its place, would add a second entry to
    // the set.
    expect(new Set(asked.map(wishOf))).toEqual(new Set([wish]));
    expect((await agent.history()).at(-1)).toMatchObject({
      content: [{ text: `There are ${CALLS} files.` }],
    });
  },
);

test.each([
  [400, 'prompt is too long: 30000 tokens > 20000 maximum'],
  [400, 'Trying to keep the first 14538 tokens when context the overflows. However, the model …'],
  [
    429,
    'Limit 20000, Requested 30000. The input or output tokens must be reduced in order to run …',
  ],
])(
  'a request that is refused by %i “%s” is made shorter, and sent once more',
  async (status, detail) => {
    // Refuses from 80,000 characters on, summary requests as well, as it stands first. The 60
    // files of about 2400 characters make 144,000, so the limit is passed on the way.
    const refuse: Rule = ({ body }) =>
      JSON.stringify(body).length > contextWindow * 4 ? { status, body: { detail } } : undefined;
    // We take the model for one with a larger window.
    const agent = await work(
      {
        serverOptions: {},
        providerKind: 'local',
        rules: [refuse, summarizer, reader(60)],
        files: filesOf(60, 'Some words. '.repeat(200)),
      },
      { contextWindow: 200_000 },
    );
    expect(agent.end).toMatchObject({ state: 'completed' });
    // The first compaction has to come from the refusal. Had the agent compacted by its own count
    // before, the lane would be another.
    expect(agent.compactions[0]).toMatchObject({
      lane: 'overflow',
      discardedOverflowError: detail,
    });
  },
);

test('one result that is larger than the window is cleared, and the model asks for less', async () => {
  // Told of 2,000,000, the agent sends the million characters, and the server, which keeps to
  // 20,000, refuses them.
  const agent = await work(
    {
      rules: [
        (request) => {
          const read = resultOf(request, 'read_file');
          if (read === undefined) {
            return { calls: [{ name: 'read_file', input: { targetFile: 'big' } }] };
          }
          // The model repeats what it was shown as the result, so the chat's last message reveals
          // the text that took the place of the file.
          return { text: String(read) };
        },
      ],
      files: { big: 'x'.repeat(1_000_000) },
    },
    { contextWindow: 2_000_000 },
  );
  const last = (await agent.history()).at(-1);
  expect(last).toMatchObject({ content: [{ text: expect.stringContaining('smaller part') }] });
});

test('results of one answer that are too long together make room, the oldest first', async () => {
  const names = ['f1', 'f2', 'f3'];
  const calls = names.map((targetFile) => ({ name: 'read_file', input: { targetFile } }));
  // The first request has fewer than three messages. Once the calls are answered there are at
  // least five: the wish, the answer and three results.
  const agent = await work({
    rules: [({ messages }) => (messages.length < 3 ? { calls } : { text: 'Done.' })],
    files: filesOf(3, 'A line of text. '.repeat(1800)),
  });
  expect(agent.end).toMatchObject({ state: 'completed' });
  const results = agent.server.requests.at(-1)!.messages.filter(({ role }) => role === 'tool');
  const isCleared = results.map(({ text }) => text.includes('smaller part'));
  // Clearing stops as soon as the rest fits, so the newest result stays whole.
  expect(isCleared).toEqual([true, true, false]);
});

test('a summary that fails costs nothing as long as the chat fits, and ends the run when it does not', async () => {
  const refusal = {
    status: 402,
    body: { error: { type: 'INSUFFICIENT_CREDIT', message: 'Add credit.' } },
  };
  const agent = await work({
    rules: [(request) => (isSummaryRequest(request) ? refusal : undefined), reader(CALLS)],
    files: filesOf(CALLS, 'A line of text. '.repeat(80)),
  });
  expect(agent.end).toMatchObject({
    state: 'failed',
    detail: { code: 'SUMMARY_UNAVAILABLE', message: expect.stringContaining('Add credit.') },
  });
  // Clearing needs no model and goes on while summaries fail; no summary may have left a row.
  expect(agent.compactions.every(({ tier }) => tier === 'tool_result_clearing')).toBe(true);
});

const beginnings = { 'image/gif': 'GIF89a', 'application/pdf': '%PDF-1.7' };

test.each(['a screenshot', 'image/gif', 'application/pdf'] as const)(
  'a chat goes on after more than fits of %s, which a model counts for many tokens',
  async (kind) => {
    // The server counts 25,000 tokens for a file, however small. Five make 125,000 and fit into
    // 128,000, a sixth doesn't, and twenty turns go well beyond.
    const bytes = Buffer.from('A'.repeat(4000));
    const dataUrl = `data:image/webp;base64,${bytes.toString('base64')}`;
    const agent = await openAgent({
      serverOptions: { contextWindow: 128_000, fileTokens: 25_000 },
      rules: [
        (request) => (isSummaryRequest(request) ? { text: 'It was looked at.' } : undefined),
        (request) => {
          // Only the words “Look” lead to a call. When its result is the last message the role is
          // no longer user, so the model answers in words and the turn ends.
          const isAsked = request.messages.at(-1)!.role === 'user' && wishOf(request) === 'Look';
          return isAsked ? { calls: [{ name: 'screenshot', input: {} }] } : { text: 'I see.' };
        },
      ],
      tools: {
        invoke: async () => ({ content: { images: [{ view: 'top', dataUrl }] }, isError: false }),
      },
    });
    const model = { modelId: 'm', providerKind: 'anthropic', contextWindow: 128_000 };
    for (let turn = 0; turn < 20; turn += 1) {
      // The number of the turn makes each path a new one. The last three letters of the kind serve
      // as the ending, gif or pdf; for a screenshot no message names the path.
      const path = `attachments/${String(turn).padStart(64, '0')}.${kind.slice(-3)}`;
      // Overwrites only the first bytes, so the length stays 4000.
      if (kind !== 'a screenshot') bytes.write(beginnings[kind]);
      agent.attachments.set(path, bytes);
      const content =
        kind === 'a screenshot' ? 'Look' : [{ type: 'file-ref', path, mimeType: kind }];
      await agent.say(`run ${turn}`, content, { model });
      expect(await agent.ended(`run ${turn}`)).toMatchObject({ state: 'completed' });
    }
    // Ten summaries in twenty turns would mean one every other turn: each has to make room for
    // several.
    expect(agent.server.requests.filter(isSummaryRequest).length).toBeLessThan(10);
  },
);

// In the first case the told window is eight times the real one, so only refusals show the limit.
// In the second the windows agree, but the two sides count the text differently.
test.each([
  ['reads far less than Qiv was told', 'A long answer. '.repeat(300), 128_000],
  ['counts far more tokens than Qiv', '答案很长。'.repeat(300), 16_000],
])('a chat goes on for an evening with a model that %s', async (_, text, toldWindow) => {
  const agent = await openAgent({
    serverOptions: { contextWindow: 16_000 },
    definitions,
    rules: [
      (request) => (isSummaryRequest(request) ? { text: 'All is well.' } : undefined),
      () => ({ text }),
    ],
  });
  const model = { modelId: 'm', providerKind: 'anthropic', contextWindow: toldWindow };
  for (let turn = 0; turn < 60; turn += 1) {
    await agent.say(`run ${turn}`, `Wish ${turn}`, { model });
    expect(await agent.ended(`run ${turn}`)).toMatchObject({ state: 'completed' });
  }
  expect(agent.server.requests.filter(isSummaryRequest).length).toBeLessThan(30);
});

test('words that alone are too long for the model are refused with the way out', async () => {
  const agent = await openAgent({ serverOptions: { contextWindow }, rules: [] });
  // The chat holds nothing but this message of 250,000 characters, so there is nothing older to
  // shorten.
  await agent.say('run', 'word '.repeat(50_000));
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'CONTEXT_TOO_LONG', message: expect.stringContaining('new chat') },
  });
});

test('the skills are told once, and what was sent before stays as it was', async () => {
  const skill = (name: string, fingerprint = '1') => {
    return { name, description: `About ${name}`, resourceUri: '', fingerprint, enabled: true };
  };
  let skills = [skill('gears'), { ...skill('off'), enabled: false }];
  const agent = await openAgent({
    rules: [() => ({ text: 'Yes.' })],
    // Reads the variable at each call, so assigning a new list below changes what the next turn
    // finds.
    skillsFor: async () => skills,
  });
  // The words serve as the id of the run too, so each call needs words of its own.
  const say = async (words: string) => {
    await agent.say(words, words);
    await agent.ended(words);
    return agent.server.requests.at(-1)!.messages.map(({ text }) => text);
  };
  const first = await say('one');
  expect(first).toEqual([expect.stringContaining('- gears: About gears'), 'one']);
  expect(first[0]).not.toContain('off');
  const second = await say('two');
  // The list is unchanged, so nothing about skills is added, and the earlier messages come again
  // word for word.
  expect(second).toEqual([...first, 'Yes.', 'two']);
  skills = [skill('bolts')];
  const third = await say('three');
  // The new list stands right before the new words. The first list stays where it was, though it
  // no longer holds.
  expect(third).toEqual([...second, 'Yes.', expect.stringContaining('- bolts'), 'three']);
});
