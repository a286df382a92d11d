/*
 * Checks what is laid around the turns of a chat before a model sees it: contexts, summaries,
 * skills that were read, results of calls, and the note on branches. Most tests build rows or
 * messages by hand and compare the order that comes out, so no agent or server is needed. Ids
 * double as contents in the helpers, which lets an expected list of ids be read like the chat
 * itself.
 */
import { expect, test } from 'vitest';
import { summaryMessage } from '../contract/summary.ts';
import type { MessageMetadata, ProviderMessage, UserMessage } from '../contract/messages.ts';
import type { ChatLogRow, RowBody } from '../contract/rows.ts';
import { inCallOrder } from './call-order.ts';
import { foldRecentSkills, resolveRecentSkills } from './recent-skills.ts';
import { snapshotMessage } from './texts/snapshot.ts';
import { attachTurnContexts, committedTurnContexts } from './turn-context.ts';

const words = (id: string, metadata?: MessageMetadata): UserMessage => {
  return { id, role: 'user', content: id, ...(metadata && { metadata }) };
};
/**
 * The context has a name apart from the turn, so that two turns can be given contexts that say the
 * same.
 */
const commit = (turnId: string, context = turnId): RowBody => ({
  type: 'turn.history-projection-committed',
  retainedMessageIds: [],
  message: words(turnId),
  context: {
    initialMessages: [words(`before ${context}`)],
    postCompactionMessages: [words(`after summary ${context}`)],
  } as never,
});
/**
 * A body may bring its own runId, which then wins over "r".
 */
const rowsOf = (...bodies: (RowBody & { readonly runId?: string })[]) =>
  bodies.map((body) => ({ runId: 'r', ...body }) as ChatLogRow);
const summary = summaryMessage('summary', 'So far.', 1);

/**
 * Each context counts as the host's own here, so the tests see the placing alone.
 */
function shown(rows: ChatLogRow[], history: readonly ProviderMessage[]) {
  return attachTurnContexts(
    history,
    committedTurnContexts(rows, () => true),
  ).map(({ id }) => id);
}

test('what belongs to a turn stands in front of it, once where turns have the same', () => {
  const rows = rowsOf(commit('a', 'x'), commit('b', 'x'), commit('c', 'y'));
  const answer = words('approved', { qivInternal: { kind: 'approval-answer', opensTurn: true } });
  // The turn b has the same context as a, so it isn't laid in again. That of c goes in front of
  // the approval answer, because the answer opens the turn c and belongs to it.
  expect(shown(rows, [words('a'), words('b'), answer, words('c')])).toEqual([
    'before x',
    'a',
    'b',
    'before y',
    'approved',
    'c',
  ]);
});

test('a summary takes over what belonged to the turns in it', () => {
  const compacted: RowBody = { type: 'history.compacted', evictedMessageIds: ['a'], summary };
  // The turn b belongs to another run, so the summary isn't counted among those written during it.
  const rows = rowsOf(commit('a'), compacted, { ...commit('b'), runId: 'next' });
  // The message a is gone, so its context moves behind the summary that was written in its run.
  // From there on the texts for after a summary are used, for b too.
  expect(shown(rows, [summary, words('b')])).toEqual([
    'summary',
    'after summary a',
    'after summary b',
    'b',
  ]);
  // A message of the person that merely looks like a summary must not switch b to those texts.
  const byPerson = { ...words('b'), content: '<summary>\nMine\n</summary>' };
  expect(shown(rows, [byPerson])).toEqual(['before b', 'b']);
});

test('the skills that were read last are known, as long as they are as they were', async () => {
  const read = (skillName: string, fingerprint = '1', more: object = {}): RowBody => ({
    type: 'message.appended',
    message: {
      id: `${Math.random()}`,
      role: 'tool-output',
      toolCallId: 'c',
      toolName: 'use_skill',
      content: { skillName, resourceUri: `file:${skillName}`, fingerprint, content: 'How to' },
      ...more,
    },
  });
  const names = 'abcdefghi'.split('');
  const rows = rowsOf(
    ...names.map((name) => read(name)),
    read('z', '1', { isError: true }),
    read('c'),
  );
  const recent = foldRecentSkills(rows);
  // Newest first and eight at most. The second reading of c moves it to the front, a falls out as
  // the oldest, and z doesn't count because its call failed.
  expect(recent.map(({ skillName }) => skillName).join('')).toBe('cihgfedb');

  const removed: string[] = [];
  const store = {
    load: async () => recent,
    remove: async (_: string, name: string) => void removed.push(name),
  };
  // c is unchanged, i has another fingerprint, and h has none. The rest are no longer there at
  // all.
  const current = [{ name: 'c', fingerprint: '1' }, { name: 'i', fingerprint: '2' }, { name: 'h' }];
  const applying = await resolveRecentSkills({
    store,
    chatId: 'c',
    currentSkills: current as never,
  });
  expect(applying.map(({ skillName }) => skillName)).toEqual(['c']);
  // Whatever doesn't apply any more is taken out of the store as well, not just left out of the
  // answer.
  expect(removed.toSorted().join('')).toBe('bdefghi');
  // An empty list of current skills leaves the recent ones as they are, down to the same array,
  // instead of dropping them all.
  expect(await resolveRecentSkills({ store, chatId: 'c', currentSkills: [] })).toBe(recent);
});

test('results follow their answer in the order of its calls, whatever was said meanwhile', () => {
  const answer = {
    role: 'assistant',
    content: ['c', 'a', 'b'].map((id) => ({ type: 'toolCall', id })),
  };
  const result = (toolCallId: string) => ({ role: 'toolResult', toolCallId });
  // No call of the first answer has the id x, so its result goes last. The id b comes in both
  // answers, and each result must stay with the answer before it.
  const messages = [answer, ...['x', 'a', 'b', 'c'].map(result), answer, result('b')];
  expect(inCallOrder(messages as never)).toEqual([
    answer,
    ...['c', 'a', 'b', 'x'].map(result),
    answer,
    result('b'),
  ]);
  // Words that came between two results move behind both, so the results stand right after their
  // answer.
  const words = { role: 'user', content: 'From another device' };
  expect(inCallOrder([answer, result('a'), words, result('b')] as never)).toEqual([
    answer,
    ...['a', 'b'].map(result),
    words,
  ]);
});

// The line on branches comes only where the two names differ, so the same snapshot is told once
// from each branch.
test('an agent on a branch of its own hears that the person sees another one', () => {
  const snapshot = { branch: 'main', shownModel: { path: 'lid.scad', parameters: { wall: 2 } } };
  const textFor = (branch: string) => `${snapshotMessage('turn', snapshot, branch)!.content}`;
  expect(textFor('try-lid')).toContain('on the branch main. You work on try-lid');
  expect(textFor('main')).not.toContain('branch');
});
