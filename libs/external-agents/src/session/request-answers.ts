/*
 * Routes the requests that an agent makes during a turn to what can answer them, and gives the
 * results the shape that the protocol expects. serve joins the abort signals, hands the request on
 * and holds its promise in a set until it settles, which is what settled waits for. Permissions go
 * through the projection, questions through the store, and files through the session's file
 * functions. A sign-in is accepted at once and stays open until loginComplete closes it. refusalOf
 * gives the answers for a turn that has been stopped, and for when no turn runs.
 */
import type {
  CreateElicitationRequest,
  RequestPermissionRequest,
  RequestPermissionResponse,
} from '@agentclientprotocol/sdk';
import type { RowBody } from '@zorlen/agent-host/contract';
import {
  askOutcomeOf,
  recordAsk,
  settleAsk,
  waitForAnswers,
  type QuestionsStore,
} from '@zorlen/chat';
import { CodedError, isPlainRecord, untilAborted } from '@zorlen/core';
import type { AgentQuestion, Dialect } from '../dialects/dialect.ts';
import { providerPermissionPayload } from '../projection/permission-payload.ts';
import type { PermissionResolution } from '../projection/tool-calls.ts';
import type { ProjectedTurn, TurnProjection } from '../projection/turn-projection.ts';
import { elicitationOf, elicitationResponseOf } from '../requests/elicitation.ts';
import {
  readSessionTextFile,
  writeSessionTextFile,
  type KnownTexts,
  type SessionFiles,
} from '../requests/text-files.ts';

/** What answers an agent's requests during a turn. */
export interface AskedTurn extends ProjectedTurn {
  /**
   * Without a store nobody can be asked, and questions get their cancelled answer at once.
   */
  readonly questions?: { readonly chatId: string; readonly store: QuestionsStore };
  readonly files: SessionFiles;
}

interface RequestAnswersOptions {
  readonly adapter: { readonly id: string };
  readonly dialect: Dialect;
  readonly cwd: string;
  readonly skillRoots: readonly string[];
  readonly createId: () => string;
}

/** Answers what an agent asks for during a turn: permissions, questions to the person, sign-ins and files. */
export function createRequestAnswers(
  seams: AskedTurn,
  projection: Pick<TurnProjection, 'approve'>,
  { adapter, dialect, cwd, skillRoots, createId }: RequestAnswersOptions,
) {
  /** Sign-ins in a browser, which the agent reports as done. */
  const logins = new Set<string>();
  const draining = new Set<Promise<unknown>>();
  // Reads and writes of the same turn share this map.
  const known: KnownTexts = new Map();
  /** Aborts what still waits for the person. */
  const waiting = new AbortController();

  const askPermission = async (
    request: RequestPermissionRequest,
    signal: AbortSignal,
  ): Promise<RequestPermissionResponse> => {
    const terms = await dialect.permission?.(request, { cwd, signal });
    const payload = providerPermissionPayload(request, terms);
    const title = request.toolCall.title ?? 'this step';
    const asked = projection.approve({ prompt: `Allow ${title}?`, payload }, terms?.handle);
    // If the wait ends in an error because of an abort, serve turns that into a cancelled outcome.
    const resolution = await untilAborted(asked, signal);
    const optionId = chooseOption(request, resolution);
    return {
      outcome:
        optionId === undefined ? { outcome: 'cancelled' } : { outcome: 'selected', optionId },
    };
  };

  // Records the question, waits for the person, and settles it whichever way it ends. The agent
  // gets the cancelled answer instead of an error when any step fails.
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
      // Built before the question is settled: should this throw, the question is settled as
      // cancelled and not as answered.
      const answered = responseOf(answers);
      await settle(askOutcomeOf(ask, answers));
      return answered;
    } catch {
      // A failure to settle is swallowed, since the agent must still get its answer.
      await settle('cancelled').catch(() => undefined);
      return cancelled;
    }
  };

  const elicit = async (request: CreateElicitationRequest, signal: AbortSignal) => {
    if (request.mode === 'url') return offerLogin(request);
    const elicitation = elicitationOf(request, createId());
    // A form that can't be turned into a question has no ask. serveQuestions then returns before
    // it reaches responseOf, which is why the assertion there holds, and the agent hears 'decline'
    // instead of 'cancel'.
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
    // Only http and https addresses are offered to the person. Other schemes are declined, as are
    // requests without an id, which could never be closed.
    if (typeof elicitationId !== 'string' || typeof url !== 'string' || !/^https?:/i.test(url)) {
      return { action: 'decline' } as const;
    }
    const payload = {
      kind: 'external-agent-login',
      prompt: message,
      agentId: adapter.id,
      context: { url },
    };
    const asked = { interruptId: elicitationId, phase: 'requested', reason: message, payload };
    // The row is written before the agent is told 'accept', so a failed write reaches the agent as
    // an error and leaves no sign-in waiting.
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
          skillRoots,
          known,
        ).then((content) => ({ content }));
      case 'fs/write_text_file': {
        const write = params as { readonly path: string; readonly content: string };
        return writeSessionTextFile(cwd, seams.files, write, dialect.ownNotes, known).then(
          () => ({}),
        );
      }
      default: {
        const question = dialect.question?.(method, params, createId());
        if (question) return serveQuestions(question, signal);
        throw new CodedError('METHOD_NOT_FOUND', `Qiv doesn't answer "${method}".`);
      }
    }
  };

  return {
    serve(method: string, params: unknown, asked: AbortSignal): Promise<unknown> {
      // A request ends with whichever comes first: its own signal, cancel, or the end of the
      // turn's signal.
      const signal = AbortSignal.any([asked, waiting.signal, seams.signal]);
      // The async wrapper turns an error that answerRequest throws at once, as for an unknown
      // method, into a rejection that goes the same way as later ones.
      const serving = (async () => answerRequest(method, params, signal))().catch(
        (error: unknown) => {
          // After an abort the agent gets a proper refusal in place of an error. File requests
          // have none, so their error is passed on.
          const refusal = signal.aborted ? refusalOf(method, dialect) : undefined;
          if (refusal) return refusal;
          throw error;
        },
      );
      draining.add(serving);
      const forget = () => draining.delete(serving);
      // Handles both outcomes, so this second promise can't reject unhandled. The caller still
      // sees the failure through the one that is returned.
      serving.then(forget, forget);
      return serving;
    },

    /** Nobody waits for the person any more. */
    cancel(): void {
      waiting.abort();
    },

    /** Settles when all that was asked until now is answered. */
    async settled(): Promise<void> {
      await Promise.allSettled(draining);
    },

    loginComplete(elicitationId: string): void {
      // Deleting tells whether the sign-in was open, so an unknown id or a second report writes
      // nothing.
      if (!logins.delete(elicitationId)) return;
      const payload = { outcome: 'approved' } as const;
      const resolved = {
        interruptId: elicitationId,
        phase: 'resolved',
        reason: 'approved',
      } as const;
      seams.append([{ type: 'interrupt.recorded', ...resolved, payload }]).catch(() => undefined); // the end of the run closes it too
    },
  };
}

/** The agent's option that stands for what the person has decided. */
export function chooseOption(
  { options }: Pick<RequestPermissionRequest, 'options'>,
  { outcome, optionId }: Pick<PermissionResolution, 'outcome' | 'optionId'>,
): string | undefined {
  // Every outcome other than an approval counts as a rejection here, a cancelled one included if
  // it names an option.
  const kind = outcome === 'approved' ? 'allow' : 'reject';
  if (optionId !== undefined) {
    const named = options.find((option) => option.optionId === optionId);
    // The named option must agree with the decision. An approval that names a "reject_once" option
    // gives undefined, which askPermission reports as cancelled.
    return named?.kind.startsWith(kind) ? optionId : undefined;
  }
  if (outcome === 'cancelled') return undefined;
  // Without a named option only a one-time kind is picked. A lasting one such as "allow_always"
  // needs to be named.
  return options.find((option) => option.kind === `${kind}_once`)?.optionId;
}

/** What a request gets when there is no turn to answer it. Files then have no owner. */
export function refusalOf(method: string, dialect: Dialect): object | undefined {
  if (method === 'session/request_permission') return { outcome: { outcome: 'cancelled' } };
  if (method === 'elicitation/create') return { action: 'decline' };
  // Only the cancelled answer is used, so the question is built without parameters and with an
  // empty id.
  return dialect.question?.(method, undefined, '')?.cancelled;
}

/** Whether the parameters are those of a request or notification of a session. */
export function isOfSession(params: unknown, sessionId: string | undefined): boolean {
  // The check for undefined keeps parameters without a session id from matching before a session
  // is open.
  return isPlainRecord(params) && sessionId !== undefined && params.sessionId === sessionId;
}
