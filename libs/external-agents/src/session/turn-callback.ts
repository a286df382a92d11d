import type {
  CreateElicitationRequest,
  RequestPermissionRequest,
  RequestPermissionResponse,
  SessionUpdate,
} from '@agentclientprotocol/sdk';
import type { ProviderMessage, RowBody } from '@zorlen/agent-host/contract';
import {
  askOutcomeOf,
  recordAsk,
  settleAsk,
  waitForAnswers,
  type QuestionsStore,
} from '@zorlen/chat';
import { CodedError, isPlainRecord, untilAborted, waitAtMost, type JsonObject } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import type { AgentQuestion, Dialect, OwnActivity } from '../dialects/dialect.ts';
import type { SessionUsage } from '../dialects/session-usage.ts';
import { externalMetadata, sessionMetadata } from '../projection/metadata.ts';
import { providerPermissionPayload } from '../projection/permission-payload.ts';
import type { SessionPresentation } from '../projection/presentation.ts';
import { toJson } from '../projection/tool-facts.ts';
import type { PermissionResolution } from '../projection/tool-calls.ts';
import { createTurnProjection, type ProjectedTurn } from '../projection/turn-projection.ts';
import type { PromptReport } from '../projection/turn-totals.ts';
import { elicitationOf, elicitationResponseOf } from '../requests/elicitation.ts';
import {
  readSessionTextFile,
  writeSessionTextFile,
  type SessionFiles,
} from '../requests/text-files.ts';
import { failureOfError, type AgentFailure } from './failures.ts';
import type { AcpSessionRecord } from './record.ts';

/** What a turn of the chat gives to the agent that works on it. */
export interface TurnSeams extends ProjectedTurn {
  /** Keeps the session with the turn. */
  remember?(record: AcpSessionRecord): Promise<void>;
  readonly questions?: { readonly chatId: string; readonly store: QuestionsStore };
  readonly files: SessionFiles;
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
  /** Lets the session use the application's tools during the turn. Absent when it has none. */
  readonly bind?: ((requestId: string) => () => Promise<void>) | undefined;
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
  const { adapter, dialect, requestId, cwd, opening, sessionMessage, bind } = input;
  const { id: agentId } = adapter;
  /** Sign-ins in a browser, which the agent reports as done. */
  const logins = new Set<string>();
  const draining = new Set<Promise<unknown>>();
  /** Aborts what still waits for the person. */
  const waiting = new AbortController();
  let release: (() => Promise<void>) | undefined;

  const projection = createTurnProjection(seams, {
    agentId,
    dialect,
    createId,
    cwd,
    priorUsage: input.priorUsage,
    ...(bind && { qivMcpServerName }),
    publishSessionState: (presentation) =>
      persist((bodies) => seams.append(bodies), { sessionMessage, agentId }, presentation),
  });

  const binding = (async () => {
    release = bind?.(requestId);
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

  const askPermission = async (
    request: RequestPermissionRequest,
    signal: AbortSignal,
  ): Promise<RequestPermissionResponse> => {
    const terms = await dialect.permission?.(request, { cwd, signal });
    const payload = providerPermissionPayload(request, terms);
    const title = request.toolCall.title ?? 'this step';
    const asked = projection.approve({ prompt: `Allow ${title}?`, payload }, terms?.handle);
    const resolution = await untilAborted(asked, signal);
    const optionId = chooseOption(request, resolution);
    return {
      outcome:
        optionId === undefined ? { outcome: 'cancelled' } : { outcome: 'selected', optionId },
    };
  };

  const serveQuestions = async (
    { ask, cancelled, responseOf }: AgentQuestion,
    signal: AbortSignal,
  ): Promise<object> => {
    const { questions } = seams;
    if (!questions || !ask) return cancelled;
    const { chatId, store } = questions;
    const settle = (outcome: ReturnType<typeof askOutcomeOf>) =>
      settleAsk(store, { chatId, askId: ask.id, outcome });
    try {
      await recordAsk(store, chatId, ask);
      const answers = await waitForAnswers(store, { chatId, ask, signal });
      const answered = responseOf(answers);
      await settle(askOutcomeOf(ask, answers));
      return answered;
    } catch {
      await settle('cancelled').catch(() => undefined);
      return cancelled;
    }
  };

  const elicit = async (request: CreateElicitationRequest, signal: AbortSignal) => {
    if (request.mode === 'url') return offerLogin(request);
    const elicitation = elicitationOf(request, createId());
    const question: AgentQuestion = {
      ask: elicitation?.ask,
      cancelled: { action: elicitation ? 'cancel' : 'decline' },
      responseOf: (answers) => elicitationResponseOf(elicitation!, answers),
    };
    return serveQuestions(question, signal);
  };

  /** The agent waits in its own way until the person has been at that address. */
  const offerLogin = async ({ message, ...request }: CreateElicitationRequest) => {
    const { elicitationId, url } = request as { elicitationId?: unknown; url?: unknown };
    if (typeof elicitationId !== 'string' || typeof url !== 'string' || !/^https?:/i.test(url)) {
      return { action: 'decline' } as const;
    }
    const payload = {
      kind: 'external-agent-login',
      prompt: message,
      agentId,
      context: { url },
    };
    const asked = { interruptId: elicitationId, phase: 'requested', reason: message, payload };
    await seams.append([{ type: 'interrupt.recorded', ...asked } as RowBody]);
    logins.add(elicitationId);
    return { action: 'accept' } as const;
  };

  const answerRequest = (method: string, params: unknown, signal: AbortSignal) => {
    switch (method) {
      case 'session/request_permission':
        return askPermission(params as RequestPermissionRequest, signal);
      case 'elicitation/create':
        return elicit(params as CreateElicitationRequest, signal);
      case 'fs/read_text_file':
        return readSessionTextFile(
          cwd,
          seams.files,
          params as { readonly path: string },
          input.skillRoots,
        ).then((content) => ({ content }));
      case 'fs/write_text_file': {
        const write = params as { readonly path: string; readonly content: string };
        return writeSessionTextFile(cwd, seams.files, write).then(() => ({}));
      }
      default: {
        const question = dialect.question?.(method, params, createId());
        if (question) return serveQuestions(question, signal);
        throw new CodedError('METHOD_NOT_FOUND', `Qiv doesn't answer "${method}".`);
      }
    }
  };

  return {
    /** Rejects when the turn can't begin. */
    ready: binding.catch((error: unknown) => {
      throw Object.assign(new Error('The turn could not begin.'), failureOfError(error, adapter));
    }),

    update: (update: SessionUpdate) => projection.update(update),
    activity: (activity: OwnActivity) => projection.activity(activity),
    sessionState: (presentation: SessionPresentation) => projection.sessionState(presentation),

    /** Answers a request of the agent. */
    serve(method: string, params: unknown, asked: AbortSignal): Promise<unknown> {
      const signal = AbortSignal.any([asked, waiting.signal, seams.signal]);
      const serving = (async () => answerRequest(method, params, signal))().catch(
        (error: unknown) => {
          const refusal = signal.aborted ? refusalOf(method, dialect) : undefined;
          if (refusal) return refusal;
          throw error;
        },
      );
      draining.add(serving);
      const forget = () => draining.delete(serving);
      serving.then(forget, forget);
      return serving;
    },

    /** Nobody waits for the person any more. */
    cancelRequests(): void {
      waiting.abort();
    },

    loginComplete(elicitationId: string): void {
      if (!logins.delete(elicitationId)) return;
      const payload = { outcome: 'approved' } as const;
      const resolved = {
        interruptId: elicitationId,
        phase: 'resolved',
        reason: 'approved',
      } as const;
      seams.append([{ type: 'interrupt.recorded', ...resolved, payload }]).catch(() => undefined); // the end of the run closes it too
    },

    /** Ends what is written of the turn, once all that it was asked is answered. */
    async flush(
      report: PromptReport | undefined,
    ): Promise<{ readonly title?: string | undefined; readonly failure?: AgentFailure }> {
      await Promise.allSettled([binding, ...draining]);
      if (report) projection.report(report);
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

/** The agent's option that stands for what the person has decided. */
export function chooseOption(
  { options }: Pick<RequestPermissionRequest, 'options'>,
  { outcome, optionId }: Pick<PermissionResolution, 'outcome' | 'optionId'>,
): string | undefined {
  const kind = outcome === 'approved' ? 'allow' : 'reject';
  if (optionId !== undefined) {
    const named = options.find((option) => option.optionId === optionId);
    return named?.kind.startsWith(kind) ? optionId : undefined;
  }
  if (outcome === 'cancelled') return undefined;
  return options.find((option) => option.kind === `${kind}_once`)?.optionId;
}

/** What a request gets when there is no turn to answer it. Files then have no owner. */
export function refusalOf(method: string, dialect: Dialect): object | undefined {
  if (method === 'session/request_permission') return { outcome: { outcome: 'cancelled' } };
  if (method === 'elicitation/create') return { action: 'decline' };
  return dialect.question?.(method, undefined, '')?.cancelled;
}

/** Whether the parameters are those of a request or notification of a session. */
export function isOfSession(params: unknown, sessionId: string | undefined): boolean {
  return isPlainRecord(params) && sessionId !== undefined && params.sessionId === sessionId;
}
