/*
 * Checks first how an ask and its answers turn into an outcome and values, then how asks are
 * recorded, answered, waited for and settled. The record tests run on a store in memory that
 * refuses a write when the file has changed since it was read, so the retries are exercised too.
 * The last tests cover a wait that ends without an answer, and records that can't be parsed and
 * must stay untouched.
 */
import { expect, test } from 'vitest';
import { askSchema, type Answers, type Ask, type AskOutcome } from './ask.ts';
import {
  answerAsk,
  questionsPathOf,
  readQuestions,
  recordAsk,
  settleAsk,
  type QuestionsStore,
} from './record.ts';
import { askOutcomeOf, resolveAnswers } from './resolve-answers.ts';
import { waitForAnswers } from './wait-for-answers.ts';

const colour = {
  id: 'colour',
  question: 'Which colour?',
  options: [{ label: 'Red' }, { label: 'Blue' }],
};
/**
 * The option holds the text "false" while the field is boolean; the table below expects the
 * boolean false from it.
 */
const rounded = {
  id: 'rounded',
  question: 'Round the corners?',
  options: [{ label: 'No', value: 'false' }, { label: 'Yes' }],
  field: { type: 'boolean' as const },
};
/**
 * Each ask gets the id "a", which the calls below pass as askId.
 */
const ask = (...questions: object[]) => askSchema.parse({ id: 'a', questions });
const recommending = (question: object, recommended: number) => ({ ...question, recommended });

test.each<[string, Ask, Answers['questions'] | 'declined' | undefined, AskOutcome, unknown[]]>([
  ['a decline', ask(recommending(colour, 0)), 'declined', 'declined', ['Red']],
  ['an answer', ask(colour), { colour: { choice: 'Blue' } }, 'answered', ['Blue']],
  ['words of one’s own', ask(colour), { colour: { text: 'Green' } }, 'answered', ['Green']],
  ['nothing', ask(colour), undefined, 'cancelled', []],
  ['a skip', ask(colour), { colour: { skipped: true } }, 'answered', []],
  ['only recommended options', ask(recommending(colour, 1)), {}, 'defaulted', ['Blue']],
  [
    'some of each',
    ask(colour, recommending(rounded, 0)),
    { colour: { choice: 'Red' } },
    'partial',
    ['Red', false],
  ],
  [
    'a choice that isn’t offered',
    ask(recommending(colour, 0)),
    { colour: { choice: 'Pink' } },
    'cancelled',
    [],
  ],
  ['a label for a yes or no', ask(recommending(rounded, 1)), {}, 'defaulted', [false]],
  [
    'a recommended entry of a list',
    ask(recommending({ ...colour, field: { type: 'array' } }, 0)),
    {},
    'defaulted',
    [['Red']],
  ],
])('%s', (_, asked, given, outcome, values) => {
  // An empty object still becomes answers without entries, which lets recommended options count as
  // "defaulted"; undefined stays undefined and gives "cancelled".
  const answers =
    given === 'declined' ? { questions: {}, declined: true } : given && { questions: given };
  expect(askOutcomeOf(asked, answers)).toBe(outcome);
  expect(resolveAnswers(asked, answers).map(({ value, answer }) => value ?? answer)).toEqual(
    values,
  );
});

/** Files whose writer is overtaken by another one from time to time. */
function openStore(files: Record<string, string> = {}) {
  let overtake: (() => void) | undefined;
  const store: QuestionsStore = {
    read: async (path) =>
      files[path] === undefined ? null : new TextEncoder().encode(files[path]),
    async write({ path, data, preconditions }) {
      // The other writer acts after the caller has read and before the bytes are compared, so this
      // write conflicts. It acts once, and the next attempt can succeed.
      overtake?.();
      overtake = undefined;
      const [{ expected }] = preconditions as [(typeof preconditions)[0]];
      const before = expected === null ? undefined : new TextDecoder().decode(expected);
      if (before !== files[path]) return { status: 'conflict', conflicts: [] };
      files[path] = new TextDecoder().decode(data);
      return { status: 'applied', content: data };
    },
  };
  return { store, files, overtakeWith: (act: () => void) => (overtake = act) };
}

test('an ask is answered and settled in its record, whoever writes meanwhile', async () => {
  const { store, files, overtakeWith } = openStore();
  const path = questionsPathOf('c');
  expect(await recordAsk(store, 'c', ask(colour))).toBe(path);
  // Not awaited yet, so that the answer arrives while the wait is under way.
  const waiting = waitForAnswers(store, { chatId: 'c', ask: ask(colour) });
  const answers = { questions: { colour: { choice: 'Red' } } };
  // The first write of the answer conflicts; the second attempt loads the record again, and the
  // loose schema carries the added note along.
  overtakeWith(() => (files[path] += 'note: kept\n'));
  await answerAsk(store, { chatId: 'c', askId: 'a', answers });
  expect(await waiting).toEqual(answers);
  await settleAsk(store, { chatId: 'c', askId: 'a', outcome: 'answered' });
  expect(await readQuestions(store, 'c')).toMatchObject({
    note: 'kept',
    asks: [{ id: 'a', answerVersion: 2, answers, resolution: { outcome: 'answered' } }],
  });
});

test('an ask ends at its deadline or with its signal', async () => {
  const { store } = openStore();
  // A deadline in 1970 has long passed, so the wait gives undefined.
  const late = { ...ask(colour), deadline: new Date(0).toISOString() };
  expect(await waitForAnswers(store, { chatId: 'c', ask: late })).toBeUndefined();
  const signal = AbortSignal.abort();
  // The same ask rejects here: an aborted signal counts before a passed deadline.
  await expect(waitForAnswers(store, { chatId: 'c', ask: late, signal })).rejects.toThrow();
});

test('a record that can’t be read is left as it is', async () => {
  for (const [text, message] of [
    ['version: 3', 'Unsupported questions record version; update Qiv before editing this record.'],
    ['asks: [', 'Invalid questions record; restore the record before editing it.'],
    ['asks: 7', 'Invalid questions record; restore the record before editing it.'],
  ] as const) {
    const { store, files } = openStore({ [questionsPathOf('c')]: text });
    // Loading fails before anything is written, and only conflicts are tried again.
    await expect(recordAsk(store, 'c', ask(colour))).rejects.toThrow(message);
    expect(files[questionsPathOf('c')]).toBe(text);
  }
  // The chat has no record of its own, so the shared one is read, and the result is written to the
  // chat's own path.
  const { store, files } = openStore({ '.qiv/questions/c.yaml': 'asks: []\nnote: old' });
  await recordAsk(store, 'c', ask(colour));
  expect(files[questionsPathOf('c')]).toContain('note: old');
  // An ask needs at least one question; the schema refuses this one before the store is read.
  await expect(recordAsk(store, 'c', { id: 'b', questions: [] })).rejects.toThrow();
});
