// Providers charge a fraction for the beginning of a request that they have seen before. Each answer keeps a stamp
// of what its request began with, so that a broken beginning can be told with its cause.

import { createHash } from 'node:crypto';
import type { Api, Message as LoopMessage, Model } from '@earendil-works/pi-ai';
import { canonicalJson } from '@zorlen/core';
import { isClearedToolResult } from '../context/cleared-results.ts';
import { isCompactionSummaryRow } from '../contract/summary.ts';
import type { PrefixBreakCause, PrefixStamp } from '../contract/prefix-stamp.ts';
import { carriesEffortInTranscript } from './model-record.ts';
import type { ModelRequest } from './model-request.ts';
import type { BudgetedContext } from './request-context.ts';

/** A change of what enters the stamps makes all earlier ones incomparable. */
const prefixCodecEpoch = 1;
const DIGEST_LENGTH = 32; // hex digits: enough to tell requests of one chat apart

export function prefixStampFor({
  request,
  model,
  fitted,
  release,
}: {
  readonly request: ModelRequest;
  readonly model: Model<Api>;
  readonly fitted: BudgetedContext;
  /** The application's version. */
  readonly release: string;
}): PrefixStamp {
  const { context, stamps, evicted, replayed, dropped } = fitted;
  const last = stamps.findLastIndex(Boolean);
  const then = stamps[last];
  const { before, whole } = digestsOf(context.messages, last, request);
  const { systemPrompt, systemPromptBlocks = [] } = request;
  const counts = {
    cleared: context.messages.filter(
      (message) => message.role === 'toolResult' && isClearedToolResult(message),
    ).length,
    evicted,
    replayed,
    dropped,
  };
  const summary = request.messages.findLast(isCompactionSummaryRow)?.id;
  const now: PrefixStamp = {
    digest: whole,
    system: digestOf([systemPrompt, ...systemPromptBlocks.map(({ text }) => text)]),
    tools: digestOf(context.tools),
    settings: digestOf(settingsOf(request, model)),
    release,
    ...(summary !== undefined && { summary }),
    ...Object.fromEntries(Object.entries(counts).filter(([, count]) => count > 0)),
  };
  const cause =
    then &&
    causeOf(now, then, {
      sent: before === then.digest,
      remarked: carriesEffortInTranscript(request),
    });
  return cause ? { ...now, break: cause } : now;
}

/** What providers compare of a message: its thoughts come and go, and signatures are theirs. */
export function boundContent(message: LoopMessage): object {
  switch (message.role) {
    case 'assistant': {
      const { role, api, provider, model } = message;
      const said = message.content.filter(({ type }) => type !== 'thinking');
      const content = said.map((block) => {
        if (block.type !== 'toolCall') return block;
        const { thoughtSignature: _, ...call } = block;
        return call;
      });
      return { role, model: [api, provider, model], content };
    }
    case 'toolResult': {
      const { role, toolCallId, toolName, isError, content } = message;
      return { role, toolCallId, toolName, isError, content };
    }
    default:
      return { role: message.role, content: message.content };
  }
}

/** Why the beginning isn't the one of the request before, if it isn't. */
export function causeOf(
  now: PrefixStamp,
  then: PrefixStamp,
  {
    sent,
    remarked,
  }: {
    /** The messages of the request before are sent again as they were. */
    readonly sent: boolean;
    /** The messages themselves tell of a change of the settings. */
    readonly remarked: boolean;
  },
): PrefixBreakCause | undefined {
  const isReleased = now.release !== then.release;
  const differ = (field: 'cleared' | 'evicted') => (now[field] ?? 0) !== (then[field] ?? 0);
  if (now.tools !== then.tools) return isReleased ? 'definitions' : 'tools';
  if (now.system !== then.system) return isReleased ? 'definitions' : 'instructions';
  const areSettingsChanged = now.settings !== then.settings;
  if (sent) return areSettingsChanged ? 'settings' : undefined;
  if (remarked && areSettingsChanged) return 'settings';
  if (now.summary !== then.summary) return 'compaction';
  if (differ('cleared')) return 'clearing';
  return differ('evicted') ? 'attachment-eviction' : 'unsanctioned';
}

/** The digests of the messages before the given one, and of all. */
function digestsOf(messages: readonly LoopMessage[], until: number, { sentinels }: ModelRequest) {
  const hash = createHash('sha256').update(`${prefixCodecEpoch}`);
  let before: string | undefined;
  for (const [index, message] of messages.entries()) {
    if (index === until) before = shorten(hash.copy().digest('hex'));
    const text = canonicalJson(boundContent(message));
    hash.update(sentinels.isIn(text) ? sentinels.replaceEmbedded(text, (key) => key) : text);
  }
  return { before, whole: shorten(hash.digest('hex')) };
}

/** What makes a provider forget the messages when it changes. */
function settingsOf({ reasoning, toolChoice }: ModelRequest, { api, provider, id }: Model<Api>) {
  return { model: [api, provider, id], reasoning, toolChoice };
}

function digestOf(value: unknown): string {
  return shorten(createHash('sha256').update(canonicalJson(value)).digest('hex'));
}

function shorten(digest: string): string {
  return digest.slice(0, DIGEST_LENGTH);
}
