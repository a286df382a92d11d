import type { JsonObject, JsonValue } from '@zorlen/core';
import type { ApprovalResolution, Approve } from './approvals.ts';
import type { RpcClientErrorCode } from './refusals.ts';

/** What the agent can do in a project, as one operation. */
export interface ToolRegistry {
  /**
   * Refusals are results with `isError`. It fails only when the signal aborts, or for a fault of the application.
   */
  invoke(invocation: ToolInvocation): Promise<ToolResult>;
  /** Told of each approval that the person has answered, so that the tool can act on a late answer. */
  answerApproval?(answer: ApprovalAnswer): Promise<void>;
}

export interface ToolInvocation {
  /** The model's id of the call. Stored results are named after it. */
  readonly toolCallId: string;
  readonly toolName: string;
  /** The arguments as the model wrote them: nobody has checked them yet. */
  readonly input: JsonValue;
  readonly signal: AbortSignal;
  /** The tools work in this run's checkout, or in the project folder when it has none. */
  readonly runId?: string;
  /** The chat of the run. */
  readonly chatId?: string;
  /** Present only where a person can answer. */
  readonly approve?: Approve;
  /** For how many milliseconds the agent waits for the result. Without it, for as long as the tool takes. */
  readonly patience?: number;
  /** What the chat knows of the file that the call replaces or deletes. Only a file that is still so may go. */
  readonly knownDigest?: string;
  /** Hears of progress: `content` is a `ToolProgress`. */
  readonly onUpdate?: (progress: ToolResult) => void;
  /** Without a budget, results are held to the tool's own limit only. */
  readonly resultBudget?: ResultBudget;
}

export interface ToolResult {
  /** A `ToolErrorContent` when the call has failed. */
  readonly content: JsonValue;
  readonly isError: boolean;
  /** The person's answer that the call used. */
  readonly approval?: { readonly interruptId: string };
}

export interface ToolProgress {
  readonly progress: number;
  readonly total?: number;
  readonly message?: string;
}

export interface ToolErrorContent {
  /** A refusal code of the tool, or one in capitals when the call didn't reach it. */
  readonly errorCode: string;
  /** A sentence for the model. */
  readonly message: string;
  readonly validationErrors?: readonly InputIssue[];
  readonly [key: string]: unknown;
}

export interface InputIssue {
  /** The keys that lead to the value, joined with ".". */
  readonly path: string;
  readonly message: string;
}

/** How many characters of JSON the tool results of one answer may take together. */
export interface ResultBudget {
  readonly left: number;
  /** Whether so many more fit. They are counted only then. */
  admit(characters: number): boolean;
  /** Counts them whether they fit or not. */
  charge(characters: number): void;
}

export interface ApprovalAnswer {
  readonly chatId: string;
  readonly toolName: string;
  readonly payload: Readonly<Record<string, unknown>>;
  readonly resolution: ApprovalResolution;
}

/** A call on its way from a registry to the procedure that does the work. The arguments are checked. */
export interface AgentToolRpc {
  readonly rpcName: string;
  readonly args: JsonObject;
}

export type RpcAnswer = RpcSuccess | RpcRefusal;

export type RpcSuccess = { readonly success: true } & JsonObject;

export interface RpcRefusal {
  readonly success: false;
  readonly errorCode: RpcClientErrorCode;
  readonly message: string;
  /** The same call may work after another look at the file. */
  readonly retryable?: true;
  readonly validationErrors?: readonly InputIssue[];
  readonly rawOutput?: string;
}
