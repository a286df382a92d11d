// What is seen of an answer before its rows are written. Nothing is kept: whoever comes late reads the log.

import type { JsonValue } from '@zorlen/core';

interface LiveEventBase {
  readonly chatId: string;
  readonly runId: string;
  /** The message has the same id in the log. */
  readonly messageId: string;
  /** The place of the block in the message. */
  readonly contentIndex: number;
}

export type LiveEvent = AnswerEvent | WaitEvent | LeftOutEvent | AgentSessionEvent;

/** An event as the agent tells it, who knows no other run. */
export type WithoutRun<Event> = Event extends unknown ? Omit<Event, 'chatId' | 'runId'> : never;

/** The model's server doesn't answer for now. */
export interface WaitEvent {
  readonly type: 'model-wait';
  readonly chatId: string;
  readonly runId: string;
  /** Absent once the model is asked again. */
  readonly wait?: ModelWait;
}

export interface ModelWait {
  /** Milliseconds since the epoch. */
  readonly until: number;
  /**
   * "faulty": the server says that it has a fault. "broken-off": the connection was lost, or there was none of the
   * answer's end.
   */
  readonly cause: 'busy' | 'faulty' | 'unreachable' | 'broken-off';
  /** What the server says, or whoever tried to reach it. */
  readonly reason: string;
}

/** The model's server has refused files, and is asked without them. It is told once in each turn. */
export interface LeftOutEvent {
  readonly type: 'left-out';
  readonly chatId: string;
  readonly runId: string;
  /** The messages whose files the model doesn't get. */
  readonly messageIds: readonly string[];
  /** Whether the server takes no pictures at all. Then only the pictures of these messages are left out. */
  readonly takesNoPictures: boolean;
}

/**
 * An outside agent works in the chat on this computer. What the log tells of its sessions may come from elsewhere, so
 * nobody chooses by that.
 */
export interface AgentSessionEvent {
  readonly type: 'agent-session';
  readonly chatId: string;
  readonly runId: string;
  readonly agentId: string;
  /** What can be set there, as the agent tells it. */
  readonly configOptions: readonly JsonValue[];
}

export type AnswerEvent =
  /** A page that came in the middle lacks the beginning until the end of the block gives all of it. */
  | (LiveEventBase & {
      readonly type: 'text-delta' | 'thinking-delta';
      readonly delta: string;
    })
  | (LiveEventBase & { readonly type: 'text-end'; readonly content: string })
  | (LiveEventBase & {
      readonly type: 'thinking-end';
      readonly content: string;
      /** Milliseconds since the epoch. */
      readonly timestamp: number;
    })
  /** The model begins to write the input of a call. */
  | (LiveEventBase & {
      readonly type: 'tool-call-start';
      readonly toolCallId: string;
      readonly toolName: string;
    })
  | (LiveEventBase & {
      readonly type: 'tool-output-update';
      readonly toolCallId: string;
      readonly toolName: string;
      readonly output: JsonValue;
      readonly isError: boolean;
    });
