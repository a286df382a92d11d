// What the machine of a chat's runs hears, and what it has done for it.

import type { RecordedPlacement, TurnKey, TurnSettlementRow } from '@zorlen/types';
import type { CommandAnswer, CommandPayload, RunCommand } from '../contract/commands.ts';
import type { ChatLedger } from '../contract/ledger.ts';
import type { RowBody } from '../contract/rows.ts';
import type { AbortReason, ApprovalResolution, TurnReport } from '../contract/turn-engine.ts';
import type { TurnMode } from './context.ts';

/** What an admission or a resume was found to need. */
export interface PreparedRun {
  /** The rows that make the command durable. */
  readonly intent: readonly RowBody[];
  readonly kind: 'qiv' | 'external';
  readonly turnId: string;
  /** What the person asked for. */
  readonly request?: string;
}

export interface PreparedAdmission extends PreparedRun {
  /** The rows that are written when the attempt starts. */
  readonly start: readonly RowBody[];
  readonly checkoutId?: string;
}

export interface PreparedResume extends PreparedRun {
  readonly mode: TurnMode;
}

export interface Refusal {
  readonly code: string;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** "unknown": some of it may have been done all the same. */
export type RefusedEffect = 'not-applied' | 'unknown';

export type RunEvent =
  | RunCommand
  | { readonly type: 'close' }
  /** The chat goes to another host. */
  | { readonly type: 'relinquish' }
  | RunFact;

/** Reports name what they answer. Those that nobody waits for change nothing. */
export type RunFact =
  | {
      readonly type: 'logOpened';
      readonly ledger: ChatLedger;
      /** Rows to write before anything else. */
      readonly repair: readonly RunRow[];
      readonly held?: readonly TurnKey[];
    }
  | ({ readonly type: 'logOpenFailed' } & Refusal)
  | {
      readonly type: 'rowsCommitted';
      /** Absent when somebody else wrote them, such as the driver. */
      readonly key?: string;
      readonly ledger: ChatLedger;
      readonly messageIds: readonly string[];
    }
  | (Refusal & {
      readonly type: 'appendRefused';
      readonly key: string;
      readonly effect: RefusedEffect;
    })
  | {
      readonly type: 'admissionPrepared';
      readonly commandId: string;
      readonly prepared: PreparedAdmission;
    }
  | {
      readonly type: 'resumePrepared';
      readonly commandId: string;
      readonly prepared: PreparedResume;
    }
  | (Refusal & {
      readonly type: 'admissionRefused' | 'resumeRefused';
      readonly commandId: string;
    })
  | { readonly type: 'placed'; readonly key: TurnKey; readonly placement: RecordedPlacement }
  | (Refusal & {
      readonly type: 'placementRefused';
      readonly key: TurnKey;
      readonly effect: RefusedEffect;
      /** What the port kept of the attempt. */
      readonly revisionId?: string;
    })
  | (TurnReport & { readonly key: TurnKey })
  | {
      readonly type: 'completeAnswered';
      readonly key: TurnKey;
      readonly status: 'applied' | 'refused' | 'unknown';
      readonly code?: string;
      readonly message?: string;
    }
  | {
      readonly type: 'abandoned' | 'acknowledged';
      readonly key: TurnKey;
      /** The port's answer was lost. */
      readonly unknown?: true;
    }
  | { readonly type: 'settlementPublished'; readonly key: TurnKey; readonly row: TurnSettlementRow }
  /** No driver runs any more, and nothing else is under way. */
  | { readonly type: 'woundDown' };

export type EventOf<Type extends RunEvent['type']> = Type extends unknown
  ? Holding<RunEvent, Type>
  : never;
/** Some events share their form, and so have several types. */
type Holding<Event extends RunEvent, Type> = Event extends unknown
  ? Type extends Event['type']
    ? Event
    : never
  : never;

export interface RunRow {
  readonly runId: string;
  readonly body: RowBody;
  readonly commandId?: string;
}

/** What the machine names, and others do. Each reports back with an event, if the machine has to know. */
export interface RunEffects {
  openLog: unknown;
  appendRows: {
    readonly key: string;
    readonly rows: readonly RunRow[];
    /** The attempt that these rows end: its driver may write nothing more. */
    readonly ends?: TurnKey;
  };
  prepareAdmission: { readonly commandId: string; readonly payload: CommandPayload<'start'> };
  prepareResume: {
    readonly commandId: string;
    readonly runId: string;
    readonly payload: CommandPayload<'resume'>;
  };
  /** The person doesn't wait for what the preparation of a resume still asks. */
  stopPreparing: unknown;
  startDriver: {
    readonly key: TurnKey;
    readonly kind: 'qiv' | 'external';
    readonly mode: Exclude<TurnMode, 'complete'>;
  };
  steerDriver: { readonly key: TurnKey; readonly commandId: string; readonly message: string };
  abortDriver: { readonly key: TurnKey; readonly reason: AbortReason };
  /** Ends by force what didn't stop when asked. */
  killDriver: { readonly key: TurnKey };
  decideApproval: { readonly key: TurnKey; readonly resolution: ApprovalResolution };
  admitPlacement: {
    readonly key: TurnKey;
    readonly checkoutId?: string;
    readonly request?: string;
    readonly isOutside?: boolean;
  };
  completePlacement: { readonly key: TurnKey; readonly cut: boolean };
  abandonPlacement: { readonly key: TurnKey };
  acknowledgePlacement: { readonly key: TurnKey };
  answer: { readonly answer: CommandAnswer };
  /** Sends the commands again once the current step is over. */
  redeliver: { readonly commands: readonly RunCommand[] };
  windDown: unknown;
}

export type RunEffect = {
  [Type in keyof RunEffects]: { readonly type: Type } & RunEffects[Type];
}[keyof RunEffects];
