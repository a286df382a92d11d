/*
 * Checks how a broken request beginning gets its cause, first in causeOf alone and then through
 * whole calls to a fixture gateway. The second test puts the stamp of a first answer into the
 * history of the next request, where it is compared with the new one.
 */
import { expect, test } from 'vitest';
import type { PrefixBreakCause, PrefixStamp } from '../contract/prefix-stamp.ts';
import { asked, startGateway } from './fixtures/ask.ts';
import { causeOf } from './prefix-stamp.ts';

const then: PrefixStamp = { digest: 'd', system: 's', tools: 't', settings: 'x', release: '1' };

// The rows pin the order of the checks: changed tools win over a changed system prompt, and a new
// release turns either into 'definitions'. An evicted count of 0 equals an absent one, so that row
// ends at 'unsanctioned'.
test.each<
  [Partial<PrefixStamp>, { sent?: boolean; remarked?: boolean }, PrefixBreakCause | undefined]
>([
  [{}, { sent: true }, undefined],
  [{ tools: 'new', system: 'new' }, {}, 'tools'],
  [{ tools: 'new', release: '2' }, {}, 'definitions'],
  [{ system: 'new' }, { sent: true }, 'instructions'],
  [{ settings: 'new' }, { sent: true }, 'settings'],
  [{ settings: 'new', summary: 'new' }, { remarked: true }, 'settings'],
  [{ settings: 'new', summary: 'new' }, {}, 'compaction'],
  [{ cleared: 2, evicted: 1 }, {}, 'clearing'],
  [{ evicted: 1 }, {}, 'attachment-eviction'],
  [{ evicted: 0 }, {}, 'unsanctioned'],
])(
  'what changed is %o %o: the cause is %s',
  (change, { sent = false, remarked = false }, cause) => {
    expect(causeOf({ ...then, ...change }, then, { sent, remarked })).toBe(cause);
  },
);

test('each answer tells whether its request went on from the one before', async () => {
  const { ask } = await startGateway(() => ({ thinking: 'Hm.', text: 'Yes.' }));
  const { message, metadataFor } = await ask(asked());
  // The answer carries its stamp in the metadata, and the digest compared later covers just the
  // messages before it, here the one with these words.
  const said = (words: string) => [
    { id: 'words', role: 'user', content: words } as const,
    {
      id: 'answer',
      role: 'assistant',
      content: message.content,
      metadata: {
        api: message.api,
        provider: message.provider,
        model: 'm',
        ...metadataFor(message),
      },
    } as never,
    { id: 'more', role: 'user', content: 'And now?' } as const,
  ];
  const causeAfter = async (change: Parameters<typeof asked>[0]) => {
    const next = await ask(asked(change));
    return (next.metadataFor(next.message) as { prefix: PrefixStamp }).prefix.break;
  };
  expect(await causeAfter({ messages: said('Hello') })).toBeUndefined();
  // One changed letter alters the digest while tools, system prompt and settings stay equal, so no
  // known cause is left.
  expect(await causeAfter({ messages: said('Hallo') })).toBe('unsanctioned');
  expect(await causeAfter({ messages: said('Hello'), systemPrompt: 'Be long.' })).toBe(
    'instructions',
  );
});
