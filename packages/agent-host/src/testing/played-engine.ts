import type { AssistantMessage, UserMessage } from '../contract/messages.ts';
import type { RowBody } from '../contract/rows.ts';
import {
  steerMessageId,
  type AbortReason,
  type ApprovalResolution,
  type Turn,
  type TurnEngine,
} from '../contract/turn-engine.ts';

export interface PlayedTurn extends Turn {
  readonly aborts: readonly AbortReason[];
  /** The commands whose words the engine was given. */
  readonly steers: readonly string[];
  readonly decisions: readonly ApprovalResolution[];
  /** Adds the person's message to the history, as an agent does before it asks its model. */
  commit(): Promise<void>;
  /** Adds an answer and completes the turn. */
  answer(text: string): Promise<void>;
}

export interface PlayedEngineOptions {
  /** What the engine does with a turn. By default it waits for the test. */
  readonly run?: (turn: PlayedTurn) => Promise<void>;
  /** Goes on whatever it is told. */
  readonly ignoresAborts?: boolean;
  /** Never passes the person's words on. */
  readonly ignoresSteers?: boolean;
}

/** An engine that answers as the test says. */
export function createPlayedEngine(options: PlayedEngineOptions = {}) {
  const turns: PlayedTurn[] = [];
  const { run, ignoresAborts = false, ignoresSteers = false } = options;

  const engine: TurnEngine = {
    start(turn) {
      const aborts: AbortReason[] = [];
      const steers: string[] = [];
      const decisions: ApprovalResolution[] = [];
      let isCommitted = turn.mode === 'continue';
      const commit = async (): Promise<void> => {
        if (isCommitted) return;
        isCommitted = true;
        await turn.chat.append([await committedTurn(turn)]);
      };
      const played: PlayedTurn = {
        ...turn,
        aborts,
        steers,
        decisions,
        commit,
        async answer(text) {
          await commit();
          await turn.chat.append([{ type: 'message.appended', message: answerOf(turn, text) }]);
          turn.report({ type: 'agentEnded', outcome: 'completed', stopReason: 'stop' });
        },
      };
      turns.push(played);
      void run?.(played).catch((error: unknown) => {
        const failure = { message: String(error) };
        turn.report({ type: 'agentEnded', outcome: 'failed', failure });
      });
      return {
        steer(commandId, content) {
          steers.push(commandId);
          if (ignoresSteers) return;
          const message: UserMessage = { id: steerMessageId(commandId), role: 'user', content };
          // The turn may have ended meanwhile. Then the host answers the command.
          turn.chat.append([{ type: 'message.appended', message }]).catch(() => undefined);
        },
        abort(reason) {
          aborts.push(reason);
          if (!ignoresAborts) turn.report({ type: 'agentEnded', outcome: 'aborted' });
        },
        decide: (resolution) => void decisions.push(resolution),
      };
    },
  };
  return { ...engine, turns };
}

async function committedTurn({ chat, message }: Turn): Promise<RowBody> {
  const retainedMessageIds = (await chat.history()).map(({ id }) => id);
  return { type: 'turn.history-projection-committed', retainedMessageIds, message, context: {} };
}

function answerOf({ key }: Turn, text: string): AssistantMessage {
  return {
    id: `answer of ${key.runId}:${key.attempt}`,
    role: 'assistant',
    content: [{ type: 'text', text }],
    metadata: { stopReason: 'stop' },
  };
}
