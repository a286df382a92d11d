import type { SessionConfigOption } from '@agentclientprotocol/sdk';

export interface AgentModel {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
}

/** What pages are told of an agent. */
export type ExternalAgentDescriptor = StartableAgent | RefusedAgent;

export interface StartableAgent {
  readonly id: string;
  readonly displayName: string;
  readonly models: readonly AgentModel[];
  readonly defaultModel?: string;
  readonly thoughtLevel?: string;
  readonly configOptions?: readonly SessionConfigOption[];
}

export interface RefusedAgent {
  readonly id: string;
  readonly displayName: string;
  readonly models: readonly [];
  /** The code of why it can't be started. */
  readonly refusal: string;
  /** The command that mends it, for a terminal. */
  readonly fixCommand?: string;
}
