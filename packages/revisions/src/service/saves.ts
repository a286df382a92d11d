import { randomUuid } from '@zorlen/core';
import type { SaveAnswer } from '../channel/requests.ts';
import type { CutTrigger } from '../contract/provenance.ts';
import type { CutAnswer } from '../workflows/facts.ts';
import type { EmittedFact } from '../workflows/project-state.ts';
import type { RunningProject } from '../workflows/run-project.ts';

/** Saves a checkout. Whoever asked for it hears as soon as it has to wait, and it goes on. */
export type SaveCheckout = (checkoutId: string, trigger: CutTrigger) => Promise<SaveAnswer>;

/** Other programs may change the project each time, but hardly so often. */
const longestRace = 3; // saves

export function createSaveCheckout(project: Pick<RunningProject, 'ask' | 'state'>): SaveCheckout {
  const saveOnce = async (checkoutId: string, trigger: CutTrigger): Promise<SaveAnswer> => {
    const requestId = randomUuid();
    const pick = (fact: EmittedFact): SaveAnswer | undefined => {
      if (fact.type === 'checkoutStatusChanged') {
        const isWaiting = fact.checkoutId === checkoutId && fact.status === 'waiting';
        return trigger === 'save' && isWaiting ? { status: 'waiting' } : undefined;
      }
      return isCutAnswer(fact) && fact.requestId === requestId ? saveAnswerOf(fact) : undefined;
    };
    let isAnswered = false;
    const answer = project.ask(
      { type: 'cut', requestId, trigger, checkoutId, leaseIds: [] },
      (fact) => {
        const picked = pick(fact);
        isAnswered ||= picked !== undefined;
        return picked;
      },
    );
    const isWaiting = project.state.reports.get(checkoutId)?.status === 'waiting';
    if (trigger === 'save' && isWaiting && !isAnswered) return { status: 'waiting' };
    return (await answer) ?? { status: 'failed', reason: 'The project was closed.' };
  };

  return async (checkoutId, trigger) => {
    // The files are looked at again: on the new head, what was to be saved would take back what is new there.
    for (let tries = 1; ; tries += 1) {
      const answer = await saveOnce(checkoutId, trigger);
      if (answer !== changedFirst || tries === longestRace) return answer;
    }
  };
}

const changedFirst: SaveAnswer = {
  status: 'failed',
  reason: 'Something else changed this project first. Try again.',
};

function isCutAnswer(fact: EmittedFact): fact is CutAnswer {
  const { type } = fact;
  return (
    type === 'revisionMinted' ||
    type === 'nothingToSave' ||
    type === 'casLost' ||
    type === 'cutFailed' ||
    type === 'cutCancelled'
  );
}

/** Reasons that are names, as people read them. */
const wordsFor: Readonly<Record<string, string>> = {
  'queue-full': 'Too much waits to be saved at once. Try again in a moment.',
};

function saveAnswerOf(fact: CutAnswer): SaveAnswer {
  switch (fact.type) {
    case 'revisionMinted':
      return { status: 'saved', revisionId: fact.revisionId };
    case 'nothingToSave':
      return { status: fact.waitFor || fact.heldBy ? 'waiting' : 'nothingToSave' };
    case 'casLost':
      return changedFirst;
    case 'cutFailed':
      return { status: 'failed', reason: wordsFor[fact.reason] ?? fact.reason };
    case 'cutCancelled':
      return { status: 'nothingToSave' };
  }
}
