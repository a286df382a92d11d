import { batch, computed, signal, type ReadonlySignal } from '@preact/signals';
import {
  askedApprovalOf,
  canResume,
  classifyLogRow,
  currentRunOf,
  emptyChatLedger,
  endsRun,
  foldReadAnswer,
  maxUploadBytes,
  steerMessageId,
  type AgentSessionEvent,
  type AskedApproval,
  type AttachDetails,
  type ChatLedger,
  type CommandAnswer,
  type CommandPayload,
  type LeftOutEvent,
  type LiveEvent,
  type ModelSelection,
  type ModelWait,
  type OutsideAgentConfiguration,
  type ProjectSnapshot,
  type RunConfiguration,
  type RunCommandType,
  type SentMessage,
  type ToolOutputMessage,
} from '@zorlen/agent-host/contract';
import { toolNames } from '@zorlen/chat/contract';
import type { Answer, Ask, QuestionsStore } from '@zorlen/chat/questions';
import { codeOf, randomUuid, type JsonValue } from '@zorlen/core';
import type { AgentChannel } from '../project/agent-channel.ts';
import { followService } from '../project/follow-service.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import type { GivenFile } from './attachments.tsx';
import { wordsOfDelay } from './failure-words.ts';
import { liveAnswerAfter, type LiveAnswer } from './live-answer.ts';
import { answerInWords, giveAnswers, openAsks, type FilledIn } from './open-questions.ts';
import { isWholeAnswer, Transcript, type Decisions, type Entry } from './transcript.ts';

/** Who answers: a model of Qiv's own agent, or an agent of another maker. */
export type Answerer = ModelSelection | OutsideAgentConfiguration['agent'];

/** What the last run of a chat does. */
export type RunView =
  | { readonly name: 'none' }
  | { readonly name: 'working' | 'stopping'; readonly runId: string }
  /** The run's host ended without a word, and nobody works on it. */
  | { readonly name: 'abandoned'; readonly runId: string }
  /** The run waits for the person's answers. */
  | { readonly name: 'paused'; readonly runId: string }
  | { readonly name: 'over'; readonly runId: string; readonly canResume: boolean };

/** What goes on in a chat: its agent works, or waits for the person. */
export type ChatActivity = 'works' | 'waits';

/** Words that aren't in the log yet: the agent has still to read them. */
export interface WaitingWords {
  /** The id of their message in the log. */
  readonly id: string;
  readonly text: string;
}

const SAVING_MILLISECONDS = 1000; // between two looks whether the agent can begin
const ROWS_AT_ONCE = 500;
const BYTES_AT_ONCE = 1024 * 1024;
const MOST_ATTEMPTS = 3; // services that end over a command each time aren't asked for ever

/** One chat: it is read as its log grows, and its runs begin, stop and go on from here. */
export class Chat {
  readonly id: string;
  /** Undefined until the log was read to its end. */
  readonly entries = signal<readonly Entry[] | undefined>(undefined);
  /** What the tools answered, by the ids of their calls. */
  readonly results = signal<ReadonlyMap<string, ToolOutputMessage>>(new Map());
  readonly decisions = signal<Decisions>(new Map());
  /** What the tools tell while they run, by the ids of their calls. */
  readonly progress = signal<ReadonlyMap<string, JsonValue>>(new Map());
  readonly live = signal<LiveAnswer | undefined>(undefined);
  /** How long the model isn't asked, since its server can't answer. */
  readonly wait = signal<ModelWait | undefined>(undefined);
  /** The files that the model's server has refused. */
  readonly leftOut = signal<LeftOutEvent | undefined>(undefined);
  readonly run: ReadonlySignal<RunView>;
  /** Whether an agent of another maker runs the chat. Such an agent hears nothing before it is done. */
  readonly isOutside: ReadonlySignal<boolean>;
  /** What an agent of another maker has told of its session in this chat, since the page was opened. */
  readonly session = signal<AgentSessionEvent | undefined>(undefined);
  /** The agent of another maker that runs the last run. */
  readonly agentId = signal<string | undefined>(undefined);
  readonly waitingWords = signal<readonly WaitingWords[]>([]);
  /** What the run waits for, before it does something. */
  readonly approvals: ReadonlySignal<readonly AskedApproval[]>;
  /** Whether the agent has asked questions, and waits for the answers. */
  readonly isAsking: ReadonlySignal<boolean>;
  readonly filledIn = signal<FilledIn>(new Map());
  /** Undefined when nothing goes on. */
  readonly activity: ReadonlySignal<ChatActivity | undefined>;
  /** Why the agent doesn't begin yet. */
  readonly delay = signal<string | undefined>(undefined);
  /** Why the chat can't be read. */
  readonly problem = signal<string | undefined>(undefined);
  readonly #connect: () => Promise<AgentChannel>;
  readonly #scope: Scope;
  readonly #questions: QuestionsStore | undefined;
  /** The ledger as far as it is shown. */
  readonly #ledger = signal(emptyChatLedger);
  /** The attempt of a run that its host left. */
  readonly #abandoned = signal<string | undefined>(undefined);
  /** The attempt after which the run goes on. */
  readonly #resumed = signal<string | undefined>(undefined);
  /** The run that the person has stopped here. */
  readonly #stopped = signal<string | undefined>(undefined);
  #isFollowed = false;
  #folded = emptyChatLedger;
  #transcript = new Transcript();

  /** Nothing is connected, and nothing written into the project, before something is said in a new chat. */
  constructor(
    id: string,
    connect: () => Promise<AgentChannel>,
    scope: Scope,
    { isNew = false, questions }: { readonly isNew?: boolean; questions?: QuestionsStore } = {},
  ) {
    this.id = id;
    this.#connect = connect;
    this.#scope = scope;
    this.#questions = questions;
    this.run = computed(() => {
      const run = runViewOf(this.#ledger.value, this.#abandoned.value, this.#stopped.value);
      if (run.name === 'none' || this.#resumed.value !== attemptOf(this.#ledger.value)) return run;
      const isDone = currentRunOf(this.#ledger.value)?.lifecycle === 'completed';
      const { runId } = run;
      return isDone ? run : { name: runId === this.#stopped.value ? 'stopping' : 'working', runId };
    });
    this.isOutside = computed(() => currentRunOf(this.#ledger.value)?.kind === 'external');
    this.approvals = computed(() => {
      const { pendingInterrupts = new Map() } = currentRunOf(this.#ledger.value) ?? {};
      return Array.from(
        pendingInterrupts,
        ([id, request]): AskedApproval =>
          askedApprovalOf(id, request) ?? {
            interruptId: id,
            prompt: request.prompt ?? request.kind,
            key: undefined,
            toolName: undefined,
            toolCallId: '',
            payload: {},
          },
      );
    });
    this.isAsking = computed(() => this.run.value.name === 'working' && this.#asksQuestions());
    this.activity = computed(() => {
      const { name } = this.run.value;
      if (this.approvals.value.length > 0 || name === 'paused') return 'waits';
      if (name === 'working') return this.isAsking.value ? 'waits' : 'works';
      return name === 'stopping' || this.waitingWords.value.length > 0 ? 'works' : undefined;
    });
    if (isNew) this.entries.value = [];
    else this.#beginToFollow();
  }

  /**
   * Tells the running agent, or begins a run, which is also told what the person has before them. Answers with the
   * reason why the agent doesn't hear it.
   */
  async say(
    text: string,
    answerer: Answerer,
    files: readonly GivenFile[] = [],
    snapshot: ProjectSnapshot = {},
  ): Promise<string | undefined> {
    const start = () => this.#start(text, configurationOf(answerer, snapshot), files);
    const { value: run } = this.run;
    const isTooLarge = ({ file }: GivenFile) => file.size > maxUploadBytes;
    const large = files.find(isTooLarge);
    if (large) return `${large.name} is larger than ${maxUploadBytes / 2 ** 20} MB.`;
    if (run.name === 'working' && files.length > 0) {
      const wayOut = this.isAsking.value
        ? 'It waits for your answer now, so stop it first.'
        : 'Wait until it is done, or stop it.';
      return `The agent takes files only between its turns. ${wayOut}`;
    }
    let asks: readonly Ask[] = [];
    if (this.isAsking.value && this.#questions) {
      asks = await this.#openAsks(this.#questions);
      // Words beside a chosen answer may take it back, or ask what it means.
      const isFilledIn = asks.some(({ id }) => this.filledIn.value.has(id));
      if (!isFilledIn && (await answerInWords(this.#questions, this.id, asks, text))) {
        return undefined;
      }
    }
    if (run.name === 'working' && this.isOutside.value) {
      return asks.length > 0
        ? 'Answer this agent where it asks. It hears other words only between its turns.'
        : 'This agent hears you only between its turns. Wait until it is done, or stop it.';
    }
    // Who says something else doesn't agree to what was asked.
    if (run.name === 'paused') await this.stop();
    if (run.name !== 'working') return problemOf(await start());
    const steering = this.#steer(run.runId, text);
    // It reads the words right after the answers that are there.
    if (asks.length > 0) {
      const giving = giveAnswers(this.#questions!, this.id, asks, this.filledIn.value);
      await giving.catch(() => undefined); // they stand there still
    }
    const answer = await steering;
    if (answer.status !== 'refused') return undefined;
    if (this.#stopped.value === run.runId) return 'The agent was stopped before it read this.';
    // The run was done before it read the words, so they begin the next one.
    const isOver = answer.code === 'STEER_NOT_DELIVERED' || answer.code === 'RUN_NOT_LIVE';
    return problemOf(isOver ? await start() : answer);
  }

  async stop(): Promise<string | undefined> {
    const { value: run } = this.run;
    if (run.name === 'none') return undefined;
    this.#stopped.value = run.runId;
    const problem = problemOf(await this.#command('cancel', { runId: run.runId }));
    if (problem) this.#stopped.value = undefined;
    return problem;
  }

  /** The run goes on with what is chosen now for whoever answers in it. */
  async resume(answerer?: Answerer, snapshot: ProjectSnapshot = {}): Promise<string | undefined> {
    const { value: run } = this.run;
    if (run.name === 'none') return undefined;
    this.#stopped.value = undefined;
    this.#resumed.value = attemptOf(this.#ledger.value);
    const configuration = answerer && configurationOf(answerer, snapshot);
    const answer = await this.#command('resume', {
      runId: run.runId,
      ...(configuration && { configuration }),
    });
    const isStopped = this.#stopped.value === run.runId;
    if (answer.status === 'refused') this.#resumed.value = undefined;
    // The run had not begun again when the person stopped it.
    else if (isStopped) return this.stop();
    return isStopped ? undefined : problemOf(answer);
  }

  /** The run goes on once nothing else is open, also with a "no". */
  async decide(
    interruptId: string,
    outcome: 'approved' | 'denied',
    optionId?: string,
    answerer?: Answerer,
  ): Promise<string | undefined> {
    const { value: run } = this.run;
    if (run.name === 'none') return undefined;
    const goesOn = this.approvals.value.length === 1 && run.name === 'paused';
    // A "no" ends the run until then, which isn't for people to see.
    if (goesOn) this.#resumed.value = attemptOf(this.#ledger.value);
    const answer = await this.#command('resolve-interrupt', {
      runId: run.runId,
      interruptId,
      outcome,
      ...(optionId !== undefined && { optionId }),
    });
    if (answer.status !== 'refused') return goesOn ? this.resume(answerer) : undefined;
    if (goesOn) this.#resumed.value = undefined;
    // Another window may have been quicker, and its answer counts.
    return answer.code === 'INTERRUPT_NOT_PENDING' ? undefined : problemOf(answer);
  }

  /** Keeps what stands in the form for a question, if anything does. */
  fillIn(askId: string, questionId: string, answer: Answer | undefined): void {
    const filledIn = new Map(this.filledIn.value);
    const { [questionId]: _, ...others } = filledIn.get(askId) ?? {};
    if (answer) filledIn.set(askId, { ...others, [questionId]: answer });
    else if (Object.keys(others).length > 0) filledIn.set(askId, others);
    else filledIn.delete(askId);
    this.filledIn.value = filledIn;
  }

  #asksQuestions(): boolean {
    const last = this.entries.value?.findLast(({ kind }) => kind === 'answer');
    if (last?.kind !== 'answer') return false;
    return last.message.content.some(
      (block) =>
        block.type === 'toolCall' &&
        block.name.endsWith(toolNames.askQuestions) && // outside agents put their server's name before it
        !this.results.value.has(block.id),
    );
  }

  #openAsks(questions: QuestionsStore): Promise<readonly Ask[]> {
    const isOver = (askId: string) => this.results.value.has(askId);
    // The agent is told of a record that can't be read, and goes on.
    return openAsks(questions, this.id, isOver).catch(() => []);
  }

  #beginToFollow(): void {
    if (this.#isFollowed) return;
    this.#isFollowed = true;
    const { signal } = this.#scope;
    const tell = (error: unknown) => {
      // When the services end, they are back soon.
      if (codeOf(error) !== 'CHANNEL_CLOSED') this.problem.value = reasonOf(error);
    };
    void followService(signal, () => this.#follow(signal), tell);
    // Whoever falls behind is dropped, and finds in the log what was missed.
    void followService(signal, () => this.#hear(signal));
  }

  async #start(
    text: string,
    configuration: RunConfiguration,
    files: readonly GivenFile[],
  ): Promise<CommandAnswer> {
    this.leftOut.value = undefined; // another model may take more
    this.#beginToFollow(); // first, so that no word of the answer is missed
    const id = randomUuid();
    const starting = async (): Promise<CommandAnswer> => {
      let content: SentMessage['content'] = text;
      try {
        if (files.length > 0) content = await blocksOf(text, files);
      } catch (error) {
        const refused = { generation: 0, status: 'refused', effect: 'not-applied' } as const;
        return { commandId: id, ...refused, message: reasonOf(error) };
      }
      const message = { id, role: 'user', content } as const;
      const run = { runId: randomUuid(), message, trigger: 'submit', configuration };
      return this.#command('start', run);
    };
    const words = [text, ...files.map(({ name }) => `[${name}]`)].filter(Boolean).join('\n');
    return this.#saying({ id, text: words }, starting());
  }

  #steer(runId: string, message: string): Promise<CommandAnswer> {
    const commandId = randomUuid();
    const answering = this.#command('steer', { runId, message }, commandId);
    return this.#saying({ id: steerMessageId(commandId), text: message }, answering);
  }

  /** Shows the words at once. They give way to their message, or are taken back when nobody gets them. */
  async #saying(words: WaitingWords, answering: Promise<CommandAnswer>): Promise<CommandAnswer> {
    this.waitingWords.value = [...this.waitingWords.value, words];
    const answer = await answering;
    if (answer.status === 'refused') {
      this.waitingWords.value = this.waitingWords.value.filter(({ id }) => id !== words.id);
    }
    return answer;
  }

  /** Sends a command under one id, however often: the host lets it take effect only once. */
  async #command<Type extends RunCommandType>(
    type: Type,
    payload: Omit<CommandPayload<Type>, 'chatId'>,
    commandId: string = randomUuid(),
  ): Promise<CommandAnswer> {
    const command = { commandId, payload: { chatId: this.id, ...payload } };
    let message = 'Qiv’s services had to start again.';
    for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt += 1) {
      try {
        const channel = await this.#connect();
        const isStopped = () =>
          type === 'resume' && 'runId' in payload && this.#stopped.value === payload.runId;
        const answer = await this.#onceSaved(() => channel.call(type, command as never), isStopped);
        if (answer.effect !== 'unknown') return answer;
        message = answer.message ?? message;
      } catch (error) {
        if (codeOf(error) === 'CHANNEL_CLOSED') continue;
        message = reasonOf(error);
        break;
      }
    }
    return { commandId, generation: 0, status: 'refused', effect: 'unknown', message };
  }

  /** Asks again as long as the last turn's files can't be saved, as on a full disk, and says so meanwhile. */
  async #onceSaved(
    ask: () => Promise<CommandAnswer>,
    isStopped: () => boolean,
  ): Promise<CommandAnswer> {
    for (;;) {
      const answer = await ask();
      const delay = isStopped() ? undefined : wordsOfDelay(answer);
      this.delay.value = delay;
      if (delay === undefined) return answer;
      await new Promise((resolve) => setTimeout(resolve, SAVING_MILLISECONDS));
      if (!this.#scope.isClosed && !isStopped()) continue;
      this.delay.value = undefined;
      return answer;
    }
  }

  async #follow(signal: AbortSignal): Promise<void> {
    const channel = await this.#connect();
    let end: 'other log' | 'ended';
    do end = await this.#read(channel, signal);
    while (end === 'other log');
  }

  /** Reads the log from where it was left, and follows it until the services end. */
  async #read(channel: AgentChannel, signal: AbortSignal): Promise<'other log' | 'ended'> {
    const { cursor, last } = this.#folded.position;
    const request = {
      chatId: this.id,
      cursor,
      ...(last && { last }),
      limit: ROWS_AT_ONCE,
      maxBytes: BYTES_AT_ONCE,
    };
    let isNew = true;
    for await (const answer of channel.listen('catchUp', request, { signal })) {
      const folded = foldReadAnswer(this.#folded, answer);
      if (folded.kind === 'reset') {
        // What is shown stays until the other log is read.
        this.#folded = emptyChatLedger;
        this.#transcript = new Transcript();
        return 'other log';
      }
      if (folded.kind === 'refused') throw new Error('This chat can’t be read now.');
      if (folded.kind === 'stale' || answer.status === 'refused') return 'ended';
      this.#folded = folded.ledger;
      for (const event of answer.events) {
        const classified = classifyLogRow(event);
        if (classified.kind === 'known') this.#transcript.take(classified.row);
      }
      if (answer.nextCursor < answer.endCursor) continue;
      if (isNew) this.#abandoned.value = await this.#findAbandoned(channel);
      isNew = false;
      this.#show();
    }
    return 'ended';
  }

  #show(): void {
    const { entries, results, decisions } = this.#transcript;
    const { currentRunId } = this.#folded;
    batch(() => {
      this.problem.value = undefined;
      this.#ledger.value = this.#folded;
      this.entries.value = entries;
      this.waitingWords.value = this.waitingWords.value.filter(
        (words) => !entries.some(({ id }) => id === words.id),
      );
      this.results.value = new Map(results);
      const isOpen = ([askId]: readonly [string, unknown]) => !results.has(askId);
      this.filledIn.value = new Map(this.filledIn.value.entries().filter(isOpen));
      this.decisions.value = new Map(decisions);
      this.agentId.value =
        currentRunId === undefined ? undefined : this.#transcript.agentOf(currentRunId);
      const { value: live } = this.live;
      if (live && this.#hasEnded(live)) this.live.value = undefined;
    });
  }

  /** Whether the log has all that will come of an answer. */
  #hasEnded({ messageId, runId }: Pick<LiveAnswer, 'messageId' | 'runId'>): boolean {
    const stored = this.entries.value?.findLast(({ id }) => id === messageId);
    if (stored?.kind === 'answer' && isWholeAnswer(stored.message)) return true;
    const { value: run } = this.run;
    if (run.name !== 'none' && run.runId === runId) return run.name === 'over';
    const lifecycle = this.#ledger.value.runs.get(runId)?.lifecycle;
    return lifecycle !== undefined && endsRun(lifecycle);
  }

  /** A run may stand in the log as running when its host was killed. */
  async #findAbandoned(channel: AgentChannel): Promise<string | undefined> {
    const run = currentRunOf(this.#folded);
    if (run?.lifecycle === undefined || endsRun(run.lifecycle)) return undefined;
    const attach = { commandId: randomUuid(), payload: { chatId: this.id } };
    const { details } = await channel.call('attach', attach);
    return (details as AttachDetails | undefined)?.takeover ? attemptOf(this.#folded) : undefined;
  }

  async #hear(signal: AbortSignal): Promise<void> {
    const channel = await this.#connect();
    this.wait.value = undefined; // its end may have been missed
    const events = channel.listen('liveEvents', { chatId: this.id }, { signal });
    for await (const event of events) this.#takeLive(event);
  }

  #takeLive(event: LiveEvent): void {
    if (event.type === 'model-wait') {
      this.wait.value = event.wait;
    } else if (event.type === 'left-out') {
      this.leftOut.value = event;
    } else if (event.type === 'agent-session') {
      this.session.value = event;
    } else if (event.type === 'tool-output-update') {
      const { toolCallId, output } = event;
      this.progress.value = new Map(this.progress.value).set(toolCallId, output);
    } else if (!this.#hasEnded(event)) {
      this.live.value = liveAnswerAfter(this.live.value, event); // events may come later than the log
    }
  }
}

function runViewOf(
  ledger: ChatLedger,
  abandoned: string | undefined,
  stoppedRun: string | undefined,
): RunView {
  const { currentRunId: runId } = ledger;
  const run = currentRunOf(ledger);
  if (runId === undefined || run?.lifecycle === undefined) return { name: 'none' };
  // An outside agent goes on by itself once it has its answer.
  if (run.lifecycle === 'paused' && run.kind !== 'external') return { name: 'paused', runId };
  if (endsRun(run.lifecycle)) return { name: 'over', runId, canResume: canResume(run) };
  if (attemptOf(ledger) === abandoned) return { name: 'abandoned', runId };
  return { name: runId === stoppedRun ? 'stopping' : 'working', runId };
}

async function blocksOf(text: string, files: readonly GivenFile[]): Promise<SentBlock[]> {
  const uploads = files.map(async ({ name: filename, file }) => {
    const bytes = await file.arrayBuffer().catch((cause: unknown) => {
      const message = `The file ${filename} was changed or moved since you attached it. Attach it again.`;
      throw new Error(message, { cause });
    });
    return { type: 'upload', bytes: new Uint8Array(bytes), filename } as const;
  });
  return [...(text ? [{ type: 'text', text } as const] : []), ...(await Promise.all(uploads))];
}

function configurationOf(answerer: Answerer, snapshot: ProjectSnapshot): RunConfiguration {
  return 'agentId' in answerer
    ? { agent: { ...answerer, snapshot } }
    : { model: answerer, snapshot };
}

type SentBlock = Exclude<SentMessage['content'], string>[number];

function attemptOf(ledger: ChatLedger): string {
  return `${ledger.currentRunId}:${currentRunOf(ledger)?.attempt}`;
}

/** Why a command had no effect. */
function problemOf({ status, message }: CommandAnswer): string | undefined {
  if (status !== 'refused') return undefined;
  const reason = reasonOf(message);
  // The agent reads other files in the project.
  const isOtherFile = reason.endsWith('The file is not an image or a PDF.');
  return isOtherFile ? `${reason} Bring it into the project by “Import …”.` : reason;
}
