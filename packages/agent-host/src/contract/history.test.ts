/*
 * Pins down what one row does to the messages the model is shown, and what is made of a turn that
 * broke off. Small builders make row bodies, which are applied to a shared list of five messages,
 * and the ids that remain are compared in order. The rest covers the check on replacements, the
 * repair of an interrupted answer, the search for an outside agent's turn at the end of a log, and
 * the place of carried words among new rows.
 */
import { expect, test } from 'vitest';
import { carriedPlace } from './carried-place.ts';
import { admits, answers, appends, enters, returns, says, write } from './fixtures/rows.ts';
import { HistoryFold, historyAfter } from './history.ts';
import { externalTurnOf, settledMarkerEnvelope } from './interrupted-turns.ts';
import type { RowBody } from './rows.ts';

const five = ['1', '2', '3', '4', '5'].map((id) => says(id));
const compacts = (...evictedMessageIds: string[]): RowBody => ({
  type: 'history.compacted',
  evictedMessageIds,
  summary: says('sum'),
});
const rewinds = (...retainedMessageIds: string[]): RowBody => ({
  type: 'history.rewound',
  retainedMessageIds,
});
const replaces = (messageId: string, replacement = says(messageId, 'new')): RowBody => ({
  type: 'message.envelope-replaced',
  messageId,
  replacement,
});
const commits = (message = says('new'), ...retainedMessageIds: string[]): RowBody => ({
  type: 'turn.history-projection-committed',
  retainedMessageIds,
  message,
  context: {},
});
const safeguard = { type: 'safeguard.recorded', safeguardId: 's', reason: 'Loop' } as const;

test.each<[string, RowBody, string]>([
  ['a new message', appends(says('6')), '1 2 3 4 5 6'],
  ['a message that is there', appends(says('2')), '1 2 3 4 5'],
  ['a nudge', { ...safeguard, action: 'nudge', message: says('n') }, '1 2 3 4 5 n'],
  ['an end by a safeguard', { ...safeguard, action: 'terminate' }, '1 2 3 4 5'],
  ['a summary', compacts('2', '4'), '1 sum 3 5'],
  ['a summary of what is gone', compacts('8', '9'), '1 2 3 4 5 sum'],
  ['a rewind', rewinds('4', '1'), '1 4'],
  ['a rewind to nothing', rewinds(), ''],
  ['a turn', commits(undefined, '1', '2'), '1 2 new'],
  ['a turn whose words a failed attempt left', commits(says('3'), '1', '2', '3'), '1 2 3'],
])('the history after %s', (_, body, ids) => {
  // For compacts('2', '4') the first evicted message is at index 1, what is kept is 1 3 5, and the
  // summary goes in at 1: 1 sum 3 5. Where no id is found, it goes to the end. A rewind filters
  // the old list, so '4', '1' still gives 1 4.
  const after = historyAfter(five, body);
  expect(after.map(({ id }) => id).join(' ')).toBe(ids);
});

test('replaces a message in its place, and only by itself', () => {
  expect(historyAfter(five, replaces('2'))[1]).toEqual(says('2', 'new'));
  expect(historyAfter(five, replaces('9'))).toBe(five);
  expect(historyAfter(five, enters('running'))).toBe(five);
  const fold = new HistoryFold([...five, returns('call')]);
  expect(() => fold.check(replaces('2', says('3')))).toThrow(
    'Envelope replacement for "2" must preserve message id and role.',
  );
  // Id and role stay the same here, so the first comparison passes and the one of the tool call is
  // reached.
  const other = { ...returns('call'), toolCallId: 'other' };
  expect(() => fold.check(replaces(other.id, other as never))).toThrow('tool-call identity');
});

test('keeps of an interrupted answer the calls that were answered', () => {
  const marker = {
    ...answers('a', 'A', 'B'),
    metadata: {
      errorMessage: 'Cut off.',
      stopReason: 'error',
      diagnostics: [{ type: 'qiv.model-transport-failure' }],
    },
  };
  // B has no output and is dropped. The transport failure was the sole diagnostic, so none are
  // left, and the new stop reason is set after the old metadata is spread.
  expect(settledMarkerEnvelope(marker, [returns('A')])).toEqual({
    ...answers('a', 'A'),
    metadata: { stopReason: 'toolUse' },
  });
  expect(settledMarkerEnvelope(marker, [])).toBeUndefined();
});

test('finds the turn of an outside agent at the end of a log', () => {
  const marker = { kind: 'external-agent', agentId: 'tinker' };
  const asked = { ...says('m1'), metadata: { qivInternal: marker } };
  const { rows } = write([admits('m1', 'external'), appends(asked), appends(answers('a'))]);
  expect(externalTurnOf(rows)).toEqual({ marker, messageId: 'm1' });
  // The search takes the run of the last row and stops at the first row of another run, so the
  // question of the earlier run isn't reached.
  const other = write([enters('failed')], { runId: 'run-2' }).rows;
  expect(externalTurnOf([...rows, ...other])).toBeUndefined();
  expect(externalTurnOf([])).toBeUndefined();
});

// The history ends with an open call, "A".
const open = [says('1'), answers('a', 'A')];
const reminder = { ...says('r'), metadata: { qivInternal: { kind: 'safeguard' } } };
test.each<[string, RowBody[], boolean, number | undefined]>([
  ['behind the output that a resume adds', [enters('running'), appends(returns('A'))], false, 2],
  ['nowhere while a call is open', [appends(answers('b', 'B'))], false, undefined],
  ['before what the person says next', [enters('running'), appends(says('2'))], false, 0],
  ['at the end, when the person speaks next', [enters('running')], true, 0],
  ['behind a rewind', [rewinds('1'), appends(says('2'))], false, 1],
  ['behind a turn that begins', [enters('running'), commits(says('2'), '1')], false, 2],
  ['nowhere, before a reminder', [appends(reminder)], false, undefined],
])('carried words go %s', (_, bodies, turnAhead, place) => {
  // The place counts the bodies that go before the carried words: 0 is ahead of them all, 2 behind
  // the second.
  expect(carriedPlace(open, bodies, turnAhead)).toBe(place);
});
