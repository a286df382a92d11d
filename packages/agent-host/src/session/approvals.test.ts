/*
 * Runs a scripted model against an agent with in-memory storage, to pin down when a tool that asks
 * may act. One helper supplies the asking tool, the next wraps the agent, and the last goes on to
 * the point where the question is open; from there a test answers, resumes and waits for the end
 * of run `r`. Two stores matter: the chat's log and the decisions. A test that passes both on
 * plays a restart, and one that passes on the log alone plays a copy on another computer, where an
 * approval in the log must not count.
 */
import type { ApprovalAnswer, ToolRegistry } from '@zorlen/chat/contract';
import { eventually } from '@zorlen/core/testing';
import { resultOf, type Rule } from '@zorlen/model-server';
import { decisionsInMemory } from '@zorlen/types/testing';
import { expect, test } from 'vitest';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { openAgent, type AgentFixture } from './fixtures/open-agent.ts';

const deleteIt = { name: 'delete_file', input: { targetFile: 'a.ts' } };

/** The model deletes a file, and again whenever it is told of an answer. */
const persistent: Rule = (request) => {
  const { content, errorCode = undefined } = resultOf(request, 'delete_file') ?? {};
  // An error counts as an outcome too, so a tool that breaks isn't called over and over.
  const isDone = content !== undefined || errorCode !== undefined;
  return isDone ? { text: `It says: ${content ?? errorCode}` } : { calls: [deleteIt] };
};

/** A tool that asks first, as the shell does. */
function askingTool(fail = false) {
  // One entry for each deletion that got past the approval, so its length tells how often the tool
  // acted.
  const acts: string[] = [];
  // Filled through the engine, which passes on an answer only if it matches a question noted in
  // the decisions.
  const told: ApprovalAnswer[] = [];
  const tools: ToolRegistry = {
    answerApproval: async (answer) => void told.push(answer),
    async invoke({ toolCallId, toolName, approve }) {
      if (toolName !== deleteIt.name) return { content: { content: 'Read.' }, isError: false };
      const request = { key: 'delete a.ts', prompt: 'Delete a.ts?', payload: { path: 'a.ts' } };
      // A resumed run makes the call anew, so an answer given during the pause has to be looked up
      // by its key first. Asking straight away would pause the run again.
      const answer = await approve!.recall(request.key);
      const resolution = answer?.resolution ?? (await approve!(request));
      if (resolution.outcome !== 'approved')
        return { content: { content: 'denied' }, isError: false };
      // Recorded before the failure below, so an attempt that breaks counts as well.
      acts.push(toolCallId);
      if (fail) throw new Error('The tool broke.');
      return { content: { content: 'deleted' }, isError: false };
    },
  };
  return { acts, told, tools };
}

/** A chat on one computer, which may have come from another one. */
async function openChat({ fail = false, ...options }: { fail?: boolean } & Partial<AgentFixture>) {
  const { acts, told, tools } = askingTool(fail);
  const agent = await openAgent({ rules: [persistent], tools, ...options });
  const question = () =>
    eventually(() => {
      // The log can hold several questions, and the newest row decides. Once that row has another
      // phase than `requested`, this waits for a new question.
      const row = agent.rows().findLast(({ type }) => type === 'interrupt.recorded');
      expect(agent.rows().at(-1)).toMatchObject({ type: 'run.lifecycle', state: 'paused' });
      expect(row).toMatchObject({ phase: 'requested' });
      return row as typeof row & { readonly interruptId: string; readonly payload: object };
    });
  const answer = async (outcome: string, interruptId?: string) => {
    // Answering a question a second time needs its id, since the lookup waits for one that is
    // still open.
    interruptId ??= (await question()).interruptId;
    return agent.send('resolve-interrupt', { runId: 'r', interruptId, outcome });
  };
  const resume = () => agent.send('resume', { runId: 'r' });
  return { ...agent, acts, told, question, answer, resume };
}

async function pause(options: Parameters<typeof openChat>[0] = {}) {
  const agent = await openChat(options);
  await agent.say('r', 'Delete a.ts');
  return { ...agent, asked: await agent.question() };
}

test('a tool that asks has its run wait, and acts once when the person agrees', async () => {
  const { acts, told: heard, asked, answer, resume, ended, history, rows, server } = await pause();
  expect(asked.payload).toMatchObject({
    kind: 'approval',
    prompt: 'Delete a.ts?',
    context: { path: 'a.ts', approvalKey: 'delete a.ts', approvalTool: 'delete_file' },
  });
  expect(await resume()).toMatchObject({ status: 'refused', code: 'INTERRUPT_PENDING' });
  expect(acts).toEqual([]);

  expect(await answer('approved')).toMatchObject({ status: 'applied' });
  expect(await answer('denied', asked.interruptId)).toMatchObject({
    code: 'INTERRUPT_NOT_PENDING',
  });
  await eventually(() =>
    expect(heard).toMatchObject([
      { toolName: 'delete_file', payload: { path: 'a.ts' }, resolution: { outcome: 'approved' } },
    ]),
  );
  expect(await resume()).toMatchObject({ status: 'applied' });
  await ended('r');
  expect(acts).toHaveLength(1);
  const messages = await history();
  expect(messages.at(-1)?.content).toMatchObject([{ text: 'It says: deleted' }]);
  expect(messages.at(-2)?.metadata?.['approval']).toEqual({ interruptId: asked.interruptId });
  const told = server.requests.at(-1)!.messages.findLast(({ role }) => role === 'user');
  expect(told!.text).toContain('- approved: "Delete a.ts?" (your call ');
  // Without such a row the index is -1, the lookup gives undefined, and the next expectation
  // fails.
  const spent = rows().findIndex(({ type }) => type === 'approval.spent');
  expect(rows()[spent]).toMatchObject({ phase: 'spent', interruptId: asked.interruptId });
});

test('calls beside one that asks are made again, and nobody speaks of an interruption', async () => {
  const read = (targetFile: string) => ({ name: 'read_file', input: { targetFile } });
  const rules: Rule[] = [
    ({ messages }) => {
      // The first request ends with `Delete a.ts` and gets three calls. After the resume the last
      // message is from the user again but has another text, so the model repeats only the two
      // calls that weren't carried out. After tool results it just finishes.
      const last = messages.at(-1)!;
      if (last.role !== 'user') return { text: 'Done.' };
      return {
        calls:
          last.text === 'Delete a.ts'
            ? [read('b.ts'), deleteIt, read('c.ts')]
            : [deleteIt, read('c.ts')],
      };
    },
  ];
  const { acts, answer, resume, ended, history, server } = await pause({ rules });
  await answer('approved');
  await resume();
  expect(await ended('r')).toMatchObject({ state: 'completed' });
  expect(acts).toHaveLength(1);
  const results = (await history()).flatMap((message) =>
    message.role === 'tool-output' ? [Object.values(message.content as object).at(-1)] : [],
  );
  expect(results).toEqual([
    'Read.',
    'The run pauses until the person has answered. Nothing was done yet.',
    'Not run yet. Call it again.',
    'deleted',
    'Read.',
  ]);
  expect(JSON.stringify(server.requests.at(-1)!.messages)).not.toMatch(/interrupt|cut short/i);
});

test('a denial ends the run, and the next one is told of it', async () => {
  const { acts, answer, ended, say, server } = await pause();
  await answer('denied');
  expect(await ended('r')).toMatchObject({ state: 'cancelled' });
  await say('next', 'What now?');
  await eventually(() =>
    expect(server.requests.at(-1)!.messages).toContainEqual(
      expect.objectContaining({
        text: expect.stringMatching(/- denied: .*\nThey don’t want what is denied/),
      }),
    ),
  );
  expect(acts).toEqual([]);
});

test('a tool that breaks lets go of the answer', async () => {
  const { answer, resume, rows } = await pause({ fail: true });
  await answer('approved');
  await resume();
  await eventually(() => {
    // The exact list also shows that the answer isn't spent a second time after its release.
    const phases = rows().flatMap((row) => (row.type === 'approval.spent' ? row.phase : []));
    expect(phases).toEqual(['spent', 'released']);
  });
});

/** Opens a copy of the chat's file, as after a restart or on another computer. */
function copyOf({ storage }: Pick<AgentFixture, 'storage'>, change = (text: string) => text) {
  // Each copy gets a storage of its own, so what one chat writes later reaches neither the source
  // nor another copy.
  return createMemoryLogStorage(change(storage!.text));
}

test('an answer counts after a restart, but not where the chat was copied to', async () => {
  const decisions = decisionsInMemory();
  const chat = await pause({ decisions });
  await chat.answer('approved');

  // No decisions are handed over, so the approval in the copied log has nothing to back it and the
  // tool asks again.
  const copied = await openChat({ storage: copyOf(chat) });
  await copied.resume();
  await copied.question();
  expect(copied.acts).toEqual([]);
  await copied.answer('approved');
  await copied.resume();
  await copied.ended('r');
  expect(copied.acts).toHaveLength(1);

  const restarted = await openChat({ decisions, storage: copyOf(chat) });
  await restarted.resume();
  await restarted.ended('r');
  expect(restarted.acts).toHaveLength(1);
  // Using the answer takes it out of the decisions, so it can't serve another call.
  expect(await decisions.list('approval')).toEqual(new Map());
});

test.each(['here', 'elsewhere'])(
  'a question of a tool %s that was changed in the chat allows nothing',
  async (place) => {
    const decisions = decisionsInMemory();
    const asked = await pause(place === 'here' ? { decisions } : {});
    // Only the prompt changes. The key `delete a.ts` stays as it was, so a check of the key alone
    // would let the approval of the harmless text permit the deletion.
    const storage = copyOf(asked, (text) => text.replaceAll('Delete a.ts?', 'Look at a.ts?'));
    const chat = await openChat({ decisions, storage });
    expect(await chat.question()).toMatchObject({ payload: { prompt: 'Look at a.ts?' } });
    await chat.answer('approved');
    await chat.resume();
    // The answer to the changed text was not kept, so the resumed call finds none and asks with
    // the tool's real prompt.
    expect(await chat.question()).toMatchObject({ payload: { prompt: 'Delete a.ts?' } });
    expect(chat.acts).toEqual([]);
    expect(chat.told).toEqual([]);
  },
);
