// Tells how tries to reach the backup end. What they are about stays here.

import type { PushedRefs, SyncEffects } from '../workflows/effects.ts';
import { failureOf, type SyncRefusal } from '../workflows/sync-failures.ts';

export interface SyncAttempt {
  readonly direction: 'pull' | 'push';
  /** "fatal": somebody has to do something first. */
  readonly outcome: 'ok' | 'retry' | 'fatal';
  readonly milliseconds: number;
  /** How many branches and versions the backup still lacks. */
  readonly pending: number;
  /** Since when the backup lacked something. */
  readonly lag?: {
    readonly milliseconds: number;
    /** "change": a save. "queue": what earlier tries have left. */
    readonly since: 'change' | 'queue';
  };
}

export type SyncAttempts = ReturnType<typeof createSyncAttempts>;

export function createSyncAttempts(report: (attempt: SyncAttempt) => void = () => {}) {
  let savedAt: number | undefined;
  let owed: PushedRefs['owed'] | undefined; // absent until it was looked
  let lastPull: SyncAttempt['outcome'] | undefined;

  /** Whatever is saved from now on belongs to the next push. */
  const takeLag = (): SyncAttempt['lag'] => {
    const now = Date.now();
    const since = savedAt;
    savedAt = undefined;
    if (since !== undefined) return { milliseconds: now - since, since: 'change' };
    if (!owed || owed.length === 0) return undefined;
    const oldest = Math.min(...owed.map(({ recordedAt = now }) => recordedAt));
    return { milliseconds: now - oldest, since: 'queue' };
  };

  return {
    /** The backup lacks something from now on. */
    saved(): void {
      savedAt ??= Date.now();
    },

    observe(effects: SyncEffects): SyncEffects {
      return {
        ...effects,
        async fetchRemote(input, signal) {
          const start = performance.now();
          const tell = (outcome: SyncAttempt['outcome'], hasNews: boolean) => {
            const isNew = hasNews || outcome !== lastPull; // it is asked every minute
            lastPull = outcome;
            const milliseconds = performance.now() - start;
            const pending = owed?.length ?? 0;
            if (isNew) report({ direction: 'pull', outcome, milliseconds, pending });
          };
          try {
            const output = await effects.fetchRemote(input, signal);
            tell('ok', output.behind.length > 0);
            return output;
          } catch (error) {
            if (!signal.aborted) tell(outcomeOf(error as SyncRefusal), true);
            throw error;
          }
        },
        async pushOwed(input, signal) {
          const start = performance.now();
          const lag = takeLag();
          const output = await effects.pushOwed(input, signal);
          const { refusal } = output;
          const isFirst = owed === undefined;
          ({ owed } = output);
          // It is also looked now and then whether there is anything to push.
          if (isFirst || lag || refusal) {
            report({
              direction: 'push',
              outcome: refusal ? outcomeOf(refusal) : owed.length > 0 ? 'retry' : 'ok',
              milliseconds: performance.now() - start,
              pending: owed.length,
              ...(lag && { lag }),
            });
          }
          return output;
        },
      };
    },
  };
}

function outcomeOf({ code }: Pick<SyncRefusal, 'code'>): SyncAttempt['outcome'] {
  return failureOf({ reason: '', code }).needsPerson ? 'fatal' : 'retry';
}
