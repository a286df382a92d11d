import type { Pattern } from './pattern.ts';
import { runWithin } from './time-limit.ts';

/** Whether a text matches, or nothing when that can't be told within the limits. */
export type MatchPattern = (pattern: Pattern, text: string) => boolean | undefined;

/** What a check may spend without a guard: some tens of milliseconds at worst. */
const MAX_UNGUARDED_STEPS = 5_000_000;
const MAX_MILLISECONDS = 500;

const beyondBudget = new Error('The patterns need a time limit.');

/**
 * Runs a check that matches texts against authored patterns, some of which may be made to run for ever.
 * Few patterns can, and only with long texts, so the check first runs as it is while the estimated steps
 * of its matches fit a budget. If they don't, all of it runs again under one time limit. If that doesn't
 * suffice either, it runs a last time without the matches that are beyond the budget.
 */
export function withPatternLimits<T>(check: (matches: MatchPattern) => T): T {
  try {
    return check(
      withinBudget(() => {
        throw beyondBudget;
      }),
    );
  } catch (error) {
    if (error !== beyondBudget) throw error;
  }
  const inTime = runWithin(MAX_MILLISECONDS, () => check(matches));
  return inTime === undefined ? check(withinBudget(() => undefined)) : inTime.result;
}

function withinBudget(refuse: () => undefined): MatchPattern {
  let steps = 0;
  return (pattern, text) => {
    const needed = pattern.estimateSteps(text.length);
    if (!(steps + needed <= MAX_UNGUARDED_STEPS)) return refuse();
    steps += needed;
    return matches(pattern, text);
  };
}

function matches({ expression }: Pattern, text: string): boolean | undefined {
  try {
    return expression.test(text);
  } catch {
    return undefined; // the engine itself gave up: the expression or the text is too large for it
  }
}
