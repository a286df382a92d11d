import { computed, signal } from '@preact/signals';
import type { OutsideAgentConfiguration } from '@zorlen/agent-host/contract';
import { getOwn, isPlainRecord } from '@zorlen/core';
import type { OutsideAgent } from '@zorlen/page-channels';

export type { OutsideAgent };
/** One setting of an agent, such as its model. */
export type AgentOption = NonNullable<
  Exclude<OutsideAgent, { readonly refusal: string }>['configOptions']
>[number];
export type AgentSettings = Readonly<Record<string, string | boolean>>;

const chosenKey = 'qiv.agent';
const settingsKey = 'qiv.agent-settings';
const chatsKey = 'qiv.agents-of-chats';
const MOST_CHATS = 200; // later ones take the place of the first

/** The coding agents of other makers on this computer, and the one that answers next, if any. */
export class OutsideAgents {
  /** Undefined until the list is read. */
  readonly list = signal<readonly OutsideAgent[] | undefined>(undefined);
  readonly chosen = computed(() => this.list.value?.find(({ id }) => id === this.#chosenId.value));
  readonly #id = signal(localStorage.getItem(chosenKey));
  /** Who answers in the chat that is shown, null for Qiv's own agent. A new chat has nobody yet. */
  readonly #ofChat = signal<string | null | undefined>(undefined);
  readonly #chosenId = computed(() =>
    this.#ofChat.value === undefined ? this.#id.value : this.#ofChat.value,
  );
  readonly #firstRead = Promise.withResolvers<void>();
  readonly #settings = signal(readSettings());

  /** Reads the list again, as the person may have installed another agent. */
  async read(): Promise<void> {
    try {
      this.list.value = await qivPage.listOutsideAgents();
    } finally {
      this.#firstRead.resolve();
    }
  }

  /** Ends once it is known whether the chosen agent can answer. Undefined when it is. */
  get looking(): Promise<void> | undefined {
    const isKnown = this.list.value !== undefined || this.#chosenId.value === null;
    return isKnown ? undefined : this.#firstRead.promise;
  }

  /** Chooses who answers. Without an id, that is Qiv's own agent. */
  choose(id: string | undefined): void {
    if (id === undefined) localStorage.removeItem(chosenKey);
    else localStorage.setItem(chosenKey, id);
    this.#id.value = id ?? null;
    this.#ofChat.value = undefined;
  }

  /**
   * Goes on with whoever the person has talked to in this chat, as they may have several agents at work. It is kept
   * here, since a chat that comes from somebody else must choose nobody.
   */
  turnTo(chatId: string): void {
    this.#ofChat.value = getOwn(readAgentsOfChats(), chatId);
  }

  /** Keeps who answers in this chat. */
  keepFor(chatId: string): void {
    const agentId = this.chosen.value?.id ?? null;
    const { [chatId]: _, ...others } = readAgentsOfChats();
    const latest = Object.entries(others).slice(1 - MOST_CHATS);
    const kept = Object.fromEntries([...latest, [chatId, agentId]]);
    localStorage.setItem(chatsKey, JSON.stringify(kept));
  }

  settingsOf(agentId: string): AgentSettings {
    return this.#settings.value[agentId] ?? {};
  }

  set(agentId: string, optionId: string, value: string | boolean): void {
    const settings = { ...this.settingsOf(agentId), [optionId]: value };
    this.#settings.value = { ...this.#settings.value, [agentId]: settings };
    localStorage.setItem(settingsKey, JSON.stringify(this.#settings.value));
  }

  /** What a run of the agent is started with. */
  configurationOf(agentId: string): OutsideAgentConfiguration['agent'] {
    return { agentId, configuration: this.settingsOf(agentId) };
  }
}

function readSettings(): Readonly<Record<string, AgentSettings>> {
  return readRecord(settingsKey) as Record<string, AgentSettings>;
}

/** By the ids of the chats. Null is Qiv's own agent. */
function readAgentsOfChats(): Readonly<Record<string, string | null>> {
  return readRecord(chatsKey) as Record<string, string | null>;
}

function readRecord(key: string): object {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '{}');
    return isPlainRecord(stored) ? stored : {};
  } catch {
    return {};
  }
}
