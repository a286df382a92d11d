// An hour's work in small: everything between the agent and its model fails at random, the person says more, stops the
// turn and resumes it. What the chat tells in the end is what was done.

import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import type { Answer, ModelRequest } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import { endsRun } from '../contract/legality.ts';
import { providerKinds } from '../gateway/fixtures/ask.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent } from './fixtures/open-agent.ts';

const refusal = (status: number, message: string): Answer => {
  return { status, body: { error: { message } } };
};
const lateRefusal = {
  type: 'error',
  error: { type: 'invalid_request_error', message: 'The template fails.' },
};
const pdf = { type: 'upload', bytes: Buffer.from('%PDF-1.7'), filename: 'plan.pdf' };

async function playAtRandom(seed: number): Promise<void> {
  const random = createRandom(seed * 104_729);
  const oneIn = (end: number) => random(end) === 0;
  const providerKind = providerKinds[random(providerKinds.length)]!;
  const wanted = 2 + random(4);
  const stopsAt = random(12);
  const saysMoreAt = random(12);
  let edits = 0;
  let requests = 0;
  let resumes = 0;
  /** The requests that were refused, behind how often the person had resumed the turn. */
  const refused = new Set<string>();
  const acts: Promise<unknown>[] = [];
  const problems: string[] = [];

  const work = (): Answer => {
    if (edits >= wanted) return { text: 'All is done.' };
    // About a third of the reads bring the id `call_0`, so one chat can hold several calls with
    // the same id.
    const read = {
      name: 'read_file',
      input: { targetFile: 'a' },
      ...(oneIn(3) && { id: 'call_0' }),
    };
    const edit = () => {
      const input = { targetFile: 'a', oldString: `${random(1e6)}`, newString: 'x' };
      return { name: 'edit_file', input };
    };
    return {
      ...(oneIn(2) && { thinking: 'I think about it.' }),
      ...(oneIn(2) && { text: 'I change it now.' }),
      calls: [...(oneIn(2) ? [read] : []), edit(), ...(oneIn(4) ? [edit()] : [])],
    };
  };
  const answer = (request: ModelRequest): Answer => {
    const body = JSON.stringify(request.body);
    const sent = `${resumes} ${body}`;
    if (refused.has(sent)) problems.push('The model was asked again what it had refused.');
    // Each edit that ran answers with its own number, and the set counts a repeated text once.
    // After three edits, a request that lacks `edit 2 is done` is a problem.
    const told = new Set(body.match(/edit \d+ is done/g)).size;
    if (told !== edits) problems.push(`The model knows of ${told} edits in place of ${edits}.`);
    requests += 1;
    // Requests are counted from 1, so a draw of 0 means that the person never stops the turn. The
    // count goes on over resumes, so it happens once at most.
    if (requests === stopsAt) acts.push(agent.send('cancel', { runId: 'run' }));
    if (requests === saysMoreAt) acts.push(agent.send('steer', { runId: 'run', message: 'More.' }));
    const refuse = (given: Answer): Answer => {
      refused.add(sent);
      return given;
    };
    // The base64 of the bytes of `pdf`, without its padding. A request with the file is refused
    // every time, so the turn can go on only when a later request leaves it out.
    if (body.includes('JVBERi0xLjc')) return refuse(refusal(400, 'invalid message format'));
    const faults: (() => Answer)[] = [
      () => refusal(500, 'Internal error'),
      () => refusal(502, 'Bad gateway'),
      () => refusal(429, 'Slow down'),
      () => refuse(refusal(400, 'No such field.')),
      () => refuse({ stream: `event: error\ndata: ${JSON.stringify(lateRefusal)}\n\n` }),
      () => (edits === 0 ? {} : work()), // after its work, a model may end without a word
      ...Array(4).fill(() => ({ ...work(), fault: { after: random(14), type: 'cut' } })),
    ];
    // Ten faults stand in the list, four of them cuts, so a draw of 0 to 9 picks a fault, and 10
    // to 15 finds nothing and falls back to `work`.
    return (faults[random(16)] ?? work)();
  };

  const options = {
    rules: [answer],
    providerKind,
    clock: hurriedClock().clock,
    tools: {
      async invoke({ toolName }: { readonly toolName: string }) {
        if (toolName === 'edit_file') edits += 1;
        const content = toolName === 'edit_file' ? `edit ${edits} is done` : `${edits} edits`;
        return { content: { success: true, content }, isError: false };
      },
    },
  };
  let agent = await openAgent(options);
  const model = { modelId: 'm', providerKind, contextWindow: 100_000 };
  await agent.say('run', [{ type: 'text', text: 'Go' }, ...(oneIn(3) ? [pdf] : [])], { model });
  while (true) {
    // Each resume leads to one more end, so after two resumes there must be exactly three.
    const ends = await eventually(() => {
      const found = agent
        .rows()
        .filter((row) => row.type === 'run.lifecycle' && endsRun(row.state));
      expect(found).toHaveLength(resumes + 1);
      return found;
    });
    await Promise.all(acts);
    // Counted without a set, unlike in `answer`: an edit that stands twice in the history fails
    // here.
    expect(JSON.stringify(await agent.history()).match(/edit \d+ is done/g) ?? []).toHaveLength(
      edits,
    );
    const end = ends.at(-1)!;
    if (end.type === 'run.lifecycle' && end.state === 'completed') break;
    // Server errors, rate limits and cut streams are missing from this list, so a run that ends
    // because of one fails the test.
    expect(JSON.stringify(end)).toMatch(
      /USER_STOPPED|No such field|The template fails|answered nothing/,
    );
    if (oneIn(4)) {
      await agent.host.close();
      // The new host gets nothing of the old one but the text of its log, read after the closing.
      // The counters out here live on.
      agent = await openAgent({ ...options, storage: createMemoryLogStorage(agent.storage.text) });
    }
    // Raised before the resume is sent, since a request may come before `send` settles and has to
    // be judged by the new count.
    resumes += 1;
    expect(await agent.send('resume', { runId: 'run' })).toMatchObject({ status: 'applied' });
  }
  // One answer can carry two edits: with two wanted and one done, it may end at three.
  expect(edits).toBeGreaterThanOrEqual(wanted);
  expect(problems).toEqual([]);
}

test.each(trialSeeds(1, 17, 24, 32, 33, 40, 184, 217))(
  'a turn goes on to its end whatever fails: %i',
  playAtRandom,
);
