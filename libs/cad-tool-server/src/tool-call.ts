import type { AgentToolRpc, RpcRefusal, RpcSuccess, ToolProgress } from '@zorlen/chat/contract';
import type { JsonObject } from '@zorlen/core';

/** A tool of the host, by its own name. */
export interface HostToolCall {
  readonly toolName: string;
  readonly args: JsonObject;
}

/** Does the work of every tool. Refusals are answers; it fails only when the signal aborts, or for a fault. */
export type Dispatch = (
  call: AgentToolRpc | HostToolCall,
  options: DispatchOptions,
) => Promise<ToolAnswer>;

export type ToolAnswer = RpcSuccess | ToolRefusal;

/** Why a call was refused, by the tool or by those who stand before it. */
export interface ToolRefusal extends Omit<RpcRefusal, 'errorCode'> {
  readonly errorCode: string;
}

export interface DispatchOptions {
  readonly toolCallId: string;
  readonly signal: AbortSignal;
  /** The request's metadata. */
  readonly meta?: Readonly<Record<string, unknown>> | undefined;
  /** Absent when nobody listens. */
  readonly progress?: ReportProgress | undefined;
  /** Asks the person. Absent where the client can't, and for the tools that never need it. */
  readonly confirm?: Confirm | undefined;
}

export type ReportProgress = (progress: ToolProgress) => void;

export type Confirm = (question: {
  readonly message: string;
  /** The text beside the box to tick. */
  readonly label: string;
}) => Promise<'approved' | 'denied' | 'cancelled'>;
