import { computed, signal } from '@preact/signals';
import type { OutsideAgentConfiguration } from '@zorlen/agent-host/contract';
import { isPlainRecord } from '@zorlen/core';
import type { OutsideAgent } from '@zorlen/page-channels';

export type { OutsideAgent };
/** One setting of an agent, such as its model. */
export type AgentOption = NonNullable<
  Exclude<OutsideAgent, { readonly refusal: string }>['configOptions']
>[number];
export type AgentSettings = Readonly<Record<string, string | boolean>>;

const chosenKey = 'qiv.agent';
const settingsKey = 'qiv.agent-settings';

/** The coding agents of other makers on this computer, and the one that answers next, if any. */
export class OutsideAgents {
  /** Undefined until the list is read. */
  readonly list = signal<readonly OutsideAgent[] | undefined>(undefined);
  readonly chosen = computed(() => this.list.value?.find(({ id }) => id === this.#id.value));
  readonly #id = signal(localStorage.getItem(chosenKey));
  readonly #settings = signal(readSettings());

  /** Reads the list again, as the person may have installed another agent. */
  async read(): Promise<void> {
    this.list.value = await qivPage.listOutsideAgents();
  }

  /** Chooses who answers. Without an id, that is Qiv's own agent. */
  choose(id: string | undefined): void {
    if (id === undefined) localStorage.removeItem(chosenKey);
    else localStorage.setItem(chosenKey, id);
    this.#id.value = id ?? null;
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
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(settingsKey) ?? '{}');
    return isPlainRecord(stored) ? (stored as Record<string, AgentSettings>) : {};
  } catch {
    return {};
  }
}
