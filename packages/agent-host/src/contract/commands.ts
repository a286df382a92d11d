// What a page asks of a chat's runs, and the one answer that each command gets.

import { z } from 'zod';
import { sentMessageSchema } from './messages.ts';
import { runConfigurationSchema } from './run-configuration.ts';

const id = z.string().min(1);
const run = { chatId: id, runId: id };
const outcome = z.enum(['approved', 'denied', 'cancelled']);

/** What each command carries. Further fields are dropped. */
export const commandPayloads = {
  start: z
    .object({
      ...run, // the sender makes the run's id, and it can be admitted once
      message: sentMessageSchema,
      /** "submit" says something new. Any other goes on from `retainedMessageIds`, what is kept of the history. */
      trigger: z.string().min(1),
      retainedMessageIds: z.array(z.string()).optional(),
      /** Where the turn works. Without it, where the chat did. */
      checkoutId: id.optional(),
      configuration: runConfigurationSchema,
    })
    .refine(({ trigger, retainedMessageIds }) => trigger === 'submit' || retainedMessageIds, {
      path: ['retainedMessageIds'],
      message: 'The messages to keep are missing.',
    }),
  /**
   * The run goes on with this configuration, whatever it was begun with: the chat may come from somebody else. Without
   * one, an outside agent has its own settings, which ask, and Qiv's agent its model alone.
   */
  resume: z.object({ ...run, configuration: runConfigurationSchema.optional() }),
  cancel: z.object(run),
  /** Hands the text to the running agent. */
  steer: z.object({ ...run, message: z.string().min(1) }),
  /** Stops the run until the person has answered. */
  interrupt: z.object({
    ...run,
    interruptId: id,
    kind: z.string(),
    prompt: z.string(),
    payload: z.unknown().optional(),
  }),
  'resolve-interrupt': z.object({
    ...run,
    interruptId: id,
    outcome,
    optionId: z.string().optional(),
    payload: z.unknown().optional(),
  }),
};

export type RunCommandType = keyof typeof commandPayloads;
export type CommandPayload<Type extends RunCommandType> = z.output<(typeof commandPayloads)[Type]>;

/** "attach" changes nothing: it tells how the chat stands. */
export interface AttachPayload {
  readonly chatId: string;
}

export interface CommandOf<Type extends RunCommandType> {
  readonly type: Type;
  /** The sender makes the id, for good: a command sent again with it is the same command. */
  readonly commandId: string;
  readonly payload: CommandPayload<Type>;
}

export type RunCommand = { [Type in RunCommandType]: CommandOf<Type> }[RunCommandType];

/** A command as it comes from outside, unchecked. */
export interface ChatCommand {
  readonly type: string;
  readonly commandId: string;
  readonly payload: unknown;
}

export interface CommandAnswer {
  readonly commandId: string;
  /** The ordinal of the chat's leader when the answer was made. */
  readonly generation: number;
  /** "replayed": it had taken effect before. */
  readonly status: 'applied' | 'replayed' | 'refused';
  /** With "unknown", send the command again under its id: the answer then tells whether it had taken effect. */
  readonly effect: 'durable' | 'not-applied' | 'unknown';
  readonly code?: string;
  readonly message?: string;
  readonly details?: unknown;
}
