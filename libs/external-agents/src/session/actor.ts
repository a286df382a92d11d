// What the pool and a session ask of each other.

import type { ContentBlock, McpServer } from '@agentclientprotocol/sdk';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { Configuration } from '../agents/options.ts';
import type { FrameTap } from '../connection/adapter-process.ts';
import type { AgentFailure } from './failures.ts';
import type { AcpSessionRecord } from './record.ts';
import type { CallbackInput, TurnCallback } from './turn-callback.ts';

/** One turn of a chat, lent a session. */
export interface LentTurn {
  readonly requestId: string;
  readonly agentId: string;
  /** Whether the agent may obey the settings that the project has for it. */
  readonly obeysProject: boolean;
  /** Names the turn to the application's tools. A session that is opened for it keeps the token for its later turns. */
  readonly toolsToken?: string | undefined;
  /** The model that the chat asks for. */
  readonly model?: string | undefined;
  readonly configuration: Configuration;
  /** The chat's last session with this agent. */
  readonly record?: AcpSessionRecord | undefined;
  /** The prompt for a session that has seen the chat up to its own last turn, or nothing of it when it is new. */
  prompt(session: {
    readonly sessionId?: string | undefined;
    readonly first: boolean;
  }): Promise<readonly ContentBlock[]>;
  begin(input: CallbackInput): TurnCallback;
}

export type TurnOutcome =
  | { readonly ok: true; readonly stopReason: string; readonly title?: string | undefined }
  | { readonly ok: false; readonly failure: AgentFailure };

export type SessionEvent =
  | { readonly type: 'opened' }
  | {
      readonly type: 'turnEnded';
      readonly requestId: string;
      readonly outcome: TurnOutcome;
      /** Whether the session can serve another turn. */
      readonly resting: boolean;
    }
  | { readonly type: 'adapterExited'; readonly failure?: AgentFailure };

/** A session as the pool knows it. */
export interface SessionActor {
  lend(turn: LentTurn): void;
  /** Ends the turn that runs. */
  cancel(): void;
  close(): void;
  /** Ends its program at once. */
  kill(): void;
}

export interface SessionOptions {
  readonly adapter: AcpAdapter;
  readonly cwd: string;
  /** Whether the agent may obey the settings that the project has for it. */
  readonly obeysProject: boolean;
  readonly mcpServers: readonly McpServer[];
  readonly publishSkills: (signal: AbortSignal) => Promise<readonly string[]>;
  readonly createId: () => string;
  readonly toolsToken?: string | undefined;
  readonly onFrame?: FrameTap | undefined;
  readonly environment?: NodeJS.ProcessEnv | undefined;
  readonly tell: (event: SessionEvent) => void;
  readonly now?: () => number;
}
