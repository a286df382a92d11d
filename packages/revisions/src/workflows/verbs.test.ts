/*
 * Drives the branch, restore, resolution, remote and publish machines through scripted events,
 * with no real steps behind them. A shared player feeds each event to a machine's decide function,
 * carries the state forward and records the steps and facts that come out. The tests then compare
 * that record, the last toast or a facet worked out from the final state. Answers must carry the
 * request ids that the machines number themselves, such as "branch-1", or they are passed over.
 */
import type { Decision } from '@zorlen/core';
import { expect, test } from 'vitest';
import { decideBranch, openBranch, type BranchEvent, type BranchState } from './branch.ts';
import type { CutAnswer } from './facts.ts';
import {
  decidePublish,
  openPublish,
  publishFacetOf,
  type PublishEvent,
  type PublishState,
} from './publish.ts';
import {
  decideRemote,
  openRemote,
  remoteFacetOf,
  type RemoteEvent,
  type RemoteState,
} from './remote.ts';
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
  // Only the state of the opening is taken. Effects that it asks for are not recorded, so a first
  // step such as loading doesn't show up in the lists.
  let { state } = opening;
  const facts: { readonly type: string; readonly [field: string]: unknown }[] = [];
  const done: string[] = [];
  for (const event of events) {
    const decision = decide(state, event);
    state = decision.state;
    for (const effect of decision.effects) {
      if (effect.type === 'run') done.push(`run ${effect.step}`);
      // Facet changes are left out of both lists, so that the expected sequences name only steps
      // and other facts.
      if (effect.type !== 'tell' || effect.fact.type === 'facetChanged') continue;
      done.push(effect.fact.type);
      facts.push(effect.fact);
    }
  }
  // The last toast is what the person would be left reading, whatever facts were told after it.
  return { state, done, last: facts.findLast(({ type }) => type.startsWith('toast.')), facts };
}

/**
 * The cast lets a test give just the fields that matter for its type of answer.
 */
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
/**
 * The code matters here: the test below relies on this failure starting the switch over, not
 * ending it.
 */
const changed: BranchEvent = {
  type: 'failed',
  step: 'switchBranch',
  reason: 'These files changed.',
  code: 'CHECKOUT_CONFLICT',
};

test('a branch begins once the files are saved, and not where that failed', () => {
  const saved = branch(create, answer('branch-1', 'revisionMinted', { revisionId: 'new' }));
  expect(saved.done).toEqual(['cut', 'run createBranch']);
  // The answer for "other" fits no request and adds nothing. The losses of cuts 1 and 2 each lead
  // to a new cut, and the third ends in an error, which gives three cuts and one toast.
  const losses = ['other', 'branch-1', 'branch-2', 'branch-3'].map((id) => answer(id, 'casLost'));
  expect(branch(create, ...losses).done).toEqual(['cut', 'cut', 'cut', 'toast.error']);
});

test('a switch that somebody’s edits interrupt is begun again, but not for ever', () => {
  // One round: the save finds nothing to store, so the switch runs, and then fails because files
  // changed. The number must follow the machine's own count of cuts.
  const cutAgain = (count: number) => [answer(`branch-${count}`, 'nothingToSave'), changed];
  const { done, last, state } = branch(toSide, ...cutAgain(1), ...cutAgain(2), ...cutAgain(3));
  // Three rounds give three pairs of cut and switch. After the third failure comes the toast
  // instead of a fourth cut.
  const tries = [1, 2, 3].flatMap(() => ['cut', 'run switchBranch']);
  expect(done).toEqual([...tries, 'toast.error']);
  expect(last).toMatchObject({ message: 'These files changed.', operation: 'switch' });
  expect(state.running).toBeUndefined();
  // A second command during a running one is answered with a toast that names the new command, not
  // the switch under way.
  expect(branch(toSide, create).last).toMatchObject({ operation: 'create' });
});

/**
 * A checkout is selected first in each run, so the tests list only what comes after that.
 */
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
const moved = { checkoutId: 'live', revisionId: 'new', treeId: 't', branch: 'main' };
/**
 * The last event reports the very revision that the restore made. It must not count as a newer
 * save, or the undo would be lost at once.
 */
const restored: readonly RestoreEvent[] = [
  { type: 'restore', target: 'old' },
  answer('restore-1', 'nothingToSave'),
  planned,
  { type: 'done', step: 'applyRestore', output: { moved } },
  { type: 'lineMinted', revisionId: 'new' },
];

test('a restore saves before, and can be taken back until something else is saved', () => {
  const { done, last, facts } = restore(...restored);
  const steps = ['cut', 'run planRestore', 'run applyRestore'];
  expect(done).toEqual([...steps, 'checkoutChanged', 'sync', 'toast.restored']);
  // Steps that were run are not among the facts, so index 0 is the cut and index 1 the changed
  // checkout.
  expect(facts[1]).toMatchObject(moved);
  expect(last).toMatchObject({ revisionNumber: 2, mode: 'restore' });
  const undo = { type: 'undoRestore' } as const;
  // Taking a restore back starts like the restore itself, with a save of what is there now.
  expect(restore(...restored, undo).done.at(-1)).toBe('cut');
  const elsewhere = { type: 'selected', checkoutId: 'live', branch: 'side' } as const;
  const saved = { type: 'lineMinted', revisionId: 'newer' } as const;
  // Either one takes the undo away: another branch was selected, or a revision other than the
  // restored one was saved.
  for (const event of [elsewhere, saved]) {
    expect(restore(...restored, event, undo).last).toMatchObject({ code: 'UNDO_UNAVAILABLE' });
  }
});

test('says why nothing was restored', () => {
  expect(restore(restored[0]!, answer('restore-1', 'casLost')).last).toMatchObject({
    code: 'CAS_LOST',
  });
  // The number travels on the error object, beside the reason and the code, and the toast is
  // expected to pick it up from there.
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
  // Both choices and the finish come before the conflict is even loaded. They must be kept and
  // carried out afterwards, not dropped.
  const events = [choose('a'), choose('b'), { type: 'finish' } as const, loaded, chosen, chosen];
  const { done, facts } = play(openResolution(entry), decideResolution, events);
  // The finish was asked for before the load, yet it runs last, after a step for each of the two
  // files.
  expect(done.filter((one) => one.startsWith('run'))).toEqual([
    'run chooseSide',
    'run chooseSide',
    'run finishResolution',
  ]);
  expect(facts.at(-1)).toMatchObject({ value: { ready: true, finishing: true, busy: true } });
});

const remoteOf = (name: string, fields: object = {}) =>
  ({ name, url: `file:///${name}`, kind: 'git', isConnected: true, ...fields }) as const;
/**
 * Without a name the output is empty, which stands for a project that has no remote stored.
 */
const stored = (step: 'readRemote' | 'connectRemote', name?: string, fields?: object) =>
  ({
    type: 'done',
    step,
    output: name === undefined ? {} : { remote: remoteOf(name, fields) },
  }) as RemoteEvent;
const connect: RemoteEvent = { type: 'connect', kind: 'folder', url: '/disk' };

const remote = (...events: readonly RemoteEvent[]) => {
  const played = play<RemoteState, RemoteEvent>(openRemote(), decideRemote, events);
  return { ...played, facet: remoteFacetOf(played.state) };
};

test('a backup is connected and filled, and an earlier one stays where the new one is refused', () => {
  const begun = remote(stored('readRemote'), connect, stored('connectRemote', 'backup'));
  // Connecting alone is not enough: the first push is asked for right after it, so that the new
  // backup gets filled.
  expect(begun.done).toEqual(['run connectRemote', 'remoteConnected', 'syncNow']);
  expect(begun.facet).toMatchObject({ phase: 'connected', url: 'file:///backup' });
  // The push id is numbered by the machine, like the cut ids; "connect-1" belongs to the first
  // connection.
  const settled = { type: 'pushSettled', pushId: 'connect-1', outcome: 'backedUp' } as const;
  const filled = [stored('readRemote'), connect, stored('connectRemote', 'backup'), settled];
  expect(remote(...filled).last).toMatchObject({ message: 'This project is backed up.' });

  const failed = { type: 'failed', step: 'connectRemote', reason: 'No.' } as const;
  // The old remote stays in use, and the failure is shown beside it as a refused replacement. With
  // no earlier remote, as in the next case, the whole facet turns to failed.
  expect(remote(stored('readRemote', 'old'), connect, failed).facet).toMatchObject({
    phase: 'connected',
    url: 'file:///old',
    refusedReplacement: { attempt: 1, message: 'No.' },
  });
  const unsigned = { ...failed, code: 'REMOTE_UNAUTHENTICATED' };
  expect(remote(stored('readRemote'), connect, unsigned).facet).toMatchObject({
    phase: 'failed',
    error: 'No.',
    reason: 'signIn',
  });
  // Where code is published, nothing goes by itself.
  for (const fields of [{ provider: 'github' }, { fetchOnly: true }]) {
    const { facts } = remote(stored('readRemote', 'github-1', fields));
    expect(facts[0]).toMatchObject({ type: 'remoteConnected', automaticPush: false });
  }
});

const actor = { kind: 'person', id: 'ada', name: 'Ada' } as const;
/**
 * The tag sits on revision "r", which is also the head in the script below, so the current entry
 * already is V2 "First".
 */
const tag = { id: 'i', number: 2, name: 'First', revisionId: 'r', actor, createdAt: 0 };
const publish = (draft: object, outcome: 'backedUp' | 'conflicted' | 'failed') => {
  const done = (step: string, output: object) => ({ type: 'done', step, output }) as PublishEvent;
  const fields = { projectName: 'Plate', entryPath: 'plate.scad', name: 'First', ...draft };
  // The push "older" fails before "p" settles. It belongs to another backup, so it must not decide
  // this one.
  const events = [
    { type: 'publish', requestId: 'q', draft: fields } as const,
    done('readVersions', { head: 'r', tags: [tag] }),
    done('beginBackup', { pushId: 'p', remote: 'qiv' }),
    { type: 'pushSettled', pushId: 'older', outcome: 'failed' } as const,
    { type: 'pushSettled', pushId: 'p', outcome } as const,
  ];
  const played = play<PublishState, PublishEvent>(openPublish(), decidePublish, events);
  return { ...played, error: publishFacetOf(played.state).error };
};

// The head is tagged V2 "First". Asking for version 2, or bringing a name that was made up
// automatically, publishes that tag; a chosen name "Second" clashes with it. Version 3 is not
// among the tags that were read. The last two rows fail on the backup alone.
test.each([
  [{}, 'backedUp', undefined],
  [{ version: 2, name: '' }, 'backedUp', undefined],
  [{ name: 'Second', isAutoNamed: true }, 'backedUp', undefined],
  [{ name: 'Second' }, 'backedUp', 'This entry is already V2 “First”.'],
  [{ version: 3 }, 'backedUp', 'V3 isn’t on this device yet.'],
  [{}, 'conflicted', 'This project changed here and somewhere else.'],
  [{}, 'failed', 'This project isn’t backed up to the cloud yet.'],
] as const)('a version is published once it is backed up: %j, %s', (draft, outcome, problem) => {
  const { done, error } = publish(draft, outcome);
  // The publish step must be absent whenever a problem is expected, so an error shown after
  // publishing anyway would fail too.
  expect(done.includes('run publish')).toBe(problem === undefined);
  if (problem === undefined) expect(error).toBeUndefined();
  else expect(error).toContain(problem);
});
