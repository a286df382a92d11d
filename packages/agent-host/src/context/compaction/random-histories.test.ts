// Whatever is cut away, what is left must be a conversation that every provider takes.

import type { AssistantMessage as LoopAnswer } from '@earendil-works/pi-ai';
import { expect, test } from 'vitest';
import { HistoryFold, type History } from '../../contract/history.ts';
import type { ProviderMessage } from '../../contract/messages.ts';
import type { ChatLogRow, RowBody } from '../../contract/rows.ts';
import { ask, asked, providerKinds, startGateway } from '../../gateway/fixtures/ask.ts';
import { gatewayModelFor } from '../../gateway/model-record.ts';
import { fromProviderMessage, noUsage } from '../../messages/conversion.ts';
import { MessageIdentities } from '../../messages/identities.ts';
import { isCompactionSummaryRow } from '../../contract/summary.ts';
import { Compaction, type CompactionLane } from './compaction.ts';

/**
 * Small enough that sixty places of random messages outgrow it several times, which the last check
 * of the test counts on.
 */
const contextWindow = 8000;
const model = gatewayModelFor({
  request: { modelId: 'm', providerKind: 'anthropic', contextWindow, maxTokens: 500 },
  transport: { baseUrl: 'http://localhost' },
});

/** Numbers that are the same each time for a seed. */
function randomOf(seed: number): (below: number) => number {
  let state = seed * 2_654_435_761 + 1;
  return (below) => {
    // Math.imul keeps the low 32 bits, which a plain product of this size would round away. The
    // shift by 0 makes the state unsigned, so that the remainder is never negative.
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 374_761_393) >>> 0;
    return state % below;
  };
}

/** The next messages of a chat: somebody's words, or an answer with the results of its calls. */
function someMessages(random: (below: number) => number, place: number): ProviderMessage[] {
  // The inner draw picks the limit: one text in four may have up to 2000 words, the others up to
  // 60.
  const text = 'words '.repeat(1 + random(random(4) === 0 ? 2000 : 60));
  const id = `m${place}`;
  // Place 0 is the person's, so a chat never begins with an answer.
  if (place === 0 || random(6) === 0) {
    const marks = [
      undefined,
      undefined,
      { qivInternal: { kind: 'safeguard' as const } },
      { qivInternal: { kind: 'interrupt-recovery' as const } },
    ];
    // Half of the marks are undefined. The first message has none, so there are words of the
    // person to look for from the first compaction on.
    const metadata = place === 0 ? undefined : marks[random(4)];
    const tagged = random(5) === 0 ? `<safety-rules>${text}` : text;
    return [{ id, role: 'user', content: tagged, ...(metadata && { metadata }) }];
  }
  // None to three calls. Their ids hold the place, as in m7-0, and so are unique in the chat.
  const calls = Array.from({ length: random(4) }, (_, index) => `${id}-${index}`);
  const thinking = 'Hm. '.repeat(1 + random(9));
  const answer: ProviderMessage = {
    id,
    role: 'assistant',
    content: [
      ...(random(2) === 0
        ? [{ type: 'thinking', thinking, thinkingSignature: `signed-${thinking.length}` } as const]
        : []),
      { type: 'text', text },
      ...calls.map(
        (call) => ({ type: 'toolCall', id: call, name: 'read_file', arguments: {} }) as const,
      ),
    ],
    metadata: {
      api: 'anthropic-messages',
      provider: 'anthropic',
      model: 'm',
      stopReason: calls.length > 0 ? 'toolUse' : 'stop',
      timestamp: place,
    },
  };
  const tools = calls.map((toolCallId) => ({ toolCallId, toolName: 'read_file' }));
  // All inputs come before all outputs: for two calls the answer, both inputs, then both outputs.
  return [
    answer,
    ...tools.map((tool): ProviderMessage => {
      return { id: `in ${tool.toolCallId}`, role: 'tool-input', ...tool, content: {} };
    }),
    ...tools.map((tool): ProviderMessage => {
      const content = { content: 'line\n'.repeat(1 + random(800)) };
      return { id: `out ${tool.toolCallId}`, role: 'tool-output', ...tool, content };
    }),
  ];
}

/**
 * A chat in memory. Its compaction reads the same rows that it adds to, so a later compaction sees
 * what earlier ones wrote.
 */
class Chat {
  readonly rows: ChatLogRow[] = [];
  readonly #fold = new HistoryFold();
  readonly #identities = new MessageIdentities();
  /**
   * Fields are set in their order, so the identities must stand above this one.
   */
  readonly #compaction = new Compaction({
    model,
    identities: this.#identities,
    rows: async () => this.rows,
    append: (body) => this.add(body),
    complete: async () =>
      ({
        role: 'assistant',
        content: [{ type: 'text', text: 'It went on.' }],
        stopReason: 'stop',
        usage: noUsage(),
      }) as unknown as LoopAnswer,
  });

  get history(): History {
    return this.#fold.messages;
  }

  /**
   * The test's messages and the compaction's rows both come through here, which keeps rows and
   * fold in step.
   */
  add(body: RowBody): void {
    this.rows.push({ ...body, runId: 'r' } as ChatLogRow);
    this.#fold.check(body);
    this.#fold.apply(body);
  }

  compact(lane: CompactionLane): Promise<boolean> {
    // Each converted message stays paired with its stored one. What has no form for the loop is
    // left out.
    const messages = this.history.flatMap((stored) => {
      const message = fromProviderMessage(stored, model, this.#identities);
      return message ? [{ stored, message }] : [];
    });
    const overflowError = lane === 'overflow' ? 'too long' : undefined;
    const { signal } = new AbortController();
    const { history } = this;
    return this.#compaction.compact({ lane, history, messages, others: [], overflowError, signal });
  }
}

test.each(Array.from({ length: 12 }, (_, seed) => seed))(
  'a random chat stays one that providers take (%i)',
  async (seed) => {
    const random = randomOf(seed);
    const { server } = await startGateway(() => ({ text: 'Yes.' }));
    const chat = new Chat();
    const lanes = ['start_of_turn', 'between_turn', 'between_turn', 'overflow'] as const;
    let lastWords: ProviderMessage | undefined;
    let changes = 0;
    for (let place = 0; place < 60; place += 1) {
      // Compaction waits until the whole group is added, so it never meets a call whose result is
      // still to come.
      for (const message of someMessages(random, place)) {
        chat.add({ type: 'message.appended', message });
        if (message.role === 'user' && !message.metadata?.qivInternal) lastWords = message;
      }
      // A chat that can't be made short enough may be refused with this code, and counts as
      // unchanged. Another error fails the test here.
      const isChanged = await chat.compact(lanes[random(4)]!).catch((error: unknown) => {
        expect(error).toMatchObject({ code: 'CONTEXT_TOO_LONG' });
        return false;
      });
      if (!isChanged) continue;
      changes += 1;
      // This compares by identity: the person's last unmarked message must be there as the same
      // object, not as a shortened copy.
      expect(chat.history).toContain(lastWords);
      expect(chat.history.filter(isCompactionSummaryRow).length).toBeLessThan(2);
      for (const providerKind of providerKinds) {
        const { message } = await ask(server.url, asked({ providerKind, messages: chat.history }));
        expect(message).toMatchObject({ stopReason: 'stop' });
      }
    }
    // Without this, a compaction that never changed anything would pass.
    expect(changes).toBeGreaterThan(3);
  },
);
