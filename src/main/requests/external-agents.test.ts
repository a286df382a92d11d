/*
 * Checks when a discovery searches again and what it remembers in between, with scripted answers
 * and a clock that is moved by hand, so that no real agent or waiting is involved.
 */
import type { AcpDiscovery, DiscoverOptions } from '@zorlen/external-agents/discovery';
import { expect, test, vi } from 'vitest';
import { createExternalAgentDiscovery } from './external-agents.ts';

const agent = (id: string) => ({ id, displayName: id });
const refusal = (id: string) => ({ id, code: 'CLI_NOT_FOUND', message: `no ${id}` }) as const;

/**
 * Each search takes the next answer, and an error among them makes that search fail. The clock
 * starts at 0 and moves only when a test sets it.
 */
function open(...answers: readonly (AcpDiscovery | Error)[]) {
  const clock = { now: 0 };
  const left = [...answers];
  const discover = vi.fn<(options: DiscoverOptions) => Promise<AcpDiscovery>>(async () => {
    const answer = left.shift()!;
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const configure = vi.fn();
  const { list } = createExternalAgentDiscovery({
    resolveFrom: '/adapters',
    discover,
    configure,
    log: { log: () => undefined },
    now: () => clock.now,
  });
  return { clock, discover, configure, list, ids: async () => (await list()).map(({ id }) => id) };
}

test('looks again only for agents that were refused, and not at once', async () => {
  const { clock, discover, configure, list, ids } = open(
    { agents: [agent('codex')], refused: [refusal('grok'), refusal('claude')] },
    { agents: [agent('claude')], refused: [refusal('grok')] },
  );
  // Two calls at once share one search; a second search would have used up the second answer.
  // Found agents come before refused ones.
  expect(await Promise.all([ids(), ids()])).toEqual([
    ['codex', 'grok', 'claude'],
    ['codex', 'grok', 'claude'],
  ]);
  // One second short of the 30,000 ms, so the known list is returned without a search.
  clock.now = 29_000;
  await list();
  expect(discover).toHaveBeenCalledTimes(1);
  clock.now = 30_000;
  // Claude has moved from the refused to the found, behind codex, which was kept from the first
  // search.
  expect(await ids()).toEqual(['codex', 'claude', 'grok']);
  expect(discover.mock.calls[1]![0].pins!.map(({ id }) => id)).toEqual(['grok', 'claude']);
  expect(configure).toHaveBeenLastCalledWith([agent('codex'), agent('claude')]);
});

test('tells no page of a search that failed, and tries all of it again', async () => {
  const { clock, discover, configure, ids } = open(new Error('broken'), {
    agents: [agent('codex')],
    refused: [],
  });
  expect(await ids()).toEqual([]);
  expect(configure).toHaveBeenCalledWith(undefined);
  clock.now = 30_000;
  expect(await ids()).toEqual(['codex']);
  // Nothing is known after the failure, so the search isn't narrowed to certain agents.
  expect(discover.mock.calls[1]![0]).not.toHaveProperty('pins');
});
