// Prints what it takes to lay out a chat of 5,000 messages for each further call of its model, and how much of a
// request its provider has seen before in a chat that is shortened again and again.

import type { Message as LoopMessage } from '@earendil-works/pi-ai';
import { createInitialSystemMessage } from '@earendil-works/pi-ai';
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { startModelServer } from '@zorlen/model-server';
import { decisionsInMemory } from '@zorlen/types/testing';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import type { ChatLogRow } from '../contract/rows.ts';
import { gatewayModelFor } from '../gateway/model-record.ts';
import type { ModelRequest } from '../gateway/model-request.ts';
import { prefixStampFor } from '../gateway/prefix-stamp.ts';
import { budgetedContextFor } from '../gateway/request-context.ts';
import { QivAgentHost } from '../host/agent-host.ts';
import { createEventLogAppender } from '../log/appender.ts';
import { createAgentEngine } from '../session/agent-engine.ts';
import { fileTools } from '../session/fixtures/file-tools.ts';
import { HistoryProjection } from '../session/history-projection.ts';
import { HistoryView } from '../session/history-view.ts';
import { OwnWords } from '../session/own-words.ts';
import { createSessionRecord } from '../session/record.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { contextTokens } from './compaction/count.ts';
import { DocumentSentinels } from './documents.ts';

/**
 * The least number of messages, as the history is built in whole calls.
 */
const MESSAGES = 5000;
const ROUNDS = 20;
/**
 * The long history has about three million characters, so it stays far below this window.
 */
const selection = { modelId: 'm', providerKind: 'anthropic', contextWindow: 10_000_000 };
const model = gatewayModelFor({ request: selection, transport: { baseUrl: 'http://localhost' } });
const definitions = getProviderFacingToolInputSchemas();

// One after the other, so that the host and server of the second don't disturb the times of the
// first.
await measureShaping();
await measureSharedBeginning();

async function measureShaping(): Promise<void> {
  const history = longHistory();
  const rows = history.map((message) => ({ type: 'message.appended', runId: 'r', message }));
  // The record hands out the same arrays each time and stores nothing, so the times hold no work
  // of a real storage.
  const record = createSessionRecord({
    append: async () => undefined,
    rows: async () => rows as unknown as readonly ChatLogRow[],
    history: async () => history,
    readAttachment: async () => new Uint8Array(),
    writeAttachment: async () => undefined,
  });
  const sentinels = new DocumentSentinels();
  const view = new HistoryView({
    chatId: 'c',
    readAttachment: async () => new Uint8Array(),
    sentinels,
    refusals: { has: () => false, holdsBack: () => false },
  });
  // Made once for all rounds. What it can reuse from an earlier read shows in the gap between the
  // first time and the median.
  const projection = new HistoryProjection({
    record,
    own: new OwnWords('known here', 'c'),
    view,
    model,
    systemMessage: () => createInitialSystemMessage('Be brief.', []) as LoopMessage,
  });
  const times: Record<string, number[]> = {};
  // Takes plain results and promises alike. The steps are printed in the order in which they were
  // first timed.
  const time = async <Result>(what: string, work: () => Result): Promise<Awaited<Result>> => {
    const begun = performance.now();
    const result = await work();
    (times[what] ??= []).push(performance.now() - begun);
    return result;
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    const { messages, sent } = await time('read the history', () => projection.read());
    await time('count its tokens', () => contextTokens(messages));
    // The request is put together outside of the timed steps, so finding the stored forms isn't
    // counted in any of them.
    const request: ModelRequest = {
      ...selection,
      systemPrompt: 'Be brief.',
      messages: sent.flatMap((message) => projection.storedFormOf(message) ?? []),
      tools: [],
      documents: {},
      sentinels,
    };
    const fitted = await time('make the request', () => budgetedContextFor(request, model));
    await time('stamp it', () => prefixStampFor({ request, model, fitted, release: '1' }));
  }
  console.log(`${MESSAGES} messages, for each further call:`);
  let sum = 0;
  for (const [what, all] of Object.entries(times)) {
    // Of 20 sorted times this is the one at index 10, so a slow first round hardly moves it.
    // Sorting makes a copy, which leaves all[0] the first round's time.
    const median = all.toSorted((a, b) => a - b)[Math.floor(all.length / 2)]!;
    // This adds up the medians of the steps. It isn't the median of whole rounds.
    sum += median;
    console.log(`${median.toFixed(1).padStart(7)} ms  ${what} (${all[0]!.toFixed(0)} ms at first)`);
  }
  console.log(`${sum.toFixed(1).padStart(7)} ms  together`);
}

/** Turns of ten calls, each with a file of a hundred lines. */
function longHistory(): History {
  const messages: ProviderMessage[] = [];
  const text = 'translate([1, 2, 3]) cylinder(d = 3, h = 10);\n'.repeat(40);
  // The length is checked before each call, so the end may pass the goal a little. A turn of ten
  // calls adds 31 messages: 161 turns make 4991, and three more calls with their user message
  // bring it to 5001.
  for (let call = 0; messages.length < MESSAGES; call += 1) {
    if (call % 10 === 0) messages.push({ id: `u${call}`, role: 'user', content: 'Go on.' });
    const toolCallId = `c${call}`;
    const block = { type: 'toolCall', id: toolCallId, name: 'read_file' } as const;
    const input = { targetFile: `parts/p${call}.scad` };
    const tool = { toolCallId, toolName: 'read_file' };
    messages.push(
      { id: `a${call}`, role: 'assistant', content: [{ ...block, arguments: input }] },
      { id: `i${call}`, role: 'tool-input', ...tool, content: input },
      { id: `o${call}`, role: 'tool-output', ...tool, content: { success: true, content: text } },
    );
  }
  return messages;
}

/** Prints how much of each request, in letters, begins like the one before. */
async function measureSharedBeginning(): Promise<void> {
  // The 300 files hold 578,000 characters together. At four characters a token that is more than
  // twice this window, so the chat has to be shortened on the way.
  const contextWindow = 60_000;
  const files = 300;
  let call = 0;
  // The first function knows a request for a summary by the beginning of its system prompt, and so
  // keeps it from counting as a call. The filter of the bodies below goes by the same words: if
  // the prompt is reworded, both must follow.
  const server = await startModelServer(
    [
      ({ system }) => (system.startsWith('You summarize') ? { text: 'It reads.' } : undefined),
      () => {
        call += 1;
        // Calls 1 to 300 each ask for the next file, and the one after them ends the run.
        if (call > files) return { text: 'Done.' };
        return { calls: [{ name: 'read_file', input: { targetFile: `f${call}` } }] };
      },
    ],
    { contextWindow },
  );
  const host = new QivAgentHost({
    openEventLog: () => createEventLogAppender(createMemoryLogStorage()),
    attachments: { read: async () => new Uint8Array(), write: async () => undefined },
    engines: {
      qiv: createAgentEngine({
        transport: () => ({ baseUrl: server.url }),
        release: '1',
        decisions: decisionsInMemory(),
        secret: 'known here',
        definitions,
        tools: fileTools(
          Object.fromEntries(
            Array.from({ length: files }, (_, i) => [`f${i + 1}`, `${i} words\n`.repeat(200)]),
          ),
        ),
      }) as never,
    },
  });
  const begun = performance.now();
  await host.command({
    type: 'start',
    commandId: 's',
    payload: {
      chatId: 'c',
      runId: 'r',
      message: { id: 'w', role: 'user', content: 'Read all files.' },
      trigger: 'submit',
      configuration: { model: { ...selection, contextWindow, maxTokens: 4000 } },
    },
  });
  // The requests are complete only once the run is over, so this must come before they are read.
  await host.followRuns('c', ['r'], new AbortController().signal);
  const took = performance.now() - begun;
  // Providers remember up to marks, which move on with each request.
  const bodies = server.requests
    .filter(({ system }) => !system.startsWith('You summarize'))
    .map(({ body }) => JSON.stringify(body).replaceAll(/,"cache_control":\{[^}]*\}/g, ''));
  let shared = 0;
  let sent = 0;
  for (const [index, body] of bodies.entries()) {
    // The first body has none before it and shares nothing, but its length still counts as sent.
    const before = bodies[index - 1] ?? '';
    let same = 0;
    // The check of the length is needed: past the end of two equal bodies both sides would be
    // undefined and the loop would never stop. After "abx", "abcd" shares 2 of its 4 letters.
    while (same < body.length && body[same] === before[same]) same += 1;
    shared += same;
    sent += body.length;
  }
  console.log(`${files} calls within ${contextWindow} tokens:`);
  // The time of the whole run, with its summaries, divided among the files.
  console.log(`${(took / files).toFixed(1).padStart(7)} ms  a call`);
  console.log(
    `${((100 * shared) / sent).toFixed(1).padStart(7)} %   of all that was sent had been sent before`,
  );
  // The host goes first, as its engine sends its requests to this server.
  await host.close();
  await server.close();
}
