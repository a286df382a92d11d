// One run of Qiv's own agent for one attempt: the person's words, the model's answers and the tools' results, each
// written into the chat before it counts.

import {
  runAgentLoopContinue,
  type AgentContext,
  type AgentEvent,
  type AgentLoopConfig,
  type StreamFn,
} from '@earendil-works/pi-agent-core';
import {
  createInitialSystemMessage,
  getCurrentSystemPrompt,
  type AssistantMessage as LoopAnswer,
  type Message as LoopMessage,
  type Api,
  type Model,
} from '@earendil-works/pi-ai';
import { toolNames, type SkillMetadata, type ToolRegistry } from '@zorlen/chat/contract';
import { randomUuid } from '@zorlen/core';
import { Compaction } from '../context/compaction/compaction.ts';
import { DocumentSentinels } from '../context/documents.ts';
import type { ModelRefusals, RefusedAttachments } from '../context/refused-attachments.ts';
import { codedFailureDetail } from '../contract/failure-detail.ts';
import { transportFailureOfRun } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import type { LiveEvent, WithoutRun } from '../contract/live-events.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';
import type { OwnAgentConfiguration } from '../contract/run-configuration.ts';
import {
  steerMessageId,
  type AbortReason,
  type Turn,
  type TurnReport,
} from '../contract/turn-engine.ts';
import { gatewayModelFor } from '../gateway/model-record.ts';
import type { ModelGatewayTransport, ModelRequest } from '../gateway/model-request.ts';
import { resultDetailsOf, toProviderMessage } from '../messages/conversion.ts';
import type { ApprovalNotes } from './approval-notes.ts';
import { approvingTools } from './approving-tools.ts';
import { EarlyTools } from './early-tools.ts';
import { EventRows } from './event-rows.ts';
import { HistoryProjection } from './history-projection.ts';
import { HistoryView } from './history-view.ts';
import { installCompaction } from './install-compaction.ts';
import { callIdsIn, hasAnswered, lostResults } from './known-calls.ts';
import {
  createAgentTools,
  interrupted,
  loopResultOf,
  postponed,
  readToolInput,
  unofferedResult,
  type SessionTool,
} from './loop-tools.ts';
import { withKnownFiles } from './known-files.ts';
import { leaveOutRefused } from './leave-out-refused.ts';
import { composeModelCallMiddleware, type ModelCallMiddleware } from './model-call-middleware.ts';
import { ModelCalls } from './model-calls.ts';
import { systemClock, type SessionClock } from './next-within.ts';
import { OwnWords } from './own-words.ts';
import { PaidCalls } from './paid-calls.ts';
import type { ReadablePictures } from './readable-pictures.ts';
import { withReadDedup } from './read-dedup.ts';
import {
  foldRecentSkills,
  recentSkillIn,
  resolveRecentSkills,
  type RecentSkill,
} from './recent-skills.ts';
import { createSessionRecord, type SessionRecord } from './record.ts';
import { createInterruptRecoveryMessage } from './recovery-reminder.ts';
import { createResultBudget } from './result-budget.ts';
import { Safeguards } from './safeguards.ts';
import { answersSincePause } from './texts/approval-answers.ts';
import { safeguardMessage } from './texts/safeguards.ts';
import { skillMessages } from './texts/skills.ts';
import { snapshotMessage } from './texts/snapshot.ts';
import { committedSystemPrompt, turnContextRow, type ContextMessages } from './turn-context.ts';

/**
 * What a session is built from. The turn brings the chat, the configuration and the live channel.
 * The other fields come from the host.
 */
export interface SessionOptions {
  readonly turn: Turn;
  readonly transport: ModelGatewayTransport;
  /** The application's version. */
  readonly release: string;
  /**
   * Asked once, when the session is built. A resumed turn replaces the answer by the prompt that
   * was committed with it, if there is one.
   */
  readonly systemPromptFor: (seesPictures: boolean) => string;
  /**
   * The session wraps it for the model's calls, but asks it directly when it reads recent skills.
   */
  readonly registry: ToolRegistry;
  /** All tools that there are, in the order in which models are told of them. */
  readonly definitions: readonly SessionTool[];
  /** Where the agent works, as its own commands name it. */
  readonly folders: readonly string[];
  /** The skills that the agent can read where it works. */
  readonly skills?: () => Promise<readonly SkillMetadata[]>;
  /**
   * Used in two places: for what the person has answered since a pause, and around the tools that
   * need an approval.
   */
  readonly approvals: ApprovalNotes;
  /** Signs what only models are told. */
  readonly secret: string;
  /**
   * What this model has turned out not to take. It is read again for each request, so something
   * learnt in the middle of a run counts from the next request on.
   */
  readonly refusals: RefusedAttachments;
  readonly pictures: ReadablePictures;
  readonly clock?: SessionClock;
}

export type TurnEnd = Omit<Extract<TurnReport, { readonly type: 'agentEnded' }>, 'type'>;

/**
 * An instance serves a single call of run, since neither its stop signal nor the reason of a
 * safeguard is ever reset. The record is what the parts share: the loop's events, early calls,
 * compaction and safeguards write to it, and the messages for the next answer are read back
 * through the compaction, not taken from the loop's own list. Steering and stopping come from
 * outside while run is under way.
 */
export class AgentSession {
  readonly #options: SessionOptions;
  readonly #configuration: OwnAgentConfiguration;
  readonly #model: Model<Api>;
  readonly #own: OwnWords;
  readonly #record: SessionRecord;
  readonly #rows: EventRows;
  /**
   * The view, the model calls and each request have to share this one, so that they all know the
   * same documents by the same marks.
   */
  readonly #sentinels = new DocumentSentinels();
  readonly #view: HistoryView;
  readonly #offered: readonly SessionTool[];
  readonly #early: EarlyTools;
  readonly #stopping = new AbortController();
  /**
   * Words that wait for the loop. It takes them all at once and leaves the list empty, so none is
   * handed over twice.
   */
  readonly #steering: LoopMessage[] = [];
  readonly #projection: HistoryProjection;
  readonly #compaction: ReturnType<typeof installCompaction>;
  readonly #safeguards: Safeguards;
  readonly #calls: ModelCalls;
  readonly #refusals: ModelRefusals;
  /**
   * The call ids that stood in the chat when the turn began. They go along with each request to
   * the model.
   */
  #knownCallIds = new Set<string>();
  /**
   * Replaced after each answer, so the calls of one answer draw on one budget together.
   */
  #resultBudget: ReturnType<typeof createResultBudget>;
  #lastAnswer: LoopAnswer | undefined;
  #systemPrompt: string;
  /** What calls answer that the end of the turn stops. */
  #stoppedResult = interrupted;
  /** Why a safeguard has ended the turn. */
  #circling: string | undefined;

  constructor(options: SessionOptions) {
    const { turn, transport, definitions } = options;
    this.#options = options;
    this.#configuration = turn.configuration as OwnAgentConfiguration;
    const { model, allowedTools } = this.#configuration;
    this.#model = gatewayModelFor({ request: model, transport });
    this.#refusals = options.refusals.of(this.#model);
    // Both have to hold: the model's record lists images, and the model hasn't refused them
    // before. The prompt and the offered tools are fixed by this for the whole session.
    const seesPictures = this.#model.input.includes('image') && this.#refusals.seesPictures;
    this.#systemPrompt = options.systemPromptFor(seesPictures);
    this.#own = new OwnWords(options.secret, turn.key.chatId);
    this.#record = createSessionRecord(turn.chat, this.#own);
    this.#rows = new EventRows(this.#record, randomUuid);
    this.#view = new HistoryView({
      chatId: turn.key.chatId,
      readAttachment: (path) => this.#readAttachment(path),
      sentinels: this.#sentinels,
      refusals: this.#refusals,
    });
    // Without a list of allowed tools all usable ones are offered, while an empty list allows
    // none. A model that sees no pictures has no use for a screenshot. The order of the
    // definitions is kept.
    this.#offered = definitions.filter(
      ({ name, isUsable }) =>
        isUsable &&
        (allowedTools?.includes(name) ?? true) &&
        (seesPictures || name !== toolNames.screenshot),
    );
    this.#resultBudget = this.#newResultBudget();
    // Built after the offered tools, which it needs. Its registry reads the budget at each call,
    // so a budget that is replaced later still counts.
    this.#early = new EarlyTools({
      tools: createAgentTools({
        definitions: this.#offered,
        registry: this.#registry(),
        runId: turn.key.runId,
        chatId: turn.key.chatId,
        // A function, since an abort may choose another result long after the tools were made.
        stopped: () => this.#stoppedResult,
      }),
      record: this.#record,
      rows: this.#rows,
      publish: (event) => this.#publish(event),
    });
    const { funding } = transport;
    const { clock = systemClock } = options;
    const record = this.#record;
    this.#calls = new ModelCalls({
      turn,
      transport,
      release: options.release,
      model: this.#model,
      clock,
      signal: this.#signal,
      paidCalls:
        funding?.type === 'funded'
          ? new PaidCalls({ record, funding, key: turn.key, clock })
          : undefined,
      documents: this.#view.documents,
      sentinels: this.#sentinels,
      publish: (event) => this.#publish(event),
      prestartTool: (call) => this.#early.prestartTool(call),
      // Looks among all definitions, not just the offered ones, so the input of a tool that this
      // model may not use is read in the same way. The input of an unknown tool stays as it came.
      readInput: (toolName, input) => {
        const tool = definitions.find(({ name }) => name === toolName);
        return tool ? readToolInput(tool, input, options.folders) : input;
      },
    });
    this.#projection = new HistoryProjection({
      record: this.#record,
      own: this.#own,
      view: this.#view,
      model: this.#model,
      // Asked for anew, as the beginning of a resumed turn may still replace the prompt.
      systemMessage: () => this.#systemMessage(),
    });
    this.#compaction = installCompaction({
      compaction: new Compaction({
        model: this.#model,
        identities: this.#record.messages,
        rows: () => this.#record.events(),
        append: (body) => this.#record.append(body),
        complete: this.#calls.complete,
      }),
      model: this.#model,
      projectHistory: () => this.#projection.read(),
      // An answer that is thrown away may already have started calls. They have to come to an end
      // before its place is taken.
      settleDiscardedToolCalls: () => this.#early.settlePrestartedTools(),
    });
    // Run and attempt go into the id of each nudge, as in "written-call:run.2:1". Otherwise the
    // first nudge of a second attempt would have the id of one that is already in the chat.
    this.#safeguards = new Safeguards(`${turn.key.runId}.${turn.key.attempt}`, this.#offered);
  }

  /** Settles once everything that the turn did stands in the chat. */
  async run(): Promise<TurnEnd> {
    // Two layers: the inner one makes sure that calls are settled and rows are saved however the
    // loop ends, and the outer one turns an error into an end. An error from the saving itself
    // also ends up as a failure.
    try {
      try {
        const messages = await this.#begin();
        if (!messages) return { outcome: 'aborted' };
        await this.#loop(messages);
        // One loop can end with an answer that broke off. As long as the server can be waited for,
        // the next loop starts from the chat as it stands by then.
        while (await this.#canGoOn()) await this.#loop(await this.#takeUp());
      } finally {
        // Settling comes first, since calls that started early may still write their results, and
        // the save has to cover those.
        await this.#early.settlePrestartedTools();
        await this.#record.saved();
      }
      return await this.#end();
    } catch (error) {
      // Once the turn is stopped, errors are taken as a consequence of the stop, not as a failure
      // of their own.
      if (this.#signal.aborted) return { outcome: 'aborted' };
      return { outcome: 'failed', failure: codedFailureDetail(error) };
    }
  }

  /** The model gets the words before its next answer. */
  steer(commandId: string, content: string): void {
    const message: LoopMessage = { role: 'user', content, timestamp: Date.now() };
    // The id comes from the command, and has to be set before the loop sees the message, as its
    // row is written under it.
    this.#record.messages.set(message, steerMessageId(commandId));
    this.#steering.push(message);
    // The person's words set the count of answers in vain back to zero, while counts of repeated
    // calls go on.
    this.#safeguards.hearPerson();
  }

  /**
   * The signal comes last: its listeners run at once, and calls that it stops read the result
   * chosen here. A session that is relinquished also closes its record first, so that stopping
   * writes nothing more.
   */
  abort(reason: AbortReason): void {
    if (reason === 'relinquish') this.#record.close();
    if (reason === 'interrupt') this.#stoppedResult = postponed;
    this.#stopping.abort();
  }

  get #signal(): AbortSignal {
    return this.#stopping.signal;
  }

  /** Writes what the turn begins with, and returns the messages that the model gets. Nothing when it was stopped. */
  async #begin(): Promise<LoopMessage[] | undefined> {
    const { turn } = this.#options;
    if (this.#signal.aborted) return undefined;
    // Read before anything is added, so the known calls are those of earlier work alone.
    const rows = await this.#record.events();
    this.#knownCallIds = callIdsIn(rows);
    // A call whose result was lost gets one here, before the history is read for reminders and for
    // the model. The model would otherwise find a call without an answer.
    for (const lost of lostResults(await this.#record.history(), randomUuid, Date.now())) {
      this.#rows.write(lost);
    }
    const { runId } = turn.key;
    const answers = answersSincePause(rows, {
      runId,
      isNewRun: turn.mode === 'turn',
      isNoted: await this.#options.approvals.answersOf(turn.key.chatId),
      callIds: this.#knownCallIds,
    });
    const recovery = await this.#recoveryReminder();
    // Written before the new message of the person, so the model reads what happened to the last
    // turn first and the new wish after it.
    for (const reminder of [answers, recovery]) if (reminder) this.#rows.write(reminder);
    if (turn.mode === 'continue') {
      const { isOwnContext } = this.#own;
      // A resumed turn goes on under the prompt it was committed with, so the beginning of what
      // the model has seen stays the same. The new prompt is the fallback when no such row of our
      // own is found.
      this.#systemPrompt =
        committedSystemPrompt(rows, turn.message.id, isOwnContext) ?? this.#systemPrompt;
    } else {
      const context = {
        systemPrompt: this.#systemPrompt,
        configuration: this.#configuration,
        ...(await this.#contextMessages(rows)),
      };
      // The history is read again here, so the retained ids include the lost results and reminders
      // that were written just above.
      this.#record.append({
        type: 'turn.history-projection-committed',
        retainedMessageIds: (await this.#record.history()).map(({ id }) => id),
        message: turn.message,
        context: turnContextRow(context),
      });
    }
    // Reading skills and rows takes time, and a stop may have come meanwhile. What was written
    // stays in the chat.
    return this.#signal.aborted ? undefined : this.#messagesToGoOnFrom();
  }

  async #messagesToGoOnFrom(): Promise<LoopMessage[]> {
    // After "user, answer cut off" the answer is dropped and the loop starts from the user's
    // words. The chat itself keeps the answer.
    const messages = await this.#compaction.prepareTurn(this.#signal);
    // The loop goes on from words or results. An answer at the end is one that was cut off before any.
    while (messages.at(-1)?.role === 'assistant') messages.pop();
    return messages;
  }

  /** Waits for the model's server after an answer that broke off. */
  async #canGoOn(): Promise<boolean> {
    // No further loop after a stop or a safeguard's end, nor when no answer has come at all.
    // Otherwise the last answer decides whether waiting makes sense.
    if (this.#signal.aborted || this.#circling !== undefined || !this.#lastAnswer) return false;
    await this.#early.settlePrestartedTools();
    return this.#calls.waitToGoOn(this.#lastAnswer);
  }

  /** Goes on after an answer that broke off, as if the person had resumed the turn. */
  async #takeUp(): Promise<LoopMessage[]> {
    // Has to be written before the messages are read, or the model wouldn't get it.
    const reminder = await this.#recoveryReminder();
    if (reminder) this.#rows.write(reminder);
    return this.#messagesToGoOnFrom();
  }

  async #contextMessages(rows: readonly (ChatLogRow | OpaqueRow)[]): Promise<ContextMessages> {
    const { turn, skills } = this.#options;
    // A model without the tool for skills isn't told of any, and the host isn't even asked for
    // them.
    const canUseSkills = this.#offered.some(({ name }) => name === toolNames.useSkill);
    const offered = ((canUseSkills && (await skills?.())) || []).filter(({ enabled }) => enabled);
    const read = await resolveRecentSkills({
      store: { load: async () => foldRecentSkills(rows) },
      chatId: turn.key.chatId,
      currentSkills: offered,
    });
    // Read side by side, yet kept in order. A skill that can't be read brings an empty list, which
    // disappears when the lists are joined.
    const recent = (await Promise.all(read.map((skill) => this.#readSkill(skill)))).flat();
    const turnId = turn.message.id;
    const { initialMessages, postCompactionMessages } = skillMessages({ turnId, offered, recent });
    const { snapshot } = this.#configuration;
    const { branch } = turn.placement ?? {};
    // Comes after the skills in both lists, so what the person sees stands closest to their words.
    // Without a snapshot nothing is added.
    const seen = (snapshot && snapshotMessage(turnId, snapshot, branch)) ?? [];
    return {
      initialMessages: [...initialMessages, seen].flat(),
      postCompactionMessages: [...postCompactionMessages, seen].flat(),
    };
  }

  /** Reads a skill anew: the chat may claim that it says something else. */
  async #readSkill({ skillName }: RecentSkill): Promise<readonly RecentSkill[]> {
    // Goes to the registry itself, so neither approvals nor the budget for results apply to this
    // reading.
    const { registry, turn } = this.#options;
    const { runId, chatId } = turn.key;
    const reading = registry.invoke({
      toolCallId: `skill of ${turn.message.id}`,
      toolName: toolNames.useSkill,
      input: { skillName },
      signal: this.#signal,
      runId,
      chatId,
    });
    const read = await reading.catch(() => undefined); // the agent can still read it itself
    const skill = read && !read.isError ? recentSkillIn(read.content) : undefined;
    return skill ? [skill] : [];
  }

  async #loop(messages: LoopMessage[]): Promise<void> {
    const context: AgentContext = { messages, tools: this.#early.loopTools };
    await runAgentLoopContinue(
      context,
      {
        model: this.#model,
        convertToLlm: (all) => all as LoopMessage[],
        // Emptied in place, since steer pushes into the same list while the loop runs.
        getSteeringMessages: async () => this.#steering.splice(0),
        finishTurn: (turn) => this.#finishTurn(turn),
        // The loop's own list is given up for the one read from the chat, which also has the
        // reminders and a compaction's effect.
        prepareNextTurn: async ({ context }) => ({ context: await this.#prepareNextTurn(context) }),
      },
      (event) => this.#take(event),
      this.#signal,
      composeModelCallMiddleware(this.#stream, [
        this.#answerStop,
        this.#compaction.wrapStreamFn,
        this.#calls.askPatiently,
        leaveOutRefused({
          refusals: this.#refusals,
          history: () => this.#record.history(),
          // Reads the projection anew, so that what was refused can be left out, and copies the
          // list for the caller.
          lessen: async () => [...(await this.#projection.read()).sent],
          tell: (leftOut) => this.#publish({ type: 'left-out', ...leftOut }),
        }),
      ]),
    );
  }

  /**
   * Stopped while it waits for a busy server, a turn ends by the same answer as one that is stopped while the model is
   * asked. The next turn tells of it.
   */
  readonly #answerStop: ModelCallMiddleware = async (request, next) => {
    try {
      // An error without a stop is passed on as it is. After a stop the next step is asked once
      // more, now with a signal that is already aborted, and its outcome counts.
      return await next(request);
    } catch (error) {
      if (!this.#signal.aborted) throw error;
      return next(request);
    }
  };

  readonly #finishTurn: NonNullable<AgentLoopConfig['finishTurn']> = ({ context, toolResults }) => {
    // A stopped turn isn't judged, so its interrupted calls don't count against the agent.
    if (this.#signal.aborted) return { action: 'end' };
    // Looking moves the counters on, so it has to happen once per answer.
    const decision = this.#safeguards.observe(context.messages, toolResults);
    if (!decision) return undefined;
    const { signature: safeguardId, reminder } = decision;
    // An end can bring a reminder too, as with calls written as text. Then two rows with the same
    // id are written: the nudge first, for a resumed turn, and the end after it.
    if (reminder !== undefined) {
      const message = safeguardMessage(safeguardId, reminder, Date.now());
      const body = { safeguardId, action: 'nudge', reason: reminder, message } as const;
      this.#record.append({ type: 'safeguard.recorded', ...body });
    }
    // Asks for another answer even if this one made no calls, after which the loop would otherwise
    // be done.
    if (decision.action === 'nudge') return { action: 'continue' };
    const { reason } = decision;
    this.#record.append({ type: 'safeguard.recorded', safeguardId, action: 'terminate', reason });
    // Kept for two others: it prevents another loop, and makes the turn end as failed whatever the
    // last answer was.
    this.#circling = reason;
    return { action: 'end' };
  };

  async #take(event: AgentEvent): Promise<void> {
    if (event.type === 'tool_execution_update') return this.#publishProgress(event);
    // Has to come before the row is written, as it changes the result of the event in place.
    if (event.type === 'tool_execution_end') this.#answerForLoop(event);
    this.#rows.appendAgentEvent(event);
    // Calls that were started early are left out here, since they are already running by the time
    // of this event.
    if (event.type === 'tool_execution_start' && !this.#early.isStarted(event.toolCallId)) {
      await this.#record.saved(); // no tool runs before its input stands in the chat
    }
    if (event.type !== 'message_end' || event.message.role !== 'assistant') return;
    this.#lastAnswer = event.message;
    this.#resultBudget = this.#newResultBudget();
  }

  #publishProgress({
    toolCallId,
    toolName,
    partialResult,
  }: Extract<AgentEvent, { readonly type: 'tool_execution_update' }>): void {
    // Progress is tied to the message that holds the call. It is shown live and not written, so
    // without an answer or details it is dropped.
    const answer = this.#lastAnswer;
    const details = resultDetailsOf(partialResult);
    if (!answer || !details) return;
    const { content: output, isError } = details;
    const messageId = this.#record.messages.id(answer);
    // The position among all blocks of the answer: a call after one text has the index 1.
    const contentIndex = answer.content.findIndex(
      (block) => block.type === 'toolCall' && block.id === toolCallId,
    );
    const place = { messageId, contentIndex, toolCallId, toolName };
    this.#publish({ type: 'tool-output-update', ...place, output, isError });
  }

  /** The loop answers calls itself that it can't or mustn't start. The model gets our own words for them. */
  #answerForLoop(event: Extract<AgentEvent, { readonly type: 'tool_execution_end' }>): void {
    const { toolName, result } = event;
    // A result with our details comes from our own tools and is left alone.
    if (resultDetailsOf(result)) return;
    const isOffered = this.#offered.some(({ name }) => name === toolName);
    const known = new Set(this.#options.definitions.map(({ name }) => name));
    // The stop goes first, whatever tool was called. Otherwise an offered tool keeps the loop's
    // words, for example about input that doesn't fit, and another one is told apart by whether it
    // exists at all.
    const answer = this.#signal.aborted
      ? this.#stoppedResult
      : isOffered
        ? undefined
        : unofferedResult(toolName, known);
    if (answer) Object.assign(result, loopResultOf(answer, false));
  }

  readonly #stream: StreamFn = (_model, { messages }) =>
    this.#calls.answer(this.#requestFor(messages), this.#knownCallIds);

  async #readAttachment(path: string): Promise<Uint8Array> {
    const { turn, pictures } = this.#options;
    const bytes = await turn.chat.readAttachment(path);
    return pictures.forWire(this.#model.api, { path, bytes, chat: turn.chat });
  }

  #requestFor(messages: readonly LoopMessage[]): ModelRequest {
    const { toolChoice, model } = this.#configuration;
    const { documents } = this.#view;
    // The model's settings come first, so that the input can override them: a model said to take
    // images is sent as text only once it has refused them. The system message is taken out of the
    // list and travels as the prompt. Messages go out in their stored form where there is one, so
    // they look the same from request to request.
    return {
      ...model,
      ...(!this.#refusals.seesPictures && { input: ['text'] }),
      hasStrictTemplate: this.#refusals.hasStrictTemplate,
      systemPrompt: getCurrentSystemPrompt([...messages]),
      messages: messages
        .filter(({ role }) => role !== 'system')
        .map(
          (message) =>
            this.#projection.storedFormOf(message) ??
            toProviderMessage(message, this.#record.messages),
        )
        .map((message) =>
          this.#refusals.isSealed(message.id) ? asOfOtherModel(message) : message,
        ),
      tools: this.#offered,
      ...(toolChoice && { toolChoice }),
      documents,
      sentinels: this.#sentinels,
    };
  }

  async #prepareNextTurn({ tools = [] }: AgentContext): Promise<AgentContext> {
    // Same order as at the start of a turn: the reminder is written first, and the messages are
    // read afterwards.
    const reminder = await this.#recoveryReminder();
    if (reminder) this.#rows.write(reminder);
    return { messages: await this.#compaction.prepareNextTurn(this.#signal), tools };
  }

  async #recoveryReminder() {
    const messages = await this.#record.history();
    const isResumed = this.#options.turn.mode === 'continue';
    return createInterruptRecoveryMessage({ messages, timestamp: Date.now(), isResumed });
  }

  /** The loop finds the prompt and its own tools in the first message. */
  #systemMessage(): LoopMessage {
    const tools = this.#offered.map(({ name, description, takenInput: parameters }) => {
      return { name, description, parameters };
    });
    return createInitialSystemMessage(this.#systemPrompt, tools)!;
  }

  #registry(): ToolRegistry {
    const { registry, turn, approvals } = this.#options;
    // A call passes the check for repeated reads first, then the one for known files, and reaches
    // the approval and the real tool last. The history is handed over as a function, so each call
    // sees the chat of that moment.
    const approving = approvingTools(registry, turn, approvals);
    const history = () => this.#record.history();
    const tools = withReadDedup(withKnownFiles(approving, history), history);
    return {
      // The budget is looked up at each call. The tools are built just once, and would otherwise
      // keep the first budget for the whole run.
      invoke: (invocation) => tools.invoke({ ...invocation, resultBudget: this.#resultBudget }),
    };
  }

  /** A quarter of what the model can hold, at about four characters a token. */
  #newResultBudget() {
    // The two factors cancel out: a window of 200,000 tokens gives 50,000 tokens, which are about
    // 200,000 characters. That is why the window is passed on unchanged.
    return createResultBudget(this.#model.contextWindow);
  }

  #publish(event: WithoutRun<LiveEvent>): void {
    const { key, publishLive } = this.#options.turn;
    const { chatId, runId } = key;
    // The ids stand behind the event, so those of this turn win.
    publishLive({ ...event, chatId, runId });
  }

  async #end(): Promise<TurnEnd> {
    // Asked first, because the answer on which a safeguard ended the turn may itself have stopped
    // in the ordinary way.
    if (this.#circling !== undefined) {
      const failure = { code: 'AGENT_CIRCLING', message: this.#circling };
      return { outcome: 'failed', failure };
    }
    const answer = this.#lastAnswer;
    // Comes before the check for a stop, so a turn whose answer was already finished counts as
    // completed even if it was stopped right after. An answer cut at its length limit counts as
    // well.
    if (answer?.stopReason === 'stop' || answer?.stopReason === 'length') {
      if (!hasAnswered(await this.#record.events(), this.#options.turn.key.runId)) {
        // One that has completed could not be resumed.
        const failure = { code: 'MODEL_SILENT', message: 'The model answered nothing.' };
        return { outcome: 'failed', stopReason: answer.stopReason, failure };
      }
      return { outcome: 'completed', stopReason: answer.stopReason };
    }
    if (this.#signal.aborted || !answer) return { outcome: 'aborted' };
    const [events, messages] = await Promise.all([this.#record.events(), this.#record.history()]);
    const { runId } = this.#options.turn.key;
    const failure = transportFailureOfRun({ events, messages, runId });
    const message = answer.errorMessage;
    // A failure found in the rows goes before the plain message of the answer. With neither, the
    // end has no failure at all.
    return {
      outcome: 'failed',
      stopReason: answer.stopReason,
      ...(failure ? { failure } : message && { failure: { message } }),
    };
  }
}

/** What another model has thought is sent in plain words. */
function asOfOtherModel<Message extends History[number]>(message: Message): Message {
  // Works on a copy, so the stored message keeps its real model. Applied to messages whose
  // thoughts this model won't take back in sealed form.
  return { ...message, metadata: { ...message.metadata, model: 'another' } };
}
