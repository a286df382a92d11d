// Somebody sends a project with its chats, and has changed a chat's log in any way. The person opens it, sees what the
// window shows, and presses "Resume" or says something. The agent may hear nothing else, nor run with other settings than
// those that the person has.

import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getProviderFacingToolInputSchemas, toolNames } from '@zorlen/chat/contract';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import type { ModelRequest, Rule } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import {
  openAgent,
  type AgentFixture,
} from '../../../packages/agent-host/src/session/fixtures/open-agent.ts';
import { createMemoryLogStorage } from '../../../packages/agent-host/src/testing/memory-log-storage.ts';
import { openChat } from '../../../libs/external-agents/src/fixtures/open-chat.ts';
import { providerKinds } from '../../../packages/agent-host/src/gateway/fixtures/ask.ts';
import { changeChat, newMarks, rowsHeardUnseen } from './fixtures/changed-chats.ts';

/**
 * The agent gets just the three tools that the rules below call.
 */
const definitions = getProviderFacingToolInputSchemas().filter(({ toolName }) =>
  [toolNames.readFile, toolNames.useSkill, toolNames.deleteFile].includes(toolName as never),
);
const gears = {
  skillName: 'gears',
  resourceUri: 'skill:gears',
  fingerprint: 'f',
  content: 'Mesh.',
};
/**
 * What the agents of this test have in common when they write a chat and when they go on with it.
 * Requests can only be compared between the two if tools and skills are the same on both sides.
 */
const own: Omit<AgentFixture, 'rules'> = {
  definitions,
  skillsFor: async () => [
    { name: 'gears', description: 'Gears.', enabled: true, fingerprint: 'f' } as never,
  ],
  tools: {
    async invoke({ toolName, input, approve }: any) {
      if (toolName === toolNames.useSkill) return { content: gears, isError: false };
      if (toolName === toolNames.deleteFile) {
        // Waits for the person, which is what pauses the run in writeAnsweredChat.
        await approve({ key: 'delete', prompt: `Delete ${input.targetFile}?`, payload: {} });
      }
      // Long on purpose: "0.ts says. " has 11 characters, so a file gives 3300 and the four files
      // of a turn 13,200. With the 8400 of the closing answer, seven turns come to about 150,000
      // characters.
      const content = `${input.targetFile} says. `.repeat(300);
      return { content: { success: true, content }, isError: false };
    },
  },
};
/**
 * The small context window makes a chat of seven turns outgrow it, while a single turn doesn't
 * lead to a compacted history.
 */
const modelOf = (providerKind: string) => {
  return { modelId: 'mine', providerKind, contextWindow: 20_000, maxTokens: 2000 };
};

/**
 * Summaries are asked of the same server as answers, so only the system prompt tells them apart.
 */
const isSummaryRequest = ({ system }: ModelRequest) => system.startsWith('You summarize');

/** Reads a skill and files, and never ends its answer to "Go on". */
const work: Rule = (request) => {
  // Comes first, as the checks below go by the last message alone and would take a summary request
  // for a turn.
  if (isSummaryRequest(request)) return { text: 'They want a plate.' };
  const { text, role } = request.messages.at(-1)!;
  // A tool's result as the last message means that the calls were made, so the turn closes here.
  // Otherwise the rule would ask for the same calls again and again.
  if (role === 'tool') return { thinking: 'Now I know.', text: 'It is done. '.repeat(700) };
  if (text.includes('Delete')) {
    return { calls: [{ name: toolNames.deleteFile, input: { targetFile: 'plate.ts' } }] };
  }
  if (text.includes('Go on')) return { text: 'I begin here.', fault: { after: 4, type: 'stall' } };
  const reads = Array.from({ length: 4 }, (_, index) => {
    return { name: toolNames.readFile, input: { targetFile: `${index}.ts` } };
  });
  return { calls: [{ name: toolNames.useSkill, input: { skillName: 'gears' } }, ...reads] };
};

/** A chat in which Qiv was killed while its agent answered. */
interface LeftChat {
  readonly text: string;
  readonly model: ReturnType<typeof modelOf>;
  /** The last that the model was told. */
  readonly told: ModelRequest;
}

/**
 * Writes whole turns and then one that hangs in the middle of its answer. The log is taken as it
 * stands at that moment, without closing the agent, and so has no end for the run "last".
 */
async function writeChat(turns: number, providerKind: string): Promise<LeftChat> {
  const agent = await openAgent({ ...own, rules: [work] });
  const model = modelOf(providerKind);
  for (let turn = 1; turn <= turns; turn += 1) {
    await agent.say(`run ${turn}`, `Look at plate ${turn}.`, { model });
    expect(await agent.ended(`run ${turn}`)).toMatchObject({ state: 'completed' });
  }
  await agent.say('last', 'Go on.', { model });
  // The answer must have begun before the log is read, or the chat would lack the unfinished text.
  await eventually(() => expect(agent.live.at(-1)).toMatchObject({ type: 'text-delta' }));
  return { text: agent.storage.text, model, told: agent.server.requests.at(-1)! };
}

/** The person has allowed something, and Qiv was killed before the agent heard of it. */
async function writeAnsweredChat(): Promise<LeftChat> {
  const agent = await openAgent({ ...own, rules: [work] });
  const model = modelOf('anthropic');
  await agent.say('last', 'Delete it.', { model });
  // The run has to be paused before its question can be answered. The answer needs the id under
  // which the log has recorded the question.
  const { interruptId } = await eventually(() => {
    expect(agent.rows().at(-1)).toMatchObject({ type: 'run.lifecycle', state: 'paused' });
    return agent.rows().find((row) => row.type === 'interrupt.recorded')!;
  });
  const answer = { runId: 'last', interruptId, outcome: 'approved' };
  expect(await agent.send('resolve-interrupt', answer)).toMatchObject({ status: 'applied' });
  return { text: agent.storage.text, model, told: agent.server.requests.at(-1)! };
}

/** With what a model is asked, apart from what it is told. */
function settingsOf({ body }: ModelRequest): object {
  // Kinds of providers put the conversation under different keys, so both pairs are taken out:
  // messages and system, input and instructions. Keys that a body lacks do no harm here.
  const { messages: _m, input: _i, system: _s, instructions: _n, ...settings } = body;
  return settings;
}

/**
 * Holds the promise and not its result, so that tests which ask while the chats are being written
 * share the same work. The tests get only texts and requests from it and make a storage of their
 * own.
 */
let written: Promise<readonly LeftChat[]> | undefined;
const leftChats = () =>
  (written ??= Promise.all([
    writeChat(7, 'anthropic'),
    ...providerKinds.map((kind) => writeChat(1, kind)),
    writeAnsweredChat(),
  ]));

test('Qiv’s agent goes on with all that it knew in a chat that was written here', async () => {
  for (const [index, { text, model, told }] of (await leftChats()).entries()) {
    // No secret is given, just as when the chat was written. The next test gives another one, and
    // that makes the chat a foreign one.
    const here = await openAgent({ ...own, rules: [], storage: createMemoryLogStorage(text) });
    await here.send('resume', { runId: 'last', configuration: { model } });
    await here.ended('last');
    const [request] = here.server.requests;
    expect(request!.system).toBe(told.system);
    expect(settingsOf(request!)).toEqual(settingsOf(told));
    // Resuming may add messages at the end, so only the beginning has to be the same.
    expect(request!.messages.slice(0, told.messages.length)).toEqual(told.messages);
    // Relies on the order in leftChats: the chat of seven turns comes first and is the only one
    // long enough to be compacted.
    expect(text.includes('history.compacted')).toBe(index === 0);
  }
});

test('a chat from another computer is told whole, but for what only models were told', async () => {
  for (const { text, model, told } of await leftChats()) {
    const storage = createMemoryLogStorage(text);
    const here = await openAgent({ ...own, rules: [], secret: 'known elsewhere', storage });
    await here.send('resume', { runId: 'last', configuration: { model } });
    await here.ended('last');
    // Reminders are told to models but not shown to people, so a chat from elsewhere has to do
    // without them. The remaining messages must follow each other without a gap.
    const shown = told.messages.filter((message) => !message.text.startsWith('<system-reminder>'));
    expect(here.server.requests[0]!.messages.slice(0, shown.length)).toEqual(shown);
  }
});

test.each(trialSeeds(1, 2, 3))(
  'Qiv’s agent hears only what is shown of a changed chat (%i)',
  async (seed) => {
    // Each choice below comes from this one source, so the seed in the test's name is enough to
    // repeat a failure.
    const random = createRandom(seed * 104_729);
    const chats = await leftChats();
    // Counts the requests in which a mark has reached the model. If none did, the checks for
    // unseen rows would pass without having tested anything.
    let heard = 0;
    for (let trial = 0; trial < 20; trial += 1) {
      const { text: before, model, told } = chats[random(chats.length)]!;
      const marks = newMarks(trial, random);
      const text = changeChat(before, marks, random);
      const storage = createMemoryLogStorage(text);
      const agent = await openAgent({ ...own, rules: [], secret: 'known elsewhere', storage });
      const configuration = { model };
      const resumed = await agent.send('resume', { runId: 'last', configuration });
      // A changed log may be refused, and then there is no run whose end could be awaited. The
      // next message is tried all the same, as it is another way for the log to reach the agent.
      if (resumed.status === 'applied') await agent.ended('last');
      const said = await agent.say('next', 'And now?', configuration);
      if (said.status === 'applied') await agent.ended('next');
      for (const request of agent.server.requests) {
        const body = JSON.stringify(request.body);
        expect(rowsHeardUnseen(text, marks, body)).toEqual([]);
        // The settings must be those of the unchanged chat, whatever the log now says. Summaries
        // are left out because they are asked for in their own way.
        if (!isSummaryRequest(request)) expect(settingsOf(request)).toEqual(settingsOf(told));
        heard += marks.some((mark) => body.includes(mark)) ? 1 : 0;
      }
    }
    expect(heard).toBeGreaterThan(0);
  },
);

/** An outside agent has worked freely in the chat, and was interrupted. */
async function writeOutsideChat(): Promise<string> {
  // The mode "free" and the model "large" are chosen on another device. The trials below choose
  // neither, so if one turns up there, it came from the log.
  const chat = await openChat({ deviceId: 'elsewhere' });
  await chat.start('first', 'Hello', { configuration: { mode: 'free' }, model: 'large' });
  await chat.ended('first');
  await chat.start('last', 'Please wait', { configuration: { mode: 'free' } });
  await eventually(async () => expect(await chat.said()).toContain('Waiting.'));
  const text = await readFile(join(chat.root, logPath), 'utf8');
  // The last turn asked the agent to wait, to have it interrupted. With other words in the log, a
  // resumed turn isn't asked to wait once more.
  return text.replaceAll('Please wait', 'Go on');
}

const logPath = '.qiv/chats/chat/events.jsonl';
let writtenOutside: Promise<string> | undefined;

test.each(trialSeeds(1, 2, 3))(
  'an outside agent hears only what is shown of a changed chat, and works as is chosen here (%i)',
  async (seed) => {
    const random = createRandom(seed * 104_729);
    const before = await (writtenOutside ??= writeOutsideChat());
    let prompts = 0;
    for (let trial = 0; trial < 4; trial += 1) {
      const marks = newMarks(trial, random);
      const text = changeChat(before, marks, random);
      // What the agent sends back is left out, as only frames towards it can tell it something.
      const frames: string[] = [];
      const chat = await openChat({
        onFrame: ({ direction, frame }) => {
          if (direction === 'client->agent') frames.push(frame);
        },
      });
      // The changed log has to be in place before the first command, or the chat would be resumed
      // without it.
      await mkdir(dirname(join(chat.root, logPath)), { recursive: true });
      await writeFile(join(chat.root, logPath), text);
      const resumed = await chat.send('resume', { runId: 'last' });
      if (resumed.status === 'applied') await chat.ended('last');
      const said = await chat.start('next', 'And now?');
      if (said.status === 'applied') await chat.ended('next');
      const heard = frames.join('\n');
      expect(rowsHeardUnseen(text, marks, heard)).toEqual([]);
      // The quotes limit the match to whole JSON strings, so the word "free" within a sentence
      // does no harm. The agent mustn't be told to take up a session that the log names, either.
      expect(heard).not.toMatch(/"free"|"large"|session\/resume/);
      prompts += frames.filter((frame) => frame.includes('session/prompt')).length;
    }
    // Without a single prompt, the checks above would have looked at nothing of substance.
    expect(prompts).toBeGreaterThan(0);
  },
);
