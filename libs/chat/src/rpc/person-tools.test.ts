import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { openProject } from '../fixtures/project.ts';
import { answerAsk, readQuestions } from '../questions/record.ts';
import { questionsStoreOf } from './handlers/handle-ask-questions.ts';
import {
  handleReadRevisions,
  maxConflictTextLength,
  type HistoryClient,
} from './handlers/handle-read-revisions.ts';

test('the agent asks, and goes on with what the person answers', async () => {
  const { call, provider, recordFiles } = await openProject();
  const store = questionsStoreOf(recordFiles);
  const questions = [{ question: 'Which colour?', options: ['Red', 'Blue'], recommended: 0 }];
  // Not awaited here: the call settles only after the answer that is given further down.
  const asking = call('ask_questions', { questions }, { chatId: 'chat' });
  const ask = await eventually(async () => {
    const { asks } = await readQuestions(store, 'chat');
    // Throws while nothing is recorded yet, which makes `eventually` try again.
    return asks[0] ?? expect.unreachable();
  });
  // The ids matter, because the answer below refers to them. The empty object only demands that a
  // second option exists.
  expect(ask).toMatchObject({
    id: 'c1',
    questions: [{ id: 'q1', options: [{ label: 'Red' }, {}] }],
  });
  // Neither of the options: the person may answer in words of their own, and the source is still
  // 'person'.
  const answers = { questions: { q1: { text: 'Green' } } };
  await answerAsk(store, { chatId: 'chat', askId: 'c1', answers });
  expect(await asking).toMatchObject({
    outcome: 'answered',
    answers: [{ question: 'Which colour?', answer: 'Green', source: 'person' }],
  });
  // An agent that could write there would answer itself.
  const forged = provider.writeFile('.qiv/chats/chat/questions.yaml', new Uint8Array());
  await expect(forged).rejects.toThrow();
  // Without a chat there is nobody to ask, so the call is refused instead of waiting.
  expect(await call('ask_questions', { questions })).toMatchObject({ errorCode: 'unknown' });
});

// The two cases differ only in the recommendation. Without one the outcome is 'cancelled' and no
// answers are told. With index 0, the first option 'Red' is taken, but marked as recommended, so
// the agent can't mistake it for a choice of the person.
test.each([
  [{}, { outcome: 'cancelled', answers: [], message: /^Nobody has answered yet\. Do what/ }],
  [
    { recommended: 0 },
    {
      outcome: 'defaulted',
      answers: [{ answer: 'Red', source: 'recommended' }],
      message: /nobody chose it/,
    },
  ],
])(
  'an agent that can’t wait is told that nobody has answered: %o',
  async (more, { message, ...told }) => {
    // `message` was split from the other expectations because it is a pattern, while the rest is
    // compared as values.
    const { call } = await openProject();
    const questions = [{ question: 'Which colour?', options: ['Red', 'Blue'], ...more }];
    const answer = await call('ask_questions', { questions }, { chatId: 'chat', patience: 60_100 });
    expect(answer).toMatchObject({ ...told, message: expect.stringMatching(message) });
  },
);

test('a question that is called off is marked so', async () => {
  const { call, recordFiles } = await openProject();
  const store = questionsStoreOf(recordFiles);
  const stopping = new AbortController();
  const asking = call(
    'ask_questions',
    { questions: [{ question: 'Well?' }] },
    { chatId: 'chat', signal: stopping.signal },
  );
  // The promise rejects soon after the abort, perhaps before the assertion below listens to it.
  // Without this handler that could count as an unhandled rejection and fail the run.
  asking.catch(() => undefined);
  // The abort has to wait until the question is on record, or there might be nothing to mark as
  // cancelled.
  await eventually(async () => expect((await readQuestions(store, 'chat')).asks).toHaveLength(1));
  stopping.abort();
  await expect(asking).rejects.toThrow();
  // Polled, as the mark may be written only after the call has rejected.
  await eventually(async () => {
    const { asks } = await readQuestions(store, 'chat');
    expect(asks[0]?.resolution?.outcome).toBe('cancelled');
  });
});

test('the agent’s list is its own call', async () => {
  const { call } = await openProject();
  const todos = [
    { text: 'Cut', state: 'done' },
    { text: 'Drill', state: 'doing' },
  ];
  // Of the two items only 'Drill' is open: 'doing' counts, 'done' doesn't. `toEqual` also makes
  // sure that the answer holds nothing else.
  expect(await call('update_todos', { todos })).toEqual({ success: true, open: 1, isError: false });
});

/**
 * Exactly as long as the budget, so a single character more has to be cut.
 */
const long = 'x'.repeat(maxConflictTextLength);
/**
 * The client echoes its arguments in the summary and the path, which shows in the answers whether
 * they were passed on. An omitted argument reads 'undefined' there, as in 'undefined-r2'.
 */
const history: HistoryClient = {
  describe: async () => ({
    line: 'main, revision 2',
    branch: 'main',
    branches: [{ name: 'main', revisionId: 'r2' }],
  }),
  log: async ({ branch, limit }) => {
    // Two versions, so that the log case shows that only the first is told.
    const versions = [1, 2].map((number) => ({ number, name: `v${number}` }));
    const row = { who: {}, source: 'person', createdAt: 1, conflicted: false, versions };
    return [{ revisionId: 'r2', summary: `${branch} ${limit}`, ...row }];
  },
  diff: async (from, to) => [{ path: `${from}-${to}` }],
  conflict: async (revisionId) =>
    revisionId === 'none'
      ? undefined
      : {
          revisionId: 'r3',
          labels: { ours: 'main', theirs: 'other' },
          files: [
            { path: 'a', chooseOne: false, base: '', ours: `${long}yy`, theirs: 'z' },
            { path: 'b', chooseOne: true },
          ],
        },
};

// For file 'a', the empty base costs nothing, ours is two characters over the budget, and theirs
// finds none left, so its text is a bare note. Neither note advises passing a path, as the input
// has one.
test.each<[object, object]>([
  [{ action: 'describe' }, { where: 'main, revision 2', branches: [{ revisionId: 'r2' }] }],
  [
    { action: 'log', branch: 'other', limit: 5 },
    { branch: 'other', revisions: [{ summary: 'other 5', version: { number: 1, name: 'v1' } }] },
  ],
  [
    { action: 'diff', to: 'r2' },
    { branch: 'main', changes: [{ path: 'undefined-r2' }] },
  ],
  [{ action: 'diff', from: 'r1' }, { errorCode: 'validationError' }],
  [{ action: 'conflict', revision: 'none' }, { errorCode: 'validationError' }],
  [
    { action: 'conflict', path: 'c' },
    { errorCode: 'fileNotFound', message: "c is not one of this conflict's files: a, b." },
  ],
  [
    { action: 'conflict', path: 'a' },
    {
      conflict: {
        files: [
          {
            base: '',
            ours: `${long}\n[truncated: 2 more characters.]`,
            theirs: '\n[truncated: 1 more characters.]',
          },
        ],
      },
    },
  ],
])('reads the history: %o', async (input, answer) => {
  expect(await handleReadRevisions(input as never, history)).toMatchObject(answer);
  // Every case runs again without a client. The refusal is the same for all of them, even for
  // inputs that are wrong in themselves, since the client is checked first.
  expect(await handleReadRevisions(input as never, undefined)).toMatchObject({
    message: 'This project has no history available here.',
  });
});
