import type { ContentChunk } from '@agentclientprotocol/sdk';
import type { AssistantBlock, AssistantMetadata, LiveEvent } from '@zorlen/agent-host/contract';
import { after, isPlainRecord } from '@zorlen/core';
import { answerMetadata } from './metadata.ts';
import type { TurnRows } from './turn-rows.ts';

type WithoutChat<Event> = Event extends unknown ? Omit<Event, 'chatId' | 'runId'> : never;
export type LiveEventBody = WithoutChat<LiveEvent>;

export interface AnswerTextOptions {
  readonly agentId: string;
  /** The name under which the agent tells more of a piece of text. */
  readonly metadataKey?: string | undefined;
  readonly rows: TurnRows;
  readonly publishLive: (event: LiveEventBody) => void;
  readonly createId: () => string;
  readonly now: () => number;
}

interface TextBlock {
  readonly kind: 'text' | 'thinking';
  readonly id: string;
  readonly sourceId: string;
  readonly told: Told;
  readonly startedAt: number;
  text: string;
  endedAt?: number;
  /** Whether the log has all of it. */
  isWhole: boolean;
}

/** What the agent tells of a piece of text. */
interface Told {
  readonly phase?: string;
  readonly reasoningSummary?: boolean;
}

type Chunk = Pick<TextBlock, 'kind' | 'sourceId' | 'told' | 'text'>;

const CHECKPOINT_MILLISECONDS = 2000; // so much of an answer a crash may take

export type AnswerText = ReturnType<typeof createAnswerText>;

/** Gathers what an agent says and thinks into messages, and keeps what isn't finished from being lost. */
export function createAnswerText(options: AnswerTextOptions) {
  const { agentId, rows, publishLive, createId, now } = options;
  const blocks: TextBlock[] = [];
  /** The block that grows. */
  let pending: TextBlock | undefined;
  let latest: TextBlock | undefined;
  /** Text that came while earlier one was still being worked on. */
  let upcoming: Chunk | undefined;
  let forgetCheckpoint: (() => void) | undefined;

  const write = async (
    block: TextBlock,
    state: 'checkpoint' | 'final',
    totals?: AssistantMetadata,
  ): Promise<void> => {
    forgetCheckpoint?.();
    forgetCheckpoint = undefined;
    const { id, kind, text, told, startedAt, endedAt } = block;
    const said: AssistantBlock =
      kind === 'text' ? { type: 'text', text } : { type: 'thinking', thinking: text };
    const content = text === '' ? [] : [said];
    const timing = {
      contentIndex: 0,
      startedAtMs: startedAt,
      ...(endedAt && { endedAtMs: endedAt }),
    };
    const own = {
      timestamp: startedAt,
      ...told,
      ...(kind === 'thinking' && { reasoningTimings: [timing] }),
    };
    const metadata = answerMetadata(agentId, state, own, totals);
    await rows.write({ id, role: 'assistant', content, metadata });
  };

  const end = async (block: TextBlock, totals?: AssistantMetadata): Promise<void> => {
    if (block.endedAt === undefined) {
      block.endedAt = now();
      const place = { messageId: block.id, contentIndex: 0, content: block.text };
      publishLive(
        block.kind === 'text'
          ? { type: 'text-end', ...place }
          : { type: 'thinking-end', ...place, timestamp: block.endedAt },
      );
    }
    await write(block, 'final', totals);
    block.isWhole = true;
    if (block === pending) pending = undefined;
  };

  /** Ends the block that grows: what follows comes after it in the log. */
  const flush = async (): Promise<void> => {
    if (pending) await end(pending);
  };

  const gather = async ({ text, ...chunk }: Chunk): Promise<void> => {
    const { kind, sourceId } = chunk;
    if (pending?.kind !== kind || pending.sourceId !== sourceId) await flush();
    if (!pending) {
      pending = { ...chunk, id: createId(), startedAt: now(), text: '', isWhole: false };
      blocks.push(pending);
    }
    const block = pending;
    latest = block;
    block.text += text;
    const type = kind === 'text' ? 'text-delta' : 'thinking-delta';
    publishLive({ type, messageId: block.id, contentIndex: 0, delta: text });
    forgetCheckpoint ??= after(CHECKPOINT_MILLISECONDS, () => {
      forgetCheckpoint = undefined;
      rows.inBackground(async () => {
        if (block === pending) await write(block, 'checkpoint');
      });
    });
  };

  return {
    flush,

    take(kind: TextBlock['kind'], text: string, { messageId, _meta }: ContentChunk): void {
      if (text === '') return;
      const sourceId = messageId ?? 'anonymous';
      // Agents send single words, thousands in a second. What waits together is worked on together.
      if (upcoming?.kind === kind && upcoming.sourceId === sourceId) {
        upcoming.text += text;
        return;
      }
      const chunk: Chunk = { kind, sourceId, text, told: toldIn(_meta, options.metadataKey) };
      upcoming = chunk;
      rows.inBackground(async () => {
        if (upcoming === chunk) upcoming = undefined;
        await gather(chunk);
      });
    },

    /** Keeps text that comes from now on behind what the agent has just told otherwise. */
    interrupt(): void {
      upcoming = undefined;
    },

    /** Empties the block that grows if the given text says the same. */
    takeBack(said: string): void {
      const { kind, text = '' } = pending ?? {};
      const isRepeated = said.toLowerCase().includes(text.trim().toLowerCase());
      if (kind === 'text' && isRepeated) pending!.text = '';
    },

    /** Ends all text. Returns whether a block was left to carry the totals of the turn. */
    async finish(totals: AssistantMetadata | undefined): Promise<boolean> {
      const open = blocks.filter(({ isWhole }) => !isWhole);
      const carrier = latest?.isWhole === false ? latest : open.at(-1);
      for (const block of open) if (block !== carrier) await end(block);
      if (carrier) await end(carrier, totals);
      return carrier !== undefined;
    },
  };
}

function toldIn(metadata: ContentChunk['_meta'], key: string | undefined): Told {
  const inner = key === undefined ? undefined : metadata?.[key];
  const { phase, reasoningSummary } = isPlainRecord(inner) ? inner : (metadata ?? {});
  return {
    ...(typeof phase === 'string' && { phase }),
    ...(typeof reasoningSummary === 'boolean' && { reasoningSummary }),
  };
}
