/*
 * Drives the checkout's decision function with made-up events, without Git, files or timers.
 * `play` feeds a list of events through it and turns the effects into short words, whose order the
 * tests then compare. A step that the decision asks to run happens only as the `done` or `failed`
 * event that a test supplies, so any interleaving can be written down. The last test draws its
 * events at random and checks rules that hold for every order.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  decideCheckout,
  openCheckout,
  type CheckoutDecision,
  type CheckoutEffect,
  type CheckoutEvent,
} from './checkout.ts';
import type { CutRequest } from './facts.ts';

const head = { branch: 'main', revisionId: 'r1', treeId: 't1' };
/**
 * The cast lets any step go with any output, so a misspelt step or field is not caught by the type
 * checker.
 */
const done = (step: string, output: object) => ({ type: 'done', step, output }) as CheckoutEvent;
const cut = (requestId: string, changes: Partial<CutRequest> = {}): CheckoutEvent => ({
  type: 'cut',
  requestId,
  trigger: 'save',
  leaseIds: [],
  ...changes,
});
const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };
/**
 * A cut of a turn stays in the queue where those of somebody leaving are answered early, so many
 * tests pair the two.
 */
const ofTurn = { trigger: 'turn', turn: { key, turnCut: 'result' } } as const;

/** What becomes of a checkout, told in words. */
function play(...events: readonly CheckoutEvent[]) {
  // The effects of opening are not recorded, so `told` starts with the answer to the first event.
  let decision: CheckoutDecision = openCheckout('live');
  const told: string[] = [];
  for (const event of events) {
    decision = decideCheckout(decision.state, event);
    told.push(...decision.effects.flatMap((effect) => wordsOf(effect)));
  }
  return { told, state: decision.state };
}

/**
 * An answer to an asker reads as its request id and the fact, such as "one casLost". A status is a
 * single word.
 */
function wordsOf(effect: CheckoutEffect): string[] {
  if (effect.type === 'run') return [`run ${effect.step}`];
  if (effect.type === 'wait') return ['wait'];
  const { fact } = effect;
  if (fact.type === 'checkoutStatusChanged') return [fact.status];
  return [`${fact.requestId} ${fact.type}`];
}

/**
 * Brings a checkout to a clean start, since the compared tree t1 is the head's. It adds three
 * words, "run compareCheckout", "dirty" and "clean", which the tests with `slice(3)` skip.
 */
const opened = [done('readHead', head), done('compareCheckout', { treeId: 't1' })];

test('a change is compared with the head, saved when asked, and clean then', () => {
  const { told, state } = play(
    ...opened,
    { type: 'changed', paths: ['a'], generation: 1 },
    done('compareCheckout', { treeId: 't2' }),
    cut('one'),
    done('prepareCut', { treeId: 't2', cutId: 'cut-1' }),
    done('writeCut', { status: 'written', revisionId: 'r2' }),
    done('publishHead', { status: 'updated' }),
  );
  // The status is dirty as soon as the comparison starts. That it then finds t2 isn't told again,
  // because a status is told when it changes.
  expect(told).toEqual([
    'run compareCheckout',
    'dirty',
    'clean',
    'run compareCheckout',
    'dirty',
    'run prepareCut',
    'minting',
    'run writeCut',
    'run publishHead',
    'one revisionMinted',
    'clean',
  ]);
  // The new head is put together from two steps: the tree from prepareCut and the revision from
  // writeCut.
  expect(state.head).toEqual({ branch: 'main', revisionId: 'r2', treeId: 't2' });
});

test('whoever leaves doesn’t wait for a head that can’t be read', () => {
  const failed = { type: 'failed', step: 'readHead', reason: 'EIO' } as CheckoutEvent;
  const { told, state } = play(cut('mine', ofTurn), cut('leaving', { trigger: 'close' }), failed);
  expect(told).toContain('leaving cutFailed');
  // The turn's cut is the one left, still waiting for a head.
  expect(state.queue).toHaveLength(1);
});

test('a save may take long, but nobody waits for ever for files that can’t be saved', () => {
  const underWay = done('checkOperation', { ...head, waitFor: { kind: 'rebase' } });
  // Thirty rounds in which the rebase is still there. The awaited save has to give up within them,
  // but the exact round is not fixed here.
  const looks = Array.from({ length: 30 }, () => [{ type: 'waited' } as const, underWay]);
  const held = [...opened, cut('mine', { isAwaited: true }), cut('turn', ofTurn)];
  const { told, state } = play(
    ...held,
    done('prepareCut', { treeId: 't2', cutId: '', waitFor: { kind: 'rebase' } }),
    ...looks.flat(),
  );
  expect(told.filter((one) => one.startsWith('mine'))).toEqual(['mine cutFailed']);
  expect(state.queue).toHaveLength(1);
  // A checkout that is gone answers everybody who is left, the turn included.
  const gone = play(...held, { type: 'gone' });
  expect(gone.told.slice(-2)).toEqual(['mine cutFailed', 'turn cutFailed']);
});

test('only a save that nobody asked for relies on what the watch has told', () => {
  // The comparison still runs when the cut arrives, so the cut is queued. The failure ends the
  // comparison, and the state then shows with which paths the cut was begun. Undefined paths mean
  // that any file may have changed.
  const pathsOf = (trigger: CutRequest['trigger']) =>
    play(...opened, { type: 'changed', paths: ['a'], generation: 1 }, cut('one', { trigger }), {
      type: 'failed',
      step: 'compareCheckout',
      reason: 'x',
    }).state.activity;
  expect(pathsOf('idle')).toMatchObject({ type: 'cutting', paths: ['a'] });
  for (const trigger of ['save', 'close', 'switch', 'turn'] as const) {
    expect(pathsOf(trigger)).toMatchObject({ type: 'cutting', paths: undefined });
  }

  // What is being compared meanwhile may have been captured before the latest edit.
  const changed: CheckoutEvent = { type: 'changed', paths: ['a'], generation: 1 };
  // The comparison finds the head's own tree, yet the cut is still made, and over all paths.
  const { state } = play(...opened, changed, cut('one'), done('compareCheckout', { treeId: 't1' }));
  expect(state.activity).toMatchObject({ type: 'cutting', paths: undefined });
});

test('what is written while a cut runs is not taken for saved', () => {
  const { told, state } = play(
    ...opened,
    cut('one'),
    { type: 'changed', paths: ['late'], generation: 1 },
    done('prepareCut', { treeId: 't1', cutId: '' }),
  );
  // The cut found t1, the head's tree, so there was nothing to save. The late path was reported
  // after the cut began, so it stays in `changedPaths` and is compared next.
  expect(told.slice(-3)).toEqual(['one nothingToSave', 'run compareCheckout', 'dirty']);
  expect(state.changedPaths).toEqual(['late']);
});

test('saves that nobody’s work depends on are taken together, and each asker hears of it', () => {
  const { told } = play(
    ...opened,
    cut('first'),
    cut('idle', { trigger: 'idle' }),
    cut('hidden', { trigger: 'hidden' }),
    cut('turn', ofTurn),
    { type: 'cancelCut', requestId: 'hidden' },
    { type: 'cancelCut', requestId: 'first' }, // it runs already
    done('prepareCut', { treeId: 't1', cutId: '' }),
    done('prepareCut', { treeId: 't1', cutId: '' }),
    done('prepareCut', { treeId: 't1', cutId: '' }),
  );
  expect(told.filter((words) => words.includes(' ') && !words.startsWith('run'))).toEqual([
    'hidden cutCancelled',
    'first nothingToSave',
    'idle nothingToSave',
    'turn nothingToSave',
  ]);
});

test('a full queue refuses, but still takes a save that joins another', () => {
  // Sixteen turns fill the queue behind the running cut, so the next one is refused. With fifteen
  // turns, "a" takes the last place and "b" joins it, so no refusal follows "minting".
  const turns = Array.from({ length: 16 }, (_, index) => cut(`t${index}`, ofTurn));
  const { told } = play(...opened, cut('running'), ...turns, cut('late', ofTurn));
  expect(told.at(-1)).toBe('late cutFailed');
  const joined = play(...opened, cut('running'), ...turns.slice(1), cut('a'), cut('b'));
  expect(joined.told.at(-1)).toBe('minting');
});

test('waits for what the person does with Git, but lets those go who leave', () => {
  const waitFor = { kind: 'rebase' } as const;
  const { told, state } = play(
    ...opened,
    cut('turn', ofTurn),
    cut('close', { trigger: 'close' }),
    done('prepareCut', { treeId: '', cutId: '', waitFor }),
    cut('switch', { trigger: 'switch' }),
    { type: 'waited' },
    done('checkOperation', { ...head, waitFor }),
    { type: 'waited' },
    done('checkOperation', { ...head, revisionId: 'rebased' }),
  );
  // The close is let go when the wait begins, and the switch as soon as it arrives. The turn is
  // cut once checkOperation reports no operation any more.
  expect(told.slice(4)).toEqual([
    'minting',
    'close nothingToSave',
    'wait',
    'waiting',
    'switch nothingToSave',
    'run checkOperation',
    'wait',
    'run checkOperation',
    'run prepareCut',
    'minting',
  ]);
  expect(state.activity).toMatchObject({ paths: undefined }); // at another revision, any path may differ
});

test('a branch that moved elsewhere loses the cut, and its head is read again', () => {
  const { told } = play(
    ...opened,
    cut('one'),
    done('prepareCut', { treeId: 't2', cutId: 'c' }),
    done('writeCut', { status: 'written', revisionId: 'r2' }),
    done('publishHead', { status: 'conflicted' }),
  );
  // The asker hears casLost, on which a branch change begins again, and the checkout reads where
  // the branch is now.
  expect(told.slice(-3)).toEqual(['one casLost', 'run readHead', 'stale']);
});

test('files that belong to another branch by now are saved there, not where the save began', () => {
  const place = { branch: 'side', revisionId: 's1' };
  const { told, state } = play(
    ...opened,
    cut('one'),
    done('prepareCut', { treeId: 't2', cutId: 'c', place }),
    done('readHead', { ...place, treeId: 's' }),
    done('prepareCut', { treeId: 't2', cutId: 'c', place }),
    done('writeCut', { status: 'written', revisionId: 's2' }),
  );
  // The first prepared cut is for side while the known head is main, so it is not written. The
  // head is read again and the cut prepared a second time, without an answer to the asker in
  // between.
  expect(told.slice(3)).toEqual([
    'run prepareCut',
    'minting',
    'run readHead',
    'dirty',
    'run prepareCut',
    'minting',
    'run writeCut',
    'run publishHead',
  ]);
  expect(state.head.branch).toBe('side');
});

test('a failure is told, and the next save is tried all the same', () => {
  const { told } = play(
    ...opened,
    cut('one'),
    { type: 'failed', step: 'prepareCut', reason: 'EIO' },
    cut('two'),
  );
  // The second cut starts at once from the failed status, with no step in between to recover.
  expect(told.slice(-4)).toEqual(['one cutFailed', 'failed', 'run prepareCut', 'minting']);
});

test.each([1, 2, 3, 4, 5])('whatever happens, each asker gets one answer (%i)', (seed) => {
  const random = createRandom(seed * 104_729);
  const asked: string[] = [];
  const answered: string[] = [];
  let decision = openCheckout('live');
  // Holds the steps and waits that were asked for and not yet settled. More than one at a time
  // would mean that two steps work on the same files.
  let running: string[] = [];
  const send = (event: CheckoutEvent) => {
    decision = decideCheckout(decision.state, event);
    note();
  };
  const note = () => {
    for (const effect of decision.effects) {
      if (effect.type === 'run') running.push(effect.step);
      if (effect.type === 'wait') running.push('wait');
      // Any fact that isn't a status counts as an answer, so one answer too many shows up in the
      // final comparison.
      if (effect.type === 'tell' && effect.fact.type !== 'checkoutStatusChanged') {
        answered.push(effect.fact.requestId!);
      }
    }
    expect(running.length).toBeLessThan(2);
  };
  // The outputs vary enough to reach the side paths: moved heads, equal and different trees,
  // operations under way, held writes and lost publishes.
  const outputs: Record<string, () => object> = {
    readHead: () => ({ ...head, revisionId: `r${random(3)}` }),
    compareCheckout: () => ({ treeId: `t${random(2)}` }),
    checkOperation: () => (random(2) ? { ...head, waitFor: { kind: 'merge' } } : head),
    prepareCut: () =>
      random(4)
        ? { treeId: `t${random(3)}`, cutId: 'c' }
        : { treeId: '', cutId: '', waitFor: { kind: 'merge' } },
    writeCut: () =>
      random(4) ? { status: 'written', revisionId: 'r' } : { status: 'held', heldBy: key },
    publishHead: () => ({ status: random(4) ? 'updated' : 'conflicted' }),
  };
  const settle = (mayFail: boolean) => {
    const [step] = running;
    // Emptied before the event is sent, because the decision may ask for the next step right away.
    running = [];
    if (step === 'wait') send({ type: 'waited' });
    else if (step && mayFail && random(5) === 0) {
      send({ type: 'failed', step: step as 'readHead', reason: 'x' });
    } else if (step) send(done(step, outputs[step]!()));
  };

  note();
  for (let turn = 0; turn < 2000; turn += 1) {
    const requestId = `q${turn}`;
    // Half of the draws settle the running step, and the others interrupt it with a cut, a change,
    // a moved head or a cancellation.
    switch (random(8)) {
      case 0:
        asked.push(requestId);
        send(cut(requestId, random(2) ? ofTurn : { trigger: random(2) ? 'idle' : 'close' }));
        break;
      case 1:
        send({ type: 'changed', paths: ['a'], generation: turn });
        break;
      case 2:
        send({ type: 'headMoved' });
        break;
      case 3:
        // May name a request that was answered long ago, which must not bring a second answer.
        if (asked.length > 0) send({ type: 'cancelCut', requestId: asked[random(asked.length)]! });
        break;
      default:
        settle(true);
    }
  }
  // Lets the rest run out without failures. If nothing runs any more while somebody still waits,
  // the loop ends and the comparison below fails.
  while (running.length > 0 && answered.length < asked.length) settle(false);
  // Comparing sorted lists finds missing answers and double ones alike, whatever order they came
  // in.
  expect(answered.toSorted()).toEqual(asked.toSorted());
});
