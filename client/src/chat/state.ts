import { batch, computed, signal } from '@preact/signals';
import type { ProjectSnapshot } from '@zorlen/agent-host/contract';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import type { GivenFile } from './attachments.tsx';
import type { Answerer, Chat } from './chat.ts';
import type { ChatInfo, ProjectChats } from './chats.ts';
import { Models } from './models.ts';
import { OpenChats } from './open-chats.ts';
import { OutsideAgents } from './outside-agents.ts';
import type { UnsentFiles } from './unsent-files.ts';
import type { UnsentWords } from './unsent-words.ts';

const nobodyAnswers = 'This wasn’t sent, as nobody can answer yet. What is missing stands above.';

/** What the panel shows: one chat of the project, and what the person has yet to send. */
export class ChatState {
  readonly chats: ProjectChats;
  readonly open: OpenChats;
  readonly models = new Models();
  readonly agents = new OutsideAgents();
  readonly answerer = computed((): Answerer | undefined => {
    const { value: agent } = this.agents.chosen;
    if (!agent) return this.models.chosen.value;
    return 'refusal' in agent ? undefined : this.agents.configurationOf(agent.id);
  });
  /** Undefined until the chats of the project are known. */
  readonly chat = signal<Chat | undefined>(undefined);
  readonly title = computed(() => {
    const { value: all } = this.chats.all;
    if (!all) return 'Chats'; // what is typed now goes to the latest one
    const known = all.find(({ id }) => id === this.chat.value?.id);
    return known ? known.title || 'Untitled chat' : 'New chat';
  });
  readonly draft = signal('');
  /** The files that are sent with the draft. */
  readonly files = signal<readonly GivenFile[]>([]);
  /** Why the last thing that the person asked for wasn't done. */
  readonly problem = signal<string | undefined>(undefined);
  readonly isSending = signal(false);
  /** Whether commands ask before they leave the project: "ask" or "bypass". Undefined until it is known. */
  readonly mode = signal<string | undefined>(undefined);
  /** Whether nothing was said in the chat yet. Then the mode is the one that all new chats begin with. */
  readonly isNew = computed(() => {
    const { value: chat } = this.chat;
    const isKnown = this.chats.all.value?.some(({ id }) => id === chat?.id);
    return !isKnown && chat?.run.value.name === 'none';
  });
  /** The branch that the agent works on, if it isn't the one of the project folder. */
  readonly branch = signal<string | undefined>(undefined);
  readonly #look: () => Promise<ProjectSnapshot>;
  readonly #drafts = new Map<string, string>();
  readonly #files = new Map<string, readonly GivenFile[]>();
  /** The wishes that nobody got and with which a draft begins, by the ids of the chats. */
  readonly #givenBack = new Map<string, readonly Wish[]>();
  /** When files were sent, as wishes are numbered. */
  readonly #numbers = new WeakMap<GivenFile, number>();
  #sentWishes = 0;
  readonly #unsent: UnsentWords | undefined;
  readonly #unsentFiles: UnsentFiles | undefined;
  /** What was sent, by the ids of its chats, until the agent has it. A full disk can keep it waiting. */
  readonly #sending = new Map<string, readonly Wish[]>();
  /** The choice of a branch, which has to be over before the agent begins. */
  #placing: Promise<void> | undefined;
  #wantedBranch: string | undefined;
  #isPrepared = false;
  #modeAnswer: Promise<string | undefined> | undefined;

  /** `look` tells what the person has before them. */
  constructor(
    chats: ProjectChats,
    scope: Scope,
    look = async (): Promise<ProjectSnapshot> => ({}),
    unsent?: UnsentWords,
    unsentFiles?: UnsentFiles,
  ) {
    this.chats = chats;
    this.#look = look;
    this.#unsent = unsent;
    this.#unsentFiles = unsentFiles;
    this.open = new OpenChats(chats, scope);
    const forget = chats.all.subscribe((all) => {
      if (all && !this.chat.value) this.#showFirst(all);
    });
    scope.own(forget);
    scope.own(this.draft.subscribe(() => this.#keepUnsent()));
    scope.own(this.files.subscribe(() => this.#keepUnsent()));
    const welcome = this.answerer.subscribe((answerer) => {
      if (answerer && this.problem.peek() === nobodyAnswers) this.problem.value = undefined;
    });
    scope.own(welcome);
    scope.own(this.draft.subscribe((text) => text !== '' && this.#prepareAgent()));
  }

  /** The chat with the words that weren't sent before the window was closed, or else the latest one. */
  #showFirst(all: readonly ChatInfo[]): void {
    const unsent = this.#unsent?.read();
    const isKnown = all.some(({ id }) => id === unsent?.chatId);
    this.show(unsent && !isKnown ? undefined : (unsent?.chatId ?? all[0]?.id));
    void this.#bringFilesBack(this.chat.value!); // first, as new files take their place
    if (unsent) {
      if (!isKnown && unsent.branch !== undefined) this.#place(unsent.branch);
      this.#unsent!.forget(unsent.chatId); // a new chat has another id now
      this.draft.value = joined(unsent.text, this.draft.value);
    }
    this.#keepUnsent();
  }

  async #bringFilesBack(chat: Chat): Promise<void> {
    const files = (await this.#unsentFiles?.read()) ?? [];
    if (this.chat.value === chat) this.files.value = [...files, ...this.files.value];
    else this.#files.set(chat.id, [...files, ...(this.#files.get(chat.id) ?? [])]);
    this.#keepUnsent(chat);
  }

  /** Begins a chat about a branch, with words that the person can send. */
  beginOn(branch: string, words: string): void {
    this.show();
    this.#place(branch);
    this.draft.value = words;
  }

  #place(branch: string): void {
    this.workOn(branch).catch((error: unknown) => {
      this.#wantedBranch = branch; // it is tried again after the next start
      this.#keepUnsent();
      this.problem.value = `The agent would change these files, as it can’t work on ${branch}. ${reasonOf(error)}`;
    });
  }

  /** The unsent words and files of a chat that is deleted go with it. */
  forgetUnsent(chatId: string): void {
    if (this.#unsent?.read()?.chatId !== chatId) return;
    this.#unsent.forget(chatId);
    void this.#unsentFiles?.keep([]);
  }

  /** What is typed before the chats are known belongs to the one that is shown then. */
  #keepUnsent(chat = this.chat.value): void {
    if (!chat || !this.#unsent) return;
    const isShown = chat === this.chat.value;
    const kept = this.#unsent.read();
    if (!isShown && kept?.chatId !== chat.id) return; // the person has gone on elsewhere
    const draft = isShown ? this.draft.value : this.#drafts.get(chat.id);
    const waiting = isShown ? this.files.value : (this.#files.get(chat.id) ?? []);
    const sending = this.#sending.get(chat.id) ?? [];
    const files = [...sending.flatMap((wish) => wish.files), ...waiting];
    this.#unsent.keep({
      chatId: chat.id,
      text: joined(...sending.map(({ text }) => text), draft),
      branch: isShown ? this.#wantedBranch : kept?.branch,
      hasFiles: files.length > 0,
    });
    const { chatId = chat.id } = this.#unsent.read() ?? {};
    if (chatId === chat.id) void this.#unsentFiles?.keep(files);
  }

  /** Shows a chat, or a new one if there is no id. */
  show(id?: string): void {
    const { value: before } = this.chat;
    if (before && before.id === id) return;
    if (before) {
      this.#drafts.set(before.id, this.draft.value);
      this.#files.set(before.id, this.files.value);
    }
    this.#placing = undefined;
    this.#wantedBranch = undefined;
    this.chat.value = this.open.show(id);
    this.agents.turnTo(this.chat.value.id);
    // What was typed before the chats were known belongs to the first one that is shown.
    if (before) {
      const { id: shown } = this.chat.value;
      batch(() => {
        this.draft.value = this.#drafts.get(shown) ?? '';
        this.files.value = this.#files.get(shown) ?? [];
      });
    }
    this.problem.value = undefined;
    this.branch.value = undefined;
    this.mode.value = undefined;
    void this.readMode();
    if (id !== undefined) void this.#readBranch(id);
  }

  /** An agent of another maker hears nothing before it is done, but for answers to its questions. */
  readonly mustWait = computed(() => {
    const { value: chat } = this.chat;
    const isBusy = chat?.run.value.name === 'working' || chat?.run.value.name === 'stopping';
    return isBusy && chat!.isOutside.value && !chat!.isAsking.value;
  });

  #prepareAgent(): void {
    if (this.#isPrepared || this.agents.chosen.value) return;
    this.#isPrepared = true;
    this.chats.prepareAgent().catch(() => undefined); // sending tells what is wrong
  }

  async send(): Promise<void> {
    const { looking } = this.agents;
    const { value: shown } = this.chat;
    const { value: written } = this.draft;
    if (looking) {
      await looking; // else the words would go to a model that the person hasn't chosen
      if (shown && this.chat.value !== shown) return; // they stay in their chat
      if (this.draft.value !== written) return; // the person writes on, or has sent them to somebody else
    }
    const { value: chat } = this.chat;
    const { value: answerer } = this.answerer;
    const text = this.draft.value.trim();
    const { value: files } = this.files;
    const isEmpty = text === '' && files.length === 0;
    if (!chat || isEmpty || this.isSending.value || this.mustWait.value) return;
    if (!answerer) {
      this.problem.value = nobodyAnswers;
      return;
    }
    const isFirst = chat.run.value.name === 'none';
    if (chat.run.value.name !== 'working') this.agents.keepFor(chat.id);
    const wish = { number: (this.#sentWishes += 1), text, files };
    this.#sending.set(chat.id, [...(this.#sending.get(chat.id) ?? []), wish]);
    for (const file of files) this.#numbers.set(file, wish.number);
    batch(() => {
      this.draft.value = ''; // at once, so that the next words can be typed
      this.files.value = [];
    });
    this.problem.value = undefined;
    this.isSending.value = chat.run.value.name !== 'working';
    const problem = await Promise.resolve(this.#placing)
      .then(() => this.#look())
      .then((seen) => chat.say(text, answerer, files, seen))
      .catch(reasonOf);
    this.isSending.value = false;
    const others = this.#sending.get(chat.id)!.filter((one) => one !== wish);
    this.#sending.set(chat.id, others);
    if (problem) this.#giveBack(chat, wish, problem);
    this.#keepUnsent(chat);
    if (!problem && isFirst) {
      // Neither keeps the agent from working when it fails.
      await Promise.allSettled([
        this.chats.nameAfter(chat.id, text || files[0]!.name),
        this.chats.askPermissions('seed-chat', { chatId: chat.id }),
      ]);
      await this.readMode();
    }
  }

  async stop(): Promise<void> {
    this.problem.value = undefined;
    this.problem.value = (await this.chat.value?.stop()) ?? this.problem.value;
  }

  async resume(): Promise<void> {
    this.problem.value = undefined;
    const { value: chat } = this.chat;
    if (!chat) return;
    const seen = await this.#look().catch(() => ({})); // it tells the agent more, but nothing that it needs
    this.problem.value = await chat.resume(this.#answererOf(chat), seen);
  }

  async decide(
    interruptId: string,
    outcome: 'approved' | 'denied',
    optionId?: string,
  ): Promise<void> {
    const { value: chat } = this.chat;
    if (!chat) return;
    const answerer = this.#answererOf(chat);
    this.problem.value = await chat.decide(interruptId, outcome, optionId, answerer);
  }

  /**
   * Who goes on with the chat's last run, with what is chosen for them now. The chat may come from somebody else, so what
   * it says of that doesn't count. And whoever resumes a run that failed may have mended it.
   */
  #answererOf({ isOutside, agentId }: Chat): Answerer | undefined {
    if (!isOutside.value) return this.models.chosen.value;
    return agentId.value === undefined ? undefined : this.agents.configurationOf(agentId.value);
  }

  async chooseMode(mode: string): Promise<void> {
    const { value: chat } = this.chat;
    if (!chat) return;
    await this.#takeMode(
      this.isNew.value
        ? this.chats.setModeOfNewChats(mode)
        : this.chats.askPermissions('set-chat-mode', { chatId: chat.id, mode }),
    );
  }

  /** Other windows can change the mode, too. */
  async readMode(): Promise<void> {
    const { value: chat } = this.chat;
    if (!chat) return;
    const reading = this.isNew.value
      ? this.chats.modeOfNewChats()
      : this.chats.askPermissions('chat-mode', { chatId: chat.id });
    await this.#takeMode(reading.catch(() => this.mode.value));
  }

  /** Only the last answer counts: one from before a change, or of another chat, may come late. */
  async #takeMode(answering: Promise<string | undefined>): Promise<void> {
    this.#modeAnswer = answering;
    const mode = await answering;
    if (this.#modeAnswer === answering) this.mode.value = mode;
  }

  async workOn(branch: string | undefined): Promise<void> {
    const { value: chat } = this.chat;
    if (!chat) return;
    this.#wantedBranch = branch;
    const placing = this.chats.workOn(chat.id, branch);
    this.#placing = placing;
    try {
      await placing;
      if (this.chat.value === chat) this.branch.value = branch;
    } finally {
      if (this.#placing === placing) this.#placing = undefined;
      if (this.chat.value === chat) this.#wantedBranch = this.branch.value;
      this.#keepUnsent();
    }
  }

  async #readBranch(chatId: string): Promise<void> {
    const branch = await this.chats.branchOf(chatId).catch(() => undefined);
    if (this.chat.value?.id === chatId) this.branch.value = branch;
  }

  /** Words and files that nobody got can be sent again, in their order. Some come back sooner than those before them. */
  #giveBack(chat: Chat, wish: Wish, problem: string): void {
    const isShown = this.chat.value === chat;
    const draft = (isShown ? this.draft.value : this.#drafts.get(chat.id)) ?? '';
    const { wishes, others } = splitDraft(draft, this.#givenBack.get(chat.id) ?? []);
    const inOrder = [...wishes, wish].toSorted((one, other) => one.number - other.number);
    this.#givenBack.set(chat.id, inOrder);
    const words = joined(...inOrder.map(({ text }) => text), others);
    const waiting = (isShown ? this.files.value : this.#files.get(chat.id)) ?? [];
    const numberOf = (file: GivenFile) => this.#numbers.get(file) ?? Number.MAX_SAFE_INTEGER;
    const allFiles = [...waiting, ...wish.files].toSorted((a, b) => numberOf(a) - numberOf(b));
    if (!isShown) {
      this.#drafts.set(chat.id, words);
      this.#files.set(chat.id, allFiles);
      return;
    }
    batch(() => {
      this.draft.value = words;
      this.files.value = allFiles;
    });
    this.problem.value = problem;
  }
}

/** What the person has sent at once. */
interface Wish {
  readonly number: number;
  readonly text: string;
  readonly files: readonly GivenFile[];
}

/** Parts a draft behind the wishes that came back, unless the person has changed them since. */
function splitDraft(draft: string, wishes: readonly Wish[]) {
  const beginning = joined(...wishes.map(({ text }) => text));
  const isThere = `${draft}\n\n`.startsWith(`${beginning}\n\n`);
  if (!isThere) return { wishes: [], others: draft };
  return { wishes, others: draft.slice(beginning.length).trimStart() };
}

function joined(...texts: readonly (string | undefined)[]): string {
  return texts.filter(Boolean).join('\n\n');
}
