import type { TurnKey, TurnPlacement, TurnPlacementPort } from '@zorlen/types';
import type { CommandPayload } from '../contract/commands.ts';
import type { ChatLedger } from '../contract/ledger.ts';
import type { TurnDriver, TurnReport } from '../contract/turn-engine.ts';
import type { RunEffects, PreparedAdmission, PreparedResume, RunEvent, RunRow } from './events.ts';

/** What the runs of a chat need from its host. A failure has a code, and a failed append tells its effect. */
export interface ChatServices {
  /** `deliver` also takes the rows that others write on the chat, as `rowsCommitted` without a key. */
  openLog(request: {
    readonly chatId: string;
    readonly deliver: (event: RunEvent) => void;
  }): Promise<{ readonly ledger: ChatLedger; readonly repair: readonly RunRow[] }>;
  append(request: AppendRequest): Promise<AppendedRows>;
  prepareAdmission(request: {
    readonly chatId: string;
    readonly commandId: string;
    readonly payload: CommandPayload<'start'>;
  }): Promise<PreparedAdmission>;
  prepareResume(request: {
    readonly chatId: string;
    readonly commandId: string;
    readonly runId: string;
    readonly payload: CommandPayload<'resume'>;
    readonly signal: AbortSignal;
  }): Promise<PreparedResume>;
  startDriver(request: DriverRequest): TurnDriver;
  readonly placement?: TurnPlacementPort | undefined;
}

export interface AppendRequest {
  readonly chatId: string;
  readonly leaderEpoch: string;
  readonly rows: readonly RunRow[];
  /** The attempt whose driver may write nothing more. */
  readonly ends?: TurnKey | undefined;
}

export interface AppendedRows {
  /** The ledger after the rows. */
  readonly ledger: ChatLedger;
  readonly messageIds: readonly string[];
}

export type DriverRequest = RunEffects['startDriver'] & {
  readonly leaderEpoch: string;
  readonly grant: TurnPlacement | undefined;
  readonly report: (report: TurnReport) => void;
};
