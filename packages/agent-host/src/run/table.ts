// States are written as tables: for each event its rows, of which the first that applies is taken. The state in which a chat
// is opened, shortened:
//
//   export const opening = {
//     id: 'opening',
//     entry: act(() => ({ effects: [{ type: 'openLog' }] })), // what others have to do when the state begins
//     on: {
//       ...wait, // rows that several states share
//       ...on('logOpened', { when: needsRepair, step: addRepair, to: 'reconciling' }, { step: takeLog, to: 'idle' }),
//       ...on('logOpenFailed', { step: failToOpen, to: 'closing' }),
//     },
//   };

import { enqueueActions } from 'xstate';
import type { RunCommandType } from '../contract/commands.ts';
import type { ChatLedger } from '../contract/ledger.ts';
import { isApplied, replayed } from './answers.ts';
import type { RunContext } from './context.ts';
import type { EventOf, RunEffect, RunEvent, RunRow } from './events.ts';

/** What a row does: the context's changes, then what others have to do. */
export interface Step {
  readonly context?: Partial<RunContext>;
  readonly effects?: readonly RunEffect[];
}

export interface Row<Event> {
  readonly when?: (context: RunContext, event: Event) => boolean;
  readonly step?: (context: RunContext, event: Event) => Step;
  /** The state that follows. Without one the state stays. */
  readonly to?: string;
}

export function on<Type extends RunEvent['type']>(
  types: Type | readonly Type[],
  ...rows: readonly Row<EventOf<Type>>[]
): Record<string, unknown> {
  return Object.fromEntries([types].flat().map((type) => [type, rows.map(transitionOf)]));
}

/** Rows for commands. A command whose rows are in the log is answered so, and does nothing more. */
export function command<Type extends RunCommandType>(
  types: Type | readonly Type[],
  ...rows: readonly Row<EventOf<Type>>[]
): Record<string, unknown> {
  return on<Type>(
    types,
    {
      when: (context, event) => isApplied(context, commandIdOf(event)),
      step: (context, event) => ({ effects: [replayed(context, commandIdOf(event))] }),
    },
    ...rows,
  );
}

/** Rows that are taken without any event. */
export function always(...rows: readonly Row<unknown>[]) {
  return rows.map(transitionOf);
}

export function act<Event>(step: (context: RunContext, event: Event) => Step): any {
  return enqueueActions<any, any, undefined, any, any, any, any, any, any>(
    ({ context, event, enqueue }) => {
      const { context: changes, effects = [] } = step(context, event as Event);
      if (changes) enqueue.assign(changes);
      for (const { type, ...params } of effects) enqueue({ type, params });
    },
  );
}

function transitionOf<Event>({ when, step, to }: Row<Event>): any {
  return {
    ...(when && {
      guard: ({ context, event }: { context: RunContext; event: Event }) => when(context, event),
    }),
    ...(step && { actions: act(step) }),
    ...(to && { target: `#${to}` }),
  };
}

function commandIdOf(event: unknown): string {
  return (event as { readonly commandId: string }).commandId;
}

/** Asks for rows under a key of their own, and waits for their outcome. */
export function append(
  { seq }: RunContext,
  verb: 'reconcile' | 'start' | 'request' | 'cancel' | 'resolve' | 'intent' | 'end',
  rows: readonly RunRow[],
  more: { readonly ends?: NonNullable<RunContext['slot']>['key'] } = {},
): { readonly context: Partial<RunContext>; readonly effects: readonly RunEffect[] } {
  const key = `${verb}:${seq + 1}`;
  return {
    context: { seq: seq + 1, pending: key },
    effects: [{ type: 'appendRows', key, rows, ...more }],
  };
}

/** Reports can overtake each other, so the ledger that is further along the log counts. */
export function furtherLedger({ ledger }: RunContext, other: ChatLedger): ChatLedger {
  return other.position.cursor >= ledger.position.cursor ? other : ledger;
}

type Keyed = { readonly key?: string };

export function isAwaited({ pending }: RunContext, { key }: Keyed): boolean {
  return pending !== undefined && key === pending;
}

/** Whether another writer owns the log now, or nobody knows what it holds. The log has to be opened anew then. */
export function isFence(context: RunContext, event: EventOf<'appendRefused'>): boolean {
  const { code } = event;
  return isAwaited(context, event) && (code === 'LOG_FENCED' || code === 'LOG_POISONED');
}

export function takeRows(context: RunContext, { ledger }: EventOf<'rowsCommitted'>): Step {
  return { context: { ledger: furtherLedger(context, ledger) } };
}

/** Takes the rows that the machine waits for, and ends the wait. */
export function takeAwaited(context: RunContext, { ledger }: EventOf<'rowsCommitted'>): Step {
  return { context: { ledger: furtherLedger(context, ledger), pending: undefined } };
}
