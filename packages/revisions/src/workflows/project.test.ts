/*
 * Drives the project machine with plain events and checks what it decides, without running a step
 * or a child's machine. Each test plays a list of events from a newly opened project, with the
 * state carried from one event to the next. It then compares the effects of the last event, put
 * into short words, or what the final state holds and shows. The helpers' defaults agree with one
 * another, so a test names only what differs.
 */
import { expect, test } from 'vitest';
import type { CheckoutRecord, CheckoutStatusChanged, ConflictEntry, CutRequest } from './facts.ts';
import { decideProject, openProject } from './project.ts';
import type { ProjectEffect, ProjectEvent } from './project-state.ts';
import { selectRevisionStatus } from './project-status.ts';
import { attemptIdOf } from './turn-keys.ts';

/**
 * The id decides the kind, and the head is the branch's name with -1, so `live` stands on main at
 * main-1. Run ids at the end are leases, and with one of them the checkout is held.
 */
const checkout = (id: string, branch: string, ...leaseRunIds: string[]): CheckoutRecord => ({
  id,
  branch,
  projectId: 'p',
  root: `/${id}`,
  kind: id === 'live' ? 'live' : 'linked',
  headRevisionId: `${branch}-1`,
  leaseRunIds,
  leaseChatIds: [],
});
const live = checkout('live', 'main');
const side = checkout('side', 'side');
const registry = (...checkouts: readonly CheckoutRecord[]): ProjectEvent => ({
  type: 'registryChanged',
  checkouts,
});
/**
 * The defaults repeat what the registry says of `live`, so a bare report moves no head. A report
 * for another checkout has to name its own branch.
 */
const report = (id: string, changes: Partial<CheckoutStatusChanged> = {}): ProjectEvent => ({
  type: 'checkoutStatusChanged',
  checkoutId: id,
  status: 'clean',
  branch: 'main',
  headRevisionId: 'main-1',
  ...changes,
});
const cut = (changes: Partial<CutRequest>): ProjectEvent => ({
  type: 'cut',
  requestId: 'q',
  trigger: 'save',
  leaseIds: [],
  ...changes,
});
/**
 * Stands for the finished `readLines` step. Its answer is the whole list, so a conflict left out
 * of a later one counts as gone.
 */
const lines = (branches: readonly string[], ...conflicts: ConflictEntry[]): ProjectEvent => ({
  type: 'done',
  step: 'readLines',
  output: { branches: branches.map((name) => ({ name, head: `${name}-1` })), conflicts },
});

/**
 * `told` is overwritten at each event, while the state gathers from all of them.
 */
function play(...events: readonly ProjectEvent[]) {
  let { state } = openProject('p');
  let told: string[] = [];
  for (const event of events) {
    const decision = decideProject(state, event);
    ({ state } = decision);
    told = decision.effects.flatMap(wordsOf);
  }
  /** What the last event led to. */
  return { told, state, status: selectRevisionStatus(state) };
}

/**
 * Gives "checkout side: gone" for a child with an id and "restore: selected" for one that exists
 * once. Run steps and shown statuses give no words, so even an exact comparison says nothing about
 * them.
 */
function wordsOf(effect: ProjectEffect): string[] {
  switch (effect.type) {
    case 'open':
    case 'close':
      return [`${effect.type} ${effect.child} ${effect.id}`];
    case 'send':
      return [`${effect.to}${effect.id && ` ${effect.id}`}: ${effect.message.type}`];
    case 'emit':
      return [`emit ${effect.fact.type}`];
    default:
      return [];
  }
}

test('each checkout has a machine as long as the registry lists it', () => {
  expect(play(registry(live, side)).told).toEqual([
    'open checkout live',
    'open checkout side',
    'restore: selected',
  ]);
  expect(play(registry(live, side), registry(live)).told).toEqual([
    'checkout side: gone',
    'close checkout side',
  ]);
  // The report has already moved the head to main-2 when the registry answers again. The same head
  // is therefore no news, while main-3 came from elsewhere and has to reach the checkout's
  // machine.
  const told = (head: string) =>
    play(
      registry(live),
      report('live', { headRevisionId: 'main-2' }),
      registry({ ...live, headRevisionId: head }),
    ).told;
  expect(told('main-2')).toEqual([]); // its own save moved it
  expect(told('main-3')).toEqual(['checkout live: headMoved']);
});

test('a save goes to its checkout, and the answer to everybody who may have asked', () => {
  expect(play(registry(live), cut({ checkoutId: 'live' })).told).toEqual(['checkout live: cut']);
  const minted = { type: 'revisionMinted', trigger: 'save', revisionId: 'r', branch: 'b' } as const;
  expect(play(registry(live, side), { ...minted, checkoutId: 'side' }).told).toEqual([
    'branch: revisionMinted',
    'restore: revisionMinted',
    'emit revisionMinted',
    'sync: revisionMinted',
  ]);
  // No id and an unknown id both fail in `routeCut`. The children hear the answer too, so the test
  // looks only for the emitted one among the rest.
  for (const checkoutId of [undefined, 'gone']) {
    expect(play(registry(live), cut({ checkoutId })).told).toContain('emit cutFailed');
  }
});

test('a restore can’t be taken back any more once anybody has moved its branch on', () => {
  // The first report sets what to compare with, main-1 on main. Only a new head on the same branch
  // counts as moving on: with side-1 the checkout has changed branches, and main itself hasn't
  // moved.
  const moved = (changes: Partial<CheckoutStatusChanged>) =>
    play(registry(live, side), report('live'), report('live', changes)).told;
  expect(moved({ headRevisionId: 'main-2' })).toContain('restore: lineMinted');
  expect(moved({ status: 'dirty' })).toEqual(['emit checkoutStatusChanged']);
  expect(moved({ headRevisionId: 'side-1', branch: 'side' })).not.toContain('restore: lineMinted');
});

test('agents wait until the files that they are to work in are restored', () => {
  const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
  const busy = (isBusy: boolean): ProjectEvent => {
    const value = { busy: isBusy, mode: 'restore', canUndoRestore: false } as const;
    return { type: 'facetChanged', facet: 'restore', value };
  };
  const restore = { type: 'restore', event: { type: 'restore', target: 'old' } } as const;
  // The order matters: the request notes where the restore acts, here the project folder, and the
  // facet then says that it is running. A turn is held back only if both fit.
  const restoring = [registry(live, side), restore, busy(true)];
  const admit = (checkoutId?: string) => ({ type: 'admitTurn', key, checkoutId }) as const;
  expect(play(...restoring, admit('side')).told).toEqual([`open turn ${attemptIdOf(key)}`]);
  expect(play(...restoring, admit()).told).toEqual([]);
  // Admitted twice while it waits, the attempt still gets one machine.
  expect(play(...restoring, admit(), admit(), busy(false)).told).toEqual([
    `open turn ${attemptIdOf(key)}`,
  ]);
  const abandoned = play(...restoring, admit(), { type: 'turnAbandoned', key });
  // No machine was opened, so none is closed.
  expect(abandoned.told).toEqual(['emit turnRefused']);
  expect(abandoned.state.turns.size).toBe(0);
});

test('while an agent works in the files, nothing is restored, and its turn saves them', () => {
  const held = registry(checkout('live', 'main', 'run'));
  const toldOf = (trigger: CutRequest['trigger']) =>
    play(held, cut({ checkoutId: 'live', trigger })).told;
  // Only the restore hears this refusal, whereas the answer to an idle save goes to everybody who
  // may have asked.
  expect(toldOf('restore')).toEqual(['restore: cutFailed']);
  expect(toldOf('idle')).toContain('emit nothingToSave');
  expect(toldOf('save')).toEqual(['checkout live: cut']); // which tells the person why
});

test('a switch only looks elsewhere where the branch has a folder, else moves the project folder', () => {
  const turn = { type: 'switch', requestId: 's', branch: 'side' } as const;
  const there = play(registry(live, side), turn);
  expect(there.told).toEqual(['emit switchResolved', 'restore: selected']);
  expect(there.status).toMatchObject({ checkoutId: 'side', follow: 'pinned' });
  expect(play(registry(live), turn).told).toContain('branch: switch');
  // First there is no project folder to move, then an agent holds it. In both cases the branch
  // machine is told nothing.
  for (const checkouts of [[], [checkout('live', 'main', 'run')]]) {
    expect(play(registry(...checkouts), turn).told).toEqual(['emit switchRefused']);
  }
  // The branch has a folder, but an agent holds it. The answer names that folder, while the
  // selection stays where it was.
  const held = play(registry(live, checkout('side', 'side', 'run')), turn);
  expect(held.told).toEqual(['emit switchResolved']);
  expect(held.status).toMatchObject({ checkoutId: 'live', follow: 'live' });
  // A pinned checkout that leaves the registry gives the selection back to the project folder, and
  // the pin ends with it.
  const gone = play(registry(live, side), turn, registry(live));
  expect(gone.status).toMatchObject({ checkoutId: 'live', follow: 'live' });
});

const undecided = { branch: 'main', paths: [], busy: false, finishing: false, ready: false };

test('lists each branch once, and lines of conflicts only while they wait', () => {
  const conflict = { revisionId: 'c1', line: 'conflicts/a', into: 'main', foreign: false };
  // Of the two reserved names, only the one with a waiting conflict gets a row. The main branch
  // comes first because it has a folder.
  const branches = ['main', 'old', 'conflicts/a', 'conflicts/settled'];
  const { status, told } = play(registry(live), lines(branches, conflict));
  expect(status.branches.map(({ name }) => name)).toEqual(['main', 'old', 'conflicts/a']);
  expect(status.attention).toBe(1);
  expect(told).toEqual(['open resolution c1']);
  const unlisted = play(registry(live), lines(['main'], conflict));
  // The listing doesn't name this line, so its row comes last and takes the conflict's revision as
  // its head.
  expect(unlisted.status.branches.at(-1)).toMatchObject({ name: 'conflicts/a', head: 'c1' });

  // The conflict goes into main, so it has to be loaded again once main moves from main-1 to
  // main-2.
  const before = [registry(live), lines(branches, conflict), report('live')];
  expect(play(...before, report('live', { headRevisionId: 'main-2' })).told).toContain(
    'resolution c1: reload',
  );
  expect(play(...before, lines(branches)).told).toEqual(['close resolution c1']);

  // The name of another computer may have come with the last fetch.
  const reloadsWith = (computer?: string) => {
    const computers = [{ savedAt: 1, ...(computer !== undefined && { computer }) }];
    const value = { ...undecided, revisionId: 'c1', computers };
    return play(...before, { type: 'resolutionChanged', value }, { type: 'conflictsChanged' }).told;
  };
  // A reload is worth asking for only while a computer's name is still missing.
  expect(reloadsWith()).toContain('resolution c1: reload');
  expect(reloadsWith('ada-laptop')).not.toContain('resolution c1: reload');
});

test('tells pages what the checkouts told', () => {
  // The project folder is selected, so `dirty` and `minting` come from its report. Minting doesn't
  // count as stuck, which leaves the failed checkout as the one thing that needs attention.
  const { status } = play(
    registry(live, side),
    report('live', { status: 'minting' }),
    report('side', { status: 'failed', branch: 'side' }),
  );
  expect(status).toMatchObject({ projectDirty: true, dirty: true, minting: true, attention: 1 });
});
