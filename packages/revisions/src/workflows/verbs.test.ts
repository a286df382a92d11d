import { expect, test } from 'vitest';
import { decideBranch, openBranch, type BranchEvent, type BranchState } from './branch.ts';
import type { CutAnswer } from './facts.ts';
import type { Decision } from './machine.ts';
import { decideResolution, openResolution, type ResolutionEvent } from './resolution.ts';
import { decideRestore, openRestore, type RestoreEvent, type RestoreState } from './restore.ts';

type Effect =
  | { readonly type: 'tell'; readonly fact: { readonly type: string } }
  | { readonly type: 'run'; readonly step: string; readonly input: unknown };

/** Plays events to a machine, and gives what it did in words: steps that it ran, and what it told. */
function play<State, Event>(
  opening: Decision<State, Effect>,
  decide: (state: State, event: Event) => Decision<State, Effect>,
  events: readonly Event[],
) {
  let { state } = opening;
  const facts: { readonly type: string; readonly [field: string]: unknown }[] = [];
  const done: string[] = [];
  for (const event of events) {
    const decision = decide(state, event);
    state = decision.state;
    for (const effect of decision.effects) {
      if (effect.type === 'run') done.push(`run ${effect.step}`);
      if (effect.type !== 'tell' || effect.fact.type === 'facetChanged') continue;
      done.push(effect.fact.type);
      facts.push(effect.fact);
    }
  }
  return { state, done, last: facts.findLast(({ type }) => type.startsWith('toast.')), facts };
}

const answer = (requestId: string, type: CutAnswer['type'], fields: object = {}) =>
  ({ type, requestId, checkoutId: 'live', trigger: 'save', ...fields }) as CutAnswer;

const branch = (...events: readonly BranchEvent[]) =>
  play<BranchState, BranchEvent>(openBranch(), decideBranch, events);

const create: BranchEvent = { type: 'create', requestId: 'r', branch: 'side', checkoutId: 'live' };
const toSide: BranchEvent = {
  type: 'switch',
  requestId: 'r',
  branch: 'side',
  checkoutId: 'live',
  from: 'main',
};
const changed: BranchEvent = {
  type: 'failed',
  step: 'switchBranch',
  reason: 'These files changed.',
  code: 'CHECKOUT_CONFLICT',
};

test('a branch begins with what was saved last, and only where there is something', () => {
  const saved = branch(create, answer('branch-1', 'revisionMinted', { revisionId: 'new' }));
  expect(saved.done).toEqual(['cut', 'run createBranch']);
  const none = branch(create, answer('branch-1', 'nothingToSave'));
  expect(none.last).toMatchObject({ code: 'BRANCH_NEEDS_REVISION', requestId: 'r' });
  const lost = branch(create, answer('other', 'casLost'), answer('branch-1', 'casLost'));
  expect(lost.facts.map(({ type }) => type)).toEqual(['cut', 'toast.error']);
});

test('a switch that somebody’s edits interrupt is begun again, but not for ever', () => {
  const cutAgain = (count: number) => [answer(`branch-${count}`, 'nothingToSave'), changed];
  const { done, last, state } = branch(toSide, ...cutAgain(1), ...cutAgain(2), ...cutAgain(3));
  const tries = [1, 2, 3].flatMap(() => ['cut', 'run switchBranch']);
  expect(done).toEqual([...tries, 'toast.error']);
  expect(last).toMatchObject({ message: 'These files changed.', operation: 'switch' });
  expect(state.running).toBeUndefined();
  expect(branch(toSide, create).last).toMatchObject({ operation: 'create' });
});

const restore = (...events: readonly RestoreEvent[]) =>
  play<RestoreState, RestoreEvent>(openRestore(), decideRestore, [
    { type: 'selected', checkoutId: 'live', branch: 'main' },
    ...events,
  ]);

const planned: RestoreEvent = {
  type: 'done',
  step: 'planRestore',
  output: { planId: 'p', revisionId: 'old', revisionNumber: 2 },
};
const applied: RestoreEvent = {
  type: 'done',
  step: 'applyRestore',
  output: { revisionId: 'old', treeId: 't' },
};
const restored: readonly RestoreEvent[] = [
  { type: 'restore', target: 'old' },
  answer('restore-1', 'nothingToSave'),
  planned,
  applied,
  answer('restore-1', 'casLost'), // a late answer to the first save
  answer('restore-2', 'revisionMinted', { revisionId: 'new' }),
  { type: 'lineMinted', revisionId: 'new' },
];

test('a restore saves before and after, and can be taken back until something else is saved', () => {
  const { done, last, facts } = restore(...restored);
  expect(done).toEqual(['cut', 'run planRestore', 'run applyRestore', 'cut', 'toast.restored']);
  expect(facts[1]).toMatchObject({ requestId: 'restore-2', restoredFrom: 'old' });
  expect(last).toMatchObject({ revisionNumber: 2, mode: 'restore' });
  const undo = { type: 'undoRestore' } as const;
  expect(restore(...restored, undo).done.at(-1)).toBe('cut');
  const elsewhere = { type: 'selected', checkoutId: 'live', branch: 'side' } as const;
  const saved = { type: 'lineMinted', revisionId: 'newer' } as const;
  for (const event of [elsewhere, saved]) {
    expect(restore(...restored, event, undo).last).toMatchObject({ code: 'UNDO_UNAVAILABLE' });
  }
});

test('says when the files are restored and the history doesn’t know', () => {
  const begun = restored.slice(0, 4);
  expect(restore(...begun, answer('restore-2', 'casLost')).last).toMatchObject({
    code: 'RESTORE_UNRECORDED',
  });
  expect(restore(restored[0]!, answer('restore-1', 'casLost')).last).toMatchObject({
    code: 'CAS_LOST',
  });
  const error = Object.assign(new Error('no'), { revisionNumber: 3 });
  const refusal = { type: 'failed', step: 'planRestore', reason: 'no', error } as const;
  const undo = restore({ type: 'undo' }, answer('restore-1', 'nothingToSave'), {
    ...refusal,
    code: 'UNDO_CONFLICT',
  });
  expect(undo.last).toMatchObject({ revisionNumber: 3 });
});

test('a conflict is ready once all of its files are decided, also when they are chosen quickly', () => {
  const entry = { revisionId: 'c', line: 'conflicts/d/main', into: 'main', foreign: false };
  const loaded: ResolutionEvent = {
    type: 'done',
    step: 'loadConflict',
    output: {
      labels: ['main', 'side'],
      paths: ['a', 'b'].map((path) => ({ path, openable: true })),
    },
  };
  const choose = (path: string) => ({ type: 'choose', path, side: 'ours' }) as const;
  const chosen = { type: 'done', step: 'chooseSide', output: undefined } as const;
  const events = [choose('a'), choose('b'), { type: 'finish' } as const, loaded, chosen, chosen];
  const { done, facts } = play(openResolution(entry), decideResolution, events);
  expect(done.filter((one) => one.startsWith('run'))).toEqual([
    'run chooseSide',
    'run chooseSide',
    'run finishResolution',
  ]);
  expect(facts.at(-1)).toMatchObject({ value: { ready: true, finishing: true, busy: true } });
});
