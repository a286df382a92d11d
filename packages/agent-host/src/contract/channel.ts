// What pages ask about the chats of a project. The host of the project adds these calls to its own.

import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';
import type { AttachPayload, CommandAnswer, CommandPayload, RunCommandType } from './commands.ts';
import type { LiveEvent } from './live-events.ts';
import type { ProviderMessage } from './messages.ts';
import { chatReadRequestSchema, type ChatReadAnswer } from './reads.ts';
import type { FailureDetail, RunState } from './rows.ts';

/** The version of these calls. It stands in the hello, and pages of another version are turned away. */
export const agentWireVersion = 3;

/** The chat's current run, and what was said until now. */
export interface RunSnapshot {
  readonly chatId: string;
  readonly runId: string;
  readonly turnId?: string;
  readonly state: RunState;
  readonly messages: readonly ProviderMessage[];
  readonly failure?: FailureDetail & { readonly status?: number };
}

/** The `details` of the answer to "attach". */
export interface AttachDetails {
  /** Absent in a chat without runs. */
  readonly snapshot?: RunSnapshot;
  /** The run is open and nothing drives it: the host that did is gone. */
  readonly takeover: boolean;
  /** How many rows the log has. */
  readonly endCursor: number;
  /** What this host is for the chat. */
  readonly role: string;
}

/** Payloads are checked by the host, which refuses them with a code and says which field is wrong. */
const command = <Payload>() => ({
  args: z.object({ commandId: z.string().min(1), payload: z.custom<Payload>() }),
  result: z.custom<CommandAnswer>(),
});
const runCommand = <Type extends RunCommandType>(_type: Type) => command<CommandPayload<Type>>();

export const chatCalls = {
  attach: command<AttachPayload>(),
  start: runCommand('start'),
  resume: runCommand('resume'),
  cancel: runCommand('cancel'),
  steer: runCommand('steer'),
  interrupt: runCommand('interrupt'),
  'resolve-interrupt': runCommand('resolve-interrupt'),
  /** At the end of the log it waits for new rows. Abort the call to leave. */
  read: { args: chatReadRequestSchema, result: z.custom<ChatReadAnswer>() },
  /** Somebody writes to Qiv's own agent, which takes a moment to load. */
  prepareAgent: { args: z.object({}), result: z.void() },
} satisfies ProtocolSchemas['calls'];

const catchUpRequestSchema = chatReadRequestSchema.omit({ sourceHealth: true });
export type CatchUpRequest = z.input<typeof catchUpRequestSchema>;

export const chatListens = {
  /** Reads a log to its end and follows it from there, until the stream is left. */
  catchUp: { args: catchUpRequestSchema, event: z.custom<ChatReadAnswer>() },
  liveEvents: {
    args: z.object({ chatId: z.string().min(1) }),
    event: z.custom<LiveEvent>(),
  },
} satisfies ProtocolSchemas['listens'];
