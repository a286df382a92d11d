import type { ParameterSetContext, WatchTrouble } from './context.ts';

/** What the actor does next whenever it has finished something. */
export type NextStep =
  | 'settled'
  | 'uncertain'
  | 'closed'
  | 'rearm'
  | 'disconnected'
  | 'loading'
  | 'refreshing'
  | 'planning'
  | 'dequeue'
  | 'ready';

export function nextStep(context: ParameterSetContext): NextStep {
  const { outcome, closing, diagnostic, refresh, active, pending } = context;
  if (active && outcome) return 'settled';
  if (isUncertain(context)) return 'uncertain';
  if (closing) return 'closed';
  if (diagnostic) return watchFailureCodes.has(diagnostic.code) ? 'disconnected' : 'rearm';
  if (refresh) return refresh === 'manifest' ? 'loading' : 'refreshing';
  if (active) return 'planning';
  return pending.length > 0 ? 'dequeue' : 'ready';
}

/** Troubles that another watch right away wouldn't end. */
const watchFailureCodes: ReadonlySet<WatchTrouble['code']> = new Set([
  'WATCH_CLOSED',
  'WATCH_FAILED',
]);

/** After a write whose outcome nobody knows, another one could destroy what is there. */
export function isUncertain({ outcome }: Pick<ParameterSetContext, 'outcome'>): boolean {
  return outcome?.status === 'indeterminate';
}
