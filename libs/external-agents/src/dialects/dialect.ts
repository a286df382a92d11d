import type {
  InitializeResponse,
  PermissionOption,
  RequestPermissionRequest,
  SessionConfigOption,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk';
import type { Answers, Ask } from '@zorlen/chat/questions';
import type { JsonObject, PlainRecord } from '@zorlen/core';
import type { Configuration, OptionValue } from '../agents/options.ts';
import type { SessionUsage } from './session-usage.ts';

/**
 * What one maker's agent says and understands in its own way, during one session. `src/session` speaks the protocol and
 * asks here at each step. Where a member is absent, the agent does as the protocol says.
 */
export interface Dialect {
  // Greeting

  /** Whether the agent reads and writes files by itself, and mustn't ask Qiv for them. */
  readonly hasOwnFiles?: boolean;
  /** Whether commands work on when a turn is stopped, so that only the end of the program ends them. */
  readonly leavesCommands?: boolean;
  /** Metadata of the greeting. */
  readonly greeting?: JsonObject;
  /** Metadata of what Qiv can do, by which some agents tell more. */
  readonly capabilities?: JsonObject;
  greeted?(answer: InitializeResponse): void;
  /** Whether the agent takes skills as plug-ins, where it can't be given further folders. */
  readonly takesPlugins?: boolean;
  /** Metadata with which a session is created, resumed and loaded. */
  opening?(turn: OpeningTurn): JsonObject | undefined;
  /** Files in which the agent keeps what it should know in later chats. Only it follows them. */
  readonly ownNotes?: readonly string[];
  /** What the agent obeys in a project, if it runs something by itself that stands there. */
  readonly projectSettings?: ProjectSettings;

  // Options, and the prompt that follows them

  /** The options as they are shown, with those that the agent has outside the protocol. */
  options?(offered: readonly SessionConfigOption[]): readonly SessionConfigOption[];
  /** Keeps the value of an option that the protocol doesn't set. Returns whether it is such a one. */
  choose?(optionId: string, value: OptionValue): boolean;
  /** Sets the mode where an option stands for it. */
  configureMode?(configuration: Configuration, session: SessionModes): Promise<void>;
  /** What the agent is told before each prompt. */
  beforePrompt?(options: readonly SessionConfigOption[]): AgentNotification | undefined;
  /** Metadata of a prompt, which begins now. */
  prompting?(prompt: PromptIdentity): JsonObject | undefined;
  /** Reads what a prompt has used from the metadata of its answer. */
  usageIn?(metadata: unknown, prior: SessionUsage | undefined): PromptUsage | undefined;

  // Notices

  /** Takes a notification that the protocol doesn't have. Returns what it changes for the person. */
  notice?(method: string, params: PlainRecord): Notice | undefined;
  /** The name under which updates tell more in their metadata. */
  readonly metadataKey?: string;
  /** Finds a call of a tool that Qiv's own server offers. */
  servedCall?(update: CallUpdate, serverName: string): ServedCall | undefined;

  // Failures

  /** Why the agent gave up on the prompt, if it told so before the prompt failed. */
  readonly stop?: Stop | undefined;
  /** Why it gave up, in the words with which the prompt failed. */
  stopOf?(error: AgentError): Stop | undefined;
  /** Why it gave up, in the metadata of an answer that looks like any other. */
  stopIn?(metadata: PlainRecord): Stop | undefined;
  /** The usage limit in the metadata of an update or of an answer. */
  limitIn?(metadata: PlainRecord): UsageLimit | undefined;

  // What the person is asked

  /** How long the answers to a request for permission last. */
  permission?(request: RequestPermissionRequest, turn: AskingTurn): Promise<PermissionTerms>;
  /** Reads a question that comes by a method outside the protocol. */
  question?(method: string, params: unknown, id: string): AgentQuestion | undefined;
}

export interface OpeningTurn {
  readonly configuration: Configuration;
  /** Folders with published skills. */
  readonly skillRoots: readonly string[];
  /** Whether the agent may obey what it finds in the project. */
  readonly obeysProject: boolean;
}

export interface ProjectSettings {
  /** The files, as `findSettings` takes their names. */
  readonly files: readonly string[];
  /** What it also obeys in each folder below the one where it works, as soon as it works on files there. */
  readonly filesBelow?: readonly string[];
  /** The project's words for the agent. Named where the agent can work without those files, and skips these with them. */
  readonly instructions?: readonly string[];
  /** The text of the file where the agent notes what the person has allowed for good, less that. Nothing for others. */
  withoutGrants?(path: string, text: string): string | undefined;
}

export interface SessionModes {
  /** The mode that the agent has told last. */
  readonly modeId: string | undefined;
  /** Settles when the agent has taken the mode. */
  set(modeId: string): Promise<void>;
}

export interface AgentNotification {
  readonly method: string;
  readonly params: JsonObject;
}

export interface PromptIdentity {
  readonly sessionId: string;
  readonly requestId: string;
}

export interface PromptUsage {
  /** What the session has used until now. */
  readonly usage?: SessionUsage | undefined;
  /** The prompt's own usage, in the agent's words. */
  readonly promptUsage?: JsonObject | undefined;
  readonly cost?: JsonObject | undefined;
}

export type Notice =
  | { readonly type: 'options' }
  | { readonly type: 'activity'; readonly activity: OwnActivity };

/** What an agent is busy with beside its answer, such as a retry. */
export interface OwnActivity {
  readonly shown: object;
  /** What stays of it if the turn ends now. */
  readonly ended: object;
  /** The model that answers. */
  readonly model?: string | undefined;
}

export type CallUpdate = Pick<ToolCallUpdate, 'rawInput' | '_meta'>;

export interface ServedCall {
  readonly toolName: unknown;
  readonly arguments: unknown;
  /** The agent begins calls before it knows what they are given. */
  readonly isEarly?: boolean;
}

export interface Stop {
  readonly category: 'internal' | 'service' | 'limit' | 'access' | 'request';
  /** The sentence that is shown. */
  readonly title: string;
  readonly actions: readonly FailureAction[];
}

export interface AgentError {
  readonly message: string;
  readonly data?: unknown;
}

export type FailureAction = 'retry' | 'login' | 'new_session';

/** The agent's usage limit. */
export interface UsageLimit {
  /** Seconds since the epoch. */
  readonly resetsAt: number;
  readonly window?: string;
}

export interface AskingTurn {
  readonly cwd: string;
  readonly signal: AbortSignal;
}

export interface PermissionTerms {
  /** Why the agent asks, in a sentence for the person. */
  readonly explanation?: string | undefined;
  /** Where the agent keeps lasting answers, as the chat notes it. */
  readonly readback?: JsonObject;
  /** How long an option of the kind "allow_always" lasts, where that is known. */
  scopeOf?(option: PermissionOption): 'session' | 'persistent' | undefined;
  /** A clearer name for an option. */
  nameOf?(option: PermissionOption): string | undefined;
  readonly handle?: PermissionHandle | undefined;
}

/** Tells whether an answer of the person was kept. Nothing when nobody knows. */
export interface PermissionHandle {
  isPersisted(): Promise<boolean | undefined>;
}

export interface AgentQuestion {
  /** Absent when the chat can't ask it. */
  readonly ask: Ask | undefined;
  /** The response when nobody answers. */
  readonly cancelled: object;
  responseOf(answers: Answers | undefined): object;
}
