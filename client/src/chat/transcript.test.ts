/*
 * Folds short hand-built logs through a Transcript and checks the entries and tool results that
 * come out. The helpers build messages and row bodies, `read` wraps the bodies as rows of one run
 * with their position as the sequence, and `idsOf` reduces a transcript to its ids in reading
 * order. Each call of `read` starts a new Transcript, so no state passes between checks.
 */
import type { ChatLogRow, RowBody, UserMessage } from '@zorlen/agent-host/contract';
import { expect, test } from 'vitest';
import { clearedContent } from '../../../packages/agent-host/src/contract/cleared-results.ts';
import { summaryMessage } from '../../../packages/agent-host/src/contract/summary.ts';
import { Transcript } from './transcript.ts';

const words = (id: string, metadata?: object) =>
  ({ id, role: 'user', content: id, ...(metadata && { metadata }) }) as UserMessage;
const answer = (id: string) => ({ id, role: 'assistant', content: [] }) as const;
/**
 * The message id and the call id are fixed, so a second output can stand as the replacement of the
 * first, and the result is found under `c`.
 */
const output = (content: string) =>
  ({ id: 'o', role: 'tool-output', toolCallId: 'c', toolName: 'grep', content }) as const;
const appended = (message: any): RowBody => ({ type: 'message.appended', message });
const admitted = (id: string): RowBody => ({
  type: 'run.lifecycle',
  state: 'admitted',
  admission: { kind: 'qiv', turnId: id, message: words(id) },
});
const state = (name: 'running' | 'failed'): RowBody => ({ type: 'run.lifecycle', state: name });

function read(...bodies: readonly RowBody[]) {
  const transcript = new Transcript();
  for (const [sequence, body] of bodies.entries()) {
    transcript.take({ runId: 'r', leaderEpoch: 'here', sequence, ...body } as ChatLogRow);
  }
  return transcript;
}
const idsOf = ({ entries }: Transcript) => entries.map(({ id }) => id);

test('words stand there once, from when the run was admitted', () => {
  // Brings the message `a` a second time, after its admission, yet `a` may be listed only once.
  const begun: RowBody = {
    type: 'turn.history-projection-committed',
    retainedMessageIds: [],
    message: words('a'),
    context: {},
  };
  expect(idsOf(read(admitted('a')))).toEqual(['a']);
  expect(idsOf(read(admitted('a'), begun, appended(answer('b'))))).toEqual(['a', 'b']);
});

test('shows what is no longer sent to the model, what it is told instead, and no reminders', () => {
  const summary = summaryMessage('summary', 'They want a plate.', 1);
  const transcript = read(
    appended(words('a')),
    appended(output('found')),
    {
      type: 'message.envelope-replaced',
      messageId: 'o',
      replacement: output(clearedContent(false)),
    },
    appended(words('reminder', { qivInternal: { kind: 'safeguard' } })),
    { type: 'history.compacted', evictedMessageIds: ['a'], summary },
    appended(answer('b')),
  );
  expect(transcript.entries.map(({ kind, id }) => [kind, id])).toEqual([
    ['words', 'a'],
    ['summary', 'summary'],
    ['answer', 'b'],
  ]);
  // The row with the cleared content came later, yet people still read what the tool really
  // answered.
  expect(transcript.results.get('c')?.content).toBe('found');
});

test.each([{}, { details: { lane: 'l', tier: 't' } }])(
  'nothing takes the place of a message out of sight (%j)',
  (details) => {
    const others = { ...words('a'), content: 'Say it otherwise.' };
    const { entries } = read(appended(words('a')), {
      type: 'message.envelope-replaced',
      messageId: 'a',
      replacement: others,
      ...details,
    });
    expect(entries).toEqual([{ kind: 'words', id: 'a', message: others }]);
  },
);

test('tells what a turn has saved, and nothing where it changed no file', () => {
  const saved = (attempt: number, revisionId?: string) =>
    ({
      type: 'turn.finalized',
      attempt,
      changedPaths: ['plate.ts'],
      ...(revisionId !== undefined && { revisionId }),
    }) as unknown as RowBody;
  // The first row names a changed path but no revision, so it leaves no entry; only attempt 2
  // does.
  const { entries } = read(saved(1), saved(2, 'r2'));
  expect(entries).toMatchObject([{ kind: 'saved', revisionId: 'r2', paths: ['plate.ts'] }]);
});

test('what was taken back is gone, and a run that goes on hasn’t ended', () => {
  const rewound: RowBody = { type: 'history.rewound', retainedMessageIds: ['a'] };
  const rows = [appended(words('a')), appended(answer('b')), state('failed')];
  expect(idsOf(read(...rows))).toEqual(['a', 'b', 'end of r']);
  expect(idsOf(read(...rows, state('running')))).toEqual(['a', 'b']);
  // Admission leaves an end in place, so it is the rewind that removes it: `b` is taken back, and
  // the end of `r` stands after it. `c` stays although the rewind doesn't list it.
  expect(idsOf(read(...rows, admitted('c'), rewound))).toEqual(['a', 'c']);
});

test('an answer that reached the longest of its model doesn’t look complete', () => {
  for (const [stopReason, states] of [
    ['length', ['cut']],
    ['max_tokens', ['cut']],
    ['stop', []],
  ] as const) {
    // A completed run leaves an end only if its answer was cut, so `stop` gives no entries at all.
    const { entries } = read({ type: 'run.lifecycle', state: 'completed', stopReason });
    expect(entries.map((entry) => entry.kind === 'end' && entry.state)).toEqual(states);
  }
});
