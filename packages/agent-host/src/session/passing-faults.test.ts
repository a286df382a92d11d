// What goes wrong between the agent and its model while nobody looks, and how far the turn gets by itself.

import type { Answer, ModelRequest } from '@zorlen/model-server';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent } from './fixtures/open-agent.ts';

/**
 * One case: what the server sends, and how the run must end, with how many requests and after
 * which waits.
 */
interface Row {
  readonly name: string;
  /** What the server answers one after the other. The last one is repeated. */
  readonly answers: readonly Answer[];
  /** How often the file "new" is written. */
  readonly writes?: number;
  /** What the model is told with the second request alone. */
  readonly tells?: string;
  /** Whether a PDF is attached. */
  readonly pdf?: true;
  /**
   * Matched in part against the last event of the run, so a case names only the fields that matter
   * to it.
   */
  readonly ends: object;
  /**
   * All requests until the run has ended, with the repeated ones and the one that follows a tool's
   * result.
   */
  readonly requests: number;
  /** Why the agent has waited. */
  readonly waits?: readonly string[];
}

const done: Answer = { text: 'Done.' };
/**
 * A refusal by HTTP status, before any stream has begun.
 */
const refusal = (status: number, message: string): Answer => {
  return { status, body: { error: { message } } };
};
/**
 * The same kind of error, but told as an event within a stream. The rows show that the two are not
 * treated alike: a status of 500 is tried again, a "server_error" in here is not.
 */
const inStream = (error: object): Answer => {
  return { stream: `data: ${JSON.stringify({ error })}\n\n` };
};
/**
 * The test compares with this very object by ===, so a case that ends well has to use it. A
 * literal of the same shape would be taken for a failure.
 */
const completed = { state: 'completed' };

/**
 * One event of a streamed answer. Its finish_reason is null, so it never says that the answer is
 * over.
 */
const piece = (delta: object) =>
  `data: ${JSON.stringify({ id: 'c', choices: [{ index: 0, delta, finish_reason: null }] })}\n\n`;
/**
 * The whole call in a single piece. Its arguments are complete JSON even where the stream stops
 * right after it, yet the call must not run then: only the end of the stream shows that nothing is
 * missing.
 */
const writes = piece({
  tool_calls: [
    {
      index: 0,
      id: 'x',
      function: { name: 'create_file', arguments: '{"targetFile":"new","content":"a"}' },
    },
  ],
});
/**
 * Usage comes with an empty list of choices, so it gives no reason for the end either.
 */
const usage = 'data: {"id":"c","choices":[],"usage":{"prompt_tokens":5,"completion_tokens":2}}\n\n';
const end = 'data: [DONE]\n\n';
/**
 * The model has to read these words in the second request to mend its call, which "tells" checks.
 */
const unfit = 'Tool call validation failed: parameters for tool create_file did not match schema';

/**
 * The waits tell the kinds of fault apart: a cut before the first word is "unreachable", one after
 * some words "broken-off". A fault that stays is tried five times, with four waits between. Six
 * waits for a busy server don't use up those tries, as the fault after them is still tried again.
 * A PDF that the server can't read is left out and the request repeated without a wait, but a
 * refusal for policy is final, and so are the same words when no PDF is attached.
 */
const rows: readonly Row[] = [
  {
    name: 'a whole answer that ends with its usage',
    answers: [{ stream: writes + usage + end }, done],
    writes: 1,
    ends: completed,
    requests: 2,
  },
  {
    name: 'a whole answer that doesn’t say why it ends',
    answers: [{ stream: writes + end }, done],
    writes: 1,
    ends: completed,
    requests: 2,
  },
  {
    name: 'a call that was cut off',
    answers: [{ stream: writes }, { stream: writes + end }, done],
    writes: 1,
    ends: completed,
    requests: 3,
    waits: ['broken-off'],
  },
  {
    name: 'a call that the server itself refuses',
    answers: [
      inStream({ type: 'invalid_request_error', code: 'tool_use_failed', message: unfit }),
      { stream: writes + end },
      done,
    ],
    writes: 1,
    tells: unfit,
    ends: completed,
    requests: 3,
    waits: ['faulty'],
  },
  {
    name: 'a call that the server refuses after some words',
    answers: [
      {
        stream: `${piece({ content: 'I write it.' })}data: ${JSON.stringify({ error: { code: 'tool_use_failed', message: unfit } })}\n\n`,
      },
      { stream: writes + end },
      done,
    ],
    writes: 1,
    tells: unfit,
    ends: completed,
    requests: 3,
    waits: ['faulty'],
  },
  {
    name: 'a fault that is told in a line of its own',
    answers: [
      { stream: `${piece({ content: 'I ' })}error: {"message":"Out of memory"}\n\n` },
      done,
    ],
    ends: completed,
    requests: 2,
    waits: ['faulty'],
  },
  {
    name: 'a PDF in Ollama’s words',
    answers: [refusal(400, 'invalid message format'), done],
    pdf: true,
    ends: completed,
    requests: 2,
  },
  {
    name: 'a PDF in llama.cpp’s words',
    answers: [refusal(400, 'unsupported content[].type'), done],
    pdf: true,
    ends: completed,
    requests: 2,
  },
  {
    name: 'a PDF, and then a server that loads its model',
    answers: [refusal(400, 'invalid message format'), refusal(503, 'Loading model'), done],
    pdf: true,
    ends: completed,
    requests: 3,
    waits: ['busy'],
  },
  {
    name: 'a PDF that a policy is against',
    answers: [refusal(400, 'This request is against our usage policies.')],
    pdf: true,
    ends: { state: 'failed' },
    requests: 1,
  },
  {
    name: 'a request that no server takes',
    answers: [refusal(400, 'invalid message format')],
    ends: { state: 'failed', detail: { message: 'invalid message format' } },
    requests: 1,
  },
  {
    name: 'a fault, and then another one',
    answers: [refusal(500, 'Internal error'), refusal(502, 'Bad gateway'), done],
    ends: completed,
    requests: 3,
    waits: ['faulty', 'faulty'],
  },
  {
    name: 'a fault that stays',
    answers: [refusal(500, 'Internal error')],
    ends: { state: 'failed', detail: { message: 'Internal error' } },
    requests: 5,
    waits: Array(4).fill('faulty'),
  },
  {
    name: 'a fault after minutes of too many requests',
    answers: [...Array(6).fill(refusal(429, 'Slow down')), refusal(502, 'Bad gateway'), done],
    ends: completed,
    requests: 8,
    waits: [...Array(6).fill('busy'), 'faulty'],
  },
  {
    name: 'a connection that breaks before the answer',
    answers: [{ text: 'Hello.', fault: { after: 0, type: 'cut' } }, done],
    ends: completed,
    requests: 2,
    waits: ['unreachable'],
  },
  {
    name: 'connections that break within the answer',
    answers: [
      { text: 'I widen the plate.', fault: { after: 4, type: 'cut' } },
      { text: 'I widen the plate.', fault: { after: 4, type: 'cut' } },
      done,
    ],
    ends: completed,
    requests: 3,
    waits: ['broken-off', 'broken-off'],
  },
  {
    name: 'a stream without its end',
    answers: [
      { stream: 'data: {"id":"c","choices":[{"index":0,"delta":{"content":"Half"}}]}\n\n' },
      done,
    ],
    ends: completed,
    requests: 2,
    waits: ['broken-off'],
  },
  {
    name: 'a refusal within the stream',
    answers: [inStream({ message: 'Error rendering prompt with jinja template' })],
    ends: { state: 'failed', detail: { message: 'Error rendering prompt with jinja template' } },
    requests: 1,
  },
  {
    name: 'a fault that is told within the stream',
    answers: [inStream({ type: 'server_error', message: 'The model has crashed' })],
    ends: { state: 'failed', detail: { message: 'The model has crashed' } },
    requests: 1,
  },
  {
    name: 'nothing',
    answers: [{}],
    ends: { state: 'failed', detail: { message: 'The model answered nothing.' } },
    requests: 1,
  },
  {
    name: 'nothing more after a connection that broke',
    answers: [{ text: 'I widen the plate.', fault: { after: 4, type: 'cut' } }, {}],
    ends: { state: 'failed', detail: { message: 'The model answered nothing.' } },
    requests: 2,
    waits: ['broken-off'],
  },
  {
    name: 'thoughts alone',
    answers: [{ thinking: 'The person wants a plate.' }],
    ends: { state: 'failed', detail: { message: 'The model answered nothing.' } },
    requests: 1,
  },
];

test.each(rows)('$name', async ({ answers, pdf, ends, requests, waits = [], ...row }) => {
  // A copy, since the rule shifts answers off and the row itself should stay whole. The last
  // answer is never shifted, so it repeats for as long as the agent asks.
  const left = [...answers];
  const written: unknown[] = [];
  const agent = await openAgent({
    tools: {
      // No file is written. The inputs are kept for comparison, and the model is told of success
      // so that the turn goes on.
      async invoke({ input }) {
        written.push(input);
        return { content: { success: true }, isError: false };
      },
    },
    rules: [() => (left.length > 1 ? left.shift() : left[0])],
    providerKind: 'local',
    clock: hurriedClock().clock,
  });
  // Only the first bytes of a PDF, enough for a server that is played and never opens it.
  const file = { type: 'upload', bytes: Buffer.from('%PDF-1.7'), filename: 'plan.pdf' };
  await agent.say('run', [{ type: 'text', text: 'Go' }, ...(pdf ? [file] : [])]);
  expect(await agent.ended('run')).toMatchObject(ends);
  expect(agent.server.requests).toHaveLength(requests);
  // A case without "writes" expects an empty list, so it also proves that no tool has run. For the
  // call that was cut off, a single entry shows that only the repeated one was carried out.
  expect(written).toEqual(
    Array.from({ length: row.writes ?? 0 }, () => ({ targetFile: 'new', content: 'a' })),
  );
  const isTold = agent.server.requests.map(
    ({ body }) => row.tells !== undefined && JSON.stringify(body).includes(row.tells),
  );
  // Index 1 is the second request. The words have to be in that one and must be gone from the
  // third, so the failed try does not stay in the conversation.
  expect(isTold.flatMap((told, index) => (told ? index : []))).toEqual(row.tells ? [1] : []);
  // Entries without a cause drop out, and the rest have to come in the order of the case.
  expect(agent.waits.flatMap(({ wait }) => wait?.cause ?? [])).toEqual(waits);
  // The case of the policy has a PDF but fails, so there nothing may be reported as left out.
  const isWithout = pdf && ends === completed;
  expect(agent.leftOut).toEqual(
    isWithout ? [expect.objectContaining({ messageIds: ['words of run'] })] : [],
  );
  if (isWithout) {
    // Looks for the bytes of the file in the form in which a request's JSON carries them.
    const holdsFile = ({ body }: ModelRequest) => JSON.stringify(body).includes('JVBERi0xLjc');
    // Three requests give true, false, false: once left out, the file stays out, even when the
    // next try meets a server that is still loading.
    expect(agent.server.requests.map(holdsFile)).toEqual([
      true,
      ...Array(requests - 1).fill(false),
    ]);
  }
  // A failed run must not be a dead end. Resuming it has to reach the server at least once more,
  // whatever comes of it, as the last answer repeats. The request may come after the command has
  // returned, hence the wait for it.
  if (ends === completed) return;
  await agent.send('resume', { runId: 'run' });
  await eventually(() => expect(agent.server.requests.length).toBeGreaterThan(requests));
});
