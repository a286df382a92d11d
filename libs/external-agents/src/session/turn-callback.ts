import type { SessionUpdate } from '@agentclientprotocol/sdk';
import type { ProviderMessage, RowBody } from '@zorlen/agent-host/contract';
import { waitAtMost, type JsonObject, type JsonValue } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { Dialect, OwnActivity } from '../dialects/dialect.ts';
import type { SessionUsage } from '../dialects/session-usage.ts';
import { externalMetadata, sessionMetadata } from '../projection/metadata.ts';
import type { SessionPresentation } from '../projection/presentation.ts';
import { toJson } from '../projection/tool-facts.ts';
import { createTurnProjection } from '../projection/turn-projection.ts';
import type { PromptReport } from '../projection/turn-totals.ts';
import type { TurnOutcome } from './actor.ts';
import { failureOfError, type AgentFailure } from './failures.ts';
import type { AcpSessionRecord } from './record.ts';
import { createRequestAnswers, type AskedTurn } from './request-answers.ts';

/** What a turn of the chat gives to the agent that works on it. */
export interface TurnSeams extends AskedTurn {
  /** Keeps the session with the turn. */
  remember?(record: AcpSessionRecord): Promise<void>;
  /** Lets the session with this token use the application's tools, until the answer is called. */
  useTools?(token: string): () => Promise<void>;
}

export interface CallbackInput {
  readonly requestId: string;
  readonly adapter: AcpAdapter;
  readonly dialect: Dialect;
  readonly cwd: string;
  readonly presentation: SessionPresentation;
  readonly priorUsage?: SessionUsage | undefined;
  /** The record of a session that was opened for the turn. */
  readonly opening?: { readonly record: AcpSessionRecord; readonly notice?: string | undefined };
  /** What the session shows of itself, kept from turn to turn. */
  readonly sessionMessage: SessionMessage;
  readonly skillRoots: readonly string[];
  /** Names the session to the application's tools. Absent when it has none. */
  readonly toolsToken?: string | undefined;
}

export interface SessionMessage {
  readonly id: string;
  /** Whether the log has it. */
  committed: boolean;
}

const RELEASE_MILLISECONDS = 10_000;

export const qivMcpServerName = 'qiv';

export type TurnCallback = ReturnType<typeof createCallbackLogic>;

/** Stands between an agent's session and the chat for one turn. */
export function createCallbackLogic(
  seams: TurnSeams,
  input: CallbackInput,
  createId: () => string,
) {
  const { adapter, dialect, cwd, opening, sessionMessage, toolsToken } = input;
  const { id: agentId } = adapter;
  let release: (() => Promise<void>) | undefined;

  const projection = createTurnProjection(seams, {
    agentId,
    dialect,
    createId,
    cwd,
    priorUsage: input.priorUsage,
    ...(toolsToken !== undefined && { qivMcpServerName }),
    publishSessionState(presentation) {
      const configOptions = toJson(presentation.configOptions) as JsonValue[];
      seams.publishLive?.({ type: 'agent-session', agentId, configOptions });
      return persist((bodies) => seams.append(bodies), { sessionMessage, agentId }, presentation);
    },
  });

  const binding = (async () => {
    if (toolsToken !== undefined) release = seams.useTools?.(toolsToken);
    projection.sessionState(input.presentation);
    if (!opening) return;
    await seams.remember?.(opening.record);
    if (opening.notice === undefined) return;
    const message: ProviderMessage = {
      id: createId(),
      role: 'assistant',
      content: [{ type: 'text', text: opening.notice }],
      metadata: externalMetadata(agentId),
    };
    await seams.append([{ type: 'message.appended', message }]);
  })();
  binding.catch(() => undefined); // told by `ready`

  const requests = createRequestAnswers(seams, projection, { ...input, createId });

  return {
    /** Rejects when the turn can't begin. */
    ready: binding.catch((error: unknown) => {
      throw Object.assign(new Error('The turn could not begin.'), failureOfError(error, adapter));
    }),

    update: (update: SessionUpdate) => projection.update(update),
    activity: (activity: OwnActivity) => projection.activity(activity),
    sessionState: (presentation: SessionPresentation) => projection.sessionState(presentation),

    serve: requests.serve,
    loginComplete: requests.loginComplete,
    /** Nobody waits for the person any more. */
    cancelRequests: requests.cancel,

    /** Ends what is written of the turn, once all that it was asked is answered. */
    async flush(
      report: PromptReport | undefined,
      outcome: TurnOutcome,
    ): Promise<{ readonly title?: string | undefined; readonly failure?: AgentFailure }> {
      await Promise.allSettled([binding, requests.settled()]);
      if (report) projection.report(report);
      projection.ended(outcome.ok ? { isStopped: outcome.stopReason === 'cancelled' } : outcome);
      let failure: AgentFailure | undefined;
      try {
        await projection.flush().catch(() => projection.flush());
      } catch (error) {
        failure = failureOfError(error, adapter);
      }
      // A tool that doesn't end when told must not keep the turn open.
      if (release)
        await waitAtMost(
          RELEASE_MILLISECONDS,
          release().catch(() => undefined),
        );
      return { title: projection.title, ...(failure && { failure }) };
    },

    async record(
      record: AcpSessionRecord,
      { required }: { readonly required: boolean },
    ): Promise<AgentFailure | undefined> {
      try {
        await seams.remember?.(record);
        return undefined;
      } catch (error) {
        return required ? failureOfError(error, adapter) : undefined;
      }
    },
  };
}

/** Writes the message that shows the session: once, and then in its place. */
export async function persist(
  write: (bodies: readonly RowBody[]) => Promise<void>,
  {
    sessionMessage,
    agentId,
  }: { readonly sessionMessage: SessionMessage; readonly agentId: string },
  presentation: SessionPresentation,
): Promise<void> {
  const { hostId, sessionId, title, plan, modeId, modes, commands, configOptions } = presentation;
  const shown = { hostId, commands, configOptions, sessionId, title, plan, modeId, modes };
  const block = toJson({ type: 'acp-session', agentId, ...shown }) as JsonObject;
  const { id } = sessionMessage;
  const message = {
    id,
    role: 'assistant',
    content: [block],
    metadata: sessionMetadata(agentId),
  } as unknown as ProviderMessage;
  await write([
    sessionMessage.committed
      ? { type: 'message.envelope-replaced', messageId: id, replacement: message }
      : { type: 'message.appended', message },
  ]);
  sessionMessage.committed = true;
}
