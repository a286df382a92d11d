import type { ProviderMessage } from './messages.ts';

/**
 * Where the work of long chats joins a session: trimming, compaction, reminders, repeated reads. `Tools` is the
 * registry of the turn's tools, `Context` what the model is sent next.
 */
export interface SessionSeams<Tools, Context> {
  /** Each shapes what the model is shown of the history, on top of the one before it. The log stays as it is. */
  readonly historySteps: readonly HistoryStep[];
  /** Each stands around the tools and around the wrappers before it. */
  readonly toolWrappers: readonly ((tools: Tools) => Tools)[];
  /** Asked before each further call of the model, in order. A given context takes the place of the one before it. */
  readonly beforeModelCall: readonly ((
    context: Context,
    signal: AbortSignal,
  ) => Promise<Context | undefined>)[];
}

export type HistoryStep = (
  history: readonly ProviderMessage[],
  signal: AbortSignal,
) => Promise<readonly ProviderMessage[]>;
