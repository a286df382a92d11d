/*
 * Runs an agent against a model server that refuses, stalls or answers by script, and checks how
 * the run ends and what the next requests hold. A rule that returns undefined leaves the request
 * to the rule after it, so refusals stand before the plain answers. The tests read the recorded
 * requests afterwards: their number shows what was sent again, and their bodies show what was left
 * out. Flags such as isBusy are changed between turns to let the server change its mind in the
 * middle of a chat.
 */
import { eventually } from '@zorlen/core/testing';
import { wishOf, type ModelRequest, type Refusal, type Rule } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent } from './fixtures/open-agent.ts';
import { ReadablePictures } from './readable-pictures.ts';

/**
 * The two pictures differ in their bytes, so a comparison tells which of them was sent or stored.
 */
const webp = Buffer.from('RIFF\x1a\0\0\0WEBPVP8L', 'latin1');
const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0]);

/**
 * Searches the body as JSON. A term with its own quotes, such as "image_url", matches a whole key
 * or value and not a mention inside a longer text, where the quotes would be escaped.
 */
const holds = ({ body }: ModelRequest, text: string) => JSON.stringify(body).includes(text);

/** Takes a screenshot when it is asked to look, as the instructions want it. */
const looks: Rule = (request) => {
  const [last] = request.messages.slice(-1);
  // The role matters as much as the wish: once the result of the screenshot is the last message,
  // the rule answers with text, and the turn ends instead of taking pictures forever.
  const isAsked = last?.role === 'user' && wishOf(request) === 'Look';
  return isAsked ? { calls: [{ name: 'screenshot', input: {} }] } : { text: 'Done.' };
};

const screenshots = {
  invoke: async () => {
    const dataUrl = `data:image/webp;base64,${webp.toString('base64')}`;
    return { content: { images: [{ view: 'top', dataUrl }] }, isError: false };
  },
};

// The refusal comes with status 500, so it is the message and not the status that speaks of
// pictures.
test('a model that takes no pictures does without them, and isn’t sent any later', async () => {
  const message = 'image input is not supported - hint: you may need to provide the mmproj';
  const refusesPictures: Rule = (request) =>
    holds(request, '"image_url"')
      ? { status: 500, body: { error: { code: 500, message, type: 'server_error' } } }
      : undefined;
  const agent = await openAgent({
    rules: [refusesPictures, looks],
    tools: screenshots,
    providerKind: 'local',
  });
  await agent.say('first', 'Look');
  expect(await agent.ended('first')).toMatchObject({ state: 'completed' });
  await agent.say('second', 'Look');
  expect(await agent.ended('second')).toMatchObject({ state: 'completed' });
  const { requests } = agent.server;
  // The first turn asks, sends the picture, is refused and sends again without it. The second
  // takes a new screenshot but sends no picture, so it needs no repeat: 3 + 2 = 5 requests.
  expect(requests.map((request) => holds(request, '"image_url"'))).toEqual([
    false,
    true,
    false, // again at once
    false,
    false,
  ]);
  // Index 2 is the repeated request. The result of the tool stays in its place, with a note where
  // the picture was, so the call does not lose its answer.
  expect(requests[2]!.messages.at(-1)).toMatchObject({
    role: 'tool',
    text: expect.stringMatching(/^Captured 1 screenshot\(s\)\.\n\[You can’t see pictures/),
  });
});

test('a model that is listed as one that reads text alone is sent no pictures, and takes none', async () => {
  const agent = await openAgent({ rules: [looks], tools: screenshots });
  // Without an input list the model is sent the picture. The next turn names the same model with
  // text as its sole input.
  const model = { modelId: 'm', providerKind: 'anthropic', contextWindow: 9e4 };
  await agent.say('run', 'Look', { model });
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  await agent.say('next', 'Go on', { model: { ...model, input: ['text'] } });
  expect(await agent.ended('next')).toMatchObject({ state: 'completed' });
  const { requests } = agent.server;
  // The third request belongs to the second turn. The picture of the first turn is still part of
  // the chat, so it has to be left out there too.
  expect(requests.map((request) => holds(request, 'webp'))).toEqual([false, true, false]);
  expect(holds(requests[2]!, 'You can’t see pictures')).toBe(true);
  const toldToLook = requests.map(({ system, body }) => [
    system.includes('Take a screenshot'),
    body['tools'].some(({ name }: any) => name === 'screenshot'),
  ]);
  // Spells out as true, true for the first two requests and false, false for the third. The
  // instructions and the tool list must change together, or the model would be told to use a tool
  // that it lacks.
  expect(toldToLook).toEqual([1, 1, 0].map((times) => Array(2).fill(times === 1)));
});

test('chat completions get pictures as JPEG', async () => {
  // Shared by both agents, so that a conversion for the provider that takes WebP would show up
  // here as well.
  const converted: Uint8Array[] = [];
  let localAgent: Awaited<ReturnType<typeof openAgent>> | undefined;
  const toJpeg = async (bytes: Uint8Array) => {
    converted.push(bytes);
    return jpeg;
  };
  for (const [providerKind, type] of [
    ['local', 'image/jpeg'],
    ['anthropic', 'image/webp'],
  ] as const) {
    const agent = await openAgent({ rules: [looks], tools: screenshots, toJpeg, providerKind });
    for (const run of ['first', 'second']) {
      await agent.say(run, 'Look');
      await agent.ended(run);
    }
    expect(holds(agent.server.requests.at(-1)!, type)).toBe(true);
    // Keeps the agent of the first round, the local one, whose attachments are needed below.
    localAgent ??= agent;
  }
  expect(converted).toEqual([webp]); // once, although both turns send it
  // This converter can't deliver anything, so the JPEG that is expected below has to come from the
  // attachments that the first agent left.
  const later = new ReadablePictures(() => Promise.reject(new Error('Made again')));
  const [path] = localAgent!.attachments.keys();
  const chat = {
    readAttachment: async (name: string) => localAgent!.attachments.get(name)!,
    writeAttachment: () => Promise.reject(new Error('Written again')),
  };
  const picture = { path: path!, bytes: webp, chat };
  expect(await later.forWire('openai-completions', picture)).toEqual(jpeg); // after the next start
});

test('a document that the provider refuses is left out at once', async () => {
  const message = 'messages.0.content.1.pdf.source: The PDF specified was password protected.';
  const body = { type: 'error', error: { type: 'invalid_request_error', message } };
  const agent = await openAgent({
    rules: [
      (request) => (holds(request, '"document"') ? { status: 400, body } : { text: 'Without it.' }),
    ],
  });
  const bytes = Buffer.from('%PDF-1.7');
  await agent.say('run', [
    { type: 'text', text: 'Build this.' },
    { type: 'upload', bytes, filename: 'locked.pdf' },
  ]);
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  const [first] = agent.server.requests.at(-1)!.messages;
  // The pattern [^]* also runs across line breaks, so the note may stand anywhere behind the wish.
  expect(first!.text).toMatch(/Build this\.[^]*locked\.pdf was left out/);
  await agent.say('next', 'Then a box of 5 mm.');
  expect(await agent.ended('next')).toMatchObject({ state: 'completed' });
  // One refused, one without the document, one for the next turn. A document that came back in the
  // next turn would be refused again and make a fourth.
  expect(agent.server.requests).toHaveLength(3);
});

test('a refusal that only seems to be about a picture costs the model none', async () => {
  const message = 'The schema of the tool screenshot has an image that is unknown.';
  const refusal = { status: 400, body: { error: { message } } };
  let isMended = false;
  // The rule looks at the number of messages alone. The first request has fewer than 3 and gets
  // its screenshot call; with the call and its result there are 3, and the request is refused
  // whether it holds a picture or not.
  const agent = await openAgent({
    rules: [(request) => (isMended || request.messages.length < 3 ? undefined : refusal), looks],
    tools: screenshots,
  });
  await agent.say('run', 'Look');
  expect(await agent.ended('run')).toMatchObject({ state: 'failed', detail: { message } });
  isMended = true;
  await agent.say('next', 'Again');
  await agent.ended('next');
  // The picture of the failed run is still sent, so the refusal has not marked the model as one
  // that takes no pictures.
  expect(holds(agent.server.requests.at(-1)!, 'webp')).toBe(true);
});

test.each([
  [400, 'The prompt triggers our content management policy. Read our documentation.'],
  [400, 'Content Exists Risk'],
  [403, 'Your input was flagged'],
])('a chat goes on after what is refused by %i “%s”', async (status, message) => {
  const agent = await openAgent({
    rules: [
      (request) =>
        /arsenic/.test(JSON.stringify(request.body))
          ? { status, body: { error: { message } } }
          : wishOf(request) === 'Read' && request.messages.at(-1)!.role === 'user'
            ? { calls: [{ name: 'read_file', input: { targetFile: 'a' } }] }
            : { text: 'Done.' },
    ],
    tools: { invoke: async () => ({ content: 'arsenic', isError: false }) },
    providerKind: 'local',
  });
  const states: string[] = [];
  for (const wish of ['A box', 'Paint it with arsenic', 'In green', 'Read', 'Wider', 'Higher']) {
    // The wish serves as the id of its run too, so the wishes in the list must differ.
    await agent.say(wish, wish);
    states.push((await agent.ended(wish)).state);
  }
  // The second wish is refused for its own words. “Read” fails later, at its second request,
  // because the result of the tool brings the refused word. The wishes after both get through.
  expect(states).toEqual(['completed', 'failed', 'completed', 'failed', 'completed', 'completed']);
  const { requests } = agent.server;
  // The six wishes need 7 requests, as “Read” takes two, and the repeats make it 9.
  expect(requests).toHaveLength(9); // two were sent again
  // That the refused word is gone needs no check of its own: the rule refuses a body that holds
  // it, and the last run has completed.
  expect(requests.at(-1)!.messages.map(({ text }) => text)).toEqual(
    expect.arrayContaining(['A box', 'In green', 'Wider', 'Higher']),
  );
});

test('a chat goes on after a wish that was stopped at a busy server, and that is refused later', async () => {
  const message = 'The prompt triggers our content management policy.';
  let isBusy = true;
  const agent = await openAgent({
    rules: [
      () => (isBusy ? busy(429, { 'retry-after': '300' }) : undefined),
      (request) =>
        holds(request, 'arsenic') ? { status: 400, body: { error: { message } } } : undefined,
      () => ({ text: 'Done.' }),
    ],
  });
  await agent.say('stopped', 'Paint it with arsenic');
  // The cancel must arrive while the agent waits, so the test holds back until the wait is on
  // record.
  await eventually(() => expect(agent.waits).toHaveLength(1));
  await agent.send('cancel', { runId: 'stopped' });
  await agent.ended('stopped');
  isBusy = false;
  await agent.say('refused', 'In green');
  // “In green” is harmless itself. It fails since the stopped wish is still in the chat and goes
  // out with it.
  expect(await agent.ended('refused')).toMatchObject({ state: 'failed', detail: { message } });
  await agent.say('next', 'Wider');
  // Completes only if the stopped wish is no longer sent, for the rule would refuse it again.
  expect(await agent.ended('next')).toMatchObject({ state: 'completed' });
});

test('a chat goes on with the key of another account, which can’t read the thoughts in it', async () => {
  const message =
    'The encrypted content gAAA...1234 could not be verified. Reason: Encrypted content organization_id did not match the target organization.';
  // Looks at the reasoning items alone, so that the same words elsewhere in the request don't
  // count.
  const thoughtsIn = ({ body }: ModelRequest) =>
    JSON.stringify(body['input'].filter(({ type }: any) => type === 'reasoning'));
  let isOtherAccount = false;
  const agent = await openAgent({
    rules: [
      (request) =>
        isOtherAccount && thoughtsIn(request).includes('Of the first')
          ? { status: 400, body: { error: { message, code: 'invalid_encrypted_content' } } }
          : { thinking: isOtherAccount ? 'Of the second' : 'Of the first', text: 'Done.' },
    ],
    providerKind: 'openai',
  });
  for (const run of ['first', 'second', 'third']) {
    await agent.say(run, 'Go on');
    expect(await agent.ended(run)).toMatchObject({ state: 'completed' });
    isOtherAccount = true;
  }
  const { requests } = agent.server;
  // The first run takes one request. The second is refused for the old thoughts and sent again,
  // and the third passes at once: 1 + 2 + 1 = 4.
  expect(requests).toHaveLength(4);
  // The thoughts of the new account are still sent, so one refusal does not end the sending of
  // thoughts for good.
  expect(thoughtsIn(requests[3]!)).toContain('Of the second');
});

/** As templates of Mistral's models do, and those of Llama's. */
const wantsTurns: Rule = ({ body }) => {
  // Leaves out system messages, tool results and answers with calls, so the turns are counted
  // among the plain messages.
  const said = body['messages'].filter(
    ({ role, tool_calls: calls }: any) => ['user', 'assistant'].includes(role) && !calls,
  );
  const isInTurn = said.every(({ role }: any, at: number) => (role === 'user') === (at % 2 === 0));
  // True for an id that is not exactly nine word characters, be it longer or shorter.
  const hasLongId = /"tool_call_id":"(?!\w{9}")/.test(JSON.stringify(body));
  const hasCallsAtOnce = body['messages'].some(({ tool_calls: calls }: any) => calls?.length > 1);
  const faults = [
    !isInTurn && 'roles must alternate',
    hasLongId && 'Tool call IDs should be alphanumeric',
    hasCallsAtOnce && 'This model only supports single tool-calls at once!',
  ];
  const fault = faults.find(Boolean);
  const message = `Automatic parser generation failed:\n---\nError: Jinja Exception: ${fault}`;
  return fault ? { status: 400, body: { error: { message } } } : undefined;
};

test('a chat has the form that the template of a model wants', async () => {
  const agent = await openAgent({
    rules: [
      wantsTurns,
      ({ messages }) => {
        const isAsked = messages.at(-1)!.text.endsWith('Look');
        const call = { name: 'screenshot', input: {} };
        // Two calls in one answer, so that a chat which passes them on unchanged breaks the rule
        // about single calls.
        return isAsked ? { calls: [call, call] } : { text: 'Done.' };
      },
    ],
    tools: screenshots,
    toJpeg: async () => jpeg,
    providerKind: 'local',
  });
  const snapshot = { openFile: 'a.ts' };
  for (const wish of ['Look', 'Look', 'Go on']) {
    // “Look” comes twice, so the count of requests keeps the ids apart: “Look 0”, “Look 3”, “Go on
    // 5”.
    const run = `${wish} ${agent.server.requests.length}`;
    await agent.say(run, wish, { snapshot });
    expect(await agent.ended(run)).toMatchObject({ state: 'completed' });
  }
  const { requests } = agent.server;
  // Both looks take 2 requests and the last wish 1, which makes 5, and one repeat. A single
  // refusal is thus enough for the agent to meet all three demands from then on.
  expect(requests).toHaveLength(6); // the first was sent again
  expect(holds(requests.at(-1)!, 'image/jpeg')).toBe(true);
});

/**
 * The tests above may use this constant before its line, since their bodies run after the whole
 * module has been evaluated.
 */
const busy = (status: number, headers = {}): Refusal => {
  return { status, headers, body: { error: { message: 'Slow down.' } } };
};

test('the agent waits as long as a busy server says, and else a little longer each time', async () => {
  const error = { type: 'overloaded_error', message: 'Slow down.' };
  // Here the server reports that it is busy as an event in the stream, not as a status.
  const late = `event: error\ndata: ${JSON.stringify({ type: 'error', error })}\n\n`;
  const answers = [
    busy(429, { 'retry-after': '4' }),
    { stream: late },
    busy(503),
    { text: 'Done.' },
  ];
  const { clock, waits } = hurriedClock();
  const agent = await openAgent({ rules: [() => answers.shift()], clock });
  await agent.say('run', 'Go');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  // The 4 seconds of the first answer become 4000 ms. The other two name no time, and the agent
  // waits 4000 and then 8000 of its own accord.
  expect(waits).toEqual([4000, 4000, 8000]);
  // A wait leaves two records, one with the reason and one without a wait when it is over, so
  // three waits make six.
  expect(agent.waits.map(({ wait }) => wait?.reason)).toEqual(
    [1, 2, 3].flatMap(() => ['Slow down.', undefined]),
  );
  // The wish and the final answer. The three failed tries leave no message behind.
  expect(await agent.history()).toHaveLength(2);
});

test('a server that is busy for minutes ends the run', async () => {
  const { clock, waits } = hurriedClock();
  const agent = await openAgent({ rules: [() => busy(429)], clock });
  await agent.say('run', 'Go');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'RATE_LIMITED', message: 'Slow down.' },
  });
  // No answer names a time, so the sum is of the agent's own waits: more than five minutes before
  // it gives up.
  expect(waits.reduce((sum, wait) => sum + wait)).toBeGreaterThan(300_000);
});

// The status is 429 as for a busy server; the type of the error makes the difference, and the
// request is not repeated.
test('nobody waits for credit', async () => {
  const error = { type: 'insufficient_quota', message: 'Check your plan.' };
  const agent = await openAgent({ rules: [() => ({ status: 429, body: { error } })] });
  await agent.say('run', 'Go');
  expect(await agent.ended('run')).toMatchObject({ detail: { code: 'INSUFFICIENT_CREDIT' } });
  expect(agent.server.requests).toHaveLength(1);
});

test('“Stop” ends the wait for a busy server', async () => {
  const agent = await openAgent({ rules: [() => busy(429, { 'retry-after': '300' })] });
  await agent.say('run', 'Go');
  await eventually(() => expect(agent.waits).toHaveLength(1));
  await agent.send('cancel', { runId: 'run' });
  expect(await agent.ended('run')).toMatchObject({ state: 'cancelled' });
  // The last record has no wait any more, so nobody is shown a wait that was cancelled.
  expect(agent.waits.at(-1)).not.toHaveProperty('wait');
  expect(agent.server.requests).toHaveLength(1);
});
